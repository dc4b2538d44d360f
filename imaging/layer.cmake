# Presentation states are read with the classes of dicomlib/pstate, whose headers need DCMTK's.
target_link_libraries(station_imaging PRIVATE DCMTK::dcmdata DCMTK::oflog DCMTK::ofstd)

# A loop over pixels that rounds: worth every vector instruction, and no calls for it.
set_source_files_properties(${PROJECT_SOURCE_DIR}/imaging/unsharp_mask.cpp
  TARGET_DIRECTORY station_imaging PROPERTIES COMPILE_OPTIONS "-O3;-fno-math-errno")
