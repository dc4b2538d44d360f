# Presentation states are read with the classes of dicomlib/pstate, whose headers need DCMTK's.
target_link_libraries(station_imaging PRIVATE DCMTK::dcmdata DCMTK::oflog DCMTK::ofstd)
