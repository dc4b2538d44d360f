# An import is killed in a process of its own.
add_dependencies(test_dicom Vexdra front_end)

# Presentation states are looked into with the classes that they are edited with.
find_package(DCMTK REQUIRED)
target_include_directories(test_dicom SYSTEM PRIVATE ${DCMTK_INCLUDE_DIRS})
target_link_libraries(test_dicom PRIVATE DCMTK::dcmdata DCMTK::oflog DCMTK::ofstd)
