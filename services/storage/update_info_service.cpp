// Keeps what the database knows of stored objects up to date: their values, and where they lie.

#include <algorithm>
#include <chrono>
#include <thread>

#include "contract/update_info_service.h"
#include "data/access/or_null.h"
#include "data/storage/dicom_file_system.h"
#include "dicom/factory.h"
#include "dicom/identity.h"
#include "dicom/image/image.h"
#include "dicom/image/mammography.h"
#include "dicom/image/mammography_view.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "host/station_task.h"
#include "services/base/empty_lists.h"
#include "services/base/rows.h"
#include "services/base/stored_setting.h"
#include "services/base/visibility.h"
#include "services/reading/study_players.h"

namespace station {
namespace {

// The name given to the MIGRATE_OBJECT and BACKUP_OBJECT procedures in place of a person's.
constexpr const char* kUser = "ZRINTERNAL";

// Sets all nine columns at once, so a value that the caller lacks replaces the stored one. The
// placeholders are filled by position, and their order has to match the arguments in
// SaveViewCodes.
constexpr const char* kViewCodeSql = R"(
  UPDATE SERIESOBJECTS
     SET ECHONUMBER = ?, ACQUISITIONNUMBER = ?, ANATOMICREGION = ?, ANATOMICREGIONMOD = ?,
         PRIANATOMICSTRUCT = ?, PRIANATOMICSTRUMOD = ?, VIEWCODE = ?, VIEWMODCODE = ?,
         IMAGELATERALITY = ?
   WHERE SOPINSTANCEUID = ?)";

// Without a MATCHING clause Firebird compares by the primary key, so writing a frame again
// replaces its row and a repeated run does no harm. The seventeen values go by position and have
// to match SaveFrames.
constexpr const char* kFrameSql = R"(
  UPDATE OR INSERT INTO SERIESOBJECTSFRAMES
    (SOPINSTANCEUID, FRAMENUMBER, IMAGEPOSITION0, IMAGEPOSITION1, IMAGEPOSITION2,
     IMAGEORIENTATION00, IMAGEORIENTATION01, IMAGEORIENTATION02, IMAGEORIENTATION10,
     IMAGEORIENTATION11, IMAGEORIENTATION12, PLANE, PIXELSPACING0, PIXELSPACING1,
     EFFECTIVEECHOTIME, STACKID, INSTACKPOSITIONNUMBER)
  VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?))";

// Images of which nothing is known. What somebody has corrected stays.
constexpr const char* kImagesSql = R"(
  SELECT SOPINSTANCEUID, VOLUMEID, LOCALFILEID FROM SERIESOBJECTS
   WHERE COLS > 0 AND SOPINSTANCEUID > :LAST AND FILEEXISTS = 'Y'
     AND COALESCE(ECHONUMBER, ACQUISITIONNUMBER) IS NULL
     AND COALESCE(ANATOMICREGION, ANATOMICREGIONMOD, PRIANATOMICSTRUCT, PRIANATOMICSTRUMOD, VIEWCODE,
                  VIEWMODCODE, IMAGELATERALITY) IS NULL
   ORDER BY SOPINSTANCEUID ROWS 500)";

// Enhanced images whose frames are missing, or lack their stack.
constexpr const char* kEnhancedSql = R"(
  SELECT O.SOPINSTANCEUID, O.VOLUMEID, O.LOCALFILEID FROM SERIESOBJECTS O
   WHERE O.SOPINSTANCEUID > :LAST AND O.FILEEXISTS = 'Y'
     AND O.SOPCLASSUID IN ('1.2.840.10008.5.1.4.1.1.13.1.3', '1.2.840.10008.5.1.4.1.1.2.1',
                           '1.2.840.10008.5.1.4.1.1.4.1', '1.2.840.10008.5.1.4.1.1.12.1.1',
                           '1.2.840.10008.5.1.4.1.1.12.2.1', '1.2.840.10008.5.1.4.1.1.130')
     AND (EXISTS(SELECT 1 FROM SERIESOBJECTSFRAMES F
                  WHERE F.SOPINSTANCEUID = O.SOPINSTANCEUID AND F.STACKID IS NULL) OR
          NOT EXISTS(SELECT 1 FROM SERIESOBJECTSFRAMES F
                      WHERE F.SOPINSTANCEUID = O.SOPINSTANCEUID))
   ORDER BY O.SOPINSTANCEUID ROWS 500)";

