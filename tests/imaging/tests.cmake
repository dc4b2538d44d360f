# The peer that draws the same images.
find_package(DCMTK REQUIRED)
target_include_directories(test_imaging SYSTEM PRIVATE ${DCMTK_INCLUDE_DIRS})
target_link_libraries(test_imaging PRIVATE DCMTK::dcmjpeg DCMTK::dcmjpls DCMTK::dcmimage
  DCMTK::dcmimgle DCMTK::dcmdata)
