# cmake -DOUT=FILE -DFOLDER=FOLDER -P embed_fonts.cmake: an array of bytes for each font file, named
# as the file without its hyphen.
file(GLOB files ${FOLDER}/*.ttf)
set(arrays "")
foreach(path IN LISTS files)
  get_filename_component(name ${path} NAME_WE)
  string(REPLACE "-" "" name ${name})
  file(READ ${path} hex HEX)
  string(REGEX REPLACE "(..)" "0x\\1," bytes ${hex})
  string(APPEND arrays "constexpr uint8_t k${name}[] = {${bytes}};\n")
endforeach()
file(WRITE ${OUT} "${arrays}")