constexpr const char* kSeriesSql = "SELECT * FROM GENERALSERIES WHERE SERIESINSTANCEUID = ?";

// A study without a known priority gets the name of the next lower one, or of the lowest.
constexpr const char* kStudySql = R"(
  SELECT S.STUDYINSTANCEUID,
         COALESCE(NULLIF(P.PRIORITYNAME, ''),
                  (SELECT FIRST 1 L.PRIORITYNAME FROM PRIORITY L
                    WHERE L.PRIORITYVALUE < COALESCE(P.PRIORITYVALUE, 0)
                    ORDER BY L.PRIORITYVALUE DESC),
                  (SELECT FIRST 1 L.PRIORITYNAME FROM PRIORITY L ORDER BY L.PRIORITYVALUE))
           AS PRIORITYNAME,
         P.PRIORITYVALUE, S.STUDYDATETIME, S.UTCOFFSET, S.STUDYDESCRIPTION, S.COMMENTS,
         S.SCHEDULEDLATERALITY, S.SUSPECTEDDIAGNOSIS, S.PATLOCDESC AS PATIENTLOCDESC, S.STUDYID,
         S.ACCESSIONNUMBER, S.REQPROCEDUREID, S.SYMPTOM, S.CLINICALNOTES, S.SCHEDULEDEXAMROOM,
         S.PATLOCROOMDESC, V.STATUS AS STATUSID, S.INSTITUTIONNAME,
         COALESCE(D.DEPTNAME, S.DEPARTMENTNAME) AS DEPTNAME, S.STUDYTIMESTAMP
    FROM PATIENTSTUDY S
    LEFT JOIN DEPARTMENTS D ON D.INTERNALDEPTID = S.INTERNALDEPARTMENTID
    LEFT JOIN STUDYSTATUSVALUES V ON V.STATUSORDER = S.STATUSORDER
    LEFT JOIN PRIORITY P ON P.PRIORITYVALUE = S.PRIORITY
   WHERE S.INTERNALSTUDYID = ?)";

constexpr const char* kPatientSql = R"(
  SELECT P.*, (SELECT RACES FROM GET_PATIENTRACES(P.INTERNALPATIENTID)) AS RACE
    FROM PATIENTMODULE P WHERE P.INTERNALPATIENTID = ?)";

// IS DISTINCT FROM also keeps allergies whose status is NULL, which a plain <> would drop.
constexpr const char* kAllergiesSql =
    "SELECT ALLERGYNAME, ALLERGYNOTES AS ALLERGYNOTE, SEVERITY FROM PATIENTALLERGIES"
    " WHERE INTERNALPATIENTID = ? AND STATUS IS DISTINCT FROM 'I' ORDER BY INTERNALALLEGYID";

// The LEFT JOIN keeps a procedure whose code has no coding system on record. The same holds for
// kDiagnosesSql.
constexpr const char* kProceduresSql = R"(
  SELECT P.PROCCODENAME AS NAME, P.DESCRIPTION, C.CODINGSYSTEMNAME
    FROM STUDYTOPROCEDURECODEMAP M
    JOIN PROCCODES P ON P.PROCCODEID = M.PROCCODEID
    LEFT JOIN CODINGSYSTEM C ON C.INTERNALCODINGSYSTEMID = P.INTERNALCODINGSYSTEMID
   WHERE M.INTERNALSTUDYID = ?
   ORDER BY M.ORDERID, M.ENTRYID)";

constexpr const char* kDiagnosesSql = R"(
  SELECT D.DIAGCODENAME AS NAME, D.DESCRIPTION, C.CODINGSYSTEMNAME
    FROM STUDYTODIAGNOSISMAP M
    JOIN DIAGCODES D ON D.DIAGCODEID = M.DIAGCODEID
    LEFT JOIN CODINGSYSTEM C ON C.INTERNALCODINGSYSTEMID = D.INTERNALCODINGSYSTEMID
   WHERE M.INTERNALSTUDYID = ?
   ORDER BY M.ENTRYID)";

