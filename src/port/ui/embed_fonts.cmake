# cmake -DOUT=FILE -DFILES=LIST -P embed_fonts.cmake: an array of bytes for each font file, named
# as the file without its hyphen.
set(arrays "")
foreach(path IN LISTS FILES)
  get_filename_component(name ${path} NAME_WE)
  string(REPLACE "-" "" name ${name})
  file(READ ${path} hex HEX)
  string(REGEX REPLACE "(..)" "0x\\1," bytes ${hex})
  string(APPEND arrays "constexpr uint8_t k${name}[] = {${bytes}};\n")
endforeach()
file(WRITE ${OUT} "${arrays}")
