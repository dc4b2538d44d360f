// The flat functions on a state as a whole: its objects, its images and its shutters.

#include <algorithm>
#include <iterator>

#include "dcmtk/dcmdata/dcdeftag.h"
#include "dicomlib/data_object.h"
#include "dicomlib/item_access.h"
#include "dicomlib/logging.h"
#include "dicomlib/pstate/ask.h"
#include "dicomlib/pstate/presentation_state.h"

using namespace quennic;

using State = TPresentationState;
using Creation = DcmPresentationState::Creation;

namespace {

// The position in this table is the code that callers pass and receive: "ISO_IR 100" is 1 and
// "ISO_IR 13" is 10. Reordering the entries would change the meaning of codes that callers already
// use.
constexpr const char* kCharacterSets[] = {"",           "ISO_IR 100", "ISO_IR 101", "ISO_IR 109",
                                          "ISO_IR 110", "ISO_IR 148", "ISO_IR 144", "ISO_IR 127",
                                          "ISO_IR 126", "ISO_IR 138", "ISO_IR 13"};
// Equals the number of entries above, one past the last valid code. getCharset relies on that,
// because a failed search ends exactly there; a new table entry therefore needs this number raised
// too.
constexpr std::int32_t kOtherCharacterSet = 11;

const char* text_of(_TPresentationStateHnd* state, const DcmTagKey& tag) {
  return ask(state, [&](State& s) { return s.attributes.text(tag); });
}

// The lambda returns nothing, so the bool comes from ask and says nothing about whether the text
// suits the attribute.
bool set_text(_TPresentationStateHnd* state, const DcmTagKey& tag, const char* text) {
  return ask(state, [&](State& s) { s.attributes.set_text(tag, text); });
}

// The pointer belongs to the string passed in and lasts only until that string changes or dies.
// Pass a string that the state keeps, never a temporary one.
const char* or_null(const std::string& text) {
  return text.empty() ? nullptr : text.c_str();
}

// A new state, which goes when `fill` fails.
template <class Fill>
_TPresentationStateHnd* make_state(Fill fill) {
  // The unique_ptr owns the state while fill runs, so a false result or an exception destroys it.
  // Only after success does release hand it to the caller, who must then give it back through
  // delete or close.
  return call(static_cast<_TPresentationStateHnd*>(nullptr), [&] {
    auto state = std::make_unique<State>();
    return fill(*state) ? reinterpret_cast<_TPresentationStateHnd*>(state.release()) : nullptr;
  });
}

// The pointer to member picks the side, so the four getters for the rectangular shutter share this
// one lookup.
std::int32_t edge(_TPresentationStateHnd* state, std::int32_t Shutters::Edges::*edge) {
  return ask(state, [&](State& s) { return s.shutters.edges().*edge; });
}

// Guards the casts to Shutter below: 0 to 3 pass, while -1 and 4 are turned away before they
// become an enum value.
bool is_shutter(std::int32_t shutter) {
  return shutter >= 0 && shutter < 4;
}

}  // namespace

_TPresentationStateHnd* TPresentationState_new(void) {
  return make_state([](State&) { return true; });
}

_TPresentationStateHnd* TPresentationState_open(_DcmFileFormatHnd* object, bool validate) {
  // The lambda dereferences object, so null has to be turned away first.
  if (!object) return nullptr;
  return make_state(
      [&](State& state) { return state.read(open(*object).dataset(), validate).good(); });
}

// Fills a state that already exists. Unlike open, which discards its new state when reading fails,
// this leaves the caller holding the same handle after a failure.
bool TPresentationState_read(_TPresentationStateHnd* state, _DcmFileFormatHnd* object,
                             bool validate) {
  return call(
      false, [&](State& s, DataObject& o) { return s.read(o.dataset(), validate); }, state, object);
}

void TPresentationState_delete(_TPresentationStateHnd* state) {
  destroy(state);
}

