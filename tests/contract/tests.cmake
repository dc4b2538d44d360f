station_definitions(test_contract ${CMAKE_CURRENT_SOURCE_DIR}/contract/idl
                    ${CMAKE_BINARY_DIR}/generated/tests)
