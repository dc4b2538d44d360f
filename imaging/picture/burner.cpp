#include "imaging/picture/burner.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "data/dicomtypes/dicom_codes.h"
#include "data/dicomtypes/dicom_errors.h"
#include "dcmtk/dcmdata/dcpxitem.h"
#include "dcmtk/dcmdata/dctk.h"
#include "dicom/pstate/window.h"
#include "dicomlib/pstate/lookup_table.h"
#include "foundation/config/compression_settings.h"
#include "foundation/config/config_main.h"
#include "foundation/log.h"
#include "imaging/modality_map.h"
#include "imaging/picture/picture.h"
#include "imaging/picture/turned_frame.h"
#include "imaging/read_frame.h"
#include "imaging/sharpness_palette.h"
#include "imaging/stored_grays.h"
#include "imaging/stored_presentation.h"

namespace station {
namespace {

constexpr DcmTagKey kPhotometricInterpretation{0x0028, 0x0004}, kWindowCenter{0x0028, 0x1050},
    kWindowWidth{0x0028, 0x1051}, kWindowExplanation{0x0028, 0x1055},
    kVOILUTSequence{0x0028, 0x3010}, kPresentationLUTShape{0x2050, 0x0020};
constexpr char kBurnedIn[] = "BURNED IN";

int CountFrames(const TZRDicomImage& image) {
  return std::max(image.ImageAttribute.NumberOfFrames(), 1);
}

bool CanBurn(const TZRDicomImage& image) {
  const TZRImageAttribute& attribute = image.ImageAttribute;
  const int bits = attribute.GetTagUint16({0x0028, 0x0100});
  const bool has_deep_color = bits > 8 && attribute.IsColor() &&
                              attribute.GetTagStr(kPhotometricInterpretation) != "PALETTE COLOR";
  const bool can_burn = !IsVideoTransferSyntax(image.TransferSyntax()) &&
                        attribute.ContainsImagePixels() && (bits == 8 || bits == 16) &&
                        !has_deep_color && attribute.BitsStored() != 1;
  if (!can_burn) {
    LogMsgFmt("TZRPictureBurner - Nothing can be burnt into %s",
              image.SeriesObjectAttribute.SOPInstanceUID());
  }
  return can_burn;
}

// Texts must stay legible when a large image is shown on a screen.
double FontSizeFactor(TPoint size) {
  constexpr TPoint kScreen{800, 600};
  if (size.X <= kScreen.X || size.Y <= kScreen.Y) return 1;
  return std::min(double(size.X) / kScreen.X, double(size.Y) / kScreen.Y);
}

// Viewers write a direction at the middle of the upper edge, in letters of their own size.
void KeepOffDirection(Canvas&, const Viewport&, TAnnotationCalc& texts) {
  const TPoint letter = texts.Measure("A");
  const int middle = texts.Picture().X / 2;
  texts.Reserve({middle - letter.X, 0, middle + letter.X, 2 * letter.Y});
}

// Lest the state keeps to an image that is no longer what it was.
struct Detaching {
  TZRPSAttribute& State;
  ~Detaching() { State.DetachImage(); }
};

// Whether the bits of an overlay lie within the image's samples, which burning replaces.
bool IsEmbedded(const TZROverlayAttribute& overlay) {
  return !overlay.TagExists({overlay.Group, 0x3000});
}

// A frame as it is burnt.
struct BurntFrame {
  std::vector<std::uint8_t> Damaged;  // a compressed one that can't be read, and stays as it is
  Presentation Shown;
  bool HasWindow = true;  // otherwise all of its values are shown
  WindowLimits Limits;
  NativePicture Picture;
  bool IsChanged = false;
};

BurntFrame DrawFrame(const std::shared_ptr<TZRDicomImage>& image, int number,
                     const std::shared_ptr<TZRDicomPS>& state,
                     const TZRSpineLabelingRepository* spine_labels) {
  const TZRImageAttribute& attribute = image->ImageAttribute;
  const auto frame = ReadImageFrame(*image, number);
  const Detaching detaching{state->PSAttribute};
  TZRPicture picture(nullptr, image, number, state, frame);

  BurntFrame burnt{.Limits = GetWindowLimits(*frame)};
  Presentation& shown = burnt.Shown;
  shown = StoredPresentation(state->PSAttribute)
              .Read(image->SeriesObjectAttribute.SOPInstanceUID(), number, *frame,
                    DefaultPresentation(*image, number));
  burnt.HasWindow = shown.WindowWidth > 0;
  const PaletteOptions options = RenderOptionsBySettings().Palette;
  if (!shown.VOILUT.HasData()) ValidateVOILUT(*frame, shown, options);
  if (options.AutoApplySIGMOIDForGEMammo && frame->SuggestsSigmoid &&
      shown.VOILUTFunction.empty()) {
    shown.VOILUTFunction = "SIGMOID";
  }
  // The grays are spread for a straight window then.
  if (shown.SharpnessDegree != 0) {
    const bool is_negative = IsNegative(*frame, shown);
    shown.VOILUT = {};
    if (IsNegative(*frame, shown) != is_negative) shown.Inverse = !shown.Inverse;
    if (!shown.VOILUTFunction.empty()) shown.VOILUTFunction = "LINEAR";
    CutWindowToTable(*frame, shown);
  }

  const TPoint size = TurnedSize(*image, shown);
  picture.Show.Alignment = plCenter;
  picture.Show.DrawTexts = false;
  const bool has_drawings = spine_labels || std::ranges::any_of(image->Overlays(), IsEmbedded);
  picture.Show.DrawOverlays = has_drawings;
  picture.Show.FontSizeFactor = FontSizeFactor({attribute.Columns(), attribute.Rows()});
  if (spine_labels) {
    picture.Show.Painters =
        SpineLabelPainters(*spine_labels, *image, number, picture.Show.FontSizeFactor);
    picture.Show.Painters.push_back(KeepOffDirection);  // the last one comes first
  }
  burnt.Picture = {.PhotometricInterpretation = attribute.PhotometricInterpretation(),
                   .Columns = size.X,
                   .Rows = size.Y,
                   .SamplesPerPixel = frame->SamplesPerPixel,
                   .BitsAllocated = frame->BitsAllocated,
                   .BitsStored = frame->HighBit + 1,
                   .HighBit = frame->HighBit,
                   .PixelRepresentation = frame->IsSigned,
                   .Pixels = picture.RenderOwnPixels(size, /*image_only=*/!has_drawings)};
  burnt.IsChanged = IsTurned(shown) || !std::ranges::equal(burnt.Picture.Pixels, frame->Bytes());
  return burnt;
}

// Null where the pixels aren't compressed.
DcmPixelSequence* CompressedFrames(const DicomFile& file) {
  DcmElement* element = nullptr;
  DCMGetDICOMDataset(file.Handle())->findAndGetElement(::DcmTagKey(0x7FE0, 0x0010), element);
  auto* const pixels = dynamic_cast<DcmPixelData*>(element);
  if (!pixels) return nullptr;
  E_TransferSyntax syntax = EXS_Unknown;
  const DcmRepresentationParameter* parameter = nullptr;
  pixels->getOriginalRepresentationKey(syntax, parameter);
  DcmPixelSequence* frames = nullptr;
  pixels->getEncapsulatedRepresentation(syntax, parameter, frames);
  return frames;
}

// Empty where there are none.
std::vector<std::uint8_t> CompressedBytes(const TZRDicomImage& image, int frame) {
  const DicomFile still(DCMNewStillImage(image.File()->Handle(), frame + 1));
  DcmPixelSequence* const frames = still.Handle() ? CompressedFrames(still) : nullptr;
  DcmPixelItem* stored = nullptr;
  Uint8* bytes = nullptr;
  if (!frames || frames->getItem(stored, 1).bad() || stored->getUint8Array(bytes).bad()) return {};
  return {bytes, bytes + stored->getLength()};
}

bool IsDamaged(const BurntFrame& frame) {
  return !frame.Damaged.empty();
}

// A frame that can't be read goes with one that can, but stays as it is.
std::vector<BurntFrame> DrawFrames(const std::shared_ptr<TZRDicomImage>& image,
                                   std::span<const std::shared_ptr<TZRDicomPS>> states,
                                   const TZRSpineLabelingRepository* spine_labels) {
  std::shared_ptr<TZRDicomPS> none;
  std::vector<BurntFrame> frames;
  for (const auto& state : states) {
    if (!state && !none) none = TZRDicomPS::CreateFromImage(*image);
    const int number = static_cast<int>(frames.size());
    try {
      frames.push_back(DrawFrame(image, number, state ? state : none, spine_labels));
    } catch (const EInvalidDICOM&) {
      frames.push_back({.Damaged = CompressedBytes(*image, number)});
      if (!IsDamaged(frames.back())) throw;
    }
  }
  const auto readable = std::ranges::find_if_not(frames, IsDamaged);
  if (readable == frames.end()) throw EInvalidDICOM("Image does not contain valid data");
  for (BurntFrame& frame : frames) {
    if (IsDamaged(frame))
      frame = {std::exchange(frame.Damaged, {}), readable->Shown, readable->HasWindow,
               readable->Limits, readable->Picture};
  }
  return frames;
}

void PutBack(const std::vector<std::uint8_t>& bytes, std::size_t frame, TZRDicomImage& image) {
  DcmPixelSequence* const frames = bytes.empty() ? nullptr : CompressedFrames(*image.File());
  DcmPixelItem *table = nullptr, *place = nullptr;
  if (!frames || frames->getItem(table, 0).bad() || frames->getItem(place, frame + 1).bad()) return;
  place->putUint8Array(bytes.data(), bytes.size());
  table->putUint8Array(nullptr, 0);  // others lie elsewhere now
}

void RemoveOverlay(TDicomInfo& dataset, std::uint16_t group) {
  for (const std::uint16_t element : {0x0010, 0x0011, 0x0015, 0x0022, 0x0040, 0x0045, 0x0050,
                                      0x0051, 0x0100, 0x0102, 0x1500, 0x3000}) {
    dataset.RemoveTag({group, element});
  }
}

// All of them at once, since the first one of another size takes the place of all.
void StoreFrames(TZRDicomImage& image, std::vector<BurntFrame>& frames) {
  const int syntax = image.TransferSyntax();
  // A new image would get these beside its pixels.
  struct Kept {
    DcmTagKey Tag;
    bool Exists;
    std::string Value;
  };
  TDicomInfo& dataset = image.DicomInfo();
  // Where the old samples held a drawing, the new ones may hold the image.
  for (const TZROverlayAttribute& overlay : image.Overlays()) {
    if (IsEmbedded(overlay)) RemoveOverlay(dataset, overlay.Group);
  }
  std::vector<Kept> kept;
  for (const DcmTagKey tag : {kWindowCenter, kWindowWidth, DcmTagKey{0x0028, 0x1052},
                              DcmTagKey{0x0028, 0x1053}, DcmTagKey{0x0028, 0x1054}}) {
    kept.push_back({tag, dataset.TagExists(tag), dataset.GetTagStr(tag)});
  }
  // Uncompressed at first: then all cores can compress them.
  const CompressionOptions plain{.TransferSyntaxUID =
                                     GetTransferSyntaxUID(QUENNIC_SYNTAX_EXPLICIT)};
  for (std::size_t i = 0; i < frames.size(); ++i) {
    image.WriteFrame(static_cast<int>(i), frames[i].Picture, plain);
    frames[i].Picture.Pixels = {};
  }
  for (const Kept& each : kept) {
    each.Exists ? dataset.SetTagStr(each.Tag, each.Value) : dataset.RemoveTag(each.Tag);
  }

  auto& settings = Configuration().Compression();
  image.ForceCompressionChange({.TransferSyntaxUID = GetTransferSyntaxUID(syntax),
                                .JPEGQuality = settings.JPEGQuality.GetValue(),
                                .JP2CompRatio = settings.JP2CompRatio.GetValue()});
  if (image.TransferSyntax() != syntax) image.Compress({});  // there are some we only read
  for (std::size_t i = 0; i < frames.size(); ++i) PutBack(frames[i].Damaged, i, image);
}

// Makes the table that is seen the only one that the image offers for a frame, without a window
// that others would take instead. The image's own one stays as it is until it is moved. Returns
// false for a table that no image can have, if a window shows nearly the same.
bool OfferTable(TZRImageAttribute& image, int frame, const BurntFrame& burnt) {
  const Presentation& shown = burnt.Shown;
  const TLUTSequence& table = shown.VOILUT;
  Presentation unmoved;
  unmoved.UseVOILUT(image.VOILUTSequence(frame));
  const bool is_own = unmoved.VOILUT.HasData() && unmoved.VOILUT.Entries() == table.Entries() &&
                      unmoved.WindowCenter == shown.WindowCenter &&
                      unmoved.WindowWidth == shown.WindowWidth;
  const double steps = std::rint(shown.WindowWidth);
  if (is_own) return true;
  const bool falls = table.Entries().back() < table.Entries().front();
  if (!(steps >= 1) || IsFineForTable(steps, image.Rescale(frame).Slope)) return falls;

  // Where an image has no values below 0, others take a table that begins there for one that begins
  // very high.
  const bool has_negatives = burnt.Limits.MinCenter < 0;
  const double low = std::rint(shown.WindowCenter - steps / 2), high = low + steps;
  const double first = std::max(low, has_negatives ? -32768.0 : 0.0);
  const double last = std::min(high, 65535.0);
  const bool is_cut = last < high && burnt.Limits.MaxCenter > last;
  if (is_cut || first >= last || last - first > 65535 || (has_negatives && first > 32767)) {
    return falls;
  }
  quennic::LookupTable seen;
  seen.descriptor = {static_cast<std::uint16_t>(last - first + 1),  // 0 is 65536
                     static_cast<std::uint16_t>(static_cast<std::int32_t>(first)), table.LUTBits};
  seen.maps_from_signed = first < 0;
  seen.explanation = kBurnedIn;
  for (double value = first; value <= last; ++value) {
    const double place = (value - low) * (table.LUTEntries() - 1) / steps;
    seen.data.push_back(table.At(table.LUTMinPixel + std::llrint(place)));
  }
  // Stations like this one take them for black and white.
  seen.data.front() = table.Entries().front();
  seen.data.back() = table.Entries().back();
  TDicomInfo voi = image.Groups().Write(macro::kFrameVOILUT, frame);
  for (const DcmTagKey tag : {kVOILUTSequence, kWindowCenter, kWindowWidth, kWindowExplanation}) {
    voi.RemoveTag(tag);
  }
  seen.write(*voi.AppendItem(kVOILUTSequence));
  return true;
}

// Makes what is seen the first window that the image offers for a frame.
void OfferWindow(TZRImageAttribute& image, int frame, const BurntFrame& burnt) {
  const Presentation& shown = burnt.Shown;
  if (image.IsColor()) return;
  if (shown.VOILUT.HasData() && OfferTable(image, frame, burnt)) return;
  if (shown.WindowWidth <= 0) return;
  if (!shown.VOILUTFunction.empty() && shown.VOILUTFunction != image.VOILUTFunction(frame)) {
    image.SetVOILUTFunction(frame, shown.VOILUTFunction);
  }
  TDicomInfo voi = image.Groups().Write(macro::kFrameVOILUT, frame);
  std::vector<double> centers = voi.GetTagFloatArray(kWindowCenter),
                      widths = voi.GetTagFloatArray(kWindowWidth);
  std::vector<std::string> names = voi.GetTagStrArray(kWindowExplanation);
  if (centers.size() < 2 || widths.size() != centers.size() || names.size() < 2) {
    centers.clear(), widths.clear(), names.clear();
  }
  centers.insert(centers.begin(), shown.WindowCenter);
  widths.insert(widths.begin(), shown.WindowWidth);
  names.insert(names.begin(), kBurnedIn);
  SetExactWindow(image, frame, centers, widths);
  voi.SetTagStr(kWindowExplanation, JoinValues(names));
  // The image's own table would take the place of the window.
  voi.RemoveTag(kVOILUTSequence);
  image.RemoveTag(kVOILUTSequence);
}

// Others would show most of a film black or white in the values of a single frame.
void ShowValuesOfAll(const std::vector<BurntFrame>& frames, Presentation& shown) {
  double low = shown.WindowCenter - shown.WindowWidth / 2, high = low + shown.WindowWidth;
  for (const BurntFrame& frame : frames) {
    if (frame.HasWindow) continue;
    const double half = frame.Shown.WindowWidth / 2;
    low = std::min(low, frame.Shown.WindowCenter - half);
    high = std::max(high, frame.Shown.WindowCenter + half);
  }
  shown.WindowCenter = (low + high) / 2;
  shown.WindowWidth = high - low;
}

// An image is inverted as a whole. A frame that is seen the other way holds its negative in the
// window instead, and what is black in every window is white.
void MakeNegative(const ImageFrame& frame, const Presentation& window, NativePicture& picture) {
  const std::int32_t least = frame.MinStored(), most = frame.MaxStored();
  const double sum = window.WindowWidth > 0
                         ? 2 * ModalityMap(frame).Stored(window.WindowCenter - 0.5)
                         : least + most;
  const auto negate = [&]<class Value>(Value) {
    for (std::size_t i = 0; i < picture.Pixels.size(); i += sizeof(Value)) {
      Value value;
      std::memcpy(&value, &picture.Pixels[i], sizeof value);
      const bool is_end = value == least || value == most;
      value = static_cast<Value>(is_end ? least + most - value
                                        : std::clamp<double>(std::rint(sum - value), least, most));
      std::memcpy(&picture.Pixels[i], &value, sizeof value);
    }
  };
  if (frame.BitsAllocated == 8) {
    frame.IsSigned ? negate(std::int8_t()) : negate(std::uint8_t());
  } else {
    frame.IsSigned ? negate(std::int16_t()) : negate(std::uint16_t());
  }
}

// What lies over the image beside its pixels, and now is in them or would lie elsewhere.
void RemoveCovers(TZRDicomImage& image, bool is_turned) {
  TDicomInfo& dataset = image.DicomInfo();
  for (const std::uint16_t element :
       {0x1600, 0x1602, 0x1604, 0x1606, 0x1608, 0x1610, 0x1612, 0x1620, 0x1622, 0x1624}) {
    dataset.RemoveTag({0x0018, element});  // its shutter
  }
  if (!is_turned) return;
  for (const TZROverlayAttribute& overlay : image.Overlays()) RemoveOverlay(dataset, overlay.Group);
}

// Whether low values are white.
void SetInverse(TZRDicomImage& image, bool inverse) {
  TZRImageAttribute& attribute = image.ImageAttribute;
  if (attribute.IsColor()) return image.DicomInfo().RemoveTag(kPresentationLUTShape);
  if (inverse == (attribute.PresentationLUTShape() == "INVERSE")) return;
  attribute.SetTagStr(kPhotometricInterpretation, inverse ? "MONOCHROME1" : "MONOCHROME2");
  attribute.SetPresentationLUTShape(inverse ? "INVERSE" : "IDENTITY");
}

}  // namespace

bool TZRPictureBurner::BurnFilter(const TZRFilterInfo& filter) {
  if (!CanBurn(*image_)) return false;
  const auto state = TZRDicomPS::CreateFromImage(*image_);
  state->PSAttribute.AddFilter(filter);
  std::vector<BurntFrame> frames =
      DrawFrames(image_, std::vector(CountFrames(*image_), state), nullptr);
  if (std::ranges::none_of(frames, &BurntFrame::IsChanged)) return false;
  StoreFrames(*image_, frames);
  image_->SetNewCreationDateTime();
  return true;
}

bool TZRPictureBurner::Burn(std::span<const std::shared_ptr<TZRDicomPS>> states,
                            const TZRSpineLabelingRepository& spine_labels) {
  if (states.size() != std::size_t(CountFrames(*image_))) {
    throw std::invalid_argument("There is a presentation state for each frame, or null");
  }
  const auto has_state = [](const auto& state) { return state != nullptr; };
  const auto first_state = std::ranges::find_if(states, has_state);
  if (!CanBurn(*image_) ||
      (first_state == states.end() && SpineLabelPainters(spine_labels, *image_, 0).empty())) {
    return false;
  }

  std::vector<BurntFrame> frames = DrawFrames(image_, states, &spine_labels);
  std::vector<Presentation> shown;
  for (const BurntFrame& frame : frames) {
    shown.push_back(frame.Shown);
    if (TurnedSize(*image_, shown.back()) != TurnedSize(*image_, shown.front())) {
      throw EInvalidDICOM("Frames that are turned to unequal sizes can't be burnt into one image");
    }
  }

  // Most images have one window for all frames; what somebody chose counts.
  TZRImageAttribute& attribute = image_->ImageAttribute;
  std::size_t leading = 0;
  while (leading < frames.size() && (!states[leading] || IsDamaged(frames[leading]))) ++leading;
  if (leading == frames.size()) leading = 0;
  const bool has_window = attribute.WindowWidth(0).front() > 0;
  if (!attribute.Groups().IsEnhanced() && !frames[leading].HasWindow) {
    ShowValuesOfAll(frames, frames[leading].Shown);
  }
  for (std::size_t i = 0; i < frames.size(); ++i) {
    const bool is_told = attribute.Groups().IsEnhanced() || i == leading;
    if (is_told && (states[i] || !has_window)) {
      OfferWindow(attribute, static_cast<int>(i), frames[i]);
    }
  }
  // Frames that nobody has inverted keep all their values.
  const bool was_inverse = attribute.PresentationLUTShape() == "INVERSE";
  const bool is_inverse =
      (std::ranges::count(shown, was_inverse, &Presentation::Inverse) > 0) == was_inverse;
  for (std::size_t i = 0; i < frames.size(); ++i) {
    if (shown[i].Inverse == is_inverse || attribute.IsColor() || IsDamaged(frames[i])) continue;
    const Presentation& window = frames[attribute.Groups().IsEnhanced() ? i : leading].Shown;
    MakeNegative(*ReadImageFrame(*image_, static_cast<int>(i)), window, frames[i].Picture);
    frames[i].IsChanged = true;
  }
  if (std::ranges::any_of(frames, &BurntFrame::IsChanged)) {
    TurnDescription(*image_, shown);
    RemoveCovers(*image_, std::ranges::any_of(shown, IsTurned));
    StoreFrames(*image_, frames);
  }
  SetInverse(*image_, is_inverse);
  image_->SetNewCreationDateTime();
  return true;
}

void SetExactWindow(TZRImageAttribute& image, int frame, const std::vector<double>& centers,
                    const std::vector<double>& widths) {
  image.SetWindow(frame, centers, widths);
  // Of a plain window others leave out half a value at both ends, which may be all that there is.
  constexpr double kNarrow = 2;
  if (widths.front() >= kNarrow || image.VOILUTFunction(frame) == "SIGMOID") return;
  image.SetVOILUTFunction(frame, "LINEAR_EXACT");
  image.Groups().Write(macro::kFrameVOILUT, frame).SetTagFloatArray(kWindowWidth, widths);
}

}  // namespace station
