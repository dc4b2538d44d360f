// What users bring in from outside: the values that they may give to it, files of cameras and
// recorders as DICOM objects, and stored videos as files again.

#include "contract/dicom_import_service.h"
#include "contract/object_storage_service.h"
#include "data/dicomtypes/dicom_codes.h"
#include "data/dicomtypes/dicom_errors.h"
#include "data/patients/patient_identity.h"
#include "dicom/creator.h"
#include "dicom/image/image.h"
#include "dicom/media_library.h"
#include "dicom/object_file.h"
#include "foundation/files.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "services/base/return_error.h"
#include "services/base/rows.h"
#include "services/reading/study_players.h"
#include "services/records/record_access.h"

namespace station {
namespace {

// The values that a user sees. `existing` stands before them, and leaves objects what they bring
// along, for those who see all there are, or none, which means that nobody has limited them.
template <class List>
List Choices(DbClient& db, SqlName table, SqlName column, const Sql& visible,
             SqlPattern<Sql> select, const typename List::value_type& existing) {
  const bool is_limited = Value<int>(db, {"SELECT FIRST 1 1 FROM %s", visible}).has_value();
  const bool sees_all = !Value<int>(db, {"SELECT FIRST 1 1 FROM %s WHERE %s NOT IN"
                                         " (SELECT %s FROM %s)",
                                         table, column, column, visible});
  List choices;
  choices.MakePresent();
  if (!is_limited || sees_all) choices.Add(existing);
  for (const auto& value : Rows<List>(db, Sql(select, visible))) choices.Add(value);
  return choices;
}

bool IsUID(std::string_view text) {
  constexpr std::size_t kLongest = 64;
  return text.size() <= kLongest && text.find_first_not_of("0123456789.") == text.npos;
}

void FillPixels(TZRDicomImage& image, const Binary& media) {
  TZRTempFileStream file("ZRMEDIA", "TMP");
  file.write(reinterpret_cast<const char*>(media.data()), std::ssize(media));
  if (!file.flush()) throw ESaveDicom("The file can't be written to " + file.FileName().string());

  // All of it stands in the image, too.
  const char* photometric;
  std::uint16_t samples, rows, columns, bits_allocated, bits_stored, high_bit;
  std::int32_t frames;
  double frame_time;
  std::int64_t length;
  MediaWorkFile work_file;
  if (!MediaFunction<decltype(DCMImportMediaFile)>("DCMImportMediaFile")(
          file.FileName().c_str(), image.Handle(), &photometric, &samples, &rows, &columns,
          &bits_allocated, &bits_stored, &high_bit, &frames, &frame_time, &length,
          work_file.path)) {
    throw EInvalidDICOM(MediaError());
  }
}

// A new DICOM file with what a media file shows. Throws EInvalidDICOM when that is nothing.
Binary MakeObject(const NewImage& values, const std::string& modality, const Binary& media) {
  const auto image = CreateNewImage(values);
  FillPixels(*image, media);
  // For an exam without a date, which no list of a day would show.
  image->StudyAttribute.StudyDate = image->SeriesObjectAttribute.InstanceCreationDate();
  image->StudyAttribute.StudyTime = image->SeriesObjectAttribute.InstanceCreationTime();
  image->SeriesAttribute.Modality = modality.empty() ? "US" : modality;
  image->SeriesAttribute.SetSeriesNumber(1);
  image->SeriesObjectAttribute.LossyImageCompression = "01";
  image->EquipmentAttribute.SoftwareVersion = "6.04";
  image->ImageAttribute.SetWindow(0, {128}, {256});
  return image->ToBytes();
}

class TDICOMImportService : public TZRSecureRemoteADODataModule, public IDICOMImportService {
 public:
  void GetImportCategories(int UserID, TDICOMImportInfo& DICOMImportInfo) override {
    int group = -1, first_status = -1, last_status = -1;
    bool sees_all = false;
    if (OpenQuery row(*this, {"SELECT G.GROUPID, G.STATUSSTART, G.STATUSEND, G.ACCESSTYPE"
                              " FROM USERLIST U JOIN GROUPLIST G ON G.GROUPID = U.GROUPID"
                              " WHERE U.USERID = ?",
                              CallerID(UserID)});
        row.Fetch()) {
      group = row[0].AsInteger();
      first_status = row[1].AsInteger();
      last_status = row[2].AsInteger();
      sees_all = row[3].AsInteger() == static_cast<int>(TGroupAccessType::gatCanAccessAllStudies);
    }
    constexpr char kExisting[] = "<USE EXISTING VALUES>";

    TVisibleStatusInfo status;
    status.StatusOrder = -1;
    status.Status = kExisting;
    DICOMImportInfo.VisibleStatusList = Choices<TVisibleStatusList>(
        *this, "STUDYSTATUSVALUES", "STATUSORDER",
        sees_all
            ? Sql("STUDYSTATUSVALUES")
            : Sql("STUDYSTATUSVALUES WHERE STATUSORDER BETWEEN ? AND ?", first_status, last_status),
        "SELECT STATUSORDER, STATUS FROM %s ORDER BY STATUSORDER", status);

    TVisibleFacilityInfo facility;
    facility.InternalFacilityID = -1;
    facility.FacilityName = kExisting;
    DICOMImportInfo.VisibleFacilityList = Choices<TVisibleFacilityList>(
        *this, "FACILITIES", "INTERNALFACILITYID",
        sees_all ? Sql("FACILITIES WHERE 1 = 1")
                 : Sql("FACILITIES WHERE INTERNALFACILITYID IN"
                       " (SELECT INTERNALFACILITYID FROM USERTOFACILITYMAP"
                       " WHERE INTERNALUSERID = ?)",
                       CallerID(UserID)),
        "SELECT INTERNALFACILITYID, FACILITYNAME FROM %s AND IMAGING = 'Y'"
        " ORDER BY FACILITYNAME COLLATE UNICODE_CI_AI",
        facility);

    TVisibleIssuerOfPatientIDInfo issuer;
    issuer.IssuerOfPatientID = kExisting;
    DICOMImportInfo.VisibleIssuerOfPatientIDList = Choices<TVisibleIssuerOfPatientIDList>(
        *this, "CACHEDISSUEROFPATIENTIDS", "ISSUEROFPATIENTID",
        sees_all ? Sql("CACHEDISSUEROFPATIENTIDS")
                 : Sql("GROUPISSUEROFPATIENTIDS WHERE GROUPID = ?", group),
        "SELECT DISTINCT ISSUEROFPATIENTID FROM %s ORDER BY ISSUEROFPATIENTID", issuer);
  }

