/*
 * Builds the description of a study from the database: first the series that the role may see,
 * then their objects, each as the record class that suits the modality of its series.
 * DescribeStudy runs this pair of steps once for each internal study that it draws on, because in
 * a group the reports, documents and sound come from other places than the images. A series that
 * was held back in the first step also keeps its objects out in the second, since objects are
 * attached only to series already in the list. The numbering of objects relies on the query
 * returning them sorted by series. DescribeObject uses the same select and the same reader for a
 * single object.
 */
#include "services/storage/study_description.h"

#include <algorithm>
#include <utility>

#include "data/dicomtypes/dicom_codes.h"
#include "data/storage/dicom_file_system.h"
#include "foundation/config/config_main.h"
#include "foundation/config/system_settings.h"
#include "services/base/rows.h"
#include "services/reading/study_players.h"

namespace station {
namespace {

// The -1000 has to equal the literal that kSeriesSql selects as PLANE, since MergePlane takes it
// as the sign that no image has been counted yet.
constexpr int kPlaneNotSet = -1000, kMixedPlanes = 4;
constexpr std::string_view kVoiceAudio = "1.2.840.10008.5.1.4.1.1.9.4.1";
constexpr std::string_view kKeyObjectSelection = "1.2.840.10008.5.1.4.1.1.88.59";
constexpr std::string_view kGrayscaleState = "1.2.840.10008.5.1.4.1.1.11.1";

constexpr const char* kSeriesSql = R"(
  SELECT G.SERIESINSTANCEUID, G.STUDYINSTANCEUID, G.SERIESTIMESTAMP, G.SERIESNUMBER, G.LATERALITY,
         G.CONTRAST, G.SERIESDESCRIPTION, G.BODYPARTEXAMINED, G.MODALITY, G.IMAGETYPE3,
         G.IMAGETYPE4, G.SERIESDATETIME, G.INTERNALSERIESID, COALESCE(F.STATUS, -1000) AS FAXSTATUS,
         F.STATUSTIMESTAMP AS FAXSTATUSTIMESTAMP, -1000 AS PLANE,
         MAXVALUE(G.SERIESTIMESTAMP, S.STUDYTIMESTAMP, P.PATIENTTIMESTAMP) AS LASTUPDATETIMESTAMP
    FROM PATIENTSTUDY S
    JOIN PATIENTMODULE P ON P.INTERNALPATIENTID = S.INTERNALPATIENTID
    JOIN GENERALSERIES G ON G.INTERNALSTUDYID = S.INTERNALSTUDYID
    LEFT JOIN STUDYFAXSTATUS F ON F.INTERNALSTUDYID = S.INTERNALSTUDYID
   WHERE S.INTERNALSTUDYID = :STUDY)";

// Names of columns end at 31 bytes, so one is set by hand.
constexpr const char* kObjectsSql = R"(
  SELECT O.SOPINSTANCEUID, O.SOPCLASSUID, O.TRANSFERSYNTAXUID, O.SERIESINSTANCEUID,
         G.STUDYINSTANCEUID, G.MODALITY, O.LOSSYRATIO AS COMPRESSIONRATIO, O.OBJECTNUMBER,
         O.LOCALFILEID, O.VOLUMEID, O.FILEEXISTS, O.LASTREVISEDDATE, O.LASTUPDATEUSER,
         O.INSTANCECREATORUID, O.ECHONUMBER, O.ANATOMICREGION AS ANATOMICREGIONCODE,
         O.ANATOMICREGIONMOD AS ANATOMICREGIONMODIFIERCODE,
         O.PRIANATOMICSTRUCT AS PRIMARYANATOMICSTRUCTURECODE, O.PRIANATOMICSTRUMOD, O.VIEWCODE,
         O.VIEWMODCODE AS VIEWMODIFIERCODE,
         IIF(O.IMAGELATERALITY <> '' AND O.IMAGELATERALITY <> G.LATERALITY,
             COALESCE(CORRECTED_SIDE(O.SERIESINSTANCEUID), O.IMAGELATERALITY),
             O.IMAGELATERALITY) AS IMAGELATERALITY,
         O.SPECIFICCHARACTERSET,
         O.ACQUISITIONNUMBER, O.ACQUISITIONDATETIME, O.FRAMEOFREFERENCEUID, O.PLANE,
         O."ROWS" AS NUMBEROFROWS, O.COLS AS NUMBEROFCOLUMNS, O.NUMBEROFFRAMES, O.FRAMETIME,
         O.FRAMETIMEVECTOR, O.IMAGEORIENTATION00, O.IMAGEORIENTATION01, O.IMAGEORIENTATION02,
         O.IMAGEORIENTATION10, O.IMAGEORIENTATION11, O.IMAGEORIENTATION12, O.IMAGEPOSITION0,
         O.IMAGEPOSITION1, O.IMAGEPOSITION2, O.PIXELSPACING0, O.PIXELSPACING1,
         L.PSSOPINSTANCEUID, L.PSSERIESUID, P.REFSERIESINSTANCEUID,
         COALESCE(D.TITLE, F.TITLE) AS TITLE,
         IIF(F.SOPINSTANCEUID IS NULL, D.FILEKIND, 'PDF') AS FILEKIND, D.VERIFIED,
         COALESCE(D.DISTRIBUTED, F.DISTRIBUTED) AS DISTRIBUTED, T.DOCTYPEID, T.DOCTYPENAME,
         COALESCE(D.ISPATIENTLEVELDOCUMENT, F.ISPATIENTLEVELDOCUMENT) AS ISPATIENTLEVELDOCUMENT
    FROM GENERALSERIES G
    JOIN SERIESOBJECTS O ON O.SERIESINSTANCEUID = G.SERIESINSTANCEUID
    LEFT JOIN SROBJECTS D ON D.SOPINSTANCEUID = O.SOPINSTANCEUID
    LEFT JOIN PDFOBJECTS F ON F.SOPINSTANCEUID = O.SOPINSTANCEUID
    LEFT JOIN PSOBJECTS P ON P.SOPINSTANCEUID = O.SOPINSTANCEUID
    LEFT JOIN DOCUMENTTYPE T ON T.DOCTYPEID = COALESCE(D.DOCTYPEID, F.DOCTYPEID)
    LEFT JOIN GETLATESTPS(O.SOPINSTANCEUID, 0) L ON 1 = 1)";

