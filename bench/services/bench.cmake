# The peer that does the same work.
find_package(DCMTK REQUIRED)
target_include_directories(bench_services SYSTEM PRIVATE ${DCMTK_INCLUDE_DIRS})
target_link_libraries(bench_services PRIVATE DCMTK::dcmimgle DCMTK::dcmimage DCMTK::dcmdata jpeg)