// Does the same as delete, so a handle takes one of the two, not both.
void TPresentationState_close(_TPresentationStateHnd* state) {
  destroy(state);
}

bool TPresentationState_copyFromImage(_DcmFileFormatHnd* image, _DcmFileFormatHnd* target,
                                      _TPresentationStateHnd** state) {
  // Without a place for the handle the new state would have no owner. Once the place is known to
  // exist it is set to null, so that each later failure leaves null there.
  if (!state) return false;
  *state = nullptr;
  if (!image || !target) return false;
  *state = make_state([&](State& created) {
    Dataset& source = open(*image).dataset();
    Dataset& written = open(*target).dataset();
    // The empty braces stand for a default Creation: none of the activation choices that
    // createFromImage offers its callers can be made here.
    if (created.createFromImage(source, {}).bad()) return false;
    // The issuer is copied straight from image to target, and only if the image has one; otherwise
    // the target keeps what it had. This happens before the write, so a failed write can leave the
    // target with the new issuer although no state is returned.
    if (const char* issuer = GetItem(DCM_IssuerOfPatientID, &source))
      PutStringElement(DCM_IssuerOfPatientID, issuer, &written);
    return created.write(written, true).good();
  });
  // The pointer converts to bool: true exactly when a state was made and written to the target.
  return *state;
}

bool TPresentationState_createFromImage(_TPresentationStateHnd* state, DcmItem* image,
                                        int32_t overlay_activation, int32_t voi_activation,
                                        bool curve_activation, bool shutter_activation,
                                        bool presentation_activation, int32_t layering,
                                        const char* ae_title, const char* file_set_id,
                                        const char* file_set_uid) {
  // The three integers are cast to their enums without a range check here, so callers must pass
  // values that the enums define. The location takes its strings by position: AE title, file set
  // ID, file set UID.
  const Creation creation{.overlays = static_cast<OverlayActivation>(overlay_activation),
                          .voi = static_cast<VOIActivation>(voi_activation),
                          .curves = curve_activation,
                          .shutters = shutter_activation,
                          .presentation_lut = presentation_activation,
                          .layering = static_cast<GraphicLayering>(layering),
                          .location = {ae_title, file_set_id, file_set_uid}};
  return call(
      false,
      [&](State& s, DcmItem& i) {
        // Clearing first keeps content of an earlier image out of the new state. The price is that
        // the old content is gone even when createFromImage then fails.
        s.clear();
        return s.createFromImage(i, creation);
      },
      state, image);
}

bool TPresentationState_write(_TPresentationStateHnd* state, _DcmFileFormatHnd* object,
                              bool replace_sop_instance_uid) {
  return call(
      false,
      [&](State& s, DataObject& o) {
        return s.writeInPlace(o.dataset(), replace_sop_instance_uid);
      },
      state, object);
}

// The checks run from left to right. A null file name stops everything before the object is
// touched, and a failed write means that nothing is saved. When only the saving fails, the object
// in memory has already been written to, with the SOP instance UID replaced.
bool TPresentationState_save(_TPresentationStateHnd* state, _DcmFileFormatHnd* object,
                             const char* file_name) {
  return file_name && TPresentationState_write(state, object, true) &&
         call(
             false, [&](DataObject& o) { return o.save(file_name); }, object);
}

void TPresentationState_clear(_TPresentationStateHnd* state) {
  ask(state, &State::clear);
}

// The class is a constant, so the handle is not looked at and may be null.
const char* TPresentationState_getSOPClassUID(_TPresentationStateHnd*) {
  return State::kSOPClassUID;
}

const char* TPresentationState_getInstanceUID(_TPresentationStateHnd* state) {
  return text_of(state, DCM_SOPInstanceUID);
}

const char* TPresentationState_createInstanceUID(_TPresentationStateHnd* state) {
  return ask(state, &State::createInstanceUID);
}

