# Presentation states are edited with the classes of dicomlib/pstate, whose headers need DCMTK's.
target_link_libraries(station_dicom PRIVATE DCMTK::dcmdata DCMTK::oflog DCMTK::ofstd)
