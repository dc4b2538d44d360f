#pragma once

// What front ends in C++ may link of the station's own classes: libVexdraPictures.so shows these,
// and hides all others.
#define VEXDRA_EXPORTED __attribute__((visibility("default")))
