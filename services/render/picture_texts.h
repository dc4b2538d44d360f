#pragma once

#include "imaging/layers/layer.h"
#include "services/render/render_image.h"

namespace station {

// A picture, as far as the texts around it tell of it.
struct ShownImage {
  const LoadedImage& Loaded;
  const TImageRequestInfo& Request;
  const Presentation& Shown;
  TZRPresentationAlignment Alignment = plCenter;
};

// Whether the picture is to have texts of its own.
bool WantsTexts(const TImageRequestInfo& request);

// Writes what the station tells of an image around it: the texts of its templates, the ruler, and
// the letters of the patient's directions.
void DrawTexts(const ShownImage& image, const Viewport& viewport, Bitmap& bitmap);

// Lists them for front ends, which write them on a picture of their own size.
void ListTexts(const ShownImage& image, const TextFont& font, RenderedImage& result);

}  // namespace station
