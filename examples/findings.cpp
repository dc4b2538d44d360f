// What a reader adds to a study beside marks on its images: a dictation, a selection of key images
// and the labels of a spine. Each is an object of its own, for ObjectStorageService to store.
//
//   example_findings IMAGE SOUND.wav FOLDER

#include <filesystem>
#include <iostream>

#include "dicom/documents/audio.h"
#include "dicom/documents/sr_editing.h"
#include "dicom/factory.h"
#include "imaging/picture/picture.h"
#include "imaging/picture/scout.h"

using namespace station;

namespace {

std::shared_ptr<TZRDicomKO> SelectKeyImage(const TZRDicomImage& image, const NewDocument& study) {
  const auto selection = CreateNewKO(study);
  selection->SetTitle("For Referring Provider");
  const std::uint64_t root = selection->SRAttribute.Content().front().NodeID;
  AddContentItem(selection->SRAttribute, root, QUENNIC_ADD_BELOW,
                 {.ValueType = QUENNIC_CONTENT_IMAGE,
                  .RefSOPClassUID = image.SeriesObjectAttribute.SOPClassUID(),
                  .RefSOPInstanceUID = image.SeriesObjectAttribute.SOPInstanceUID()},
                 {.StudyInstanceUID = study.StudyInstanceUID,
                  .SeriesInstanceUID = image.SeriesAttribute.SeriesInstanceUID()});
  return selection;
}

// One vertebra, where the user has pressed and released the mouse: at two places of the image.
std::shared_ptr<TZRDicomSpineLabeling> LabelSpine(const std::shared_ptr<TZRDicomImage>& image,
                                                  const NewDocument& study) {
  const TZRImagePlane& plane = image->ImagePlane();
  const std::string& frame_of_reference = plane.FrameOfReferenceUID();
  const auto labels =
      std::make_shared<TZRSpineLabelingModel>(frame_of_reference, study.StudyInstanceUID);
  labels->AddVertebra({labels->CurrentVertebraID(), plane.GetWorldVector({20, 10}, /*frame=*/0),
                       plane.GetWorldVector({20, 40}, /*frame=*/0)});

  TZRSpineLabelingRepository known;
  known.AddSpineLabelingMap({labels, nullptr});
  TZRPicture picture(nullptr, image, /*frame=*/0);
  picture.Show.Painters = SpineLabelPainters(known, *image, /*frame=*/0);
  picture.SetScout(std::make_shared<TZRScoutPicture>(image));  // of another image, as a rule
  picture.Draw({600, 600});

  const auto report = CreateNewSpineLabeling(study, frame_of_reference);
  SaveSpineLabelingModel(*labels, *report);
  return report;
}

}  // namespace

int main(int count, char** arguments) {
  if (count < 4) {
    std::cerr << "example_findings IMAGE SOUND.wav FOLDER\n";
    return 2;
  }
  try {
    const auto image = std::dynamic_pointer_cast<TZRDicomImage>(ReadDicomObject(arguments[1]));
    if (!image) throw std::runtime_error("No image");
    const NewDocument study{.PatientID = image->PatientAttribute.PatientID(),
                            .IssuerOfPatientID = image->PatientAttribute.IssuerOfPatientID(),
                            .StudyInstanceUID = image->StudyAttribute.StudyInstanceUID()};
    const std::filesystem::path folder = arguments[3];
    DicomAUFromWAVFile(arguments[2], "Findings", study, /*is_voice_note=*/false)
        ->SaveToFile(folder / "dictation.dcm");
    SelectKeyImage(*image, study)->SaveToFile(folder / "key_images.dcm");
    LabelSpine(image, study)->SaveToFile(folder / "spine.dcm");
  } catch (const std::exception& failure) {
    std::cerr << failure.what() << '\n';
    return 1;
  }
}
