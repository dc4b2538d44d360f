/*
 * Offers a DICOMDIR's file set as functions around an opaque handle, and tells whether an object
 * can be listed in one. DCMNewDicomDir makes the FileSet behind the handle, DCMAddDicomDir changes
 * it in memory, and DCMWriteDicomDir puts it on disk, so additions that were not written are gone
 * after DCMDeleteDicomDir. The checks of objects share is_suitable and need no file set.
 */
#include <algorithm>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "dcmtk/dcmdata/dctk.h"
#include "dicomlib/data_object.h"
#include "dicomlib/dicomdir/file_set.h"
#include "dicomlib/dicomdir/records.h"
#include "dicomlib/identity.h"
#include "dicomlib/paths.h"
#include "dicomlib/sop_classes.h"
#include "quennic/dicomdir.h"

using namespace quennic;

namespace {

bool is_suitable_class(const std::string& sop_class) {
  // A class without a record type and a key object both come out as ERT_KeyObjectDoc, so the last
  // comparison turns down both unless an earlier condition has let them in.
  return is_image_class(sop_class) || sop_class == UID_RETIRED_DetachedPatientManagementSOPClass ||
         sop_class == kWordReportSOPClassUID ||
         record_type(sop_class).value_or(ERT_KeyObjectDoc) != ERT_KeyObjectDoc;
}

bool is_suitable(Dataset& dataset) {
  const std::string sop_class = stored_text(dataset, DCM_SOPClassUID);
  // Patient Name has to be there but may be empty, whereas the attributes collected below must
  // have text.
  if (!is_suitable_class(sop_class) || !dataset.find(DCM_PatientName)) return false;
  std::vector<DcmTagKey> needed = {DCM_PatientID, DCM_StudyInstanceUID, DCM_Modality,
                                   DCM_SeriesInstanceUID};
  const auto type = record_type(sop_class);
  // An empty optional equals none of these types, so *type has a value here.
  if (type == ERT_Overlay || type == ERT_ModalityLut || type == ERT_VoiLut || type == ERT_Curve)
    needed.push_back(ordering_of(*type));
  if (sop_class == kWordReportSOPClassUID) needed.emplace_back(0x3013, 0x0010);  // its creator
  return std::none_of(needed.begin(), needed.end(),
                      [&](const DcmTagKey& tag) { return stored_text(dataset, tag).empty(); });
}

}  // namespace

_DcmDicomDirHnd* DCMNewDicomDir(const char* folder, const char* file_set_id) {
  if (!folder || !*folder) return nullptr;
  return call<_DcmDicomDirHnd*>(nullptr, [&] {
    // release() hands the object to the caller, who gives it back through DCMDeleteDicomDir.
    auto file_set = std::make_unique<FileSet>(file_path(folder), file_set_id);
    return reinterpret_cast<_DcmDicomDirHnd*>(file_set.release());
  });
}

void DCMDeleteDicomDir(_DcmDicomDirHnd* directory) {
  destroy(directory);
}

bool DCMIsValidFileset(const char* file_set_id) {
  // Null counts as empty and is refused. "DISC_1" passes; "disc" does not.
  const std::string_view id(file_set_id ? file_set_id : "");
  return !id.empty() && id.size() <= 16 &&
         id.find_first_not_of("ABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789 _") == id.npos;
}

bool DCMAddDicomDir(_DcmDicomDirHnd* directory, const char* path, const char* path_in_file_set) {
  if (!path) return false;
  return call(
      false,
      [&](FileSet& file_set) {
        // Without path_in_file_set the ID is empty, and add returns false for that.
        return file_set.add(file_path(path),
                            referenced_file_id(path_in_file_set ? path_in_file_set : ""));
      },
      directory);
}

bool DCMWriteDicomDir(_DcmDicomDirHnd* directory) {
  return call(
      false, [](FileSet& file_set) { return file_set.save(); }, directory);
}

bool DCMListDicomDir(_DcmDicomDirHnd* directory, QuennicRecordCallback callback, void* user) {
  if (!callback) return false;
  return call(
      false,
      [&](FileSet& file_set) {
        // One object serves all calls and ends with the listing, so a callback must take out what
        // it wants to keep.
        file_set.list([&](E_DirRecType type, DataObject& record) {
          callback(type, reinterpret_cast<_DcmFileFormatHnd*>(&record), user);
        });
        return true;
      },
      directory);
}

bool DCMIsValidImage(_DcmFileFormatHnd* object) {
  return call(
      false, [](DataObject& asked) { return is_suitable(asked.dataset()); }, object);
}

bool DCMIsValidPart10Image(_DcmFileFormatHnd* object) {
  return call(
      false,
      [](DataObject& asked) {
        return is_suitable_class(stored_text(asked.meta(), DCM_MediaStorageSOPClassUID)) &&
               is_suitable(asked.dataset());
      },
      object);
}
