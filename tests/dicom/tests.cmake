# An import is killed in a process of its own.
add_dependencies(test_dicom Vexdra front_end)
