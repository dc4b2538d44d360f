# These tests see the station as a front end does: through the library that they load.
add_dependencies(test_front_end Vexdra front_end)