const char* TPresentationState_getPresentationLabel(_TPresentationStateHnd* state) {
  return text_of(state, DCM_ContentLabel);
}

const char* TPresentationState_getPresentationDescription(_TPresentationStateHnd* state) {
  return text_of(state, DCM_ContentDescription);
}

const char* TPresentationState_getPresentationCreatorsName(_TPresentationStateHnd* state) {
  return text_of(state, DCM_ContentCreatorName);
}

bool TPresentationState_setPresentationLabel(_TPresentationStateHnd* state, const char* text) {
  return set_text(state, DCM_ContentLabel, text);
}

bool TPresentationState_setPresentationDescription(_TPresentationStateHnd* state,
                                                   const char* text) {
  return set_text(state, DCM_ContentDescription, text);
}

bool TPresentationState_setPresentationCreatorsName(_TPresentationStateHnd* state,
                                                    const char* text) {
  return set_text(state, DCM_ContentCreatorName, text);
}

// The time is set only after the date succeeded. Should the time then fail, the new date stays
// beside the old time, as nothing is rolled back.
bool TPresentationState_setCreationDateTime(_TPresentationStateHnd* state, const char* date,
                                            const char* time) {
  return set_text(state, DCM_PresentationCreationDate, date) &&
         set_text(state, DCM_PresentationCreationTime, time);
}

bool TPresentationState_setCharset(_TPresentationStateHnd* state, int32_t code) {
  // Code 11 stands for a set outside the table and names no string to store, so it is refused and
  // the current set stays.
  if (code == kOtherCharacterSet) return false;
  // Codes 0 to 10 select a table entry. Others, such as -1 or 12, are not refused like 11: they
  // store the fallback string and replace the current set.
  const bool known = code >= 0 && code < kOtherCharacterSet;
  return ask(state, [&](State& s) { s.character_set = known ? kCharacterSets[code] : ""; });
}

int32_t TPresentationState_getCharset(_TPresentationStateHnd* state) {
  return ask(state, [](State& s) -> std::int32_t {
    // "ISO_IR 6" is DICOM's name for the default repertoire. It is not in the table, so without
    // this line it would come back as 11 instead of 0.
    if (s.character_set == "ISO_IR 6") return 0;
    const auto* found =
        std::find(std::begin(kCharacterSets), std::end(kCharacterSets), s.character_set);
    // The distance from the start is the code: "ISO_IR 148" is at position 5. A set that is not
    // found leaves the search at the end, which gives 11, the value of kOtherCharacterSet.
    return static_cast<std::int32_t>(found - std::begin(kCharacterSets));
  });
}

// The pointer leads into the state's own string, so setting another character set can make it
// invalid.
const char* TPresentationState_getCharsetString(_TPresentationStateHnd* state) {
  return ask(state, [](State& s) { return or_null(s.character_set); });
}

bool TPresentationState_attachImage(_TPresentationStateHnd* state, _DcmFileFormatHnd* image,
                                    uint32_t frame) {
  return call(
      false,
      [&](State& s, DataObject& o) {
        s.attachImage(o.dataset(), frame);
        // The check uses the image and frame that the state now reports, not the arguments, so it
        // looks up the same pair that later calls will see.
        const ImageFrame& shown = s.image();
        // A missing displayed area is only logged. The image stays attached and the result is
        // still true, so callers learn of it from the log alone.
        if (!s.displayed_areas.find(shown.sop_instance_uid, shown.frame)) {
          OFLOG_ERROR(log::objects,
                      "TPresentationState::attachImage - curDisplayedArea is Null. "
                      "CurrentImageSOPInstanceUID: "
                          << shown.sop_instance_uid << ", currentImageSelectedFrame: "
                          << shown.frame << ", this pointer " << &s);
        }
        return true;
      },
      state, image);
}

void TPresentationState_detachImage(_TPresentationStateHnd* state) {
  ask(state, &State::detachImage);
}

