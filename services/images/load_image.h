#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "data/storage/stored_file.h"
#include "dicom/image/image.h"
#include "dicom/pstate/presentation_state.h"
#include "foundation/dates.h"
#include "imaging/layers/image_annotations.h"
#include "imaging/presentation.h"
#include "imaging/spine_labels.h"
#include "services/images/kept_image.h"

namespace station {

// Where an object lies.
struct StoredObject {
  std::string VolumeID;
  std::string LocalFileID;
  std::string State;  // of its series, study and patient, which may have been corrected
  std::string SOPInstanceUID;
  std::string SeriesInstanceUID;  // where it belongs now, whatever its file says
};

struct LoadedImage {
  std::shared_ptr<TZRDicomImage> Image;
  std::string Version;                        // of its file, for frames that were decoded before
  std::shared_ptr<const TZRFileStream> File;  // keeps what lies there, if that is a copy
  std::string State;
  std::string SeriesInstanceUID;
  std::shared_ptr<const ImageFrame> KeptFrame;          // that the caller had
  std::shared_ptr<const TZRDicomPS> PresentationState;  // null: the image's own presentation
  std::vector<TZRColorMapEntry> ColorMap;               // that the request wants
  std::vector<TAnnotations> Annotations;                // templates of the texts around the picture
  TZRSpineLabelingRepository SpineLabels;               // of its study
};

// Tells whether an object's file is still the same one. Empty if this computer doesn't have it.
std::string FileVersion(const StoredObject& object);

// Goes on a search for an image in study S: that it belongs to the study which the caller has open.
// That may have got another UID since, or joined another study, and then lets its images be seen.
inline constexpr const char* kOfOpenStudy = R"(
    AND (S.STUDYINSTANCEUID = :STUDYINSTANCEUID OR
         EXISTS(SELECT 1 FROM STUDYUIDHISTORY H
                 WHERE H.STUDYINSTANCEUID = :STUDYINSTANCEUID
                   AND H.INTERNALSTUDYID = S.INTERNALSTUDYID
                   AND NOT EXISTS(SELECT 1 FROM PATIENTSTUDY E
                                   WHERE E.STUDYINSTANCEUID = H.STUDYINSTANCEUID))))";

// Opens a stored image. A selection of key objects stands for the first image it names that is
// stored here; `find` looks those up by their SOP Instance UID. Throws EDicomDataset for a file
// that can't be read or is no image.
using FindObject = std::function<std::optional<StoredObject>(const std::string& sop_instance_uid)>;
LoadedImage LoadImage(const StoredObject& object, const FindObject& find);

// The same for a caller that kept parts of it. A header with matching pixels spares the file. Parts
// of another image are taken out of `kept`.
LoadedImage LoadImage(const StoredObject& object, const FindObject& find, KeptImage& kept,
                      int frame);

}  // namespace station
