pkg_check_modules(VIDEO_ENCODING REQUIRED IMPORTED_TARGET libavformat libavcodec libavutil)
find_package(PNG REQUIRED)
find_package(TIFF REQUIRED)
target_link_libraries(test_ostravellin PRIVATE Ostravellin Quennic PkgConfig::VIDEO_ENCODING PNG::PNG
  TIFF::TIFF turbojpeg)