// Documents of the patient are shown with the patient, and some classes are only kept.
constexpr const char* kOfStudy = R"(
   WHERE G.INTERNALSTUDYID = :STUDY
     AND COALESCE(D.ISPATIENTLEVELDOCUMENT, F.ISPATIENTLEVELDOCUMENT, 'N') <> 'Y'
     AND NOT EXISTS (SELECT 1 FROM STORAGEONLYSOPCLASS C WHERE C.SOPCLASSUID = O.SOPCLASSUID)
     AND (:FORPROCESSING = 'Y' OR
          COALESCE(O.SOPCLASSUID, '') NOT IN ('1.2.840.10008.5.1.4.1.1.1.2.1',
                                              '1.2.840.10008.5.1.4.1.1.13.1.5')))";

// What lies in the primary study of a group, and what each study has for itself.
constexpr const char* kShared = " AND G.MODALITY IN ('SR', 'DOC', 'AU')";
// For the members of a group other than the primary study. It is a part of kShared, which is why
// DescribeStudy must not apply both to the same study.
constexpr const char* kSound = " AND G.MODALITY = 'AU'";
// The exact complement of kShared. Without the COALESCE, a series whose modality is NULL would
// satisfy neither condition and drop out of grouped studies.
constexpr const char* kOwn = " AND COALESCE(G.MODALITY, '') NOT IN ('SR', 'DOC', 'AU')";

constexpr const char* kOldestFirst = " ORDER BY G.SERIESDATETIME, G.SERIESNUMBER";

// The LEFT JOIN on a condition that is always true keeps a frame for which GETLATESTPS returns no
// row.
constexpr const char* kFramesSql = R"(
  SELECT F.SOPINSTANCEUID, F.FRAMENUMBER, F.PLANE, F.EFFECTIVEECHOTIME, F.STACKID,
         F.INSTACKPOSITIONNUMBER, F.IMAGEORIENTATION00, F.IMAGEORIENTATION01, F.IMAGEORIENTATION02,
         F.IMAGEORIENTATION10, F.IMAGEORIENTATION11, F.IMAGEORIENTATION12, F.IMAGEPOSITION0,
         F.IMAGEPOSITION1, F.IMAGEPOSITION2, F.PIXELSPACING0, F.PIXELSPACING1, L.PSSOPINSTANCEUID,
         L.PSSERIESUID
    FROM SERIESOBJECTSFRAMES F LEFT JOIN GETLATESTPS(F.SOPINSTANCEUID, F.FRAMENUMBER) L ON 1 = 1
   WHERE F.SOPINSTANCEUID = ? ORDER BY F.FRAMENUMBER)";

