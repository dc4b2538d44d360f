target_compile_definitions(test_foundation PRIVATE
  SETTING_TABLES="${CMAKE_SOURCE_DIR}/foundation/config")
