#include "dicomlib/data_object.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <filesystem>
#include <system_error>

#include "dcmtk/dcmdata/dcpxitem.h"
#include "dcmtk/dcmdata/dctk.h"
#include "dcmtk/dcmdata/dcwcache.h"
#include "dicomlib/byte_sink.h"
#include "dicomlib/byte_source.h"
#include "dicomlib/file_repair.h"
#include "dicomlib/frames.h"
#include "dicomlib/identity.h"
#include "dicomlib/paths.h"
#include "dicomlib/replacement.h"

namespace quennic {
namespace {

std::uint32_t number(const DcmTagKey& tag) {
  return std::uint32_t{tag.getGroup()} << 16 | tag.getElement();
}

// DCMTK changes group lengths and padding without telling the dataset.
bool is_indexed(const DcmTagKey& tag) {
  return tag.getElement() != 0 && tag != DCM_DataSetTrailingPadding;
}

bool has_preamble(const ByteSource& source) {
  char prefix[DCM_MagicLen] = {};
  return source.read(DCM_PreambleLen, prefix, sizeof prefix) == sizeof prefix &&
         std::memcmp(prefix, DCM_Magic, sizeof prefix) == 0;
}

// As a crash leaves files whose content was still to be written. They would be read as millions of
// empty elements.
bool begins_with_zeros(const ByteSource& source) {
  std::array<char, 1024> begin;
  const std::uint64_t position = has_preamble(source) ? DCM_PreambleLen + DCM_MagicLen : 0;
  return source.read(position, begin.data(), begin.size()) == begin.size() &&
         std::ranges::all_of(begin, [](char byte) { return byte == 0; });
}

// Whether what is left of the stream, too short for a further element, does not belong to the
// object either: nothing follows the pixels, and elsewhere it has to look like an end.
bool ends_with(DcmDataset& dataset, SourceStream& stream) {
  const DcmObject* last = dataset.card() ? dataset.getElement(dataset.card() - 1) : nullptr;
  if (!last) return false;
  if (last->getTag() >= DCM_PixelData) return true;
  std::string rest(static_cast<std::size_t>(std::min<offile_off_t>(stream.avail(), 16)), ' ');
  stream.read(rest.data(), static_cast<offile_off_t>(rest.size()));
  return rest.size() < 8 && rest.find_first_not_of(std::string_view("\0\r\n\x1A", 4)) == rest.npos;
}

// A file may end between two fragments. Of a video, nobody knows how many it has.
bool has_all_frames(DataObject& object) {
  const FrameCodec codec = RowOf(object.dataset().pixel_syntax()).codec;
  if (codec == FrameCodec::kNative || codec == FrameCodec::kVideo) return true;
  try {
    const StoredFrames frames(object);
    return frames.holds(frames.count() - 1);
  } catch (const CodecError&) {
    return false;
  }
}

// For an object that was read in another syntax than it declares: its fragments are compressed as
// declared.
void restore_syntax_of_fragments(DataObject& object) {
  auto* pixels = dynamic_cast<DcmPixelData*>(object.dataset().find(DCM_PixelData));
  OFString uid;
  object.meta().findAndGetOFString(DCM_TransferSyntaxUID, uid);
  const QuennicTransferSyntax declared = SyntaxOfUID(uid.c_str());
  DcmPixelSequence* fragments = GetPixelSequence(pixels);
  if (!fragments || !IsEncapsulated(declared)) return;
  // A sequence cannot be brought from one syntax to the other.
  auto restored = std::make_unique<DcmPixelSequence>(DcmTag(DCM_PixelData, EVR_OB));
  for (DcmObject* item = fragments->nextInContainer(nullptr); item;
       item = fragments->nextInContainer(item))
    restored->insert(static_cast<DcmPixelItem*>(item->clone()));
  pixels->putOriginalRepresentation(CarrierOf(declared), nullptr, restored.release());
  object.dataset().declare(declared);
}

// Also leaves the reason in errno.
OFCondition file_failure(const std::system_error& error) {
  const OFCondition failure(OFM_dcmdata, 18, OF_error, error.code().message().c_str());
  errno = error.code().value();
  return failure;
}

// Some writers leave odd lengths. DCMTK makes them even, but of values that are still in their file
// only after it has told how long the items around them are: others couldn't read those.
void even_out(DcmObject& holder, bool is_nested) {
  for (DcmObject* object = holder.nextInContainer(nullptr); object;
       object = holder.nextInContainer(object)) {
    if (!object->isLeaf())
      even_out(*object, true);
    else if (is_nested && object->getLengthField() % 2 == 1)
      static_cast<DcmElement*>(object)->loadAllDataIntoMemory();
  }
}

OFCondition write_all(DataObject& object, const ByteSink& sink) {
  even_out(object.dataset(), false);
  const E_TransferSyntax declared = CarrierOf(object.dataset().syntax());
  SinkStream stream(sink);
  DcmWriteCache cache;
  object.transferInit();
  const OFCondition result =
      object.write(stream, declared == EXS_Unknown ? EXS_LittleEndianExplicit : declared,
                   EET_ExplicitLength, &cache, EGL_recalcGL, EPD_noChange, 0, 0, 0, EWM_updateMeta);
  object.transferEnd();
  if (result.good()) stream.flush();
  return result.good() ? stream.status() : result;
}

}  // namespace

Dataset& Dataset::operator=(const Dataset& other) {
  if (this == &other) return *this;
  forget_elements();
  buffers_.clear();
  declare_like(other);
  original_set = other.original_set;
  DcmDataset::operator=(other);
  return *this;
}

OFCondition Dataset::copyFrom(const DcmObject& other) {
  const auto* dataset = dynamic_cast<const Dataset*>(&other);
  if (!dataset) return EC_IllegalCall;
  *this = *dataset;
  return EC_Normal;
}

DcmElement* Dataset::find(const DcmTagKey& tag) {
  if (!is_indexed(tag)) {
    DcmStack found;
    return DcmDataset::search(tag, found, ESM_fromHere, OFFalse).good()
               ? static_cast<DcmElement*>(found.top())
               : nullptr;
  }
  if (index_.empty()) build_index();
  const auto place = std::lower_bound(
      index_.begin(), index_.end(), number(tag),
      [](const Entry& entry, std::uint32_t wanted) { return entry.first < wanted; });
  return place != index_.end() && place->first == number(tag) ? place->second : nullptr;
}

void Dataset::forget_elements() {
  index_.clear();
  frame_fragments.reset();
}

void Dataset::build_index() {
  index_.reserve(card());
  for (DcmObject* object = nextInContainer(nullptr); object; object = nextInContainer(object))
    if (is_indexed(object->getTag()))
      index_.emplace_back(number(object->getTag()), static_cast<DcmElement*>(object));
}

QuennicTransferSyntax Dataset::syntax() const {
  if (declared_ != QUENNIC_SYNTAX_UNKNOWN) return declared_;
  return carried_uid_.empty() ? SyntaxOfCarrier(getOriginalXfer()) : SyntaxOfUID(carried_uid_);
}

std::string Dataset::syntax_uid() const {
  const QuennicTransferSyntax current = syntax();
  return current == QUENNIC_SYNTAX_OTHER ? carried_uid_ : RowOf(current).uid;
}

void Dataset::declare(QuennicTransferSyntax syntax) {
  declared_ = syntax;
  if (syntax != QUENNIC_SYNTAX_OTHER && CarrierOf(syntax) == kCarrier)
    carried_uid_ = RowOf(syntax).uid;
}

void Dataset::declare_like(const Dataset& other) {
  declared_ = other.syntax();
  carried_uid_ = other.carried_uid_;
}

QuennicTransferSyntax Dataset::pixel_syntax() {
  E_TransferSyntax key = EXS_LittleEndianExplicit;
  const DcmRepresentationParameter* parameter = nullptr;
  if (auto* pixels = dynamic_cast<DcmPixelData*>(find(DCM_PixelData)))
    pixels->getOriginalRepresentationKey(key, parameter);
  return key == kCarrier && !carried_uid_.empty() ? SyntaxOfUID(carried_uid_)
                                                  : SyntaxOfCarrier(key);
}

OFCondition Dataset::readUntilTag(DcmInputStream& stream, E_TransferSyntax syntax,
                                  E_GrpLenEncoding group_lengths, Uint32 longest,
                                  const DcmTagKey& last) {
  // What DCMTK does not know it would take for a native syntax, in which encapsulated frames cannot
  // be written again.
  auto* object = static_cast<DataObject*>(getParent());
  if (syntax == EXS_Unknown && getTransferState() == ERW_init && object &&
      object->unknown_is_encapsulated) {
    OFString uid;
    object->meta().findAndGetOFString(DCM_TransferSyntaxUID, uid);
    if (!uid.empty() && checkTransferSyntax(stream) == EXS_LittleEndianExplicit) {
      carried_uid_ = uid.c_str();
      syntax = kCarrier;
    }
  }
  const DcmXfer declared(syntax);
  if (syntax != EXS_Unknown && declared.getStreamCompression() == ESC_none &&
      getTransferState() == ERW_init && object) {
    const DcmXfer found(checkTransferSyntax(stream));
    object->is_misdeclared = found.isExplicitVR() != declared.isExplicitVR() ||
                             found.isLittleEndian() != declared.isLittleEndian();
    if (object->ignores_declaration) syntax = found.getXfer();
  }
  return DcmDataset::readUntilTag(stream, syntax, group_lengths, longest, last);
}

OFCondition Dataset::clear() {
  forget_elements();
  buffers_.clear();
  declared_ = QUENNIC_SYNTAX_UNKNOWN;
  carried_uid_.clear();
  original_set.reset();
  return DcmDataset::clear();
}

OFCondition Dataset::insert(DcmElement* element, OFBool replace_old, OFBool check_order) {
  forget_elements();
  return DcmDataset::insert(element, replace_old, check_order);
}

DcmElement* Dataset::remove(unsigned long position) {
  forget_elements();
  return DcmDataset::remove(position);
}

DcmElement* Dataset::remove(DcmObject* element) {
  forget_elements();
  return DcmDataset::remove(element);
}

DcmElement* Dataset::remove(const DcmTagKey& tag) {
  forget_elements();
  return DcmDataset::remove(tag);
}

OFCondition Dataset::search(const DcmTagKey& tag, DcmStack& found, E_SearchMode mode,
                            OFBool into_items) {
  if (mode != ESM_fromHere || into_items || !is_indexed(tag))
    return DcmDataset::search(tag, found, mode, into_items);
  found.clear();
  DcmElement* element = find(tag);
  if (!element) return EC_TagNotFound;
  found.push(element);
  return EC_Normal;
}

OFCondition DataObject::read_from(std::shared_ptr<const ByteSource> source, E_FileReadMode mode,
                                  std::uint32_t longest) {
  const auto read = [&](bool ignore_declaration) {
    ignores_declaration = ignore_declaration;
    return read_once(source, mode, longest);
  };
  is_misdeclared = false;
  if (begins_with_zeros(*source)) {
    clear();
    return OFCondition(OFM_dcmdata, 20, OF_error, "The object holds zeros in place of elements");
  }
  const OFCondition result = read(false);
  if (!is_misdeclared && result != EC_PixelDataExplLengthIllegal) return result;
  // Some writers use implicit value representations and declare explicit ones, or the reverse. What
  // was read may look whole all the same. Others uncompress images and go on declaring a
  // compression.
  if (read(true).bad() || truncated_) return read(false);
  restore_syntax_of_fragments(*this);
  return EC_Normal;
}

OFCondition DataObject::read_once(std::shared_ptr<const ByteSource> source, E_FileReadMode mode,
                                  std::uint32_t longest) {
  OFCondition result = clear();
  if (result.bad()) return result;
  SourceStream stream(source);
  transferInit();
  if (mode == ERM_dataset) {
    result = dataset().read(stream, EXS_Unknown, EGL_noChange, longest);
  } else {
    setReadMode(mode);
    result = read(stream, EXS_Unknown, EGL_noChange, longest);
    setReadMode(ERM_autoDetect);
  }
  if (result == EC_PixelDataExplLengthIllegal && unknown_is_encapsulated) {
    unknown_is_encapsulated = false;
    const OFCondition native = read_once(source, mode, longest);
    unknown_is_encapsulated = true;
    return native;
  }
  const DcmXfer syntax(dataset().getOriginalXfer());
  bool is_whole = result.good();
  if (result.bad()) {
    const bool header_was_cut = settle_last_element(meta(), DcmXfer(EXS_LittleEndianExplicit));
    is_whole =
        !settle_last_element(dataset(), syntax) && !header_was_cut && ends_with(dataset(), stream);
  }
  transferEnd();
  // The end of a meta header that is longer than it says. Others refuse datasets that hold it.
  while (dataset().card() > 0 && dataset().getElement(0)->getGTag() == 2)
    delete dataset().remove(0ul);
  if (syntax.isExplicitVR() && syntax.isLittleEndian()) restore_representations(dataset());
  // The conditions with which DCMTK reports that a file ends too early.
  const bool ends_early = result == EC_StreamNotifyClient || result == EC_InvalidStream ||
                          result == EC_SequDelimitationItemMissing;
  truncated_ = ends_early && !(is_whole && has_all_frames(*this));
  return ends_early && has_preamble(*source) ? OFCondition(EC_Normal) : result;
}

OFCondition DataObject::load(const std::filesystem::path& path, E_FileReadMode mode,
                             std::uint32_t longest) {
  try {
    const OFCondition result = read_from(ByteSource::open_file(path.string()), mode, longest);
    errno = 0;
    return result;
  } catch (const std::system_error& error) {
    return file_failure(error);
  }
}

void DataObject::parse(std::span<const std::uint8_t> bytes) {
  read_from(ByteSource::of({bytes.begin(), bytes.end()}), ERM_autoDetect, 4096);
}

OFCondition DataObject::save(const std::filesystem::path& path) {
  try {
    make_folders_of(path);
    Replacement file(path);
    std::error_code failure;
    const OFCondition result = write_all(*this, [&](std::span<const std::uint8_t> bytes) {
      if (file.write(bytes)) return true;
      failure = {errno, std::generic_category()};
      return false;
    });
    if (failure) throw std::system_error(failure);
    if (result.good()) file.commit();
    errno = 0;
    return result;
  } catch (const std::system_error& error) {
    return file_failure(error);
  }
}

std::size_t DataObject::write_to(std::span<std::uint8_t> buffer) {
  std::size_t written = 0;
  const OFCondition result = write_all(*this, [&](std::span<const std::uint8_t> bytes) {
    const std::size_t count = std::min(bytes.size(), buffer.size() - written);
    std::memcpy(buffer.data() + written, bytes.data(), count);
    written += count;
    return true;
  });
  return result.good() ? written : 0;
}

bool DataObject::holds_legacy_pixels() {
  if (RowOf(dataset().syntax()).codec != FrameCodec::kLosslessJpeg) return false;
  OFString implementation;
  Uint16 bits = 0;
  meta().findAndGetOFString(DCM_ImplementationClassUID, implementation);
  dataset().findAndGetUint16(DCM_BitsAllocated, bits);
  return implementation == kLegacyImplementationClassUID && bits > 8;
}

void DataObject::mark_pixels_like(DataObject& other) {
  if (other.holds_legacy_pixels())
    meta().putAndInsertString(DCM_ImplementationClassUID, kLegacyImplementationClassUID);
  else
    delete meta().remove(DCM_ImplementationClassUID);  // writing puts in the library's own
}

OFCondition DataObject::validateMetaInfo(E_TransferSyntax syntax, E_FileWriteMode mode) {
  // Readers of the file must still see that its pixels are of the old kind.
  const char* implementation =
      holds_legacy_pixels() ? kLegacyImplementationClassUID : kImplementationClassUID;
  DcmMetaInfo& header = meta();
  // DCMTK would fill these two in with values of its own.
  if (!dataset().find(DCM_SOPClassUID) && !header.tagExistsWithValue(DCM_MediaStorageSOPClassUID))
    header.putAndInsertString(DCM_MediaStorageSOPClassUID, kGenericFileSOPClassUID);
  if (!dataset().find(DCM_SOPInstanceUID) &&
      !header.tagExistsWithValue(DCM_MediaStorageSOPInstanceUID))
    header.putAndInsertString(DCM_MediaStorageSOPInstanceUID, generate_uid().c_str());

  const OFCondition result = DcmFileFormat::validateMetaInfo(syntax, mode);
  if (result.bad() || mode == EWM_dontUpdateMeta) return result;
  if (syntax == kCarrier)
    header.putAndInsertString(DCM_TransferSyntaxUID, dataset().syntax_uid().c_str());
  header.putAndInsertString(DCM_ImplementationClassUID, implementation);
  header.putAndInsertString(DCM_ImplementationVersionName, kImplementationVersionName);
  return header.computeGroupLengthAndPadding(EGL_withGL, EPD_noChange, EXS_LittleEndianExplicit,
                                             EET_UndefinedLength);
}

ValueBuffer& buffer_of(DcmElement& element) {
  DcmObject* root = &element;
  while (root->getParent()) root = root->getParent();
  if (auto* object = dynamic_cast<DataObject*>(root)) return object->dataset().buffer_of(element);
  if (auto* dataset = dynamic_cast<Dataset*>(root)) return dataset->buffer_of(element);
  thread_local ValueBuffer last;  // for items that belong to no object of ours
  return last;
}

}  // namespace quennic
