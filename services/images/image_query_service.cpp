// What there is to see of a study: its frame sets with their images in order, and a thumbnail of
// each.

#include <iterator>
#include <map>
#include <tuple>

#include "contract/wadolibrary.h"
#include "data/access/sql.h"
#include "data/dicomtypes/dicom_codes.h"
#include "foundation/config/config_main.h"
#include "foundation/config/system_settings.h"
#include "foundation/dates.h"
#include "foundation/log.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "services/base/return_error.h"
#include "services/base/rows.h"
#include "services/images/frame_sets.h"
#include "services/records/record_access.h"

namespace station {
namespace {

constexpr const char* kRightsSql = R"(
  SELECT R.CANVIEWHC, R.CANVIEWKEY, R.CANVIEWIMAGES
  FROM ROLELIST R JOIN USERLIST U ON U.ROLEID = R.ROLEID
  WHERE U.USERID = :USERID)";

// Key images first; the others only as far as the user may see them. The patient may have got
// another ID since the caller was told of the study.
constexpr const char* kSeriesSql = R"(
  SELECT G.SERIESINSTANCEUID, G.SERIESDESCRIPTION, G.SERIESNUMBER, G.INTERNALSERIESID,
         G.BODYPARTEXAMINED AS BODYPART, G.MODALITY, G.LATERALITY, G.SERIESDATETIME, G.IMAGETYPE3,
         G.IMAGETYPE4, IIF(G.MODALITY = 'KO', 'Y', 'N') AS KEYIMAGES
  FROM PATIENTSTUDY S
  JOIN PATIENTMODULE P ON P.INTERNALPATIENTID = S.INTERNALPATIENTID
  JOIN GENERALSERIES G ON G.INTERNALSTUDYID = S.INTERNALSTUDYID
  WHERE S.STUDYINSTANCEUID = :STUDYINSTANCEUID
    AND (P.PATIENTID = STORED_PATIENTID(:PATIENTID)
         OR EXISTS(SELECT 1 FROM PATIENTIDHISTORY H
                    WHERE H.INTERNALPATIENTID = P.INTERNALPATIENTID
                      AND H.PATIENTID = STORED_PATIENTID(:PATIENTID)
                      AND COALESCE(H.HASNEWOWNER, H.ISBORROWED) IS NULL))
    AND CASE G.MODALITY WHEN 'KO' THEN :KEYIMAGES WHEN 'HC' THEN :CONSENTS ELSE :IMAGES END = 'Y'
    AND COALESCE(G.MODALITY, '') NOT IN ('PR', 'SR', 'SPL', 'AU', 'CADSR', 'DOC')
  ORDER BY IIF(G.MODALITY = 'KO', 0, 1), G.SERIESNUMBER, G.INTERNALSERIESID)";