// MATCHING makes a setting unique by user and item, so saving it again overwrites it. Both value
// columns are written each time, and the one that the type doesn't use is set to NULL.
constexpr const char* kSettingSql = R"(
  UPDATE OR INSERT INTO CONFIG
    (USERNAME, ITEM, STRVALUE, BOOLVALUE, FIRSTCAT, SECONDCAT, THIRDCAT, VALUETYPE)
  VALUES ('SYSTEM', :ITEM, :STRVALUE, :BOOLVALUE, 'System', 'Database', '*', :VALUETYPE)
  MATCHING (USERNAME, ITEM))";

// The shortening comes first, so OrNull judges the text that would be stored and not the raw one.
DbValue TextOrNull(const std::string& text, std::size_t count) {
  return OrNull(TrimAndKeepRight(text, count));
}

// Serves single reads and updates as well as long jobs over the whole store. A long job does one
// batch per call, notes in CONFIG the UID that it got to and, at the end, a flag that it is
// finished. Its result says whether nothing is left, so a caller repeats the call until it returns
// true, and a restart goes on from the noted UID.
class TUpdateInfoService : public TZRSecureRemoteADODataModule, public IUpdateInfoService {
 public:
  TZRDicomUpdateInfo GetDicomUpdateInfo(const std::string& SeriesInstanceUID) override {
    TZRDicomUpdateInfo info;
    const auto study = Value<int>(
        *this, {"SELECT S.INTERNALSTUDYID FROM GENERALSERIES G JOIN PATIENTSTUDY S"
                " ON S.INTERNALSTUDYID = G.INTERNALSTUDYID WHERE G.SERIESINSTANCEUID = ?",
                SeriesInstanceUID});
    // An unknown series and a study that the user of the session may not read get the same empty
    // answer, and nothing of the study has been read by then but its key.
    if (!study || !ReadsStudy(*this, SessionUserID(), *study)) return info;
    const auto patient =
        Value<int>(*this, {"SELECT P.INTERNALPATIENTID FROM PATIENTSTUDY S JOIN PATIENTMODULE P"
                           " ON P.INTERNALPATIENTID = S.INTERNALPATIENTID"
                           " WHERE S.INTERNALSTUDYID = ?",
                           *study});
    // Without a row in PATIENTMODULE, the patient, the study, the series and the lists are all
    // left out. The visit below hangs on the study alone and is looked up in any case.
    if (patient) {
      info.PatientUpdateInfo = Row<TZRPatientUpdateInfo>(*this, {kPatientSql, *patient});
      // Goes into the patient record that the line before has created, so the two can't change
      // places.
      info.PatientUpdateInfo->PatientAllergyList =
          Rows<TPatientAllergyInfoList>(*this, {kAllergiesSql, *patient});
      info.StudyUpdateInfo = Row<TZRStudyUpdateInfo>(*this, {kStudySql, *study});
      info.SeriesUpdateInfo = Row<TZRSeriesUpdateInfo>(*this, {kSeriesSql, SeriesInstanceUID});
      // The expression for the name is put into the text through %s, while the study is bound to
      // the placeholder. The LEFT JOIN keeps a player whose user isn't in USERLIST.
      info.StudyPlayerUpdateInfoArray = Rows<TZRStudyPlayerUpdateInfoArray>(
          *this, {"SELECT P.PLAYERTYPE, %s FROM STUDYPLAYERLIST P"
                  " LEFT JOIN USERLIST U ON U.USERID = P.USERID"
                  " WHERE P.INTERNALSTUDYID = ? ORDER BY P.PLAYERTYPE",
                  kPlayerName, *study});
      info.ProcCodeUpdateInfoArray =
          Rows<TZRProcCodeUpdateInfoArray>(*this, {kProceduresSql, *study});
      info.DiagCodeUpdateInfoArray =
          Rows<TZRDiagCodeUpdateInfoArray>(*this, {kDiagnosesSql, *study});
      LeaveOutEmpty(info.StudyPlayerUpdateInfoArray, info.ProcCodeUpdateInfoArray,
                    info.DiagCodeUpdateInfoArray);
    }
    info.PatientVisitUpdateInfo = Row<TZRPatientVisitUpdateInfo>(
        *this, {"SELECT V.* FROM PATIENTSTUDY S JOIN PATIENTVISIT V"
                " ON V.INTERNALVISITID = S.INTERNALVISITID WHERE S.INTERNALSTUDYID = ?",
                *study});
    return info;
  }

  void UpdateSeriesObject(const TEnhancedSeriesObjectDescriptor& SeriesObject) override {
    SaveViewCodes(SeriesObject);
  }