  // The file itself tells what it is, whatever its extension.
  TReturnError ImportMediaFile(const Binary& MediaData, const std::string& PatientID,
                               const std::string& IssuerOfPatientID,
                               const std::string& StudyInstanceUID,
                               const std::string& InstitutionName,
                               const std::string& SeriesInstanceUID, const std::string& Modality,
                               const std::string& /*FileExtension*/,
                               const std::string& UserName) override {
    TReturnError refused;
    if (!IsUID(StudyInstanceUID) || !IsUID(SeriesInstanceUID)) {
      SetReturnErrorFailure(refused, "The study or series has no valid UID.");
      return refused;
    }
    if (!PatientID.empty() && IsOfAnother(StudyInstanceUID, PatientID, IssuerOfPatientID)) {
      SetReturnErrorFailure(refused, "This study belongs to another patient.");
      return refused;
    }
    try {
      const Binary object = MakeObject({.PatientID = PatientID,
                                        .IssuerOfPatientID = IssuerOfPatientID,
                                        .StudyInstanceUID = StudyInstanceUID,
                                        .SeriesInstanceUID = SeriesInstanceUID,
                                        .InstitutionName = InstitutionName,
                                        .InstanceCreatorUID = kInstanceCreatorUID},
                                       Modality, MediaData);
      // The file knows nothing of the patient that the station doesn't know better.
      const TStoreResult stored =
          CoObjectStorageService(Neighbours()).StoreObjectWithoutDBUpdate(object, UserName);
      if (stored.StoreStatus == TStoreStatus::ssSuccess) return {};
      return NewExceptionReturnError(stored.Message);
    } catch (const EInvalidDICOM& failure) {
      LogMsgFmt("TDICOMImportService.ImportMediaFile - UnSuccessfully Importing Media File - %s",
                failure.what());
      return NewExceptionReturnError("Invalid Media File");
    } catch (const std::exception& failure) {
      LogMsgFmt("TDICOMImportService.ImportMediaFile  - Store Object Exception %s", failure.what());
      return NewExceptionReturnError(failure.what());
    }
  }

  std::string GetMediaFile(const std::string& SOPInstanceUID) override {
    const auto stored = OpenVideo(SOPInstanceUID);
    if (!stored) return {};
    std::string path = ZRGetTempFileName("MP4");
    try {
      if (MediaFunction<decltype(DCMExtractMediaFile)>("DCMExtractMediaFile")(
              stored->Path().c_str(), path.c_str())) {
        return path;
      }
      throw EInvalidDICOM(MediaError());
    } catch (const std::exception& failure) {
      LogMsgFmt("TDICOMImportService.GetMediaFile - exception %s", failure.what());
    }
    std::remove(path.c_str());
    return {};
  }

 private:
  // Whether the study is of a patient who has never had this ID. Without a name, the import would
  // take it for a new ID of that patient.
  bool IsOfAnother(const std::string& study_uid, const std::string& patient_id,
                   const std::string& issuer) {
    const auto owner =
        Value<int>(*this, {"SELECT INTERNALPATIENTID FROM PATIENTSTUDY WHERE STUDYINSTANCEUID = ?",
                           PresentStudyUID(*this, study_uid).value_or(study_uid)});
    return owner && !HasComeAs(*Connection(), *owner, {patient_id, issuer});
  }

  // Nothing unless the object is a video that is there, and that the user may see.
  std::optional<TZRFileStream> OpenVideo(const std::string& sop_uid) {
    OpenQuery row(*this, {"SELECT VOLUMEID, LOCALFILEID, TRANSFERSYNTAXUID FROM SERIESOBJECTS"
                          " WHERE SOPINSTANCEUID = ? AND FILEEXISTS = 'Y'",
                          ObjectUIDIfVisible(*this, SessionUserID(), sop_uid)});
    if (!row.Fetch() || !IsVideoTransferSyntax(GetTransferSyntaxFromUID(row[2].AsString()))) {
      return std::nullopt;
    }
    const std::string volume_id = row[0].AsString(), file_name = row[1].AsString();
    row.Close();
    try {
      return OpenObjectFile(volume_id, file_name, sop_uid).file;
    } catch (const EDicomDataset& failure) {
      LogMsgFmt("TDICOMImportService.OpenVideo - %s", failure.what());
      return std::nullopt;
    }
  }
};

const ServiceRegistration<TDICOMImportService> registration{"DICOMImportService"};

}  // namespace
}  // namespace station