constexpr const char* kImagesSql = R"(
  SELECT G.SERIESINSTANCEUID, O.SOPINSTANCEUID AS IMAGESOPINSTANCEUID,
         O.OBJECTNUMBER AS IMAGENUMBER, O.NUMBEROFFRAMES, O.FRAMETIME, O.FRAMETIMEVECTOR,
         O.ECHONUMBER, O.ACQUISITIONNUMBER, O.ANATOMICREGION AS ANATOMICREGIONCODE,
         O.ANATOMICREGIONMOD AS ANATOMICREGIONMODIFIERCODE,
         O.PRIANATOMICSTRUCT AS PRIMARYANATOMICSTRUCTURECODE, O.PRIANATOMICSTRUMOD, O.VIEWCODE,
         O.VIEWMODCODE AS VIEWMODIFIERCODE,
         IIF(O.IMAGELATERALITY <> '' AND O.IMAGELATERALITY <> G.LATERALITY,
             COALESCE(CORRECTED_SIDE(O.SERIESINSTANCEUID), O.IMAGELATERALITY),
             O.IMAGELATERALITY) AS IMAGELATERALITY,
         O."ROWS", O.COLS,
         O.FRAMEOFREFERENCEUID, O.SOPCLASSUID, O.TRANSFERSYNTAXUID, O.LOSSYRATIO, O.VOLUMEID,
         O.LOCALFILEID, O.FILEEXISTS, O.LASTREVISEDDATE, O.LASTUPDATEUSER, O.INSTANCECREATORUID,
         O.SPECIFICCHARACTERSET,
         O.IMAGEORIENTATION00 AS "PIXELSPACING.IMAGEORIENTATION00",
         O.IMAGEORIENTATION01 AS "PIXELSPACING.IMAGEORIENTATION01",
         O.IMAGEORIENTATION02 AS "PIXELSPACING.IMAGEORIENTATION02",
         O.IMAGEORIENTATION10 AS "PIXELSPACING.IMAGEORIENTATION10",
         O.IMAGEORIENTATION11 AS "PIXELSPACING.IMAGEORIENTATION11",
         O.IMAGEORIENTATION12 AS "PIXELSPACING.IMAGEORIENTATION12",
         O.IMAGEPOSITION0 AS "PIXELSPACING.IMAGEPOSITION0",
         O.IMAGEPOSITION1 AS "PIXELSPACING.IMAGEPOSITION1",
         O.IMAGEPOSITION2 AS "PIXELSPACING.IMAGEPOSITION2",
         O.PIXELSPACING0 AS "PIXELSPACING.PIXELSPACING0",
         O.PIXELSPACING1 AS "PIXELSPACING.PIXELSPACING1",
         O.PLANE AS "PIXELSPACING.PLANE"
  FROM PATIENTSTUDY S
  JOIN GENERALSERIES G ON G.INTERNALSTUDYID = S.INTERNALSTUDYID
  JOIN SERIESOBJECTS O ON O.SERIESINSTANCEUID = G.SERIESINSTANCEUID
  WHERE S.STUDYINSTANCEUID = :STUDYINSTANCEUID
    AND NOT EXISTS (SELECT 1 FROM SROBJECTS D WHERE D.SOPINSTANCEUID = O.SOPINSTANCEUID)
    AND NOT EXISTS (SELECT 1 FROM PDFOBJECTS D WHERE D.SOPINSTANCEUID = O.SOPINSTANCEUID)
    AND NOT EXISTS (SELECT 1 FROM PSOBJECTS D WHERE D.SOPINSTANCEUID = O.SOPINSTANCEUID)
    AND NOT EXISTS (SELECT 1 FROM STORAGEONLYSOPCLASS C WHERE C.SOPCLASSUID = O.SOPCLASSUID)
    AND O.SOPCLASSUID IS DISTINCT FROM '1.2.840.10008.5.1.4.1.1.9.4.1'
    AND (:FORPROCESSING = 'Y' OR
         COALESCE(O.SOPCLASSUID, '') NOT IN ('1.2.840.10008.5.1.4.1.1.1.2.1',
                                             '1.2.840.10008.5.1.4.1.1.13.1.5'))
  ORDER BY O.OBJECTNUMBER, O.SOPINSTANCEUID)";

constexpr const char* kFramesSql = R"(
  SELECT F.SOPINSTANCEUID, F.FRAMENUMBER, F.EFFECTIVEECHOTIME, F.STACKID, F.INSTACKPOSITIONNUMBER,
         F.IMAGEORIENTATION00 AS "PIXELSPACING.IMAGEORIENTATION00",
         F.IMAGEORIENTATION01 AS "PIXELSPACING.IMAGEORIENTATION01",
         F.IMAGEORIENTATION02 AS "PIXELSPACING.IMAGEORIENTATION02",
         F.IMAGEORIENTATION10 AS "PIXELSPACING.IMAGEORIENTATION10",
         F.IMAGEORIENTATION11 AS "PIXELSPACING.IMAGEORIENTATION11",
         F.IMAGEORIENTATION12 AS "PIXELSPACING.IMAGEORIENTATION12",
         F.IMAGEPOSITION0 AS "PIXELSPACING.IMAGEPOSITION0",
         F.IMAGEPOSITION1 AS "PIXELSPACING.IMAGEPOSITION1",
         F.IMAGEPOSITION2 AS "PIXELSPACING.IMAGEPOSITION2",
         F.PIXELSPACING0 AS "PIXELSPACING.PIXELSPACING0",
         F.PIXELSPACING1 AS "PIXELSPACING.PIXELSPACING1",
         F.PLANE AS "PIXELSPACING.PLANE"
  FROM PATIENTSTUDY S
  JOIN GENERALSERIES G ON G.INTERNALSTUDYID = S.INTERNALSTUDYID
  JOIN SERIESOBJECTS O ON O.SERIESINSTANCEUID = G.SERIESINSTANCEUID
  JOIN SERIESOBJECTSFRAMES F ON F.SOPINSTANCEUID = O.SOPINSTANCEUID
  WHERE S.STUDYINSTANCEUID = :STUDYINSTANCEUID)";

