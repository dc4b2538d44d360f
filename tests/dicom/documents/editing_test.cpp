// What reports say is changed item by item, and the files that they were written with stay in them.

#include <gmock/gmock.h>

#include <fstream>

#include "dicom/documents/cad.h"
#include "dicom/documents/source_elements.h"
#include "dicom/documents/sr_editing.h"
#include "dicom/documents/sr_files.h"
#include "tests/support/documents.h"
#include "tests/support/temp_folder.h"

namespace station {
namespace {

using testing::ElementsAre;

constexpr auto kEvidence = ReferenceList::CurrentRequestedProcedureEvidence;

// Each test gets a fresh report. The attribute is a reference into it and therefore has to be
// declared after it, as members are initialised in that order.
class ReportContent : public testing::Test {
 protected:
  std::uint64_t Root() const { return attribute.Content().at(0).NodeID; }
  // Returns the node's ID, by which later calls change the item, remove it or add others beside
  // it.
  std::uint64_t Add(const ContentItem& item, const EvidencePlace& place = {}) {
    return AddContentItem(attribute, Root(), QUENNIC_ADD_BELOW, item, place);
  }
  std::vector<std::string> Evidence() const {
    std::vector<std::string> uids;
    for (const auto& object : attribute.References(kEvidence))
      uids.push_back(object.SOPInstanceUID);
    return uids;
  }

