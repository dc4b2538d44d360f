# These tests run the program from a folder that stands for the disc, and look at its window.
add_dependencies(test_installer viewer)
target_compile_definitions(test_installer PRIVATE STATION_BUILD="${PROJECT_BINARY_DIR}"
                           STATION_SOURCES="${PROJECT_SOURCE_DIR}")
target_sources(test_installer PRIVATE ${PROJECT_SOURCE_DIR}/installer/setup_form.cpp)
target_link_libraries(test_installer PRIVATE Qt6::Widgets)