// The newest last.
constexpr const char* kPresentationStatesSql = R"(
  SELECT M.REFSOPINSTANCEUID, M.REFFRAMENUMBER, M.ALLFRAMES, M.SOPINSTANCEUID,
         PO.SERIESINSTANCEUID
  FROM PATIENTSTUDY S
  JOIN GENERALSERIES G ON G.INTERNALSTUDYID = S.INTERNALSTUDYID
  JOIN SERIESOBJECTS O ON O.SERIESINSTANCEUID = G.SERIESINSTANCEUID
  JOIN REFSERIESOBJECTSMAPPING M ON M.REFSOPINSTANCEUID = O.SOPINSTANCEUID
  JOIN PSOBJECTS P ON P.SOPINSTANCEUID = M.SOPINSTANCEUID
  JOIN SERIESOBJECTS PO ON PO.SOPINSTANCEUID = P.SOPINSTANCEUID AND PO.FILEEXISTS = 'Y'
  WHERE S.STUDYINSTANCEUID = :STUDYINSTANCEUID
  ORDER BY P.CREATIONDATETIME, PO.LASTREVISEDDATE, PO.SOPINSTANCEUID)";

constexpr const char* kKeyImagesSql = R"(
  SELECT O.SERIESINSTANCEUID, D.TITLE, M.REFSOPINSTANCEUID, M.REFFRAMENUMBER, M.NODEID,
         R.SERIESINSTANCEUID AS REFSERIESINSTANCEUID
  FROM PATIENTSTUDY S
  JOIN GENERALSERIES G ON G.INTERNALSTUDYID = S.INTERNALSTUDYID
  JOIN SERIESOBJECTS O ON O.SERIESINSTANCEUID = G.SERIESINSTANCEUID
  LEFT JOIN SROBJECTS D ON D.SOPINSTANCEUID = O.SOPINSTANCEUID
  LEFT JOIN KEYOBJECTSMAPPING M ON M.SOPINSTANCEUID = O.SOPINSTANCEUID
  LEFT JOIN SERIESOBJECTS R ON R.SOPINSTANCEUID = M.REFSOPINSTANCEUID
  WHERE S.STUDYINSTANCEUID = :STUDYINSTANCEUID AND G.MODALITY = 'KO'
  ORDER BY O.OBJECTNUMBER, O.SOPINSTANCEUID, M.NODEID)";

struct PresentationState {
  std::string SOPInstanceUID, SeriesUID;
  int Age = 0;  // the newest one has the highest
};
// By image and frame, or one of these: a state of the whole image is kept as one of its first
// frame, and of older ones nobody knows which they are.
constexpr int kAllFrames = -1, kPerhapsAllFrames = -2;
using PresentationStates = std::map<std::pair<std::string, int>, PresentationState>;

// Sets the newest state that is for an image or a frame, where there is one.
template <class Item>
void SetPresentationState(const PresentationStates& states, const std::string& image, int frame,
                          Item& item) {
  const auto own = states.find({image, frame}), of_all = states.find({image, kAllFrames});
  auto found = own;
  if (own == states.end() || (of_all != states.end() && of_all->second.Age > own->second.Age)) {
    found = of_all;
  }
  if (found == states.end()) found = states.find({image, kPerhapsAllFrames});
  if (found == states.end()) return;
  item.PSSOPInstanceUID = found->second.SOPInstanceUID;
  item.PSSeriesUID = found->second.SeriesUID;
}

// Frames that the database knows nothing of lie where their image does.
void CompleteFrames(const PresentationStates& states, std::map<int, TFrameInfoItem> known,
                    TImageInfoItem& image) {
  if (image.NumberOfFrames < 2) return;
  const bool is_video = IsVideoTransferSyntax(GetTransferSyntaxFromUID(image.TransferSyntaxUID));
  const int count = is_video ? 1 : image.NumberOfFrames;
  image.FramesList.reserve(count);
  for (int i = 0; i < count; ++i) {
    const auto found = known.find(i);
    TFrameInfoItem& frame = image.FramesList.Add();
    if (found != known.end()) {
      frame = std::move(found->second);
    } else {
      frame.FrameNumber = i;
      frame.PixelSpacing = image.PixelSpacing;
    }
    SetPresentationState(states, image.ImageSOPInstanceUID, i, frame);
  }
}