  void UpdateSeriesObjectList(
      const TEnhancedSeriesObjectDescriptorArray& SeriesObjectList) override {
    // One scope spans the whole list instead of one for each object.
    ChangeScope([&] {
      for (const TEnhancedSeriesObjectDescriptor& object : SeriesObjectList) SaveViewCodes(object);
    });
  }

  // Only frames that are on record, and only what the caller knows of them.
  void UpdateSeriesObjectFrames(const TImageDescriptor& SeriesObject) override {
    ChangeScope([&] {
      for (const TImageFrameDescriptor& frame : SeriesObject.FrameDescriptorArray) {
        // Cut to 16 as in SaveFrames, so that both ways of storing a stack give the same text.
        const std::string stack = TrimAndKeepRight(frame.StackID, 16);
        // All three values are needed. A frame with echo time 80 and stack "1" but position 0 is
        // passed over, and what is stored for it stays as it is.
        if (frame.EffectiveEchoTime <= 0 || stack.empty() || frame.InStackPositionNumber < 1) {
          continue;
        }
        // The frame number has to count from 0, as SaveFrames stores it, or the values land on the
        // neighbouring frame.
        Execute(*this, {"UPDATE SERIESOBJECTSFRAMES SET EFFECTIVEECHOTIME = ?, STACKID = ?,"
                        " INSTACKPOSITIONNUMBER = ? WHERE SOPINSTANCEUID = ? AND FRAMENUMBER = ?",
                        frame.EffectiveEchoTime, stack, frame.InStackPositionNumber,
                        TrimAndKeepRight(SeriesObject.SOPInstanceUID, 64), frame.FrameNumber});
      }
    });
  }

  // Fills in the view, anatomy, laterality and numbers of images from their files. Since
  // kImagesSql picks only rows in which these columns are NULL, overwriting them loses nothing
  // that was there when the batch was read.
  bool UpdateAllImagesInfo() override {
    return UpdateFromFiles("Missing DICOM Image Info", kImagesSql,
                           [&](const std::string& uid, const TZRDicomImage& image) {
                             SaveViewCodes(Describe(uid, image));
                           });
  }

  bool UpdateAllEnhancedImageFramesInfo() override {
    return UpdateFromFiles("Missing Enhanced DICOM Object Multiframe Info", kEnhancedSql,
                           [&](const std::string& uid, const TZRDicomImage& image) {
                             // An image without the attributes of an enhanced one gets no frames
                             // here, yet it counts as done and isn't read again.
                             if (image.ImageAttribute.Groups().IsEnhanced()) SaveFrames(uid, image);
                           });
  }

  // Here the procedure does the whole batch, up to 10000 records, and returns the last UID that it
  // handled. A result without a UID means that nothing is left.
  bool UpdateAllSeriesObjectsMappingInfo() override {
    const std::string finished = "Populated All REFSERIESOBJECTSMAPPING Info";
    const std::string resume = "Last Processed SOPInstanceUID for REFSERIESOBJECTSMAPPING Info";
    if (StoredSetting<bool>(*this, finished).value_or(false)) return true;
    const std::string last = Call(*this, "UPDATE_REFMAPPING",
                                  {{"INPUTSOPINSTANCEUID", TextOrNull(StoredText(resume), 64)},
                                   {"MAXRECORDS", 10000}})["OUTPUTSOPINSTANCEUID"]
                                 .AsString();
    SetText(resume, last);
    // Set only after the batch came back without a UID. From then on the check at the top ends
    // each call at once.
    if (last.empty()) SetFlag(finished, true);
    return last.empty();
  }

  // The procedure takes the UID first and the number of records second, the reverse of the
  // parameters here.
  TMigrationSeriesObjectList GetMigrationObjectList(
      int MaxRecords, const std::string& LastSOPInstanceUID) override {
    return Rows<TMigrationSeriesObjectList>(
        *this, {"SELECT * FROM GET_MIGRATION_OBJECTS(?, ?)", TextOrNull(LastSOPInstanceUID, 64),
                MaxRecords});
  }

