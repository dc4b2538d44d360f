target_link_libraries(test_ui PRIVATE VexdraForms)
target_compile_definitions(test_ui PRIVATE SCREENS="${CMAKE_CURRENT_SOURCE_DIR}/ui/screens.json")
