# The definitions in idl/ become C++ at build time: a header a file, and so many sources that they
# compile side by side.
find_package(Python3 REQUIRED COMPONENTS Interpreter)

set(definitions_output ${CMAKE_BINARY_DIR}/generated/contract)
file(GLOB definitions CONFIGURE_DEPENDS contract/idl/*.idl)
set(generated)
set(source_counts)
foreach(definition ${definitions})
  cmake_path(GET definition STEM stem)
  file(STRINGS ${definition} entries REGEX "^(record|  [A-Za-z_0-9]+\\()")
  list(LENGTH entries count)
  math(EXPR last "${count} / 40")
  math(EXPR count "${last} + 1")
  list(APPEND source_counts ${stem}:${count})
  list(APPEND generated ${definitions_output}/${stem}.h)
  foreach(part RANGE ${last})
    list(APPEND generated ${definitions_output}/${stem}.${part}.cpp)
  endforeach()
endforeach()

add_custom_command(
  OUTPUT ${generated}
  COMMAND ${Python3_EXECUTABLE} -B ${CMAKE_SOURCE_DIR}/contract/generate.py
          ${CMAKE_SOURCE_DIR}/contract/idl ${definitions_output} ${source_counts}
  DEPENDS ${definitions} contract/generate.py contract/definitions.py
  COMMENT "Generating the service contract")
target_sources(station_contract PRIVATE ${generated})
target_include_directories(station_contract PUBLIC ${CMAKE_BINARY_DIR}/generated)
