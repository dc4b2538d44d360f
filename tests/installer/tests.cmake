# These tests run the program from a folder that stands for the disc.
add_dependencies(test_installer viewer)
target_compile_definitions(test_installer PRIVATE STATION_BUILD="${PROJECT_BINARY_DIR}")
