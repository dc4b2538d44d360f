#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "imaging/picture/picture_icons.h"
#include "imaging/picture/picture_texts.h"
#include "imaging/presentation_entity.h"
#include "imaging/spine_labels.h"
#include "imaging/stored_presentation.h"
#include "platform/exported.h"

namespace station {

// Draws more over a picture. Its texts find room among those that stand there already.
using Painter = std::function<void(Canvas&, const Viewport&, TAnnotationCalc&)>;

// What lies over an image, from the bottom to the top. The screen and the pictures for front ends
// are drawn alike.
struct Overlays {
  std::vector<const Layers*> Marks;        // shutters, then what people drew and wrote
  bool Selection = false;                  // with frames and handles of those that are selected
  const PictureIcons* Icons = nullptr;     // null: none
  std::string TopText;                     // in the middle of the upper edge, where it has room
  const PictureTexts* Texts = nullptr;     // null: none
  std::vector<TFloat64Rect> Covered;       // where a front end writes texts on the picture
  std::vector<const Layers*> ExtraLayers;  // of other parts of the station
  const Bitmap* ScoutThumbnail = nullptr;  // in the bottom right corner; null: none
  std::vector<Painter> Painters;           // the last one first

  bool IsEmpty() const;
};

// Draws them on a picture with colors, which the viewport describes.
void DrawOverlays(const Overlays& overlays, const ShownImage& image, Viewport viewport,
                  Bitmap& bitmap);

// Stores what marks measure, for other viewers: the texts keep off each other and other figures, as
// they do in the picture.
void StoreMeasurements(const Layers& marks, Viewport viewport);

// Writes the labels that an image's spine has, if it has any, while users want to see what people
// drew. The image must stay meanwhile. Crosses and arrows grow with the picture's fonts unless
// `zoom` gives them a size of their own.
VEXDRA_EXPORTED std::vector<Painter> SpineLabelPainters(const TZRSpineLabelingRepository& labels,
                                                        const TZRDicomImage& image, int frame,
                                                        double zoom = 0);

// How users want their pictures, by the settings of the station.
RenderOptions RenderOptionsBySettings();

// A frame that was drawn, with the presentation state whose marks are to go over it. Without one,
// nothing is measured.
struct DrawnFrame {
  const TZRDicomImage& Image;
  int Number;
  std::shared_ptr<const ImageFrame> Pixels;
  const StoredPresentation* Stored;
};

// What has to be known to draw over the picture that the entity has just made of the frame: where
// places of the image lie in it, the font, and what a pixel measures. Places of marks may count in
// `marked_area`.
Viewport ViewportBySettings(const DrawnFrame& frame, const TZRPresentationEntity& entity,
                            const std::optional<TFloat64Rect>& marked_area,
                            const OutputArea& output);

}  // namespace station
