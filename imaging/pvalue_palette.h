#pragma once

#include <cstdint>
#include <vector>

#include "imaging/image_frame.h"
#include "imaging/presentation.h"

namespace station {

struct PaletteOptions {
  std::uint16_t MinGray = 0;
  std::uint16_t MaxGray = 255;
  bool FixNonLinearVOILUT = false;          // cut a VOI table behind its last extreme
  bool AutoApplySIGMOIDForGEMammo = false;  // where the image suggests it
  bool ValidateWindowLevel = false;         // also refuse centers below the image's range
  bool DisablePixelPadding = false;         // padding looks like any other pixel
};

// Gray on the screen for every stored value, through the modality table or rescaling, the window or
// VOI table and the presentation table. The entry for a stored value stands at its bits read as an
// unsigned number. Expects a window that ValidateVOILUT has seen.
std::vector<std::uint16_t> MakePalette(const ImageFrame& frame, const Presentation& presentation,
                                       const PaletteOptions& options = {});

// Puts a window that the image can't be shown in (no width, a center beyond its values) to the
// range of values that occur, and brings others into the image's limits.
void ValidateVOILUT(const ImageFrame& frame, Presentation& presentation,
                    const PaletteOptions& options = {});

// Modality values between which grays differ.
ValueRange ShownRange(const ImageFrame& frame, const Presentation& presentation,
                      const PaletteOptions& options = {});

// Leaves out what follows the last extreme entry of a table that rises, or falls, to it.
TLUTSequence FixVOILUT(const TLUTSequence& lut);

}  // namespace station
