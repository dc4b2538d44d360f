#include <algorithm>
#include <cstdlib>

#include "dcmtk/dcmdata/dcpxitem.h"
#include "dcmtk/dcmdata/dctk.h"
#include "dicomlib/byte_source.h"
#include "dicomlib/data_object.h"
#include "dicomlib/frames.h"
#include "dicomlib/item_access.h"
#include "dicomlib/logging.h"
#include "dicomlib/paths.h"
#include "quennic/pixels.h"

using namespace quennic;

namespace {

struct Range {
  std::uint64_t length;
  std::uint64_t position;
};

// A reason why a file cannot be served or cut; it goes to the log as it is.
struct Refusal {
  std::string text;
};

// Whether each fragment of this syntax is taken for a frame.
bool has_frame_fragments(FrameCodec codec) {
  return codec == FrameCodec::kJpeg || codec == FrameCodec::kLosslessJpeg ||
         codec == FrameCodec::kJpeg2000;
}

Range range_of(DcmElement& element) {
  return {element.getLengthField(), StoredValue::of(element).position};
}

// What a caller may fetch from the file by itself: frames, a video or a document.
class Contents {
 public:
  explicit Contents(const std::string& path) {
    const OFCondition result = object_.load(file_path(path), ERM_autoDetect, 0);
    if (result.bad())
      throw Refusal{"File: " + path + "does not contain valid data: " + result.text()};
    const char* sop_class = GetItem(DCM_SOPClassUID, &object_.dataset());
    is_document_ = sop_class && std::string_view(sop_class) == UID_EncapsulatedPDFStorage;
    if (is_document_) return;
    pixels_ = object_.dataset().find(DCM_PixelData);
    if (!pixels_) throw Refusal{" Error of Reading Pixels of DICOM Media File " + path};
    sequence_ = GetPixelSequence(pixels_);
  }

  std::uint32_t count() {
    if (is_document_) return 1;
    if (sequence_) return static_cast<std::uint32_t>(std::max(sequence_->card(), 2ul) - 1);
    const char* frames = GetItem(DCM_NumberOfFrames, &object_.dataset());
    if (!frames) return 1;
    // A damaged file may state any number, for which the caller takes memory.
    return static_cast<std::uint32_t>(
        std::min<unsigned long>(std::strtoul(frames, nullptr, 10), pixels_->getLengthField()));
  }

  // As many ranges as there are; of a video, only the first.
  std::vector<Range> ranges() {
    if (object_.dataset().syntax() == QUENNIC_SYNTAX_DEFLATED)
      throw Refusal{"Deflated Transfer Syntax is not Supporterd"};
    if (is_document_) return {document()};
    return sequence_ ? fragments() : native_frames();
  }

 private:
  Range document() {
    DcmStack found;
    if (object_.dataset().search(DCM_EncapsulatedDocument, found, ESM_fromHere, OFTrue).bad())
      throw Refusal{" Error of Reading PDF Document"};
    return range_of(static_cast<DcmElement&>(*found.top()));
  }

  std::vector<Range> native_frames() {
    Dataset& dataset = object_.dataset();
    for (const DcmTagKey& tag : {DCM_BitsAllocated, DCM_SamplesPerPixel, DCM_Columns, DCM_Rows})
      if (!GetItem(tag, &dataset)) throw Refusal{"an image without its geometry"};
    // Of single bits, rows are taken to fill whole bytes: only then do frames begin with one.
    const StoredFrames frames(object_);
    const std::uint64_t frame =
        frames.format().bits_allocated == 1 ? frames.format().native_bytes() : frames.length(0);
    std::vector<Range> result(count(), {frame, range_of(*pixels_).position});
    for (std::size_t i = 0; i < result.size(); ++i) result[i].position += i * frame;
    return result;
  }

  std::vector<Range> fragments() {
    const FrameCodec codec = RowOf(object_.dataset().pixel_syntax()).codec;
    const bool is_video = codec == FrameCodec::kVideo;
    if (!is_video && !has_frame_fragments(codec)) throw Refusal{"UnSupported Transfer Syntax"};
    std::vector<Range> result;
    for (DcmObject* item = sequence_->nextInContainer(nullptr); item;
         item = sequence_->nextInContainer(item))
      result.push_back(range_of(static_cast<DcmPixelItem&>(*item)));
    if (result.empty()) throw Refusal{"pixel data without any item"};
    if (result.size() > 1) result.erase(result.begin());  // the offset table
    if (is_video) result.erase(result.begin() + 1, result.end());
    return result;
  }