const TImageInfoItem* FindImage(const std::vector<FrameSet>& sets, const std::string& series,
                                const std::string& uid) {
  for (const FrameSet& set : sets) {
    if (set.Series.KeyImages || set.Series.SeriesInstanceUID != series) continue;
    for (const TImageInfoItem& image : set.Series.ImageInfoArray) {
      if (image.ImageSOPInstanceUID == uid) return &image;
    }
  }
  return nullptr;
}

// The image as a document refers to it: one frame, where it says which.
void ShowFrame(const PresentationStates& states, int number, TImageInfoItem& image) {
  const TFrameInfoArray frames = std::exchange(image.FramesList, {});
  if (frames.empty()) return;
  const int last = static_cast<int>(frames.size()) - 1;
  const TFrameInfoItem& frame = frames[std::clamp(number, 0, last)];
  image.ImageFrameNumber = frame.FrameNumber;
  image.PixelSpacing = frame.PixelSpacing;
  image.PSSOPInstanceUID = frame.PSSOPInstanceUID;
  image.PSSeriesUID = frame.PSSeriesUID;
  if (last > 0) return;
  // A video has one entry for all of its frames.
  image.ImageFrameNumber = std::clamp(number, 0, image.NumberOfFrames - 1);
  SetPresentationState(states, image.ImageSOPInstanceUID, image.ImageFrameNumber, image);
}

TThumbnailInfo Thumbnail(const TImageSeriesInfoItem& series) {
  TThumbnailInfo thumbnail;
  TImageInfoItem& image = *thumbnail.ImageInfo;
  image = series.ImageInfoArray[series.ImageInfoArray.size() / 2];
  if (!series.KeyImages && !image.FramesList.empty()) {
    image.ImageFrameNumber = image.FramesList[image.FramesList.size() / 2].FrameNumber;
  }
  thumbnail.IsPlayable = IsVideoTransferSyntax(GetTransferSyntaxFromUID(image.TransferSyntaxUID));
  thumbnail.Hint = ZRDateTimeToStr(series.SeriesDateTime) + ' ' + series.SeriesDescription;
  thumbnail.IsKey = series.KeyImages;
  return thumbnail;
}

class TImageQueryService : public TZRSecureRemoteADODataModule, public IImageQueryService {
 public:
  TReturnError GetFrameSetsForExam(const std::string& PatientID,
                                   const std::string& StudyInstanceUID,
                                   bool DisplayMGViewsInAnatomicalPosition,
                                   TFramesetInfoArray& FrameSetList) override {
    FrameSetList.MakePresent();
    TReturnError error;
    try {
      std::vector<FrameSet> sets =
          ReadSeries(PatientID, OpenStudyUIDIfVisible(*this, SessionUserID(), StudyInstanceUID));
      const auto& viewing = Configuration().System();
      SplitSeries(sets,
                  {viewing.SplitUSImageIntoFrameset.GetValue(), DisplayMGViewsInAnatomicalPosition,
                   viewing.MinNumberOfOutOfPhaseSlicesToSplit.GetValue()});
      for (FrameSet& set : sets) {
        if (!set.Series.KeyImages) SortSlices(set);
        TFramesetInfoItem& item = FrameSetList.Add();
        if (!set.Series.ImageInfoArray.empty()) {
          item.FrameSetID = set.Series.FrameSetID;
          item.ThumbnailInfo = Thumbnail(set.Series);
        }
        item.SeriesInfo = std::move(set.Series);
      }
    } catch (const std::exception& e) {
      LogMsgFmt("TImageQueryService.GetFrameSetsForExam - Outer exception %s", e.what());
      FrameSetList = {};
      error = NewExceptionReturnError(e.what());
    }
    return error;
  }

 private:
  // One set for each series that the user may see.
  std::vector<FrameSet> ReadSeries(const std::string& patient_id, const std::string& study) {
    // A user without a role sees images.
    std::string consents = "N", keys = "Y", images = "Y";
    if (OpenQuery rights(*this, kRightsSql, {{"USERID", SessionUserID()}}); rights.Fetch()) {
      consents = rights["CANVIEWHC"].AsString();
      keys = rights["CANVIEWKEY"].AsString();
      images = rights["CANVIEWIMAGES"].AsString();
    }
    std::vector<FrameSet> sets;
    for (auto& series : Rows<TImageSeriesInfoArray>(*this, kSeriesSql,
                                                    {{"STUDYINSTANCEUID", study},
                                                     {"PATIENTID", patient_id},
                                                     {"KEYIMAGES", keys},
                                                     {"CONSENTS", consents},
                                                     {"IMAGES", images}})) {
      sets.push_back({std::move(series)});
    }
    if (sets.empty()) return sets;
    const PresentationStates states = ReadPresentationStates(study);
    ReadImages(study, states, sets);
    if (sets.front().Series.KeyImages) ReadKeyImages(study, states, sets);
    return sets;
  }