const char* TPresentationState_getAttachedImageSOPClassUID(_TPresentationStateHnd* state) {
  return ask(state, [](State& s) { return or_null(s.image().sop_class_uid); });
}

const char* TPresentationState_getAttachedImageSOPInstanceUID(_TPresentationStateHnd* state) {
  return ask(state, [](State& s) { return or_null(s.image().sop_instance_uid); });
}

const char* TPresentationState_getCurrentImageModality(_TPresentationStateHnd* state) {
  return ask(state, [](State& s) { return GetItem(DCM_Modality, s.attached()); });
}

bool TPresentationState_getImageNumberOfFrames(_TPresentationStateHnd* state, uint32_t* frames) {
  return call(
      false,
      [](State& s, std::uint32_t& count) {
        count = static_cast<std::uint32_t>(GetSint32Element(s.attached(), DCM_NumberOfFrames));
        return true;
      },
      state, frames);
}

bool TPresentationState_selectImageFrameNumber(_TPresentationStateHnd* state, uint32_t frame) {
  return ask(state, &State::selectImageFrameNumber, frame);
}

uint32_t TPresentationState_getSelectedImageFrameNumber(_TPresentationStateHnd* state) {
  return ask(state, [](State& s) {
    // A frame beyond the image's count is reported as 0: with 3 frames, a selected 3 gives 3 and a
    // selected 5 gives 0.
    return s.image().frame <= s.image().number_of_frames ? s.image().frame : 0;
  });
}

bool TPresentationState_addNewImageReference(_DcmFileFormatHnd* image,
                                             _TPresentationStateHnd* state) {
  // The public function takes the image first, but the handles must follow the lambda's order,
  // state before image.
  return call(
      false, [](State& s, DataObject& o) { return s.addNewImageReference(o.dataset()); }, state,
      image);
}

bool TPresentationState_fastAddImageReference(_DcmFileFormatHnd* image,
                                              _TPresentationStateHnd* state,
                                              const char* sop_class_uid, const char* study_uid,
                                              const char* series_uid, const char* sop_instance_uid,
                                              uint32_t frame) {
  // The two SOP UIDs must be present before they are put into the reference; study and series UID
  // are passed on as they are, null included.
  return sop_class_uid && sop_instance_uid &&
         call(
             false,
             [&](State& s, DataObject& o) {
               return s.fastAddImageReference(o.dataset(), study_uid, series_uid,
                                              {sop_class_uid, sop_instance_uid, frame});
             },
             state, image);
}

bool TPresentationState_deleteImageReference(_DcmFileFormatHnd* image,
                                             _TPresentationStateHnd* state) {
  return call(
      false, [](State& s, DataObject& o) { return s.deleteImageReference(o.dataset()); }, state,
      image);
}

bool TPresentationState_addImageReference(_TPresentationStateHnd* state, const char* study_uid,
                                          const char* series_uid, const char* sop_class_uid,
                                          const char* sop_instance_uid, const char* frames,
                                          const char* ae_title, const char* file_set_id,
                                          const char* file_set_uid) {
  return sop_class_uid && sop_instance_uid && ask(state, [&](State& s) {
           DVPSReferencedImage image{sop_class_uid, sop_instance_uid, {}};
           // The frame text is parsed before the reference is added, so text that cannot be read
           // leaves the list of references as it was.
           if (const OFCondition read = image.setFrameText(frames); read.bad()) return read;
           return s.addImageReference(study_uid, series_uid, std::move(image),
                                      {ae_title, file_set_id, file_set_uid});
         });
}

bool TPresentationState_addImageReferenceAttached(_TPresentationStateHnd* state,
                                                  const char* ae_title, const char* file_set_id,
                                                  const char* file_set_uid) {
  return ask(state, [&](State& s) {
    const RetrieveLocation location{ae_title, file_set_id, file_set_uid};
    // With no image attached there is nothing to dereference, so the call ends in EC_IllegalCall,
    // which reaches the caller as false.
    return s.attached() ? s.addImageReference(*s.attached(), location) : EC_IllegalCall;
  });
}

