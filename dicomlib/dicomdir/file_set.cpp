/*
 * Keeps the record tree of a DICOMDIR in step with the files that are added, writes it back and
 * reports it. The constructor turns what is on disk into a tree and notes in files_ the way from
 * the root to a file, by file ID and by instance UID. Adding a file finds or makes the records
 * along such a way, with one Siblings object per parent, and takes out the records that it
 * displaces. As files_, siblings_ and corrected_ all hold pointers into the tree, records are
 * taken out through FileSet::remove.
 */
#include "dicomlib/dicomdir/file_set.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <set>
#include <stdexcept>

#include "dcmtk/dcmdata/dctk.h"
#include "dcmtk/dcmdata/dcwcache.h"
#include "dicomlib/byte_sink.h"
#include "dicomlib/data_object.h"
#include "dicomlib/dicomdir/records.h"
#include "dicomlib/identity.h"
#include "dicomlib/item_access.h"
#include "dicomlib/logging.h"
#include "dicomlib/paths.h"
#include "dicomlib/replacement.h"

namespace quennic {
namespace {

// Records of other types, such as RT plans or overlays, can stand below a series too, but
// FileSet::list passes over them.
bool is_listed_instance(E_DirRecType type) {
  return type == ERT_Image || type == ERT_SRDocument || type == ERT_Presentation ||
         type == ERT_Waveform || type == ERT_KeyObjectDoc;
}

// std::toupper obeys the locale of the host program: a Turkish one would keep the "i".
char capital(char c) {
  return static_cast<char>(c >= 'a' && c <= 'z' ? c - 'a' + 'A' : c);
}

std::string in_capitals(std::string text) {
  std::transform(text.begin(), text.end(), text.begin(), capital);
  return text;
}

// Calls `visit` for each record below `parent` but those that only point to a shared one.
template <class Visit>
void for_each_record(DcmDirectoryRecord& parent, Visit visit) {
  // The walk goes on from the current record, so `visit` must not remove it.
  DcmDirectoryRecord* record = nullptr;
  while ((record = parent.nextSub(record)))
    if (!record->getReferencedMRDR()) visit(*record, record->getRecordType());
}

// A file is known by its ID, and by its instance: exported again, that may get another ID.
std::array<std::string, 2> keys_of(DcmDirectoryRecord& record) {
  return {stored_text(record, DCM_ReferencedFileID),
          stored_text(record, DCM_ReferencedSOPInstanceUIDInFile)};
}

void show(DcmItem& record, const std::vector<DcmTagKey>& attributes, DataObject& shown) {
  for (const DcmTagKey& tag : attributes)
    PutStringElement(tag, GetItem(tag, &record), &shown.dataset());
}

}  // namespace

// DCMTK would quietly begin a new DICOMDIR in place of one that it cannot read, so it is given
// nothing to read at first.
FileSet::FileSet(const std::filesystem::path& folder, const char* id)
    : DcmDicomDir(OFFilename("/dev/null"), id), folder_(folder), file_(folder / named("DICOMDIR")) {
  // Without a DICOMDIR the empty one from the base class stays. Otherwise the tree has to be built
  // before find_files, which walks it and not the linear sequence that was loaded.
  if (!std::filesystem::exists(file_)) return;
  const OFCondition read = getDirFileFormat().loadFile(OFFilename(file_.c_str()));
  if (read.bad()) throw std::runtime_error("cannot read " + file_.string() + ": " + read.text());
  createNewElements(id);  // those that are missing
  convertLinearToTree();
  Place place{&getRootRecord()};
  find_files(place);
}

void FileSet::find_files(Place& place) {
  // `place` serves as a stack: it holds the way to the current record while remember copies it,
  // and is as before once the visit ends. Records of patients or studies pass through remember as
  // well, but leave no entry when they name neither a file nor an instance.
  for_each_record(*place.back(), [&](DcmDirectoryRecord& record, E_DirRecType) {
    place.push_back(&record);
    remember(place);
    find_files(place);
    place.pop_back();
  });
}

std::filesystem::path FileSet::named(std::string_view listed) {
  std::filesystem::path file;
  // Goes down part by part, with `file` holding the real names found so far. For DISC\IM1 on a
  // disc with disc/im1, DISC isn't there, the list of the folder gives "disc", then the list of
  // disc gives "im1", and the result is disc/im1.
  for (const std::filesystem::path& name : file_path(listed)) {
    const std::filesystem::path folder = folder_ / file;
    file /= name;
    std::error_code ignored;
    if (std::filesystem::exists(folder / name, ignored)) continue;
    // A folder is read once and its names are kept for later calls. If it cannot be opened, its
    // list stays empty and the listed name is returned.
    const auto [names, is_new] = names_.try_emplace(folder);
    if (is_new) {
      for (const auto& entry : std::filesystem::directory_iterator(folder, ignored))
        names->second.emplace(in_capitals(entry.path().filename()), entry.path().filename());
    }
    const auto found = names->second.find(in_capitals(name));
    if (found == names->second.end()) return listed;
    file.replace_filename(found->second);
  }
  return file;
}

Siblings& FileSet::below(DcmDirectoryRecord& parent) {
  // The Siblings object is made at the first request and reads the children that the parent has by
  // then. Later changes among them must go through it, or its positions no longer fit the tree.
  return siblings_.try_emplace(&parent, parent, folder_).first->second;
}

bool FileSet::add(const std::filesystem::path& path, const std::string& id) {
  DataObject object;
  const OFCondition loaded = object.load(path);
  if (loaded.bad() || id.empty()) {
    OFLOG_ERROR(log::dicomdir, "cannot list " << path.string() << ": "
                                              << (id.empty() ? "no file ID" : loaded.text()));
    return false;
  }
  const ListedFile file{object, path, id};
  const std::string sop_class = stored_text(object.meta(), DCM_MediaStorageSOPClassUID);

  // The way below the root: patient, study, series and instance for most classes, patient, study
  // and private record for a Word report, and the patient alone for patient management. A class
  // without a record type is listed as an image.
  std::vector<E_DirRecType> types = {ERT_Patient};
  const bool is_patient = sop_class == UID_RETIRED_DetachedPatientManagementMetaSOPClass;
  if (sop_class == kWordReportSOPClassUID)
    types.insert(types.end(), {ERT_Study, ERT_Private});
  else if (!is_patient)
    types.insert(types.end(), {ERT_Study, ERT_Series, record_type(sop_class).value_or(ERT_Image)});
  Place place = find_or_add(file, types);
  if (!place.back()) return false;
  // Here the patient's own record refers to the file, as there is no instance below it.
  if (is_patient) return place.back()->assignToSOPFile(id.c_str(), OFFilename(path.c_str())).good();

  const std::string name = stored_text(*place.back(), DCM_ReferencedFileID);
  // New records are not yet in files_, so a hit means that this object was listed before and comes
  // again. This must therefore stand before remember.
  if (find_file(name, place) != files_.end()) correct(place, object.dataset());
  // The instance is listed under another ID. A record gets its file ID when it is built, so it is
  // removed and built again; remove may also delete parents left empty, hence the whole way is
  // looked up anew.
  if (name != id) {  // until now
    remove(place);
    place = find_or_add(file, types);
    if (!place.back()) return false;
  }
  // Other places with the same file ID or the same instance are collected first, because remove
  // erases from files_ and would disturb the loop over it. The set holds a place once even if both
  // keys lead to it.
  std::set<Place> former;
  for (const std::string& key : keys_of(*place.back()))
    for (auto [other, end] = files_.equal_range(key); other != end; ++other)
      if (other->second != place) former.insert(other->second);
  for (const Place& listed : former) remove(listed);
  remember(place);
  return true;
}

void FileSet::remember(const Place& place) {
  // An empty key would bring together records that have nothing in common. A place already known
  // under the key is not entered twice.
  for (const std::string& key : keys_of(*place.back()))
    if (!key.empty() && find_file(key, place) == files_.end()) files_.emplace(key, place);
}

FileSet::Files::iterator FileSet::find_file(const std::string& id, const Place& place) {
  // Several places can share a key, so the one with the very same records is picked.
  const auto [begin, end] = files_.equal_range(id);
  const auto found =
      std::find_if(begin, end, [&](const auto& file) { return file.second == place; });
  return found == end ? files_.end() : found;
}

// The last one is null when the object lacks what a record needs.
FileSet::Place FileSet::find_or_add(const ListedFile& file,
                                    const std::vector<E_DirRecType>& types) {
  Place place{&getRootRecord()};
  // Stops at the first record that cannot be made, which leaves its null at the end. For an image
  // the result has five entries: root, patient, study, series, image.
  for (auto type = types.begin(); type != types.end() && place.back(); ++type)
    place.push_back(below(*place.back()).find_or_add(*type, file));
  return place;
}

void FileSet::correct(const Place& place, Dataset& dataset) {
  // Leaves out the root at 0 and the file's own record at the end: of five entries, 1 to 3 are
  // corrected. A record is corrected by the first repeated file only, since insert reports false
  // afterwards.
  for (std::size_t i = 1; i + 1 < place.size(); ++i)
    if (corrected_.insert(place[i]).second) correct_record(*place[i], dataset);
}

// The record of a file, and those above it that have no other one.
void FileSet::remove(Place place) {
  // The keys are read from the record, so this must come before it is deleted.
  for (const std::string& key : keys_of(*place.back()))
    if (const auto file = find_file(key, place); file != files_.end()) files_.erase(file);
  // Goes upwards while nothing is left below: with the last image of a patient, its series, study
  // and patient go too. A record that still has others below it ends the loop, and the root stays.
  for (; place.size() > 1 && place.back()->cardSub() == 0; place.pop_back()) {
    // Both are keyed by address, which a later record may get again, so the entries must go before
    // the record does.
    siblings_.erase(place.back());
    corrected_.erase(place.back());
    below(*place[place.size() - 2]).remove(*place.back());
  }
}

OFCondition FileSet::save() {
  constexpr E_TransferSyntax kSyntax = EXS_LittleEndianExplicit;
  constexpr E_EncodingType kLengths = EET_UndefinedLength;
  DcmMetaInfo& meta = *getDirFileFormat().getMetaInfo();
  DcmDataset& dataset = getDataset();
  insertMediaSOPUID(meta);
  OFCondition result = getDirFileFormat().validateMetaInfo(kSyntax, EWM_fileformat);
  if (result.bad()) return result;

  // The new content goes to `file`, and commit is reached only after all steps have succeeded.
  Replacement file(file_);
  SinkStream stream([&](std::span<const std::uint8_t> bytes) { return file.write(bytes); });
  DcmWriteCache cache;
  meta.transferInit();
  result = meta.write(stream, kSyntax, kLengths, &cache);
  meta.transferEnd();
  if (result.bad()) return result;

  // For the time of writing, all records of the tree also stand in one sequence, which must not
  // keep them. What no record leads to stands there always.
  DcmSequenceOfItems unreachable(DCM_DirectoryRecordSequence);
  // Records refer to each other by their offset in the file, so the header must be written before
  // the position is taken. The conversion and the write below must use the same syntax and
  // lengths, or the offsets would not fit.
  const auto start = static_cast<Uint32>(stream.tell());
  result = convertTreeToLinear(start, kSyntax, kLengths, EGL_withoutGL, unreachable);
  if (result.good()) {
    dataset.transferInit();
    result = dataset.write(stream, kSyntax, kLengths, &cache, EGL_noChange);
    dataset.transferEnd();
  }
  // remove takes an item out without deleting it, as the records belong to the tree. This runs
  // after a failed write too, so that the tree stays their one owner.
  DcmSequenceOfItems& records = getDirRecSeq(dataset);
  while (records.card() > 0) records.remove(0ul);
  while (unreachable.card() > 0) records.insert(unreachable.remove(0ul));

  if (result.good()) result = stream.status();
  if (result.good()) file.commit();
  return result;
}

void FileSet::list(const Visitor& visit) {
  static const std::vector<DcmTagKey> kFile = {DCM_InstanceNumber, DCM_ReferencedSOPClassUIDInFile,
                                               DCM_ReferencedSOPInstanceUIDInFile,
                                               DCM_ReferencedFileID};
  // One object is filled again and again: a study or series overwrites the values of the one
  // before, and a new patient clears it all.
  DataObject shown;
  const auto tell = [&](DcmItem& record, E_DirRecType type, const std::vector<DcmTagKey>& tags) {
    show(record, tags, shown);
    visit(type, shown);
  };
  const auto tell_file = [&](DcmItem& record, E_DirRecType type) {
    show(record, kFile, shown);
    // Replaces the listed ID, just copied, by the name on disk: for DISC\IM1 found as disc/im1 the
    // caller gets disc\im1.
    std::string name = named(stored_text(record, DCM_ReferencedFileID));
    std::replace(name.begin(), name.end(), '/', '\\');
    PutStringElement(DCM_ReferencedFileID, name.c_str(), &shown.dataset());
    visit(type, shown);
  };
  for_each_record(getRootRecord(), [&](DcmDirectoryRecord& patient, E_DirRecType patient_type) {
    if (patient_type != ERT_Patient) return;
    shown.dataset().clear();
    PutStringElement(DCM_SpecificCharacterSet, "ISO_IR 192", &shown.dataset());
    tell(patient, ERT_Patient, attributes_of(ERT_Patient));
    for_each_record(patient, [&](DcmDirectoryRecord& study, E_DirRecType study_type) {
      if (study_type == ERT_Study) tell(study, ERT_Study, attributes_of(ERT_Study));
      for_each_record(study, [&](DcmDirectoryRecord& series, E_DirRecType type) {
        // A private record, as add makes it for a Word report, stands directly below the study and
        // is itself the file.
        if (type == ERT_Private) tell_file(series, type);
        if (type != ERT_Series) return;
        tell(series, type, attributes_of(type));
        for_each_record(series, [&](DcmDirectoryRecord& instance, E_DirRecType instance_type) {
          if (is_listed_instance(instance_type)) tell_file(instance, instance_type);
        });
      });
    });
  });
}

std::string referenced_file_id(std::string_view path) {
  constexpr std::string_view kServer = "\\\\";
  if (path.starts_with(kServer)) {
    // Drops the server but keeps the share: \\srv\disc\im1 becomes DISC\IM1. With a server name
    // alone nothing is left.
    const std::size_t share = path.find('\\', kServer.size());
    path.remove_prefix(share == path.npos ? path.size() : share + 1);
  }
  // Without a colon, npos + 1 wraps to 0 and nothing is removed.
  path.remove_prefix(path.find_last_of(':') + 1);  // a drive

  std::string id;
  bool begins_part = false;
  for (const unsigned char c : path) {
    // The separator is put off until a usable character follows, so leading, doubled and trailing
    // ones vanish, as do parts like "..": \a\..\b/ gives A\B.
    if (c == '\\' || c == '/') begins_part = !id.empty();
    // Bytes from 0x80 are dropped before isalnum, whose answer for them depends on the locale.
    if (c >= 0x80 || (!std::isalnum(c) && c != '_')) continue;
    if (std::exchange(begins_part, false)) id += '\\';
    id += capital(static_cast<char>(c));
  }
  return id;
}

}  // namespace quennic