  // Whatever the caller has done, an object is never recorded where it has no file, nor its last
  // file given up.
  bool UpdateMigrationObject(const std::string& SOPInstanceUID, const std::string& OldVolume,
                             const std::string& NewVolume) override {
    // Found only while the object is still recorded on OldVolume. If it lies elsewhere or is
    // unknown, nothing is changed and the answer is false.
    const auto file = Value<std::string>(
        *this, {"SELECT LOCALFILEID FROM SERIESOBJECTS WHERE SOPINSTANCEUID = ? AND VOLUMEID = ?",
                SOPInstanceUID, OldVolume});
    const TZRDICOMFileSystem& files = GlobalDICOMFileSystem();
    // The test of the optional has to stand first, as the others use its value. Two volume IDs can
    // lead to one and the same file, and then there is no second copy that would justify giving up
    // the old place.
    bool is_moved = file && files.FileExists(NewVolume, *file) &&
                    !files.IsSameFile(OldVolume, *file, NewVolume, *file);
    if (is_moved) {
      const Call move(*this, "MIGRATE_OBJECT",
                      {{"SOPINSTANCEUID", SOPInstanceUID},
                       {"OLDVOLUMEID", OldVolume},
                       {"NEWVOLUMEID", NewVolume},
                       {"USERNAME", kUser},
                       {"LOCALFILEID", *file}});
      // The procedure has the last word: even with the file in place, the move counts only if it
      // reports success.
      is_moved = move["RESULT"].AsBoolean();
    }
    LogMsgFmt(
        "TUpdateInfoService.UpdateMigrationObject - SOPInstanceUID %s, OldVolume %s, NewVolume %s,"
        " Result %s - End",
        SOPInstanceUID, OldVolume, NewVolume, is_moved ? "True" : "False");
    return is_moved;
  }

  // The flag and the UID change within one scope, so that they fit together. Once the migration is
  // completed, the UID isn't kept.
  void UpdateMigrationProgress(const std::string& LastSOPInstanceUID, bool Completed) override {
    ChangeScope([&] {
      SetFlag("Object Migration Completed", Completed);
      SetText("Object Migration Last SOP Instance UID", Completed ? "" : LastSOPInstanceUID);
    });
  }

  TBackupSeriesObjectList GetBackupObjectList(int MaxRecords,
                                              const std::string& LastSOPInstanceUID) override {
    return Rows<TBackupSeriesObjectList>(*this, {"SELECT * FROM GET_BACKUP_OBJECTS(?, ?)",
                                                 TextOrNull(LastSOPInstanceUID, 64), MaxRecords});
  }

  void UpdateBackupObject(const std::string& SOPInstanceUID, const std::string& BackupVolumeID,
                          std::int64_t FileVersion) override {
    Call(*this, "BACKUP_OBJECT",
         {{"SOPINSTANCEUID", SOPInstanceUID},
          {"BACKUPVOLUMEID", BackupVolumeID},
          {"USERNAME", kUser},
          {"FILEVERSION", FileVersion}});
  }

  // Only the place is kept. Unlike the migration, the backup has no flag for being finished.
  void UpdateBackupProgress(const std::string& LastSOPInstanceUID) override {
    SetText("Object Backup Last SOP Instance UID", LastSOPInstanceUID);
  }

 private:
  // Writes every column of kViewCodeSql, so the descriptor has to hold all the values that are to
  // remain, not only the changed ones. The UID isn't turned into NULL like the rest, because it is
  // the key. If it is unknown, the UPDATE finds no row and nothing happens.
  void SaveViewCodes(const TEnhancedSeriesObjectDescriptor& object) {
    Execute(*this,
            {kViewCodeSql, OrNull(object.EchoNumber), OrNull(object.AcquisitionNumber),
             TextOrNull(object.AnatomicRegionCode, 64),
             TextOrNull(object.AnatomicRegionModifierCode, 64),
             TextOrNull(object.PrimaryAnatomicStructureCode, 64),
             TextOrNull(object.PrimaryAnatomicStructureModifierCode, 64),
             TextOrNull(object.ViewCode, 64), TextOrNull(object.ViewModifierCode, 64),
             TextOrNull(object.ImageLaterality, 1), TrimAndKeepRight(object.SOPInstanceUID, 64)});
  }

