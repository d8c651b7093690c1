# cmake -DOUT=FILE -DFOLDER=FOLDER -P embed_templates.cmake: make a source file of the template files.
file(GLOB files ${FOLDER}/*.txt)
list(REMOVE_ITEM files ${FOLDER}/example.txt)
set(shipped "")
foreach(path IN LISTS files)
  get_filename_component(name ${path} NAME)
  file(READ ${path} text)
  string(APPEND shipped "    {\"${name}\", R\"template(${text})template\"},\n")
endforeach()
file(READ ${FOLDER}/example.txt example)
file(WRITE ${OUT} "#include \"random_map/templates_shipped.h\"

namespace qv::random_map {

const std::array<ShippedTemplate, kShippedTemplateCount> kShippedTemplates = {{
${shipped}}};

const std::string_view kTemplateExample = R\"template(${example})template\";

}  // namespace qv::random_map
")