// The inner joins drop a reference to an image that isn't in SERIESOBJECTS, so the list can come
// back empty although the key object names images. ReadKeyObject relies on that to choose the
// object type.
constexpr const char* kKeyImagesSql = R"(
  SELECT O.SOPINSTANCEUID AS REFSOPINSTANCEUID, O.SOPCLASSUID AS REFSOPCLASSUID,
         O.SERIESINSTANCEUID AS REFSERIESINSTANCEUID, G.STUDYINSTANCEUID AS REFSTUDYINSTANCEUID,
         O.OBJECTNUMBER, O.LASTREVISEDDATE, O.LOCALFILEID, O.VOLUMEID, O.TRANSFERSYNTAXUID,
         G.MODALITY, G.BODYPARTEXAMINED, O.LOSSYRATIO AS COMPRESSIONRATIO,
         M.RECNO AS RECORDNUMBER, M.REFFRAMENUMBER AS FRAMENUMBER
    FROM KEYOBJECT_IMAGES(?) M
    JOIN SERIESOBJECTS O ON O.SOPINSTANCEUID = M.REFSOPINSTANCEUID
    JOIN GENERALSERIES G ON G.SERIESINSTANCEUID = O.SERIESINSTANCEUID
   ORDER BY M.NODEID, M.REFFRAMENUMBER)";

// Any value other than pvtYes counts as a refusal.
bool Is(TPrivilegesValueType right) {
  return right == TPrivilegesValueType::pvtYes;
}

// Rights go by modality, and one without a rule of its own, such as PR or an empty one, falls
// under the right to view images. For AU the description decides: "VOICE NOTE 3" needs
// CanPlayVoiceNote, while "Voice note 3" needs CanPlayAU, because the comparison heeds case.
bool MaySee(const TRole& role, const TSeriesDescriptor& series) {
  const std::string& modality = series.Modality;
  if (modality == "SR" || modality == "DOC") return Is(role.CanReadSR) || Is(role.CanViewDoc);
  if (modality == "HC") return Is(role.CanViewHC);
  if (modality == "KO") return Is(role.CanViewKey);
  if (modality != "AU") return Is(role.CanViewImages);
  return Is(series.SeriesDescription.starts_with("VOICE NOTE") ? role.CanPlayVoiceNote
                                                               : role.CanPlayAU);
}

// Decides only which record class ObjectReader makes. The rights follow the separate list in
// MaySee.
bool IsDocument(std::string_view modality) {
  return modality == "SR" || modality == "SPL" || modality == "CADSR" || modality == "DOC";
}

// Of an image or a frame.
template <class Item>
void ReadGeometry(const DbStatement& row, Item& item) {
  // Appends one value for each column named, so the order of the names fixes the index of each
  // value: the row direction of the orientation lies at 0 to 2 and the column direction at 3 to 5.
  // The arrays have to be empty beforehand, or the indexes shift.
  const auto read = [&](auto& values, std::initializer_list<const char*> columns) {
    for (const char* column : columns) values.push_back(row[column].AsFloat());
  };
  read(item.ImageOrientation, {"IMAGEORIENTATION00", "IMAGEORIENTATION01", "IMAGEORIENTATION02",
                               "IMAGEORIENTATION10", "IMAGEORIENTATION11", "IMAGEORIENTATION12"});
  read(item.ImagePosition, {"IMAGEPOSITION0", "IMAGEPOSITION1", "IMAGEPOSITION2"});
  read(item.PixelSpacing, {"PIXELSPACING0", "PIXELSPACING1"});
}

// Makes the records of objects, each of the class that suits the modality of its series.
class ObjectReader {
 public:
  explicit ObjectReader(DbClient& db) : db_(db) {}