  // Fills just the fields that SaveViewCodes writes. The result isn't a full record of the object
  // and isn't fit for other uses.
  static TEnhancedSeriesObjectDescriptor Describe(const std::string& uid,
                                                  const TZRDicomImage& image) {
    const TZRImageAttribute& pixels = image.ImageAttribute;
    TEnhancedSeriesObjectDescriptor object;
    object.SOPInstanceUID = uid;
    object.EchoNumber = pixels.EchoNumber();
    object.AcquisitionNumber = image.SeriesObjectAttribute.AcquisitionNumber();
    object.ImageLaterality = pixels.ImageLaterality();
    object.AnatomicRegionCode = pixels.Anatomy(pixels.kAnatomicRegion).Code;
    object.AnatomicRegionModifierCode = pixels.Anatomy(pixels.kAnatomicRegionModifier).Code;
    object.PrimaryAnatomicStructureCode = pixels.Anatomy(pixels.kPrimaryAnatomicStructure).Code;
    object.PrimaryAnatomicStructureModifierCode =
        pixels.Anatomy(pixels.kPrimaryAnatomicStructureModifier).Code;
    // The view is taken from mammograms alone; for other images both view fields stay as they were
    // created.
    if (const auto* mammogram = dynamic_cast<const TZRDicomMGImage*>(&image)) {
      object.ViewCode = ListedMGCode(mammogram->ViewCode().Code);
      object.ViewModifierCode = ListedMGCode(mammogram->ViewModifierCode().Code);
    }
    return object;
  }

  void SaveFrames(const std::string& uid, const TZRDicomImage& image) {
    const TZRImageAttribute& pixels = image.ImageAttribute;
    const TZRImagePlane& plane = image.ImagePlane();
    ChangeScope([&] {
      // An image that gives no number of frames still gets a row for frame 0; a count of 3 gives
      // the frames 0, 1 and 2. Without the minimum of 1 such an image would be left with no row at
      // all, which is what kEnhancedSql looks for.
      for (int frame = 0; frame < std::max(pixels.NumberOfFrames(), 1); ++frame) {
        const bool has_plane = plane.GetValidImagePlane(frame);
        // Stores NULL where the frame has no valid plane, so the zeros of the empty triple and
        // cosines below never reach the table as if they were a real position.
        const auto place = [&](double value) { return has_plane ? DbValue(value) : DbValue(); };
        const Float64Triple at = has_plane ? plane.ImagePositionPatient(frame) : Float64Triple{};
        const Float64Cosines to =
            has_plane ? plane.ImageOrientationPatient(frame) : Float64Cosines{};
        const Float64Pair spacing = pixels.PixelSpacing(frame);
        // The spacing is judged by itself, so a frame without a valid plane can still keep its
        // pixel size.
        const auto size = [&](double value) {
          return spacing.IsValid() ? DbValue(value) : DbValue();
        };
        // Tag (0018,9082) is the Effective Echo Time. It belongs to the MR Echo macro and can
        // differ between frames, so it is read for each.
        const double echo =
            pixels.Groups().Read(macro::kMREcho, frame).GetTagFloat({0x0018, 0x9082});
        const TDicomInfo content = pixels.Groups().Read(macro::kFrameContent, frame);
        // (0020,9057) is the In-Stack Position Number, which DICOM counts from 1, so 0 can't be a
        // real position. The Stack ID (0020,9056) below comes from the same macro.
        const int in_stack = DCMGetDICOMTagUint32(content.Dataset(), 0x0020, 0x9057);
        Execute(*this, {kFrameSql, uid, frame, place(at.X), place(at.Y), place(at.Z),
                        place(to.Row.X), place(to.Row.Y), place(to.Row.Z), place(to.Column.X),
                        place(to.Column.Y), place(to.Column.Z),
                        has_plane ? static_cast<int>(plane.QueryImagePlaneType(frame)) : -1,
                        size(spacing.Row), size(spacing.Column), OrNull(echo),
                        TextOrNull(content.GetTagStr({0x0020, 0x9056}), 16), OrNull(in_stack)});
      }
    });
  }

