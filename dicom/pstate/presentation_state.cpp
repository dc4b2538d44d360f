#include "dicom/pstate/presentation_state.h"

#include <algorithm>
#include <charconv>
#include <utility>

#include "dicom/derived_uid.h"
#include "dicom/factory.h"
#include "dicom/image/image.h"
#include "dicomlib/pstate/presentation_state.h"

namespace station {
namespace {

const DicomClass<TZRDicomPS> presentation_state{"1.2.840.10008.5.1.4.1.1.11.1"};

constexpr DcmTagKey kReferencedSeries{0x0008, 0x1115};
constexpr DcmTagKey kReferencedImages{0x0008, 0x1140};
constexpr DcmTagKey kPresentationLUT{0x2050, 0x0010};
constexpr DcmTagKey kPresentationLUTShape{0x2050, 0x0020};

std::vector<int> FramesOf(const TDicomInfo& image) {
  std::vector<int> frames;
  for (const std::string& text : image.GetTagStrArray({0x0008, 0x1160})) {
    int& frame = frames.emplace_back(0);  // stays for what is no number
    std::from_chars(text.data(), text.data() + text.size(), frame);
  }
  return frames;
}

// What a presentation state asks of an image that it names.
std::unique_ptr<DcmItem> SliceLike(DcmItem& model, const TImageReferenceInfo& slice) {
  const ::DcmTagKey geometry[] = {{0x0028, 0x0010}, {0x0028, 0x0011}, {0x0028, 0x0030},
                                  {0x0018, 0x2010}, {0x0018, 0x1164}, {0x0028, 0x0034}};
  auto dataset = std::make_unique<DcmItem>();
  for (const ::DcmTagKey& tag : geometry) {
    if (model.tagExists(tag)) model.findAndInsertCopyOfElement(tag, dataset.get());
  }
  const std::pair<::DcmTagKey, const std::string&> names[] = {
      {{0x0008, 0x0016}, slice.SOPClassUID},
      {{0x0008, 0x0018}, slice.SOPInstanceUID},
      {{0x0020, 0x000D}, slice.StudyUID},
      {{0x0020, 0x000E}, slice.SeriesUID}};
  for (const auto& [tag, uid] : names) dataset->putAndInsertString(tag, uid.c_str());
  return dataset;
}

constexpr quennic::Shutter kShapes[] = {quennic::Shutter::Rectangular, quennic::Shutter::Circular,
                                        quennic::Shutter::Polygonal};

// Those that a state of the image begins with.
quennic::Shutters ShuttersOf(DcmItem& image) {
  quennic::Shutters shutters;
  shutters.read(image);
  return shutters;
}

bool IsReferenced(const quennic::TPresentationState& state, const TZRDicomImage& image,
                  int frame_number) {
  const auto* found =
      state.references.findImageReference(image.SeriesObjectAttribute.SOPInstanceUID());
  return found && (frame_number == 0 || found->appliesToFrame(frame_number));
}

}  // namespace

std::string FormatLabel(std::string_view name) {
  std::string label = FormatDicomCS(name);
  return label.empty() ? "BLANK" : label;
}

TZRPSAttribute::TZRPSAttribute(std::shared_ptr<DicomFile> file)
    : TZRPSDisplayAttributes(std::move(file)),
      on_modified_(File()->OnModified.Hook([this] { OnChange.Fire(change_); })),
      before_change_(File()->BeforeChange.Hook([this] {
        if (!is_updating_) KeepLastChange();
      })) {}

TZRPSAttribute::~TZRPSAttribute() = default;

std::vector<TImageReferenceInfo> TZRPSAttribute::ImageReferences() const {
  Write();
  std::vector<TImageReferenceInfo> references;
  const std::string study_uid = GetTagStr({0x0020, 0x000D});
  for (std::uint32_t i = 0; DcmItem* series_item = GetTagSQ(kReferencedSeries, i); ++i) {
    const TDicomInfo series(File(), series_item);
    for (std::uint32_t j = 0; DcmItem* image_item = series.GetTagSQ(kReferencedImages, j); ++j) {
      const TDicomInfo image(File(), image_item);
      references.push_back({.StudyUID = study_uid,
                            .SeriesUID = series.GetTagStr({0x0020, 0x000E}),
                            .SOPClassUID = image.GetTagStr({0x0008, 0x1150}),
                            .SOPInstanceUID = image.GetTagStr({0x0008, 0x1155}),
                            .Frames = FramesOf(image)});
    }
  }
  return references;
}

void TZRPSAttribute::AddNewImageReference(TZRDicomImage& image, int frame) {
  const bool is_film = image.ImageAttribute.NumberOfFrames() > 1;
  DcmItem* const dataset = image.DicomInfo().Dataset();
  AddImageReferences({&dataset, 1}, is_film ? static_cast<std::uint32_t>(frame + 1) : 0);
}

void TZRPSAttribute::AddNewImageReferences(std::span<const TImageReferenceInfo> images) {
  DcmItem& model = *Attached().DicomInfo().Dataset();
  std::vector<std::unique_ptr<DcmItem>> slices;
  std::vector<DcmItem*> datasets;
  for (const TImageReferenceInfo& image : images) {
    slices.push_back(SliceLike(model, image));
    datasets.push_back(slices.back().get());
  }
  AddImageReferences(datasets, 0);
}

void TZRPSAttribute::AddImageReferences(std::span<DcmItem* const> images, std::uint32_t frame) {
  State();  // finds the shutter that its image came with
  const auto own = image_shutters_;
  EditForGood([&](quennic::TPresentationState& state) {
    for (DcmItem* image : images) {
      // The edges of one X-ray would hide what matters on another. What the user has drawn stays.
      for (const quennic::Shutter shape : kShapes) {
        if (own && own->shareShape(shape, state.shutters) &&
            !own->shareShape(shape, ShuttersOf(*image))) {
          state.shutters.removeShutter(shape);
        }
      }
      const auto text = [image](const ::DcmTagKey& tag) {
        OFString value;
        image->findAndGetOFString(tag, value);
        return std::string(value.c_str());
      };
      const quennic::ImageFrame added{.sop_class_uid = text({0x0008, 0x0016}),
                                      .sop_instance_uid = text({0x0008, 0x0018}),
                                      .frame = frame};
      const std::string study = text({0x0020, 0x000D}), series = text({0x0020, 0x000E});
      if (state.fastAddImageReference(*image, study.c_str(), series.c_str(), added).bad()) {
        throw EPSException("Cannot add image reference to presentation state");
      }
    }
  });
  // Pictures of these images show what is meant for all now.
  OnChange.Fire(own ? PSChange::Objects : PSChange::Display);
}

void TZRPSAttribute::DeleteImageReference(TZRDicomImage& image) {
  if (!is_updating_) KeepLastChange();
  SettleTableWindows(*State(), *this);
  if (State()->deleteImageReference(*image.DicomInfo().Dataset()).bad()) {
    throw EPSException("Image reference removal failed.");
  }
  hung_.erase(image.SeriesObjectAttribute.SOPInstanceUID());
  SetModified(PSChange::Objects);
}

void TZRPSAttribute::EditForGood(const std::function<void(quennic::TPresentationState&)>& edit) {
  edit(*State());
  unwritten_ = true;
  if (!revisions_) return;
  for (const TZRDicomPSRevision& revision : revisions_->All()) {
    DcmItem& dataset = *DCMGetDICOMDataset(revision.Data->Handle());
    quennic::TPresentationState state;
    state.read(dataset, /*strict=*/false);
    state.takes_vois_from_images = revision.TakesWindows;
    edit(state);
    state.writeInPlace(dataset, /*replace_sop_instance_uid=*/false);
  }
}

void TZRPSAttribute::AttachImage(std::shared_ptr<TZRDicomImage> image, int frame) {
  if (image == image_ && frame == frame_) return;
  image_ = std::move(image);
  frame_ = frame;
  if (state_) Attach();
}

void TZRPSAttribute::DetachImage() {
  image_.reset();
  if (state_) state_->detachImage();
}

const std::shared_ptr<quennic::TPresentationState>& TZRPSAttribute::State() const {
  if (!state_) {
    state_ = std::make_shared<quennic::TPresentationState>();
    ReadPresentationState(*Dataset(), *state_);
    Attach();
  }
  return state_;
}

void TZRPSAttribute::Attach() const {
  if (!image_) return;
  DcmItem& dataset = *image_->DicomInfo().Dataset();
  state_->attachImage(dataset, static_cast<std::uint32_t>(frame_ + 1));
  const quennic::Shutters& shutters = state_->shutters;
  if (std::ranges::any_of(kShapes, [&](quennic::Shutter shape) {
        return shutters.haveShutter(shape) && shutters.shareShape(shape, ShuttersOf(dataset));
      })) {
    image_shutters_ = std::make_shared<quennic::Shutters>(ShuttersOf(dataset));
  }
  // A state that doesn't tell leaves the image as it is, and has to tell once it is written.
  if (!unwritten_ && !TagExists(kPresentationLUT) && !TagExists(kPresentationLUTShape)) {
    using Type = quennic::DVPSPresentationLUT::Type;
    const bool inverse = image_->ImageAttribute.PresentationLUTShape() == "INVERSE";
    state_->presentation_lut.setType(inverse ? Type::Inverse : Type::Identity);
  }
}

const TZRDicomImage& TZRPSAttribute::Attached() const {
  if (!image_) throw EPSException("Image is not attached.");
  return *image_;
}

bool TZRPSAttribute::IsForAttached() const {
  const quennic::TPresentationState& state = *State();
  return !image_ || state.references.empty() || IsReferenced(state, *image_, frame_ + 1);
}

void TZRPSAttribute::SetModified(PSChange change) {
  unwritten_ = true;
  Announce(change);
}

void TZRPSAttribute::Announce(PSChange change) {
  if (BeforeEdit) BeforeEdit();
  change_ = change;
  File()->SetModified();
  change_ = PSChange::Display;
}

void TZRPSAttribute::Edit(PSChange change, const char* refusal,
                          const std::function<bool(quennic::TPresentationState&)>& edit) {
  quennic::TPresentationState& state = *State();
  if (!IsForAttached()) {
    throw EPSException(std::string(refusal) + ": it is for other images");
  }
  if (!is_updating_) KeepLastChange();
  if (!edit(state)) throw EPSException(refusal);
  SetModified(change);
}

_TPresentationStateHnd* TZRPSAttribute::Handle() const {
  return reinterpret_cast<_TPresentationStateHnd*>(State().get());
}

void TZRPSAttribute::Change(PSChange change, const char* refusal,
                            const std::function<bool(_TPresentationStateHnd*)>& edit) {
  Edit(change, refusal, [&](auto& state) {
    SettleTableWindows(state, *this);
    return edit(Handle());
  });
}

void TZRPSAttribute::Write() const {
  if (!unwritten_) return;
  // What the state is called may have changed in the data set since the engine read it.
  for (const DcmTagKey tag :
       {DcmTagKey{0x0070, 0x0080}, DcmTagKey{0x0070, 0x0081}, DcmTagKey{0x0070, 0x0082},
        DcmTagKey{0x0070, 0x0083}, DcmTagKey{0x0070, 0x0084}}) {
    state_->attributes.set_text(::DcmTagKey(tag.Group, tag.Element), GetTagStr(tag).c_str());
  }
  if (state_->writeInPlace(*Dataset(), /*replace_sop_instance_uid=*/false).bad()) {
    throw EPSException("Cannot write presentation state data");
  }
  ++File()->Removals;
  unwritten_ = false;
}

TZRDicomPS::TZRDicomPS(std::shared_ptr<DicomFile> file)
    : TZRDicomObject(std::move(file)),
      PSAttribute(File()),
      stored_uid_(SeriesObjectAttribute.SOPInstanceUID()),
      stored_creator_(PSAttribute.PresentationCreatorsName()) {
  PSAttribute.BeforeEdit = [this] { LeaveStoredObject(); };
}

bool TZRDicomPS::HasReference(const TZRDicomImage& image, int frame_number) const {
  return IsReferenced(*PSAttribute.State(), image, frame_number);
}

void TZRDicomPS::Write() const {
  PSAttribute.Write();
  // Other stations refuse a state without a name, or with two, as one with a backslash is.
  const std::string name = PatientAttribute.PatientsName();
  if (name.empty() || name.find('\\') != std::string::npos) {
    DCMSetDICOMTagStr(PSAttribute.Dataset(), 0x0010, 0x0010, "^^^^");
  }
}

void TZRDicomPS::AttributeModified() {
  if (NewOnModification) LeaveStoredObject();
}

void TZRDicomPS::SetAsOld() {
  TZRDicomObject::SetAsOld();
  stored_uid_ = SeriesObjectAttribute.SOPInstanceUID();
  stored_creator_ = PSAttribute.PresentationCreatorsName();
}

void TZRDicomPS::LeaveStoredObject() {
  if (stored_uid_.empty() || SeriesObjectAttribute.SOPInstanceUID() != stored_uid_) {
    // Of several states that were opened with an image, the one worked on last is the newest.
    if (IsNew() && !IsModified()) {
      const SilentChanges silent(*File());
      SetNewCreationDateTime();
      TakeCreationDateTime();
    }
    return;
  }
  const std::string creator = PSAttribute.PresentationCreatorsName();
  SetAsNew();
  const SilentChanges silent(*File());
  if (creator != stored_creator_) PSAttribute.PresentationCreatorsName = creator;
  File()->Modified = true;
}

std::shared_ptr<TZRDicomPS> TZRDicomPS::CreateFromImage(const TZRDicomImage& image) {
  // A state names the study and series of its image. A file that nobody has imported may not tell
  // them; they are those that it would get.
  std::string study = image.StudyAttribute.StudyInstanceUID();
  const std::string series = image.SeriesAttribute.SeriesInstanceUID();
  if (study.empty() || series.empty()) {
    if (study.empty()) study = StudyUIDFromContents(image);
    const auto named = std::dynamic_pointer_cast<TZRDicomImage>(image.Clone());
    named->StudyAttribute.StudyInstanceUID = study;
    named->SeriesAttribute.SeriesInstanceUID = series.empty() ? DerivedUID({study, {}}) : series;
    return CreateFromImage(*named);
  }
  auto file = std::make_shared<DicomFile>(DCMNewDDO());
  _TPresentationStateHnd* state = nullptr;
  if (!TPresentationState_copyFromImage(image.Handle(), file->Handle(), &state)) {
    throw EPSException("Cannot make a dataset from image");
  }
  TPresentationState_delete(state);
  DCMSetDICOMXferEnum(file->Handle(), QUENNIC_SYNTAX_EXPLICIT);
  auto created = std::make_shared<TZRDicomPS>(std::move(file));
  created->SetAsNew();
  return created;
}

void TZRDicomPS::SetAsNewInfo() {
  if (PSAttribute.PresentationLabel().empty()) PSAttribute.PresentationLabel = "UNNAMED";
  TakeCreationDateTime();
  PSAttribute.PresentationCreatorsName = "";  // the user who saves it
  PSAttribute.RemoveTag({0x0070, 0x0086});    // the code of whoever made the state before
}

void TZRDicomPS::TakeCreationDateTime() {
  PSAttribute.PSCreationDate = SeriesObjectAttribute.InstanceCreationDate;
  PSAttribute.PSCreationTime = SeriesObjectAttribute.InstanceCreationTime;
}

}  // namespace station