  DataObject object_;
  bool is_document_ = false;
  DcmElement* pixels_ = nullptr;
  DcmPixelSequence* sequence_ = nullptr;
};

// Runs `body`; a refusal is logged under the name of the function and gives false.
template <class F>
bool answer(const char* function, F body) {
  return call(false, [&] {
    try {
      return body();
    } catch (const Refusal& refusal) {
      OFLOG_ERROR(log::reading, "<" << function << "> " << refusal.text);
      return false;
    }
  });
}

void put_now(const DcmTagKey& tag, OFCondition (*current)(OFString&), Dataset& dataset) {
  OFString text;
  if (current(text).good()) PutStringElement(tag, text.c_str(), &dataset);
}

}  // namespace

bool DCMGetLengthAndOffsetPixelsData(const char* path, uint32_t capacity, uint64_t** lengths,
                                     uint64_t** positions, uint32_t* count) {
  *count = 0;
  return answer("DCMTranscodeGetLengthOfMediaPixelsData", [&] {
    Contents contents(path ? path : "");
    *count = contents.count();
    if (!lengths || !*lengths || !positions || !*positions) {
      OFLOG_DEBUG(log::reading,
                  "<DCMTranscodeGetLengthOfMediaPixelsData> Input Arrays were not "
                  "allocated. Output Size of Array is: "
                      << *count);
      return false;
    }
    if (capacity == 0 || capacity < *count) throw Refusal{"Incorrect Input parameters"};
    (*lengths)[0] = (*positions)[0] = 0;
    const std::vector<Range> ranges = contents.ranges();
    for (std::size_t i = 0; i < ranges.size(); ++i) {
      (*lengths)[i] = ranges[i].length;
      (*positions)[i] = ranges[i].position;
    }
    return true;
  });
}

bool DCMTruncateEncapsulatedPixelData(const char* path, uint32_t max_size,
                                      const char* output_path) {
  if (!path || !output_path) return false;
  return answer("DCMTruncateEncapsulatedPixelData", [&] {
    DataObject object;
    const OFCondition result = object.load(file_path(path), ERM_autoDetect, 0);
    if (result.bad())
      throw Refusal{std::string("File: ") + path + "does not contain valid data: " + result.text()};
    DcmElement* pixels = object.dataset().find(DCM_PixelData);
    if (!pixels) throw Refusal{std::string(" Error of Reading Pixels of DICOM Media File ") + path};
    if (!GetPixelSequence(pixels))
      throw Refusal{std::string("Pixel data must be compressed to truncate ") + path};
    const StoredFrames frames(object);
    const QuennicTransferSyntax syntax = object.dataset().pixel_syntax();
    const FrameCodec codec = RowOf(syntax).codec;
    if (codec == FrameCodec::kVideo)
      throw Refusal{
          "Object must be multi-frame image to truncate. DICOM video cannot be truncated"};
    if (!has_frame_fragments(codec))
      throw Refusal{"UnSupported Transfer Syntax " + std::to_string(syntax)};
    if (frames.count() < 2)
      throw Refusal{std::string("Object must be multi-frame to truncate ") + path};

    std::uint32_t kept = 0;
    while (frames.holds(kept) && frames.end_in_file(kept) < max_size) ++kept;
    if (kept == 0)
      throw Refusal{"frames are located past the point of MaxFileSize " + std::to_string(max_size)};
    if (!frames.holds(kept))
      throw Refusal{
          "Object frames that can be truncated are located past the point of MaxFileSize " +
          std::to_string(max_size)};
    KeepFrames(object, kept);
    put_now(DCM_InstanceCreationDate, DcmDate::getCurrentDate, object.dataset());
    put_now(
        DCM_InstanceCreationTime,
        [](OFString& time) { return DcmTime::getCurrentTime(time, OFTrue, OFFalse); },
        object.dataset());
    OFLOG_INFO(log::reading, "<DCMTruncateEncapsulatedPixelData> new number of frames is " << kept);
    return object.save(file_path(output_path)).good();
  });
}