  PresentationStates ReadPresentationStates(const std::string& study) {
    PresentationStates states;
    int age = 0;
    for (OpenQuery row(*this, kPresentationStatesSql, {{"STUDYINSTANCEUID", study}});
         row.Fetch();) {
      const std::string image = row["REFSOPINSTANCEUID"].AsString();
      const int frame = row["REFFRAMENUMBER"].AsInteger();
      const PresentationState state{row["SOPINSTANCEUID"].AsString(),
                                    row["SERIESINSTANCEUID"].AsString(), ++age};
      states[{image, frame}] = state;
      const std::string all_frames = row["ALLFRAMES"].AsString();
      if (all_frames == "Y") states[{image, kAllFrames}] = state;
      if (all_frames.empty() && frame == 0) states[{image, kPerhapsAllFrames}] = state;
    }
    return states;
  }

  void ReadImages(const std::string& study, const PresentationStates& states,
                  std::vector<FrameSet>& sets) {
    std::map<std::string, FrameSet*> sets_by_series;
    for (FrameSet& set : sets) {
      if (!set.Series.KeyImages) sets_by_series[set.Series.SeriesInstanceUID] = &set;
    }

    std::map<std::string, std::map<int, TFrameInfoItem>> frames;
    RowReader frame_reader(TFrameInfoItem::Type);
    for (OpenQuery row(*this, kFramesSql, {{"STUDYINSTANCEUID", study}}); row.Fetch();) {
      frame_reader.Read(row,
                        frames[row["SOPINSTANCEUID"].AsString()][row["FRAMENUMBER"].AsInteger()]);
    }

    const bool for_processing = Configuration().System().DisplayForProcessingImages.GetValue();
    RowReader image_reader(TImageInfoItem::Type);
    for (OpenQuery row(
             *this, kImagesSql,
             {{"STUDYINSTANCEUID", study}, {"FORPROCESSING", for_processing ? "Y" : "N"}});
         row.Fetch();) {
      const auto found = sets_by_series.find(row["SERIESINSTANCEUID"].AsString());
      if (found == sets_by_series.end()) continue;
      TImageInfoItem& image = found->second->Series.ImageInfoArray.Add();
      image_reader.Read(row, image);
      image.PrimaryAnatomicStructureModifierCode = row["PRIANATOMICSTRUMOD"].AsString();
      const std::string& uid = image.ImageSOPInstanceUID;
      SetPresentationState(states, uid, 0, image);
      CompleteFrames(states, std::move(frames[uid]), image);
      for (const TFrameInfoItem& frame : image.FramesList) {
        found->second->MergePlane(frame.PixelSpacing->Plane);
      }
      found->second->MergePlane(image.PixelSpacing->Plane);
    }
  }

  // Lists the images that the documents of a key-image series refer to, as far as the user sees
  // them in the study.
  void ReadKeyImages(const std::string& study, const PresentationStates& states,
                     std::vector<FrameSet>& sets) {
    for (OpenQuery row(*this, kKeyImagesSql, {{"STUDYINSTANCEUID", study}}); row.Fetch();) {
      const std::string series = row["SERIESINSTANCEUID"].AsString();
      const auto set = std::ranges::find_if(
          sets, [&](const FrameSet& each) { return each.Series.SeriesInstanceUID == series; });
      if (set == sets.end()) continue;
      set->Series.KOTitle = row["TITLE"].AsString();
      const TImageInfoItem* found = FindImage(sets, row["REFSERIESINSTANCEUID"].AsString(),
                                              row["REFSOPINSTANCEUID"].AsString());
      if (!found) continue;
      TImageInfoItem& image = set->Series.ImageInfoArray.Add(*found);
      image.RefSeriesInstanceUID = row["REFSERIESINSTANCEUID"].AsString();
      image.KONodeID = row["NODEID"].AsInteger();
      ShowFrame(states, row["REFFRAMENUMBER"].AsInteger(), image);
    }
  }
};

const ServiceRegistration<TImageQueryService> registration{"ImageQueryService"};

}  // namespace
}  // namespace station
