# cmake -DOUT=FILE -DFILES=LIST -P embed.cmake: writes the rows of ui_text.cpp's table of files.
set(rows "")
foreach(path IN LISTS FILES)
  get_filename_component(code ${path} NAME_WE)
  file(READ ${path} text)
  string(APPEND rows "{\"${code}\", R\"phrases(${text})phrases\"},\n")
endforeach()
file(WRITE ${OUT} "${rows}")
