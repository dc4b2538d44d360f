#pragma once

#include <cstdint>
#include <vector>

#include "imaging/image_frame.h"
#include "imaging/presentation.h"
#include "imaging/pvalue_palette.h"

namespace station {

// A palette like that of MakePalette whose grays, within the window, go to where the image has its
// pixels: the more so the higher the presentation's SharpnessDegree, up to equally many pixels for
// each gray. Where there is nothing to spread, it is that of MakePalette.
std::vector<std::uint16_t> MakeSharpnessPalette(const ImageFrame& frame,
                                                const Presentation& presentation,
                                                const PaletteOptions& options = {});

// The same in stored values, for each value at its bits read as an unsigned number: in a straight
// window they look then as they do through the palette. Those outside the window stay.
std::vector<std::uint16_t> MakeSharpnessTable(const ImageFrame& frame,
                                              const Presentation& presentation);

// Cuts the window to what the image can store of it, which is all that the values of such a table
// fill.
void CutWindowToTable(const ImageFrame& frame, Presentation& presentation);

}  // namespace station
