# Pictures are written with the library that cameras and scanners use.
find_package(JPEG REQUIRED)
target_link_libraries(test_platform PRIVATE JPEG::JPEG)
