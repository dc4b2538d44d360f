#include "services/images/window_choice.h"

#include <boost/algorithm/string/predicate.hpp>

#include "foundation/config/config_main.h"
#include "foundation/config/system_settings.h"
#include "imaging/read_frame.h"
#include "imaging/suv.h"
#include "imaging/window_level.h"

namespace station {
namespace {

WindowLevel PresetWindow(const TImageRequestInfo& request, const TZRDicomImage& image) {
  WindowLevel window =
      WindowOfPreset({request.WindowWidth, request.WindowCenter}, image, request.SUVType);
  if (request.ClampMode) window.Center = window.Width / 2;
  return window;
}

// As the image has it, whatever a presentation state made of it. Without one it shows all values.
void RestoreWindow(const TImageRequestInfo& request, const TZRDicomImage& image,
                   Presentation& presentation) {
  Presentation own = DefaultPresentation(image, request.ImageFrameNumber);
  presentation.WindowWidth = own.WindowWidth;
  presentation.WindowCenter = own.WindowCenter;
  if (request.ApplySigmoid) return;
  presentation.VOILUT = std::move(own.VOILUT);
  if (own.VOILUTFunction == "SIGMOID") presentation.VOILUTFunction = own.VOILUTFunction;
}

}  // namespace

WindowLevel WholeWindow(const ImageFrame& frame) {
  if (frame.SamplesPerPixel > 1) {
    const WindowLimits limits = GetWindowLimits(frame);
    return {limits.MaxWidth, (limits.MinCenter + limits.MaxCenter) / 2};
  }
  const ValueRange range = GetMinMaxPValue(frame);
  return {range.Max - range.Min, (range.Min + range.Max) / 2};
}

void ChooseWindow(const TImageRequestInfo& request, const TZRDicomImage& image,
                  const ImageFrame& frame, Presentation& presentation) {
  const auto set = [&](const WindowLevel& window) {
    presentation.WindowWidth = window.Width;
    presentation.WindowCenter = window.Center;
  };
  const auto set_valid = [&](const WindowLevel& window) {
    set(ValidateWindowWidthAndCenter(GetWindowLimits(frame), window, /*clamped=*/false));
  };

  // What suits gray values would spoil colors; those take only a window that was made for them.
  const bool is_chosen_for_user =
      request.ApplyWLPreset || request.ApplyDefaultPreset || request.UseDefaultWindowLevelValues;
  if (frame.SamplesPerPixel > 1 && is_chosen_for_user) return;

  if (request.ApplyWLPreset && !request.ApplyDefaultPreset) {
    set_valid(PresetWindow(request, image));
  } else if (request.UseDefaultWindowLevelValues && !request.ApplyWLPreset) {
    if (presentation.WindowWidth > 0) {
      if (!presentation.VOILUT.HasData()) {
        set_valid({presentation.WindowWidth, presentation.WindowCenter});
      }
    } else {
      set(WholeWindow(frame));
    }
  } else if (request.ApplyDefaultPreset) {
    if (boost::iequals(request.DefaultPresetName, "default")) {
      return RestoreWindow(request, image, presentation);
    }
    // What is there already stays for names that nobody knows.
    if (!boost::iequals(request.DefaultPresetName, "auto")) return;
    const auto found = FindAutoWindow(frame, image.SeriesAttribute.Modality(), presentation.Inverse,
                                      Configuration().System().ProcessMGSpecific.GetValue());
    if (found) set(*found);
  } else {
    set_valid({request.WindowWidth, request.WindowCenter});
  }
}

}  // namespace station