  // The row has to come from kObjectsSql, whose column names are used here and in the methods
  // below. A modality that no test matches, an empty one included, is read as an image.
  Ref<TEnhancedSeriesObjectDescriptor> Read(const DbStatement& row) {
    const std::string modality = row["MODALITY"].AsString();
    if (IsDocument(modality)) return ReadDocument(row);
    if (modality == "KO") return ReadKeyObject(row);
    if (modality == "AU") return ReadOther<TEnhancedSeriesObjectDescriptor>(sound_, row);
    if (modality == "PR") return ReadOther<TPSObjectDescriptor>(states_, row);
    return ReadImage(row);
  }

 private:
  template <class Descriptor>
  Descriptor ReadCommon(RowReader& reader, const DbStatement& row) {
    Descriptor object;
    reader.Read(row, object);
    // PRIMARYANATOMICSTRUCTUREMODIFIERCODE would be 36 characters long, over the limit of 31, so
    // no alias can carry the name of this field and the value is fetched under its short column
    // name.
    object.PrimaryAnatomicStructureModifierCode = row["PRIANATOMICSTRUMOD"].AsString();
    // Built from the volume and file that the reader has just filled in, so it has to come after
    // the Read.
    object.FileURL =
        GlobalDICOMFileSystem().GetReadFileURL(object.VolumeID, object.LocalFileID, false);
    return object;
  }

  template <class Descriptor>
  Descriptor ReadOther(RowReader& reader, const DbStatement& row) {
    auto object = ReadCommon<Descriptor>(reader, row);
    object.ObjectType = TSeriesObjectType::otOther;
    object.CompressionType = GetTransferSyntaxFromUID(object.TransferSyntaxUID);
    return object;
  }

  TSRKOObjectDescriptor ReadDocument(const DbStatement& row) {
    auto object = ReadCommon<TSRKOObjectDescriptor>(documents_, row);
    object.ObjectType = TSeriesObjectType::otStructuredReport;
    return object;
  }

  // Begins as a structured report and becomes a key object only if at least one of its images is
  // found. Otherwise it keeps the type that ReadDocument gave it, and KOList isn't set.
  TSRKOObjectDescriptor ReadKeyObject(const DbStatement& row) {
    TSRKOObjectDescriptor object = ReadDocument(row);
    auto images = Rows<TKeyObjectInfoArray>(
        db_, {kKeyImagesSql, object.SOPInstanceUID}, [](const DbStatement&, TKeyObjectInfo& image) {
          // Each image gets the address of its own file, which may lie on another volume than the
          // key object.
          image.FileURL =
              GlobalDICOMFileSystem().GetReadFileURL(image.VolumeID, image.LocalFileID, false);
        });
    if (!images.empty()) {
      object.ObjectType = TSeriesObjectType::otKeyObject;
      object.KOList = std::move(images);
    }
    return object;
  }

  TImageDescriptor ReadImage(const DbStatement& row) {
    auto image = ReadCommon<TImageDescriptor>(images_, row);
    image.ObjectType = TSeriesObjectType::otImage;
    ReadGeometry(row, image);
    // An image with a single frame is described by its own geometry, which spares a query for each
    // such image.
    if (image.NumberOfFrames > 1) {
      // The row inside the lambda is that of the frame and hides the one of the image, so each
      // frame gets its own geometry.
      auto frames = Rows<TImageFrameDescriptorArray>(
          db_, {kFramesSql, image.SOPInstanceUID},
          [&](const DbStatement& row, auto& frame) { ReadGeometry(row, frame); });
      // With no frames on record the array is left as it was, not replaced by an empty one.
      if (!frames.empty()) image.FrameDescriptorArray = std::move(frames);
    }
    return image;
  }

  // Only a reference, so the connection has to outlive the reader.
  DbClient& db_;
  // Kept as members so that one set serves all rows of a query. Reports and key objects share
  // documents_.
  RowReader images_{TImageDescriptor::Type}, states_{TPSObjectDescriptor::Type},
      documents_{TSRKOObjectDescriptor::Type}, sound_{TEnhancedSeriesObjectDescriptor::Type};
};

