station_definitions(test_contract ${CMAKE_CURRENT_SOURCE_DIR}/contract/idl
                    ${CMAKE_BINARY_DIR}/generated/tests)
target_compile_definitions(test_contract PRIVATE
  STATION_GENERATOR="${CMAKE_SOURCE_DIR}/contract/generate.py")
