# Loaded by the services at first use; and the encoder of the videos that they show.
add_dependencies(test_services Ostravellin station_server)
pkg_check_modules(VIDEO REQUIRED IMPORTED_TARGET libavformat libavcodec libavutil)
target_link_libraries(test_services PRIVATE PkgConfig::VIDEO)
station_header_test(test_services)