// Whether an object is of the kind that its series is for. Otherwise it isn't shown, and the series
// says so, unless it is one of presentation states.
bool Fits(const DbStatement& row, TSeriesDescriptor& series) {
  // A modality that isn't listed here accepts objects of any class. In a KO series, an object of
  // another class than kKeyObjectSelection is refused and the series gets the error code -1.
  const std::pair<std::string_view, std::string_view> kinds[] = {
      {"KO", kKeyObjectSelection}, {"AU", kVoiceAudio}, {"PR", kGrayscaleState}};
  const std::string sop_class = row["SOPCLASSUID"].AsString();
  for (const auto& [modality, expected] : kinds) {
    if (series.Modality != modality || sop_class == expected) continue;
    // The code stays on the series even if its other objects fit.
    if (modality != "PR") series.ErrorCode = -1;
    return false;
  }
  return true;
}

// Serves the first object of a series as well as a series without objects. MakePresent makes the
// object list exist even while nothing is in it.
TSubSeriesDescriptor& AddStillRange(TSeriesDescriptor& series, int object_number) {
  TSubSeriesDescriptor& range = series.SubSeriesList.Add();
  range.RangeType = TSubSeriesRangeType::rtStill;
  range.RangeOrder = TSubSeriesRangeOrder::roOnlyRange;
  range.LowObjNumber = range.HighObjNumber = object_number;
  range.SeriesObjectList.MakePresent();
  return range;
}

// Folds the planes of the images into one value for the series. From -1000, the planes 1, 1, 2, 2
// give 1, 1, 4, 4: once mixed, it stays mixed. A plane of -1 overrides even that, and nothing that
// follows changes it back.
void MergePlane(int& plane, int of_image) {
  if (plane == kPlaneNotSet) {
    plane = of_image;
  } else if (plane == -1 || of_image == -1) {
    plane = -1;
  } else if (plane != of_image) {
    plane = kMixedPlanes;
  }
}

void AddToSeries(TSeriesDescriptor& series, Ref<TEnhancedSeriesObjectDescriptor> object) {
  // Taken first, because the object is moved away at the end.
  const int number = std::as_const(object)->ObjectNumber;
  TSubSeriesDescriptor& range =
      series.SubSeriesList.empty() ? AddStillRange(series, number) : series.SubSeriesList[0];
  if (const auto* image = dynamic_cast<const TImageDescriptor*>(object.Get())) {
    MergePlane(series.Plane, image->Plane);
    // The rows come sorted by object number, so the last image has the highest: images 3, 5 and 9
    // give a range from 3 to 9. Objects that aren't images leave the upper end alone.
    range.HighObjNumber = number;
  }
  range.SeriesObjectList.Elements().push_back(std::move(object));
}

// Returns null for a series that isn't in the list, for instance one that the role may not see.
// The pointer leads into the list, which must not change while the pointer is in use.
TSeriesDescriptor* FindSeries(TSeriesDescriptorArray& list, std::string_view uid) {
  const auto found =
      std::ranges::find_if(list, [&](const auto& each) { return each.SeriesInstanceUID == uid; });
  return found == list.end() ? nullptr : &*found;
}

// The condition and the order become part of the SQL text, so only fixed text belongs there; the
// study is bound as a parameter.
TSeriesDescriptorArray ReadSeries(DbClient& db, const TRole& role, int study_id,
                                  const std::string& which, const char* order) {
  TSeriesDescriptorArray list;
  RowReader reader(TSeriesDescriptor::Type);
  for (OpenQuery row(db, kSeriesSql + which + order, {{"STUDY", study_id}}); row.Fetch();) {
    TSeriesDescriptor series;
    reader.Read(row, series);
    if (MaySee(role, series)) list.Add(std::move(series));
  }
  return list;
}