bool TPresentationState_removeImageReference(_TPresentationStateHnd* state, const char* study_uid,
                                             const char* series_uid, const char* sop_instance_uid) {
  return ask(state, [&](State& s) {
    return s.removeImageReference(study_uid, series_uid, sop_instance_uid);
  });
}

bool TPresentationState_removeImageReferenceAttached(_TPresentationStateHnd* state) {
  return ask(state, [](State& s) {
    // The UIDs that identify the reference are read from the attached image itself, so this
    // removes the entry for that image and needs no arguments.
    DcmItem* image = s.attached();
    return s.removeImageReference(GetItem(DCM_StudyInstanceUID, image),
                                  GetItem(DCM_SeriesInstanceUID, image),
                                  GetItem(DCM_SOPInstanceUID, image));
  });
}

bool TPresentationState_IsImageReferenced(_TPresentationStateHnd* state, const char* series_uid,
                                          const char* sop_instance_uid) {
  return series_uid && sop_instance_uid && ask(state, [&](State& s) {
           return s.references.findImageReference(series_uid, sop_instance_uid) != nullptr;
         });
}

uint32_t TPresentationState_numberOfImageReferences(_TPresentationStateHnd* state) {
  return ask(state, [](State& s) {
    return static_cast<std::uint32_t>(s.references.numberOfImageReferences());
  });
}

bool TPresentationState_getImageReference(_TPresentationStateHnd* state, uint32_t index,
                                          const char** study_uid, const char** series_uid,
                                          const char** sop_class_uid, const char** sop_instance_uid,
                                          const char** frames, const char** ae_title,
                                          const char** file_set_id, const char** file_set_uid) {
  return ask(state, [&](State& s) {
    const auto [series, image] = s.references.getImageReference(index);
    // With no image at this index the function stops before any output is written; callers must
    // not read their variables after false.
    if (!image) return false;
    // The state keeps this copy so that the pointer given out below outlives the call. The next
    // successful call overwrites it, so a caller who walks through several references must copy
    // the text each time.
    s.frames_of_reference = image->frameText();
    const auto give = [](const char** target, const char* text) {
      // Callers may pass null for the outputs they do not want.
      if (target) *target = text;
    };
    // The study UID comes from the state's own attributes, not from the reference, so it is the
    // same for every index.
    give(study_uid, s.attributes.text(DCM_StudyInstanceUID));
    give(series_uid, or_null(series->series_instance_uid));
    give(sop_class_uid, or_null(image->sop_class_uid));
    give(sop_instance_uid, or_null(image->sop_instance_uid));
    give(frames, or_null(s.frames_of_reference));
    give(ae_title, or_null(series->retrieve_ae_title));
    give(file_set_id, or_null(series->storage_media_file_set_id));
    give(file_set_uid, or_null(series->storage_media_file_set_uid));
    return true;
  });
}

bool TPresentationState_getImageReferenceFramesLength(_TPresentationStateHnd* state, uint32_t index,
                                                      uint32_t* length) {
  return call(
      false,
      [&](State& s, std::uint32_t& count) {
        const auto [series, image] = s.references.getImageReference(index);
        // The length leaves out the terminating null, so a buffer for the text needs one more
        // byte. Without an image the lambda does not touch the count.
        if (image) count = static_cast<std::uint32_t>(image->frameText().size());
        return image != nullptr;
      },
      state, length);
}

bool TPresentationState_haveShutter(_TPresentationStateHnd* state, int32_t shutter) {
  return is_shutter(shutter) && ask(state, [&](State& s) {
           return s.shutters.haveShutter(static_cast<Shutter>(shutter));
         });
}