  // Works on the next files, at a pace that others don't notice, and commits each by itself. One
  // that can't be read is passed over. Returns whether none is left.
  template <class Save>
  bool UpdateFromFiles(const std::string& what, const char* sql, const Save& save) {
    // Both settings are named after the job, so a changed name makes it start over from the first
    // object.
    const std::string finished = "Populated " + what;
    const std::string resume = "Last Processed SOPInstanceUID for " + what;
    if (StoredSetting<bool>(*this, finished).value_or(false)) return true;
    // The query has to take :LAST, return only greater UIDs, sort by them and limit their number.
    // Without the sorting, objects would be skipped for good, because only one UID is remembered.
    const auto objects = Rows<TMigrationSeriesObjectList>(
        *this, sql, {{"LAST", StoredText(resume)}},
        [](const DbStatement& row, TMigrationSeriesObject& object) {
          // Set by hand, because the column is called VOLUMEID and the field OldVolumeID.
          object.OldVolumeID = row["VOLUMEID"].AsString();
        });
    // Only an empty batch ends the job. With 1200 objects and batches of 500, three calls handle
    // 500, 500 and 200 and return false; the fourth finds nothing, sets the flag and returns true.
    if (objects.empty()) {
      SetFlag(finished, true);
      return true;
    }
    for (const TMigrationSeriesObject& object : objects) {
      // The object before this one has already been noted, so the next call goes on right here.
      if (IsStationStopping()) return false;
      try {
        // No image means that the object is of another kind. Nothing is saved for it, but it is
        // still noted as handled.
        if (const auto image = ReadImage(object)) save(object.SOPInstanceUID, *image);
      } catch (const FirebirdError&) {
        // Trouble with the database says nothing about the file. Leaving before the UID is noted
        // means that this object is tried again next time. The handler has to stand before the
        // general one, which would otherwise take the error for a bad file.
        throw;
      } catch (const EZRWinHttpException&) {  // it's there, but its account is out of reach
        throw;
      } catch (const std::exception& failure) {
        LogMsgFmt("TUpdateInfoService - SOPInstanceUID %s, File %s, Exception %s",
                  object.SOPInstanceUID, object.LocalFileID, failure.what());
      }
      // Noted after a failure too, or one unreadable file would hold up the job at the same place.
      // It is also what gets past images whose files have none of the values, as they still match
      // kImagesSql after the save. It follows the save, so an interruption between the two merely
      // repeats one object.
      SetText(resume, object.SOPInstanceUID);
      // With 500 objects a batch takes at least 50 seconds, so a caller must not expect a quick
      // answer.
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
    }
    return false;
  }

  // The cast gives null for a stored object that isn't an image, while a failure to read is
  // thrown; UpdateFromFiles treats the two differently.
  static std::shared_ptr<TZRDicomImage> ReadImage(const TMigrationSeriesObject& object) {
    return std::dynamic_pointer_cast<TZRDicomImage>(Identified(
        ReadStoredDicomObject(object.OldVolumeID, object.LocalFileID), object.SOPInstanceUID));
  }

  // A setting that doesn't exist yet is no error, since a job has noted nothing before its first
  // batch.
  std::string StoredText(const std::string& item) {
    return StoredSetting<std::string>(*this, item).value_or("");
  }
  void SetText(const std::string& item, const std::string& text) {
    Execute(*this, kSettingSql,
            {{"ITEM", item}, {"STRVALUE", text}, {"BOOLVALUE", DbValue()}, {"VALUETYPE", 1}});
  }
  // The counterpart of SetText: the value goes into BOOLVALUE as Y or N with the value type 4,
  // where text has the type 1. StoredSetting<bool> reads back the flags of the long jobs.
  void SetFlag(const std::string& item, bool flag) {
    Execute(*this, kSettingSql,
            {{"ITEM", item},
             {"STRVALUE", DbValue()},
             {"BOOLVALUE", flag ? "Y" : "N"},
             {"VALUETYPE", 4}});
  }
};

const ServiceRegistration<TUpdateInfoService> registration{"UpdateInfoService"};

// Objects that were stored before the database knew so much of them are completed once.
const StationTask older_objects{
    "Values of older objects", &TConfigSystem::GarbageCollectionInterval,
    [](const ServiceConnection& station) {
      CoUpdateInfoService service(station);
      // The jobs are chained, so a run ends at the first that still has work left: frames wait
      // until the mapping is complete, and the image values wait for the frames. Finished jobs
      // cost only the lookup of their flag. When the station is stopping, no job is started.
      return IsStationStopping() ||
             (service.UpdateAllSeriesObjectsMappingInfo() &&
              service.UpdateAllEnhancedImageFramesInfo() && service.UpdateAllImagesInfo());
    },
    std::chrono::minutes(1)};

}  // namespace
}  // namespace station
