#include "services/reading/study_maps.h"

#include "data/storage/dicom_file_system.h"
#include "services/base/rows.h"

namespace station {
namespace {

// Only files that lie on the web have one.
constexpr auto kAddFileURL = [](const DbStatement&, auto& object) {
  object.FileURL = GlobalDICOMFileSystem().GetReadFileURL(object.VolumeID, object.LocalFileID,
                                                          /*has_no_expiry=*/false);
};

}  // namespace

TPSMappingInfoArray ReadPresentationStates(DbClient& db, const std::string& study_uid,
                                           int max_states) {
  return Rows<TPSMappingInfoArray>(db,
                                   "SELECT * FROM FIND_ALL_REFSERIESOBJECTMAPPING(:UID, :STATES)",
                                   {{"UID", study_uid}, {"STATES", max_states}}, kAddFileURL);
}

TKeyObjectMappingInfoList ReadKeyImages(DbClient& db, const std::string& study_uid) {
  return Rows<TKeyObjectMappingInfoList>(db, "SELECT * FROM FIND_ALL_KEYOBJECTSMAPPING(:UID)",
                                         {{"UID", study_uid}}, kAddFileURL);
}

}  // namespace station
