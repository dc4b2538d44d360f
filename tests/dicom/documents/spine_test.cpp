// Labels of a spine: as a report that is stored, and as XML while somebody works on them.

#include <gtest/gtest.h>

#include "dicom/app_event_dispatcher.h"
#include "dicom/documents/spine_model.h"
#include "dicom/factory.h"
#include "tests/support/temp_folder.h"

namespace station {
namespace {

TEST(SpineLabeling, ComesBackFromItsFile) {
  const TempFolder folder;
  const std::string path = (folder / "labels.dcm").string();
  const auto labels = CreateNewSpineLabeling({.StudyInstanceUID = "1.2.3"}, "1.2.4");
  EXPECT_TRUE(labels->Vertebrae().empty());
  const std::vector<TZRVertebraInfo> vertebrae = {
      {"L5", Float64Triple{1.5, 2, 3.256}, Float64Triple{-4, 5, 6}},
      {"S1", Float64Triple{7, 8, 9}, std::nullopt},
      {"", Float64Triple{1, 1, 1}, std::nullopt}};  // below the end of the spine
  // The second list replaces the first: C1 must not be among the three vertebrae read below.
  labels->SetVertebrae({{{"C1", Float64Triple(), Float64Triple()}}});
  labels->SetVertebrae(vertebrae);
  labels->SetAttributeValue("Direction", "Ascending");
  labels->SetAttributeValue("Direction", "Descending");
  // An empty value takes an attribute away again, so the last round removes S1 and the file has no
  // current vertebra.
  for (const char* id : {"", "S1", ""}) labels->SetAttributeValue("CurrentVertebraID", id);
  labels->SaveToFile(path);

  const TZRDicomSpineLabeling read(ReadDicomObject(path)->File());
  EXPECT_EQ(read.SeriesAttribute.Modality(), "SPL");
  EXPECT_EQ(read.GetActualFileKind(), "SPL");
  EXPECT_EQ(read.StudyInstanceUID(), "1.2.3");
  EXPECT_EQ(read.FrameOfReferenceUID(), "1.2.4");
  EXPECT_EQ(read.GetAttributeValue("Direction"), "Descending");
  EXPECT_EQ(read.GetAttributeValue("LabelL6"), std::nullopt);
  EXPECT_EQ(read.GetAttributeValue("CurrentVertebraID"), std::nullopt);
  const std::vector<TZRVertebraInfo> stored = read.Vertebrae();
  ASSERT_EQ(stored.size(), 3u);
  // Coordinates are stored with two decimals: 3.256 comes back as 3.26, while 1.5 and 2 stay as
  // they are.
  EXPECT_EQ(stored[0].StartPoint, (Float64Triple{1.5, 2, 3.26}));
  EXPECT_EQ(stored[0].EndPoint, vertebrae[0].EndPoint);
  EXPECT_EQ(stored[1], vertebrae[1]);
  EXPECT_EQ(stored[2], vertebrae[2]);
  // Filling the object from a file doesn't count as a change by the user.
  EXPECT_FALSE(read.IsModified());
  for (const ContentItem& item : read.SRAttribute.Content()) {
    // Holds in both directions: a code item has a code value, and an item of another type has
    // none.
    EXPECT_EQ(item.Code.Code.empty(), item.ValueType != QUENNIC_CONTENT_CODE)
        << "others refuse a report for a code without a value";
  }
  // The modality doesn't depend on what the dataset says: labels made from one with SR are SPL
  // again.
  labels->SeriesAttribute.Modality = "SR";
  EXPECT_EQ(TZRDicomSpineLabeling(labels->File()).SeriesAttribute.Modality(), "SPL");
}

TEST(SpineLabeling, ComesBackFromXML) {
  TZRSpineLabelingModel model("1.2.4", "1.2.3");
  model.SetLabelL6(true);
  model.SetCurrentVertebraID("L6");
  // Zero is no direction of its own, it reads back as -1.
  model.SetDirection(0);
  EXPECT_EQ(model.Direction(), -1);
  model.SetDirection(1);
  // Unlike the report, XML must not round: 1e-7 would be lost with two decimals, and the lists are
  // compared exactly below.
  model.AddVertebra({"L6", Float64Triple{0.1, -2, 1e-7}, {}});
  XMLDocument document("Root");
  model.DocumentWrite(document.Root());

  TZRSpineLabelingModel read("", "");
  // DocumentWrite puts a BusinessObject element below the one it is given, but DocumentRead wants
  // that element itself.
  read.DocumentRead(XMLDocument::Parse(document.Text()).Root().Child("BusinessObject"));
  EXPECT_EQ(read.FrameOfReferenceUID(), "1.2.4");
  EXPECT_EQ(read.CurrentVertebraID(), "L6");
  EXPECT_TRUE(read.LabelL6());
  EXPECT_EQ(read.Direction(), 1);
  EXPECT_EQ(read.Vertebrae(), model.Vertebrae());
  EXPECT_FALSE(read.Modified());
  // The root is the wrong element. The failed attempt has to leave the vertebra read before in
  // place.
  EXPECT_THROW(read.DocumentRead(document.Root()), EXMLError);
  EXPECT_EQ(read.Vertebrae().size(), 1u);
}

TEST(SpineLabeling, TellsTheApplicationOfChanges) {
  auto& application = TAppEventDispatcher::GetInstance();
  int attributes = 0, vertebrae = 0;
  const auto attribute_changed =
      application.EventSpineLabelingAttributeChanged.Hook([&](auto&) { ++attributes; });
  auto vertebra_changed = application.EventSpineLabelingVertebraChanged.Hook([&] { ++vertebrae; });
  TZRSpineLabelingModel model("1.2.4", "1.2.3");
  model.SetCurrentVertebraID("C2");
  // The first choice marks the model as modified but sends no event; the change from C2 to C3
  // sends one.
  EXPECT_EQ(attributes, 0);
  EXPECT_TRUE(model.Modified());
  model.SetCurrentVertebraID("C3");
  EXPECT_EQ(attributes, 1);
  model.SetCurrentVertebraID("L6");
  model.SetLabelL6(false);
  // The selection goes to C2, not back to C3, which was selected before L6.
  EXPECT_EQ(model.CurrentVertebraID(), "C2") << "this spine has no such vertebra";
  // Without a point there is nothing to draw, so the event waits until SetVertebra brings a
  // position.
  model.AddVertebra({"C3"});
  EXPECT_EQ(vertebrae, 0) << "nothing to be seen yet";
  model.SetVertebra(0, {"C3", Float64Triple{1, 2, 3}});
  EXPECT_EQ(vertebrae, 1);
  // Resetting the subscription unhooks its handler, so from here on the count can grow only
  // through the handler hooked below.
  vertebra_changed.reset();
  Subscription closed;
  // This handler is hooked first and unhooks the second while the event is under way. The second
  // must not be called any more, so the count stays at 1.
  const auto closes = application.EventSpineLabelingVertebraChanged.Hook([&] { closed.reset(); });
  closed = application.EventSpineLabelingVertebraChanged.Hook([&] { ++vertebrae; });
  EXPECT_TRUE(model.RemoveVertebra(0));
  EXPECT_FALSE(model.RemoveVertebra(0));
  EXPECT_EQ(vertebrae, 1);
  // Just the handler of closes is left.
  EXPECT_EQ(application.EventSpineLabelingVertebraChanged.HandlerCount(), 1u);
}

}  // namespace
}  // namespace station
