# cmake -DOUT=FILE -DFILES=LIST -P embed_templates.cmake: make a source file of the template files.
set(shipped "")
foreach(path IN LISTS FILES)
  get_filename_component(name ${path} NAME)
  file(READ ${path} text)
  if(name STREQUAL "example.txt")
    set(example "${text}")
  else()
    string(APPEND shipped "    {\"${name}\", R\"template(${text})template\"},\n")
  endif()
endforeach()
file(WRITE ${OUT} "#include \"random_map/templates_shipped.h\"

namespace qv::random_map {

const std::array<ShippedTemplate, kShippedTemplateCount> kShippedTemplates = {{
${shipped}}};

const std::string_view kTemplateExample = R\"template(${example})template\";

}  // namespace qv::random_map
")