void TPresentationState_removeShutter(_TPresentationStateHnd* state, int32_t shutter) {
  // Numbers outside 0 to 3 are ignored without a sign to the caller, as there is no result to
  // carry one.
  if (is_shutter(shutter))
    ask(state, [&](State& s) { s.shutters.removeShutter(static_cast<Shutter>(shutter)); });
}

int32_t TPresentationState_getRectShutterLV(_TPresentationStateHnd* state) {
  return edge(state, &Shutters::Edges::left);
}

int32_t TPresentationState_getRectShutterRV(_TPresentationStateHnd* state) {
  return edge(state, &Shutters::Edges::right);
}

int32_t TPresentationState_getRectShutterUH(_TPresentationStateHnd* state) {
  return edge(state, &Shutters::Edges::upper);
}

int32_t TPresentationState_getRectShutterLH(_TPresentationStateHnd* state) {
  return edge(state, &Shutters::Edges::lower);
}

bool TPresentationState_setRectShutter(_TPresentationStateHnd* state, int32_t left, int32_t right,
                                       int32_t upper, int32_t lower) {
  // The braces are filled by position, in the order left, right, upper, lower. Swapping two of
  // them would still compile and move the wrong edges.
  return ask(state, [&](State& s) { s.shutters.setRectShutter({left, right, upper, lower}); });
}

int32_t TPresentationState_getCenterOfCircularShutter_x(_TPresentationStateHnd* state) {
  return ask(state, [](State& s) { return s.shutters.center().x; });
}

int32_t TPresentationState_getCenterOfCircularShutter_y(_TPresentationStateHnd* state) {
  return ask(state, [](State& s) { return s.shutters.center().y; });
}

int32_t TPresentationState_getRadiusOfCircularShutter(_TPresentationStateHnd* state) {
  return ask(state, [](State& s) { return s.shutters.radius(); });
}

bool TPresentationState_setCircularShutter(_TPresentationStateHnd* state, int32_t x, int32_t y,
                                           int32_t radius) {
  return ask(state, [&](State& s) { s.shutters.setCircularShutter({x, y}, radius); });
}

bool TPresentationState_setPolyShutterOrigin(_TPresentationStateHnd* state, int32_t x, int32_t y) {
  return ask(state, [&](State& s) { s.shutters.setPolyShutterOrigin({x, y}); });
}

bool TPresentationState_addPolyShutterVertex(_TPresentationStateHnd* state, int32_t x, int32_t y) {
  // The shutter's own answer is passed on here, so a vertex can be refused, while setting the
  // origin has no such answer to give.
  return ask(state, [&](State& s) { return s.shutters.addPolyShutterVertex({x, y}); });
}

uint32_t TPresentationState_getNumberOfPolyShutterVertices(_TPresentationStateHnd* state) {
  return ask(state,
             [](State& s) { return static_cast<std::uint32_t>(s.shutters.vertices().size()); });
}

bool TPresentationState_getPolyShutterVertex(_TPresentationStateHnd* state, uint32_t index,
                                             int32_t* x, int32_t* y) {
  return call(
      false,
      [&](State& s, std::int32_t& vertex_x, std::int32_t& vertex_y) {
        const auto& vertices = s.shutters.vertices();
        // Valid indices run from 0 to the count less one. With three vertices, index 3 writes 0 to
        // both outputs and returns false; since (0, 0) can also be a real vertex, only the result
        // tells them apart.
        const bool found = index < vertices.size();
        vertex_x = found ? vertices[index].x : 0;
        vertex_y = found ? vertices[index].y : 0;
        return found;
      },
      state, x, y);
}

uint16_t TPresentationState_getShutterPresentationValue(_TPresentationStateHnd* state) {
  return ask(state, [](State& s) { return s.shutters.presentation_value; });
}

bool TPresentationState_setShutterPresentationValue(_TPresentationStateHnd* state, uint16_t value) {
  return ask(state, [&](State& s) { s.shutters.presentation_value = value; });
}
