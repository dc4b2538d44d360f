/*
 * Checks that ChooseWindow replaces the window a presentation state has brought, 200 wide, by that
 * of the image when the default preset is asked for.
 */
#include "services/images/window_choice.h"

#include <gtest/gtest.h>

#include "dicom/factory.h"

namespace station {
namespace {

TEST(WindowChoice, TheWindowOfAStateGoesWhenThatOfTheImageIsWanted) {
  const auto image =
      std::dynamic_pointer_cast<TZRDicomImage>(CreateEmptyDicomObject("1.2.840.10008.5.1.4.1.1.2"));
  TImageRequestInfo request;
  request.ApplyDefaultPreset = true;
  request.DefaultPresetName = "Default";
  // The 0 comes first, as a window once set stays in the image for the next round.
  for (const double width : {0, 350}) {  // an image without a window shows all values
    if (width > 0) image->ImageAttribute.SetWindow(0, {40}, {width});
    Presentation presentation{.WindowCenter = 300, .WindowWidth = 200};
    ChooseWindow(request, *image, ImageFrame(), presentation);
    EXPECT_EQ(presentation.WindowWidth, width);
  }
}

}  // namespace
}  // namespace station