// The condition has to be the one that the list was read with, or series would lack their objects.
void AddObjects(DbClient& db, int study_id, const std::string& which,
                TSeriesDescriptorArray& list) {
  // With N the query leaves out the two classes of breast images meant for processing, unless a
  // row comes from DescribeObject, which doesn't use this filter.
  const bool for_processing = Configuration().System().DisplayForProcessingImages.GetValue();
  ObjectReader reader(db);
  TSeriesDescriptor* series = nullptr;
  int record = 0;
  for (OpenQuery row(db,
                     std::string(kObjectsSql) + kOfStudy + which +
                         " ORDER BY O.SERIESINSTANCEUID, O.OBJECTNUMBER",
                     {{"STUDY", study_id}, {"FORPROCESSING", for_processing ? "Y" : "N"}});
       row.Fetch();) {
    const std::string uid = row["SERIESINSTANCEUID"].AsString();
    // A new UID means a new series, as the rows are sorted by it, and the count starts again at 0.
    if (!series || series->SeriesInstanceUID != uid) {
      series = FindSeries(list, uid);
      record = 0;
    }
    if (!series) continue;
    // Counted before the check of the class, so an object that doesn't fit still uses up its
    // number: of three rows whose second is refused, the others get 0 and 2. Rows that the query
    // itself excludes use up none.
    const int number = record++;
    if (!Fits(row, *series)) continue;
    Ref<TEnhancedSeriesObjectDescriptor> object = reader.Read(row);
    object->RecordNumber = number;
    // The time of the series already covers the study and the patient, so a change to either also
    // makes the object count as updated.
    object->LastUpdateTimeStamp = std::max(series->LastUpdateTimeStamp, object->LastRevisedDate);
    AddToSeries(*series, std::move(object));
  }
}

}  // namespace

TStudyDescriptor DescribeStudy(DbClient& db, const TRole& role, const std::string& study_uid,
                               int primary_study_id) {
  TStudyDescriptor study;
  study.StudyInstanceUID = study_uid;
  TSeriesDescriptorArray& list = study.SeriesList;
  // Comes before the lookup, so that an unknown study is answered with its UID and a list that is
  // present but empty.
  list.MakePresent();
  const auto study_id = Value<int>(
      db, {"SELECT INTERNALSTUDYID FROM PATIENTSTUDY WHERE STUDYINSTANCEUID = ?", study_uid});
  if (!study_id) return study;

  const auto add = [&](int id, const char* which, const char* order) {
    TSeriesDescriptorArray found = ReadSeries(db, role, id, which, order);
    AddObjects(db, id, which, found);
    for (TSeriesDescriptor& series : found) {
      // A series of which no object is shown still gets a range, from 0 to 0, so that no series
      // goes out without one.
      if (series.SubSeriesList.empty()) AddStillRange(series, 0);
      list.Add(std::move(series));
    }
  };
  const bool is_grouped = primary_study_id > 0;
  // In a group, reports, documents and sound are left to the passes below. If the study is itself
  // the primary one, it is read twice, but kOwn and kShared exclude each other, so no series
  // appears twice.
  add(*study_id, is_grouped ? kOwn : "", " ORDER BY G.SERIESNUMBER, G.INTERNALSERIESID");
  if (!is_grouped) return study;
  add(primary_study_id, kShared, kOldestFirst);
  // Notes to colleagues, say, from before the studies were grouped.
  for (const int member : WithGroupedStudies(db, {primary_study_id})) {
    // The sound of the primary study came with kShared and would otherwise be listed a second
    // time. The sound of the requested study, which kOwn left out, is picked up here.
    if (member != primary_study_id) add(member, kSound, kOldestFirst);
  }
  return study;
}

// Takes no role and applies neither kOfStudy nor Fits, so it also describes objects that
// DescribeStudy leaves out, such as documents of the patient.
Ref<TEnhancedSeriesObjectDescriptor> DescribeObject(DbClient& db, const std::string& sop_uid) {
  OpenQuery row(db, std::string(kObjectsSql) + " WHERE O.SOPINSTANCEUID = :UID",
                {{"UID", sop_uid}});
  if (!row.Fetch()) return {};
  Ref<TEnhancedSeriesObjectDescriptor> object = ObjectReader(db).Read(row);
  // There is no walk through the series here that could count, so the number and the time come
  // from procedures. If the query gives no row, both fields stay as the reader left them.
  OpenQuery place(db, {"SELECT R.OUTPUTINDEX, L.LASTUPDATETIME FROM GETOBJECTRECNO(?) R"
                       " CROSS JOIN GET_LASTUPDATETIMESTAMP(?) L",
                       sop_uid, object->SeriesInstanceUID});
  if (place.Fetch()) {
    object->RecordNumber = place[0].AsInteger();
    object->LastUpdateTimeStamp = place[1].AsDateTime();
  }
  return object;
}

}  // namespace station
