target_link_libraries(test_ui PRIVATE VexdraForms)
target_compile_definitions(test_ui PRIVATE SCREENS="${CMAKE_CURRENT_SOURCE_DIR}/ui/screens.json"
                           EXAMPLE_FORM="$<TARGET_FILE:example_form>")
add_dependencies(test_ui example_form)
