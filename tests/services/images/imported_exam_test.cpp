// An exam as it came from its modality, with key images and presentation states, on its way to the
// front end.

#include "contract/wadolibrary.h"
#include "data/storage/dicom_file_system.h"
#include "dicom/image/mammography.h"
#include "dicom/import/import_manager.h"
#include "tests/services/service_test.h"
#include "tests/support/ct_image.h"
#include "tests/support/documents.h"

namespace station {
namespace {

// Objects pass through the import here instead of being written by SQL. What the front end would
// get is joined to one text, with the presentation state in brackets after its image, so a single
// comparison covers sets, images, order and states.
TEST_F(ServiceTest, ImportedExamShowsKeyImagesAndNewestPresentationStates) {
  const TempFolder volume;
  // Imported objects need a volume to be stored on. The list of volumes is global, so the test
  // empties it again at its end, before the folder goes.
  GlobalDICOMFileSystem().Update({{.ID = "V1", .BasePath = volume.Path()}});
  for (const int number : {1, 2, 3}) ProcessObject(*CTImage{.InstanceNumber = number}.Make());
  // The newer one comes first.
  ProcessObject(*MakePresentationState("1.9.2", {{"1.2.3.1.1.2", ""}}));
  const auto older = MakePresentationState("1.9.1", {{"1.2.3.1.1.2", ""}, {"1.2.3.1.1.3", ""}});
  older->PSAttribute.PSCreationTime = "110000";
  ProcessObject(*older);
  const auto selection = MakeReport("1.9.3", QUENNIC_REPORT_KEY_OBJECTS);
  selection->SeriesAttribute.SeriesInstanceUID = "1.2.3.1.8";
  selection->SetTitle("For surgery");
  // Image 3 is chosen before image 1, to show that key images keep the order of the report and
  // aren't sorted by number.
  EditReport(*selection, [](TSRDocumentTree* tree) {
    TZRContentItem_setImageReferenceValue(AddItem(tree, QUENNIC_CONTENT_IMAGE), kCT, "1.2.3.1.1.3");
    TZRContentItem_setImageReferenceValue(AddItem(tree, QUENNIC_CONTENT_IMAGE), kCT, "1.2.3.1.1.1");
  });
  ProcessObject(*selection);
  // The plan starts as a CT image, then gets the SOP class of RT plans and loses its pixel data.
  // Writing and reading it again hands the import an object made from these changed bytes.
  const auto plan = CTImage{.SeriesInstanceUID = "1.2.3.1.7"}.Make();
  plan->SeriesObjectAttribute.SOPClassUID = "1.2.840.10008.5.1.4.1.1.481.5";
  plan->SeriesAttribute.Modality = "RTPLAN";
  plan->SeriesAttribute.SetSeriesNumber(3);
  plan->DicomInfo().RemoveTag({0x7FE0, 0x0010});
  const auto file = plan->ToBytes();
  ProcessObject(*ReadDicomObject(std::span(file)));

  AddUser("smith");
  Execute("UPDATE ROLELIST SET CANVIEWKEY = 'Y' WHERE ROLENAME = 'smith'");
  TFramesetInfoArray sets;
  CoImageQueryService(LogIn("smith")).GetFrameSetsForExam("P1", "1.2.3.1", false, sets);
  std::string seen;
  for (const TFramesetInfoItem& set : sets) {
    seen += set.SeriesInfo->Modality + ' ' + set.SeriesInfo->KOTitle + ':';
    for (const TImageInfoItem& image : set.SeriesInfo->ImageInfoArray) {
      seen += ' ' + image.ImageSOPInstanceUID + '(' + image.PSSOPInstanceUID + ')';
    }
    seen += '\n';
  }
  // Both states refer to image 2, and the newer 1.9.2 wins although it was stored first. Image 3
  // has the older one alone, and image 1 has none, hence the empty brackets. The plan still gets a
  // set, but without images.
  EXPECT_EQ(seen,
            "KO For surgery: 1.2.3.1.1.3(1.9.1) 1.2.3.1.1.1()\n"
            "CT : 1.2.3.1.1.1() 1.2.3.1.1.2(1.9.2) 1.2.3.1.1.3(1.9.1)\n"
            "RTPLAN :\n")
      << "a plan has no picture";
  GlobalDICOMFileSystem().Update({});
}

// Devices of today tell views by numbers, which the list that protocols choose from doesn't have.
TEST_F(ServiceTest, HangingProtocolsKnowTheViewsOfEveryMammogram) {
  const TempFolder volume;
  GlobalDICOMFileSystem().Update({{.ID = "V1", .BasePath = volume.Path()}});
  const auto projection = CTImage{}.Make();
  projection->SeriesObjectAttribute.SOPClassUID = "1.2.840.10008.5.1.4.1.1.1.2";
  TZRDicomMGImage mammogram(projection->File());
  // View and modifier are both given as numbers. The join finds a row only if the import has
  // stored a view code that MGVIEWTYPES knows, and the condition only if 399163009 has become
  // R-102D6.
  mammogram.SetViewCode({.Code = "399162004"}, {.Code = "399163009"});
  ProcessObject(mammogram);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM SERIESOBJECTS O JOIN MGVIEWTYPES V"
                   " ON V.VIEWCODE = O.VIEWCODE WHERE O.VIEWMODCODE = 'R-102D6'"),
            1);
  GlobalDICOMFileSystem().Update({});
}

}  // namespace
}  // namespace station
