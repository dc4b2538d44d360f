// Reports and PDF files as objects: what they say, and what becomes of them when they are changed.

#include <gmock/gmock.h>

#include "dicom/documents/pdf.h"
#include "dicom/documents/sr.h"
#include "foundation/encoding.h"
#include "tests/support/temp_folder.h"

namespace station {
namespace {

using testing::AllOf;
using testing::HasSubstr;

std::shared_ptr<TZRDicomSR> MakeReport() {
  return CreateNewSR({.StudyInstanceUID = "1.2.3"}, QUENNIC_REPORT_BASIC_TEXT);
}

// The container comes first because content lists begin with their root; the texts follow in the
// given order.
std::vector<ContentItem> Bodies(std::initializer_list<std::string> texts) {
  std::vector<ContentItem> content{{.ValueType = QUENNIC_CONTENT_CONTAINER}};
  for (const std::string& text : texts) {
    content.push_back({.ValueType = QUENNIC_CONTENT_TEXT, .Text = text});
  }
  return content;
}

// The view points into the bytes and must not outlive them.
std::string_view AsText(std::span<const std::byte> bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

TEST(Report, TextKindIsThatOfItsFirstBody) {
  // The text stops inside the quotes of an attribute, which a template's identifier and then the
  // end complete. One case closes the quotes itself to put in a second template, and that turns
  // CCD into CCDA.
  const std::string cda = "<ClinicalDocument xmlns='urn:hl7-org:v3'><templateId root='";
  const std::string end = "'/></ClinicalDocument>";
  const std::string consolidated = "2.16.840.1.113883.10.20.22.1.1";
  const std::pair<std::vector<ContentItem>, const char*> cases[] = {
      {{}, ""},
      {Bodies({"No findings"}), ""},
      {Bodies({"{\\RTF1 No findings}"}), "RTF"},
      {Bodies({"No findings", "{\\rtf1 None}"}), ""},
      {Bodies({"", "No<br>findings"}), "HTML"},
      {Bodies({cda + consolidated + end}), "CCD"},
      {Bodies({cda + consolidated + "'/><templateId root='2.16.840.1.113883.10.20.22.1.2" + end}),
       "CCDA"},
      {Bodies({"<ContinuityOfCareRecord/>"}), "CCR"},
      {Bodies({"<report/>"}), "XML"},
      {Bodies({"\uFEFF<report/>"}), "XML"},
      {Bodies({"<3 mm, no growth"}), ""}};
  // The first body that isn't empty decides: RTF in a second body counts for nothing after plain
  // words, while HTML after an empty body is found. Case and a leading byte order mark don't
  // matter, and a mere less-than sign makes no markup.
  for (const auto& [content, kind] : cases) {
    EXPECT_EQ(GetTextKind(content), kind) << (content.empty() ? "" : content.back().Text);
  }
}

TEST(Report, LevelIsToldByOneItemThatIsNoText) {
  const auto report = MakeReport();
  report->SetTitle("Consent");
  EXPECT_FALSE(report->GetIsPatientLevelDocument());
  report->SetIsPatientLevelDocument(true);
  EXPECT_TRUE(report->GetIsPatientLevelDocument());
  report->SetIsPatientLevelDocument(false);
  EXPECT_FALSE(report->GetIsPatientLevelDocument());
  // The container and the level's own item. Setting the level again changes that item instead of
  // adding another, and the report's text stays empty because the item doesn't count as text.
  EXPECT_EQ(report->SRAttribute.Content().size(), 2u);
  EXPECT_EQ(report->GetTitle(), "Consent");
  EXPECT_EQ(GetSRReportText(report->SRAttribute.Content()), "");
}

TEST(Report, KeepsTheFileThatItWasWrittenIn) {
  const auto report = MakeReport();
  report->SetReportData(AsBytes("odd"));
  EXPECT_TRUE(report->GetReportData().empty()) << "nobody could open it";
  // The bytes were stored before, but are given out only once their kind is known.
  report->SRAttribute.FileKind = "DOCX";
  EXPECT_EQ(AsText(report->GetReportData()), "odd");
  EXPECT_EQ(report->GetActualFileKind(), "DOCX");
  EXPECT_THROW(report->SetReportData({}), ESRException) << "the old one would stay";
  // The backslash separates values in DICOM; the three are the hexadecimal codes of R, T and F.
  report->DicomInfo().SetTagStr({0x3111, 0x1010}, "52\\54\\46");
  EXPECT_EQ(report->GetActualFileKind(), "RTF") << "stored as the codes of its letters";
}

TEST(Report, RevisedVersionReplacesTheSignedOne) {
  const auto report = MakeReport();
  const std::string first = report->SeriesObjectAttribute.SOPInstanceUID();
  EXPECT_THROW(report->SRAttribute.VerifyDocument({.ObserverName = "House^Gregory"}), ESRException)
      << "it isn't complete";
  // The order matters: a report has to be complete before anybody can verify it.
  report->SRAttribute.CompleteDocument();
  report->SRAttribute.VerifyDocument({.ObserverName = "House^Gregory", .Organization = "Clinic"});
  EXPECT_TRUE(report->IsCompleted() && report->IsSigned());

  // This changes the report in place, which is why its former UID was copied above. The new
  // version has to be completed and signed again, and names the former one as its predecessor.
  report->CreateRevisedVersion();
  EXPECT_NE(report->SeriesObjectAttribute.SOPInstanceUID(), first);
  EXPECT_FALSE(report->IsCompleted() || report->IsSigned());
  const auto replaced = report->SRAttribute.PredecessorDocuments();
  ASSERT_EQ(replaced.size(), 1u);
  EXPECT_EQ(replaced[0].SOPInstanceUID, first);
}

TEST(Report, RemembersTheOneItWasInAnotherStudy) {
  const auto report = MakeReport();
  // The move changes the object that it is called on, so it is done to a clone and the report
  // remains for comparison.
  const auto moved = std::dynamic_pointer_cast<TZRDicomSR>(report->Clone());
  moved->MakeNewIdenticalDocumentForStudy("1.2.4");
  EXPECT_EQ(moved->StudyAttribute.StudyInstanceUID(), "1.2.4");
  EXPECT_NE(moved->SeriesAttribute.SeriesInstanceUID(),
            report->SeriesAttribute.SeriesInstanceUID());
  const auto moved_too = std::dynamic_pointer_cast<TZRDicomSR>(report->Clone());
  moved_too->MakeNewIdenticalDocumentForStudy("1.2.5");
  // The results tell how two reports are related: 1 is the same one, 2 means that the argument is
  // the original of this one, 3 the reverse, and 4 that both were made from the same original.
  EXPECT_EQ(report->CheckIdenticalDocument(*report), 1);
  EXPECT_EQ(moved->CheckIdenticalDocument(*report), 2);
  EXPECT_EQ(report->CheckIdenticalDocument(*moved), 3);
  EXPECT_EQ(moved->CheckIdenticalDocument(*moved_too), 4);
  EXPECT_FALSE(report->IsSameIdenticalDocument(*MakeReport()));
}

TEST(Report, IsShownAsAPage) {
  const auto report = MakeReport();
  report->SetTitle("Müller's chest");
  const TempFolder folder;
  const std::filesystem::path page = folder / "report.html";
  report->SRAttribute.RenderHTML(page, {.Header = "<b>City Hospital</b>"});
  // The two bytes are the letter ü in UTF-8. The expected text ends before the apostrophe, which a
  // page may write as an entity.
  EXPECT_THAT(ReadWholeFile(page), AllOf(HasSubstr("M\xC3\xBCller"), HasSubstr("City Hospital")));
  EXPECT_THROW(report->SRAttribute.RenderXML(folder / "missing" / "report.xml"), ESRException);
}

TEST(PDFDocument, SaysWhatItIs) {
  const auto pdf = CreateNewPDF({.StudyInstanceUID = "1.2.3"});
  pdf->SetReportData(AsBytes("%PDF-1.4"));
  EXPECT_THROW(pdf->SetReportData({}), EInvalidDICOM) << "the old one would stay";
  EXPECT_EQ(AsText(pdf->GetReportData()), "%PDF-1.4");
  constexpr DcmTagKey kLength{0x0042, 0x0015};
  // The length is out of date on purpose: 7 stands there while the next file has 8 bytes. Readers
  // use this tag to cut off padding, so replacing the file must drop it.
  DCMSetDICOMTagUint32(pdf->DicomInfo().Dataset(), kLength.Group, kLength.Element, 7);
  pdf->SetReportData(AsBytes("%PDF-1.5"));
  EXPECT_FALSE(pdf->DicomInfo().TagExists(kLength)) << "others would cut the new file";
  // Blanks go first and the cut to 64 characters comes second; the other way round, only 62
  // letters would remain.
  pdf->SetTitle("  " + std::string(80, 'x'));
  EXPECT_EQ(pdf->GetTitle(), std::string(64, 'x'));

  // The title stays the same for all types below, so the first case also shows that a title of
  // FINAL alone signs nothing.
  pdf->SetTitle("FINAL");
  for (const auto& [type, is_signed] : {std::pair{"", false},
                                        {"DIAGNOSTIC REPORT", true},
                                        {"DIAGNOSTIC PRELIMINARY", true},
                                        {"PRIOR REPORT", false}}) {
    pdf->SetDocumentType(type);
    EXPECT_EQ(pdf->IsSigned(), is_signed) << type;
  }

  pdf->SetIsPatientLevelDocument(true);
  EXPECT_TRUE(pdf->GetIsPatientLevelDocument());
  // This works on the item that names the document's concept, inside the same file. With another
  // coding scheme the same code no longer marks the patient level.
  TDicomInfo level(pdf->File(), pdf->DicomInfo().GetTagSQ({0x0040, 0xA043}));
  level.SetTagStr({0x0008, 0x0102}, "LN");
  EXPECT_FALSE(pdf->GetIsPatientLevelDocument()) << "another maker's words mean something else";
}

}  // namespace
}  // namespace station