  const std::shared_ptr<TZRDicomSR> report = MakeReport("1.2.3.9.1", QUENNIC_REPORT_COMPREHENSIVE);
  TZRSRAttribute& attribute = report->SRAttribute;
};

const CodedEntry kLength{"121206", "Distance", "DCM"};
const CodedEntry kMillimeter{"mm", "millimeter", "UCUM"};

// Only the UID varies. The class and the frames 2 and 3 are fixed, so a test can see whether
// frames survive copying.
ContentItem Image(const std::string& uid) {
  return {.ValueType = QUENNIC_CONTENT_IMAGE,
          .ConceptName = {"121080", "Best illustration of finding", "DCM"},
          .RefSOPClassUID = kCT,
          .RefSOPInstanceUID = uid,
          .Frames = {2, 3}};
}

TEST_F(ReportContent, GoesIntoAnotherReportWhole) {
  const auto image = Add(Image("1.2.3.1.1.1"), {"1.2.3.1", "1.2.3.1.1"});
  Add({.ValueType = QUENNIC_CONTENT_NUM,
       .ConceptName = kLength,
       .Text = "12.5",
       .Code = kMillimeter});
  Add({.ValueType = QUENNIC_CONTENT_CODE, .ConceptName = kLength, .Code = kMillimeter});
  // The root now refers to the image a second time, by its node. This takes a place of its own in
  // the content, between the code and the text below.
  AddByReferenceRelationship(attribute, Root(), QUENNIC_RELATIONSHIP_CONTAINS, image);
  // The source now declares Latin-1, which the copy isn't told. The umlauts below therefore arrive
  // intact only if copying converts the text and doesn't just move bytes.
  report->DicomInfo().SetTagStr({0x0008, 0x0005}, "ISO_IR 100");
  Add({.ValueType = QUENNIC_CONTENT_TEXT, .ConceptName = kLength, .Text = "Größe"});
  report->DicomInfo().SetTagStr({0x0040, 0xA032}, "20240105");  // when all of it was observed
  // The date went straight into the dataset, past the attribute, so its content has to be read
  // anew before the root item knows it.
  attribute.SyncFromDataset();

  const auto copy = MakeReport("1.2.3.9.2", QUENNIC_REPORT_COMPREHENSIVE);
  CopyContent(*report, *copy);
  const auto& content = copy->SRAttribute.Content();
  // Stops here if the sizes differ, as the lines below use fixed positions: the root is 0, then
  // come the image, the number and the code.
  ASSERT_EQ(content.size(), attribute.Content().size());
  EXPECT_THAT(content[1].Frames, ElementsAre(2, 3));
  EXPECT_EQ(content[2].Text, "12.5");
  EXPECT_EQ(content[2].Code, kMillimeter);
  EXPECT_EQ(content[3].Code, kMillimeter);
  EXPECT_EQ(content.back().Text, "Größe");
  EXPECT_EQ(content[0].ObservationDateTime, "20240105");
  EXPECT_EQ(copy->SRAttribute.References(kEvidence), attribute.References(kEvidence));
}

TEST_F(ReportContent, RestsOnWhatItRefersTo) {
  const EvidencePlace place{"1.2.3.1", "1.2.3.1.1"};
  const auto first = Add(Image("1.1"), place);
  Add(Image("1.2"), place);
  EXPECT_THAT(Evidence(), ElementsAre("1.1", "1.2"));
  // The item keeps its node ID but changes its image. Nothing refers to 1.1 any more, so it leaves
  // the evidence, and 1.3 joins at the end.
  SetContentItem(attribute, first, Image("1.3"), place);
  EXPECT_THAT(Evidence(), ElementsAre("1.2", "1.3"));
  RemoveContentItem(attribute, FindReference(attribute.Content(), "1.2")->NodeID);
  EXPECT_THAT(Evidence(), ElementsAre("1.3"));
  EXPECT_THROW(SetContentItem(attribute, first, {.ValueType = QUENNIC_CONTENT_TEXT}), ESRException)
      << "an image is no text";
  // A place that is no valid UID is refused before anything changes, so the item still shows 1.3
  // afterwards.
  EXPECT_THROW(SetContentItem(attribute, first, Image("1.4"), {"1.2.3.1", "no UID"}), ESRException);
  EXPECT_NE(FindReference(attribute.Content(), "1.3"), nullptr);

  // The image has come into another study since.
  Add(Image("1.3"), {"1.2.3.2", "1.2.3.2.1"});
  const auto evidence = attribute.References(kEvidence);
  // Two items now name the same image, but an object is listed in one place: the later study
  // replaces the earlier one.
  ASSERT_EQ(evidence.size(), 1u);
  EXPECT_EQ(evidence[0].StudyInstanceUID, "1.2.3.2");
}

TEST_F(ReportContent, TakesManyItemsInTheirOrderOrNone) {
  const EvidencePlace place{"1.2.3.1", "1.2.3.1.1"};
  const auto last = Add(Image("1.9"), place);
  // Items go below the root or, in the other modes, beside the image 1.9.
  const auto items = [&](int mode, std::vector<std::string> uids) {
    std::vector<NewContentItem> added;
    for (const std::string& uid : uids) added.push_back({Image(uid), place});
    return AddContentItems(attribute, mode == QUENNIC_ADD_BELOW ? Root() : last, mode, added);
  };
  items(QUENNIC_ADD_BEFORE, {"1.1", "1.2"});
  items(QUENNIC_ADD_BELOW, {"1.5", "1.6"});
  // The list grows from 1.9 to 1.1, 1.2, 1.9, then gets 1.5 and 1.6 at its end. These two go
  // directly behind 1.9 and so before 1.5, although they are added last.
  const auto ids = items(QUENNIC_ADD_AFTER, {"1.3", "1.4"});
  // The first item is good and the second is empty. The call has to leave out both, so 1.7 may
  // appear neither in the content nor in the evidence below.
  EXPECT_THROW(AddContentItems(attribute, Root(), QUENNIC_ADD_BELOW, {{Image("1.7"), place}, {}}),
               ESRException)
      << "the second is of no type";

  const std::vector<std::string> expected = {"1.1", "1.2", "1.9", "1.3", "1.4", "1.5", "1.6"};
  std::vector<std::string> uids;
  for (const ContentItem& item : attribute.Content()) {
    if (item.ValueType == QUENNIC_CONTENT_IMAGE) uids.push_back(item.RefSOPInstanceUID);
  }
  EXPECT_EQ(uids, expected);
  // The evidence may be in another order than the content, so only its members are compared.
  EXPECT_THAT(Evidence(), testing::UnorderedElementsAreArray(expected));
  EXPECT_EQ(ids.size(), 2u);
}

TSourceElement Source(const std::string& study, const std::string& series, const std::string& uid,
                      const std::string& modality = "CT") {
  TSourceElement element;
  element.StudyInstanceUID = study;
  element.SeriesInstanceUID = series;
  element.SOPClassUID = kCT;
  element.SOPInstanceUID = uid;
  element.Modality = modality;
  element.VolumeID = "V1";
  return element;
}

TEST_F(ReportContent, RestsOnObjectsOfTheStationsRecords) {
  SourceElements objects, others;
  EXPECT_TRUE(objects.Add(Source("1", "1.1", "1.1.1")));
  EXPECT_TRUE(objects.Add(Source("2", "2.1", "2.1.1")));
  EXPECT_TRUE(others.Add(Source("1", "1.1", "1.1.1", "MR")));
  EXPECT_TRUE(others.Add(Source("1", "1.2", "1.2.1", "MR")));
  EXPECT_TRUE(others.Add(Source("1", "1.1", "1.1.2", "MR")));
  // What is there already wins: 1.1.1 stays CT, and 1.1.2 takes CT from its series, which is
  // known, instead of its own MR. The series 1.2 is new and keeps MR. Additions are sorted in
  // under their study and series, not put at the end.
  objects.Merge(others);
  std::vector<std::string> merged;
  for (const TSourceElement& each : objects.List()) {
    merged.push_back(each.SOPInstanceUID + " " + each.Modality + " " + each.VolumeID);
  }
  EXPECT_THAT(merged, ElementsAre("1.1.1 CT V1", "1.1.2 CT V1", "1.2.1 MR V1", "2.1.1 CT V1"));
  TSourceElement image = objects.List()[0];
  // The second class lies outside the standard's own root, 1.2.840.10008, and is an image
  // nevertheless.
  for (const char* image_class : {kCT, "1.2.392.200036.9125.1.1.2"}) {
    image.SOPClassUID = image_class;
    EXPECT_EQ(image.GetValueType(), QUENNIC_CONTENT_IMAGE) << image_class;
  }
  // Tells whether the object was there, so the same call fails the second time.
  EXPECT_TRUE(objects.Remove(Source("2", "2.1", "2.1.1")));
  EXPECT_FALSE(objects.Remove(Source("2", "2.1", "2.1.1")));

  // This one is in the list as well, so adding the list afterwards must not enter it twice.
  attribute.AddReference(kEvidence, Source("1", "1.2", "1.2.1"));
  attribute.AddReferences(kEvidence, objects.References());
  EXPECT_THAT(Evidence(), testing::UnorderedElementsAre("1.1.1", "1.1.2", "1.2.1"));
}

// Binary mode keeps line ends and zero bytes as they are given; the tests below count on exact
// bytes.
std::filesystem::path Write(const std::filesystem::path& path, const std::string& bytes) {
  std::ofstream(path, std::ios::binary) << bytes;
  return path;
}

TEST_F(ReportContent, TakesTextsAndKeepsDocuments) {
  const TempFolder folder;
  report->SetIsPatientLevelDocument(true);
  // The bytes are Windows-1252: F6 is ö, DF is ß and 96 is a dash. The literal is split because
  // the e would otherwise be read as another digit of the escape before it. Line ends become CR
  // and LF, and the last line gets one too.
  SetReportFile(attribute, Write(folder / "letter.txt",
                                 "Gr\xF6\xDF"
                                 "e\n3 \x96 4 mm"));
  EXPECT_EQ(GetSRReportText(attribute.Content()), "Größe\r\n3 – 4 mm\r\n");
  EXPECT_TRUE(report->GetIsPatientLevelDocument()) << "with another text, too";
  EXPECT_EQ(attribute.FileKind(), "");
  // Of a plain text only the words are kept, so there is no file to give back.
  EXPECT_TRUE(ExtractReportFiles(attribute).Report.empty());

  // UTF-16 with the high byte first, as its mark FE FF says. The length is given because the text
  // contains zero bytes, at the first of which it would end otherwise.
  SetReportFile(attribute, Write(folder / "letter.txt", {"\xFE\xFF\0G\0r\0\xF6", 8}));
  EXPECT_EQ(GetSRReportText(attribute.Content()), "Grö\r\n");

  // No call names this file. It is found beside the letter by its name, the stem followed by the
  // extension and .DRA, so it must be there before the letter is set.
  Write(folder / "letter_docx.DRA", "voice");
  SetReportFile(attribute, Write(folder / "letter.docx", "odd"));
  // Empties the text but leaves the stored letter, which is extracted below.
  SetPlainText(attribute, "", "REPORT");
  EXPECT_EQ(GetSRReportText(attribute.Content()), "") << "of the former text";
  SetTemplateFile(attribute, Write(folder / "letter.dotx", "template"));
  const ExtractedFiles files = ExtractReportFiles(attribute);
  EXPECT_EQ(ReadWholeFile(files.Report), "odd");
  EXPECT_EQ(ReadWholeFile(files.Template), "template");
  EXPECT_EQ(files.Template.extension(), ".DOTX");
  EXPECT_EQ(ReadWholeFile(files.Dictation), "voice");
  EXPECT_EQ(files.Dictation.filename(), files.Report.stem().string() + "_DOCX.DRA");
  // The extracted files don't lie in the test's folder by any rule visible here, so they are
  // removed one by one.
  for (const auto& file : {files.Report, files.Template, files.Dictation}) {
    std::filesystem::remove(file);
  }

  // The kind becomes the extension of a file name and must not contain parts of a path.
  attribute.FileKind = "/../../SH";
  EXPECT_THROW(ExtractReportFiles(attribute), ESRException) << "it would lead elsewhere";
  EXPECT_THROW(SetReportFile(attribute, Write(folder / "empty.pdf", "")), ESRException);
  // The name has no extension to take the kind from.
  EXPECT_THROW(SetReportFile(attribute, Write(folder / "noname", "x")), ESRException);
}

TEST_F(ReportContent, NeverLosesItsTitle) {
  report->SetTitle("CT\\MR");
  // A blank title is ignored and the former one stays. Its backslash became a slash, since DICOM
  // would take it for a separator of two values.
  report->SetTitle(" ");
  EXPECT_EQ(report->GetTitle(), "CT/MR");
}

TEST_F(ReportContent, CopyInAnotherReportKnowsOfNoOtherStudies) {
  attribute.AddReference(ReferenceList::IdenticalDocuments, {"1.1", "1.2", "1.3", "1.4"});
  // The copy starts without these references, while the original keeps its own.
  EXPECT_TRUE(
      CopyReport(*report)->SRAttribute.References(ReferenceList::IdenticalDocuments).empty());
  EXPECT_EQ(attribute.References(ReferenceList::IdenticalDocuments).size(), 1u);
}

// An entry of the image library, at the level where the reader expects them; an empty list of
// frames stands for the whole object.
ContentItem Entry(const std::string& uid, std::vector<int> frames) {
  return {.Level = 3, .RefSOPInstanceUID = uid, .Frames = std::move(frames)};
}

TEST(MammographyCad, FindsTheMarksOfAnImage) {
  const auto item = [](int level, const char* code, const char* text = "", CodedEntry value = {}) {
    return ContentItem{.Level = level, .ConceptName = {.Code = code}, .Text = text, .Code = value};
  };
  // The content is a flat list, and the levels alone make it a tree: an item belongs to the
  // nearest one before it with a lower level. So the modifier at level 5 belongs to the view at
  // level 4, and both to the first entry of A.
  std::vector<ContentItem> content{item(1, "111036"),
                                   item(2, "111028"),
                                   Entry("A", {1, 2}),
                                   item(4, "111027", "", {"T-04030"}),
                                   item(4, "111031", "", {"R-10226"}),
                                   item(5, "111032", "", {"R-102D2"}),
                                   Entry("A", {3}),
                                   Entry("B", {}),
                                   item(2, "111017", "", {"111242"}),
                                   item(3, "111034"),
                                   item(4, "111059", "", {"F-01796"}),
                                   item(5, "111001", "Finder"),
                                   item(5, "111010"),
                                   item(6, ""),
                                   item(2, "111064", "", {"111222", "Succeeded"}),
                                   item(3, "111025"),
                                   item(4, "111022")};
  // Position 12 is the centre, whose coordinates are set here, and 13 is the item below it that
  // refers to the image. The positions have to follow if the list above changes.
  content[12].GraphicData = {10, 20};
  content[13].ReferencedItem = "1.1.1";
  const MammographyFindings findings = ReadMammographyFindings(content);

  EXPECT_EQ(findings.ImageLibrary.at(0).ImageLaterality, "T-04030");
  EXPECT_EQ(findings.ImageLibrary.at(0).ImageViewModifier, "R-102D2");
  // Places count from 1, and 0 means not found. Frame 0 of A gives its first entry, frame 3 the
  // second, and frame 5 is in neither. B lists no frames, so frame 4 matches its entry, the third.
  for (const auto& [uid, frame, place] :
       {std::tuple{"A", 0, 1}, {"A", 3, 2}, {"A", 5, 0}, {"B", 4, 3}, {"C", 0, 0}}) {
    EXPECT_EQ(GetReference(findings, uid, frame), place) << uid << frame;
  }
  // The frames of both entries of A are joined.
  EXPECT_EQ(GetReferenceFrames(findings, "A"), "1,2,3");
  const auto& finding =
      findings.OverallImpressionRecommendation->IndividualImpressionRecommendationList.at(0)
          .SingleImageFindingList.at(0);
  EXPECT_EQ(finding.AlgorithmName, "Finder");
  EXPECT_EQ(finding.Center->Reference, "1.1.1");
  EXPECT_THAT(finding.Center->GraphicData, ElementsAre(10, 20));
  // The code of the summary decides, not its wording: the text says Succeeded, yet the detection
  // below it isn't listed as successful.
  EXPECT_TRUE(findings.SummaryOfDetections->SuccessfulDetectionList.empty()) << "those failed";
  // The content has no such section, which must leave the summary unset rather than empty.
  EXPECT_FALSE(findings.SummaryOfAnalyses);
}

}  // namespace
}  // namespace station
