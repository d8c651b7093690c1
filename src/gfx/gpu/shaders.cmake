# Each shaders/NAME.STAGE.glsl becomes NAME.STAGE.spirv, a list of numbers that shaders.cpp includes:
# a mistake in one fails the build, and a start compiles nothing.
file(GLOB glsl CONFIGURE_DEPENDS ${CMAKE_CURRENT_LIST_DIR}/shaders/*.glsl)
foreach(source ${glsl})
  if(source MATCHES "([^/]+\\.(vert|frag))\\.glsl$")
    set(spirv ${CMAKE_CURRENT_BINARY_DIR}/${CMAKE_MATCH_1}.spirv)
    add_custom_command(
      OUTPUT ${spirv}
      COMMAND ${GLSLANG_VALIDATOR} --quiet --target-env vulkan1.0 -x -o ${spirv} ${source}
      DEPENDS ${glsl}
      VERBATIM)
    target_sources(${folder} PRIVATE ${spirv})
  endif()
endforeach()
target_include_directories(${folder} PRIVATE ${CMAKE_CURRENT_BINARY_DIR})
