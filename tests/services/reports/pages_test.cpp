// How reports look on the letterhead of their facility, with all who wrote and signed them.

#include "contract/facility_info_service.h"
#include "contract/object_storage_service.h"
#include "contract/report_info_service.h"
#include "contract/sign_report_service.h"
#include "data/storage/dicom_file_system.h"
#include "foundation/encoding.h"
#include "host/server_connection.h"
#include "platform/jpeg_encoder.h"
#include "services/documents/document_job.h"
#include "services/documents/document_pages.h"
#include "services/reports/signing.h"
#include "tests/services/reports/report_test.h"

namespace station {
namespace {

using ::testing::AllOf;
using ::testing::HasSubstr;
using ::testing::Not;

// Tests build on this fixture in a fixed order: a report is written and stored, perhaps signed,
// then rendered, and PagesOf gives the words of the result to compare. The letterhead lies in a
// file and its name in a setting, so a test can replace either before it renders. Those that check
// pictures or paper ask pdfimages and pdfinfo about the same bytes.
class PageTest : public ReportTest {
 protected:
  // The size is in twips, 1440 to an inch: 11906 by 16838 is 210 by 297 mm, which a test below
  // finds again as A4. The stream is a temporary, so the file is flushed and closed before the
  // setting names it.
  PageTest() {
    std::ofstream(folder_ / "templates" / "letterhead.rtf")
        << ToText(MakeTemplate("\\paperw11906\\paperh16838 {Facility}\\par {PatientName}, "
                               "{PatientDOB}\\par {PatientCellNumber}\\par {Body}\\par"
                               " {Signature}\\par {SignatureImage}\\par {UserNotes1}"));
    ViewerConfiguration().System().GlobalFacilityTemplateName.SetValue("letterhead.rtf");
  }
  // The setting isn't part of the fixture and would outlive it, so that the next test would look
  // for a letterhead that it never wrote.
  ~PageTest() override { ViewerConfiguration().System().GlobalFacilityTemplateName.SetValue(""); }

  // Signs it through the queue, and returns the signed version.
  std::string Sign(const std::string& uid, const ServiceConnection& signer) {
    // Scheduling only puts the report into the queue; the next call works it off, so the query
    // after it can already find the result. Signing yields a new object: the list is asked for by
    // the old UID and answers with the new one, which callers must use from then on. If nothing
    // was signed, the test fails but goes on with an empty UID.
    CoSignReportService(signer).ScheduleSignReportTask(kStudy, uid, "", 0, true, true, false);
    SignWaitingReports(ServerConnection());
    TSignReportInfoList list;
    CoSignReportService(signer).GetVerifiedReports({uid}, list);
    EXPECT_EQ(list.size(), 1u);
    return list.empty() ? "" : list[0].NewSOPInstanceUID;
  }
};

// Follows one signature through changes of the account behind it: as signed, after a new last
// name, beside reports verified elsewhere, and after the account is merged into another. The steps
// build on each other, so their order matters.
TEST_F(PageTest, ShowsTheSignatureOfItsSignerAlone) {
  AddPhysician("House", "ISREADINGPHYSICIAN");
  // The picture is stored as JPEG because the checks below look for the word "jpeg" in the list of
  // images that pdfimages prints. It is the one picture that this test supplies.
  Bitmap picture(120, 40, Bitmap::Format::Gray);
  picture.Fill(50);
  const Binary image = CompressJpeg(picture, 90);
  Execute(
      "UPDATE USERLIST SET SIGNATURE = :IMAGE, NOTES = 'Head of radiology' WHERE USERNAME = "
      "'House'",
      {{"IMAGE", DbValue(ToText(image))}});
  const auto house = LogIn("House");
  Store(*WriteReport("1.2.3.1.8.1", "Größe 3 mm"));
  const std::string uid = Sign("1.2.3.1.8.1", house);
  const Binary page = Render(house, uid, 17);
  // The letterhead also asks for {PatientCellNumber}. A field without a value has to disappear;
  // its name must not be left standing on the page.
  EXPECT_THAT(PagesOf(page),
              AllOf(HasSubstr("City Clinic"), HasSubstr("MÜLLER, JANE, 31-Jan-1970"),
                    HasSubstr("Größe 3 mm"), HasSubstr("Electronically Signed by House"),
                    HasSubstr("Head of radiology"), Not(HasSubstr("PatientCellNumber"))));
  EXPECT_THAT(Ask("pdfimages -list", page), HasSubstr("jpeg"));
  EXPECT_THAT(Ask("pdfinfo", page), HasSubstr("A4")) << "the paper of the letterhead";
  // Set REPORT_PAGES to an existing folder to keep the page and look at it. Without the variable
  // nothing is written.
  if (const char* folder = std::getenv("REPORT_PAGES")) {
    std::ofstream(std::string(folder) + "/report.pdf", std::ios::binary) << ToText(page);
  }

  // Only the last name changes, not the user name. The page has to go on saying House, as it was
  // signed, and still find the picture and notes of the account that is now called Wilson.
  Execute("UPDATE USERLIST SET LASTNAME = 'Wilson' WHERE USERNAME = 'House'");
  const Binary later = Render(house, uid, 17);
  EXPECT_THAT(PagesOf(later), AllOf(HasSubstr("Signed by House"), HasSubstr("Head of radiology")));
  EXPECT_THAT(Ask("pdfimages -list", later), HasSubstr("jpeg")) << "also after a marriage";

  // From another station, whose users have other numbers. The signer may work here, too.
  int number = 2;
  // The last name decides, not the code: Wilson gets the picture with code 1 as well as with 99,
  // since the account bears that name by now, while Other gets none. Only the first entry spells
  // out std::tuple; the type of the list is deduced from it and the others are converted.
  for (const auto& [name, code, is_known] :
       {std::tuple("Other", "2", false), {"Wilson", "1", true}, {"Wilson", "99", true}}) {
    const std::string foreign_uid = "1.2.3.1.8." + std::to_string(number++);
    const auto foreign = WriteReport(foreign_uid, "Elsewhere");
    // Sign isn't used here, as it would enter a local user. The document is completed and then
    // verified with an observer of another organization, so it arrives already signed.
    foreign->SRAttribute.CompleteDocument();
    foreign->SRAttribute.VerifyDocument({.ObserverName = name,
                                         .ObserverIDCode = {code, name, kCodingScheme},
                                         .Organization = "Elsewhere"});
    Store(*foreign);
    const Binary other = Render(house, foreign_uid, 17);
    EXPECT_THAT(PagesOf(other), HasSubstr(std::string("Signed by ") + name));
    EXPECT_EQ(Ask("pdfimages -list", other).find("jpeg") != std::string::npos, is_known) << code;
  }

  // Cuddy is added without a picture and then takes over House's account. The report signed before
  // must still show the picture, so it may not get lost with the account that is merged. EXECUTE
  // BLOCK lets one Firebird statement look up both users and call the procedure.
  AddPhysician("Cuddy", "ISREADINGPHYSICIAN");
  Execute(
      "EXECUTE BLOCK AS BEGIN"
      " EXECUTE PROCEDURE MERGEUSERS((SELECT USERID FROM USERLIST WHERE USERNAME = 'House'),"
      " (SELECT USERID FROM USERLIST WHERE USERNAME = 'Cuddy')); END");
  EXPECT_THAT(Ask("pdfimages -list", Render(admin_, uid, 17)), HasSubstr("jpeg"))
      << "the account that the signer has now had none";
}

// Signing writes a new object from the old one. Neither the text, whatever character set the
// report declares, nor elements that the program doesn't know may be lost on the way.
TEST_F(PageTest, OfAReportInAnyCharacterSetKeepsWhatItHolds) {
  AddPhysician("House", "ISREADINGPHYSICIAN");
  const auto house = LogIn("House");
  struct Case {
    const char *set, *text, *stored;
  };
  int number = 0;
  for (const Case& c : {Case{"ISO_IR 100", "Größe",
                             "Gr\xF6\xDF"
                             "e"},
                        Case{"ISO_IR 144", "размер", "\xE0\xD0\xD7\xDC\xD5\xE0"},
                        Case{"ISO_IR 192", "大きさ", "大きさ"}}) {
    SCOPED_TRACE(c.set);
    const std::string uid = "1.2.3.1.8.3" + std::to_string(++number);
    // Text and name start out as plain ASCII, which reads the same in all three character sets. So
    // the set can be changed afterwards without spoiling what is already in the object.
    const auto report = WriteReport(uid, "ascii");
    report->PatientAttribute.PatientsName = "Mueller^Jane";
    report->SeriesObjectAttribute.SpecificCharacterSet = c.set;
    TDicomInfo item(report->File(), report->DicomInfo().GetTagSQ({0x0040, 0xA730}));
    DCMSetDICOMTagStr(item.Dataset(), 0x0040, 0xA160, c.text);
    // In DICOM, (0029,0010) reserves the elements (0029,1000) to (0029,10FF) for the maker it
    // names. It has to be there for (0029,1001) to be a valid private element.
    item.SetTagStr({0x0029, 0x0010}, "OTHER MAKER");
    item.SetTagStr({0x0029, 0x1001}, "kept");
    // The lines above change the dataset directly, past SRAttribute. It has to read the content
    // again before the report is stored, or the two would differ.
    report->SRAttribute.SyncFromDataset();
    Store(*report);
    const std::string signed_uid = Sign(uid, house);
    Binary object;
    CoReportRenderService(house).GetDICOMObject(kStudy, "", signed_uid, object);
    const auto stored = std::dynamic_pointer_cast<TZRDicomSR>(ReadDicomObject(object));
    EXPECT_EQ(GetSRReportText(stored->SRAttribute.Content()), c.text);
    // The private element sits inside an item of the content sequence, not at the top level, so
    // copying only the top level or only the known elements of an item would lose it.
    EXPECT_EQ(TDicomInfo(stored->File(), stored->DicomInfo().GetTagSQ({0x0040, 0xA730}))
                  .GetTagStr({0x0029, 0x1001}),
              "kept");
    EXPECT_THAT(PagesOf(Render(house, signed_uid, 17)), HasSubstr(c.text));
  }
}

TEST_F(PageTest, ComeWithoutALetterheadWhereItsFolderIsNotThere) {
  Store(*WriteReport("1.2.3.1.8.1", "3 mm"));
  // The fixture still names a letterhead, but this folder doesn't exist here. The report itself is
  // what matters, so it has to come out without one.
  ViewerConfiguration().System().TemplateLibraryPath.SetValue("C:\\Templates");
  EXPECT_THAT(PagesOf(Render(admin_, "1.2.3.1.8.1", 17)), HasSubstr("3 mm"));
}

TEST_F(PageTest, ComeWithoutALetterheadThatIsNoDocument) {
  Store(*WriteReport("1.2.3.1.8.1", "3 mm"));
  const Binary picture = CompressJpeg(Bitmap(99, 99, Bitmap::Format::Gray), 90);
  // Neither a PDF nor a JPEG can serve as a letterhead, whatever its name ends in. Their bytes
  // contain "PDF" and "JFIF", so these words would appear on the page if the file were taken for
  // plain text.
  for (const Binary& letterhead : {MakePages("TXT", ToBytes("City Clinic"), 0), picture}) {
    std::ofstream(folder_ / "templates" / "letterhead.rtf") << ToText(letterhead);
    EXPECT_THAT(PagesOf(Render(admin_, "1.2.3.1.8.1", 17)),
                AllOf(HasSubstr("3 mm"), Not(HasSubstr("PDF")), Not(HasSubstr("JFIF"))));
  }

  // Likewise a new one that begins with a template.
  std::ofstream(folder_ / "templates" / "chest.rtf") << ToText(MakeTemplate("Chest"));
  Execute(
      "INSERT INTO TEMPLATES (INTERNALTEMPLATEID, DOCTYPEID, TEMPLATEFILEUID)"
      " VALUES (1, 1, 'chest.rtf')");
  // Ties the letterhead to the facility, and the next statement ties the study to the facility by
  // its name. The file letterhead.rtf still holds the picture from the last turn of the loop, so
  // this template, too, meets a letterhead that is no document.
  Execute(
      "INSERT INTO FACILITYREPORTTEMPLATE (INTERNALFACILITYID, TEMPLATEFILENAME)"
      " SELECT INTERNALFACILITYID, 'letterhead.rtf' FROM FACILITIES");
  Execute("UPDATE PATIENTSTUDY SET INSTITUTIONNAME = 'City Clinic'");
  auto& uses_letterhead = ViewerConfiguration().System().WordReportsUseImagingFacilityTemplate;
  uses_letterhead.SetValue(true);
  Binary begun;
  std::string mime_type;
  const TReturnError answer = CoReportRenderService(admin_).GetTemplateDataWithExportType(
      kStudy, "P1", "chest.rtf", "", 17, begun, mime_type);
  // Taken back right after the call, as the setting outlives the test. The call below therefore
  // runs without the letterhead and fails because of the template alone.
  uses_letterhead.SetValue(false);
  EXPECT_EQ(answer.ErrorCode, 0) << answer.ErrorString;
  EXPECT_FALSE(begun.empty());

  // One that is damaged can't be read, just as one that is gone.
  std::ofstream(folder_ / "templates" / "chest.rtf") << "PK damaged";
  const TReturnError refused = CoReportRenderService(admin_).GetTemplateDataWithExportType(
      kStudy, "P1", "chest.rtf", "", 17, begun, mime_type);
  EXPECT_EQ(refused.ErrorCode, -2);
  EXPECT_EQ(refused.ErrorString, "Cannot Read Report File");
}

// It isn't the template's fault.
TEST_F(PageTest, SayThatTheOfficeIsMissing) {
  std::ofstream(folder_ / "templates" / "chest.rtf") << ToText(MakeTemplate("Chest"));
  Execute(
      "INSERT INTO TEMPLATES (INTERNALTEMPLATEID, DOCTYPEID, TEMPLATEFILEUID)"
      " VALUES (1, 1, 'chest.rtf')");
  // Copied into a string, because the pointer from getenv may no longer be valid once setenv has
  // changed the variable.
  const std::string path = std::getenv("PATH");
  // With only the test's own folder to search, the office program can't be found. The path is put
  // back before the checks, so that later tests have their tools again. The answer must differ
  // from the -2 of an unreadable template, which would send the user looking in the wrong place.
  setenv("PATH", folder_.Path().c_str(), 1);
  Binary begun;
  std::string mime_type;
  const TReturnError refused = CoReportRenderService(admin_).GetTemplateDataWithExportType(
      kStudy, "P1", "chest.rtf", "", 17, begun, mime_type);
  setenv("PATH", path.c_str(), 1);
  EXPECT_EQ(refused.ErrorCode, -9);
  EXPECT_THAT(refused.ErrorString, HasSubstr("not installed properly"));
}

TEST_F(PageTest, OfAPieceOfHtmlHasNoTags) {
  // There is no html element around it, so the text has to be recognized by its tags alone. The
  // bold tag inside "3 mm" must vanish without leaving a gap or a break.
  Store(*WriteReport("1.2.3.1.8.1", "<p>Größe</p><p>3 <b>mm</b></p>"));
  EXPECT_THAT(PagesOf(Render(admin_, "1.2.3.1.8.1", 17)),
              AllOf(HasSubstr("Größe"), HasSubstr("3 mm"), Not(HasSubstr("<p>"))));
}

TEST_F(PageTest, HasAnAmendmentInLinesOfItsOwn) {
  // The markers begin with "<" but are no HTML, so they have to survive. Each stays on a line of
  // its own, and the empty line between the two amendments is dropped: "\r\n\r\n" after the first
  // becomes a single "\n".
  const auto report =
      WriteReport("1.2.3.1.8.1",
                  "Old\r\n<Addendum Begin\r\nNew\r\nAddendum End>\r\n\r\n<Addendum Begin\r\nNewer"
                  "\r\nAddendum End>\r\nLast");
  report->SetTitle("ADDENDUM");
  Store(*report);
  EXPECT_THAT(PagesOf(Render(admin_, "1.2.3.1.8.1", 17)),
              HasSubstr("\n<Addendum Begin\nNew\nAddendum End>\n"
                        "<Addendum Begin\nNewer\nAddendum End>\n"));
}

TEST_F(PageTest, ShowsWhoHasAmendedIt) {
  AddPhysician("House", "ISREADINGPHYSICIAN");
  const auto house = LogIn("House");
  int number = 0;
  // Does what Sign does, but with the title of an amendment, and returns the text of the page.
  // With an empty word_file the text is the report; otherwise the file is, and its kind says so.
  // Nine calls below use the UIDs 1.2.3.1.8.1 to 1.2.3.1.8.9, so none meets the report of another.
  const auto amend = [&](const std::string& text, const Binary& word_file) {
    const std::string uid = "1.2.3.1.8." + std::to_string(++number);
    const auto report = WriteReport(uid, text);
    report->SetTitle("ADDENDUM");
    if (!word_file.empty()) {
      report->SRAttribute.FileKind = "DOC";
      report->SetReportData(word_file);
    }
    Store(*report);
    CoSignReportService(house).ScheduleSignReportTask(kStudy, uid, "", 0, true, true, false);
    SignWaitingReports(ServerConnection());
    TSignReportInfoList list;
    CoSignReportService(house).GetVerifiedReports({uid}, list);
    EXPECT_TRUE(list[0].IsVerified);
    return PagesOf(Render(house, list[0].NewSOPInstanceUID, 17));
  };
  const auto count = [](const std::string& page) {
    std::size_t times = 0;
    // After a hit the search goes on one character further, or it would find the same place
    // forever.
    for (std::size_t at = 0; (at = page.find("Amended by House", at)) != page.npos; ++at) ++times;
    return times;
  };
  // A letterhead may have either place for the signature or both. The line must appear exactly
  // once in the three cases: not missing for want of the right place, and not doubled where both
  // exist.
  for (const char* places :
       {"{Signature}", "{AmendSignature}", "{Signature}\\par {AmendSignature}"}) {
    std::ofstream(folder_ / "templates" / "letterhead.rtf")
        << ToText(MakeTemplate(std::string("{Body}\\par ") + places));
    EXPECT_EQ(count(amend("3 mm", {})), 1) << places;
    EXPECT_EQ(count(amend("{\\rtf1 3 mm}", {})), 1) << places;
    // Here the places stand twice, in the document itself and in the letterhead around it, and
    // still only one of them may be filled.
    EXPECT_EQ(count(amend("3 mm", MakeTemplate(places))), 1) << places;
  }
}

TEST_F(PageTest, OfADraftShowsNoSignatureOfTheReportWhosePageBecameTheLetterhead) {
  // The job fills in only the signature and keeps the result as RTF, just as if somebody had saved
  // a finished page as a template. The draft must find the place for its text there, while the old
  // signature has to go.
  const Binary page = RunDocumentJob({.document = MakeTemplate("{Body}\\par {Signature}"),
                                      .texts = {{{"Signature"}, "Signed by House"}},
                                      .extension = "rtf"});
  std::ofstream(folder_ / "templates" / "letterhead.rtf") << ToText(page);
  Store(*WriteReport("1.2.3.1.8.1", "3 mm"));
  EXPECT_THAT(PagesOf(Render(admin_, "1.2.3.1.8.1", 17)),
              AllOf(HasSubstr("3 mm"), Not(HasSubstr("Signed"))));
}

TEST_F(PageTest, StretchesNoLinesOfAnAmendment) {
  // \qj justifies the paragraph. The amendment is one paragraph with line breaks in it, and a
  // justified line that ends in a break is stretched to the margins, which would tear "No" and
  // "change" apart.
  std::ofstream(folder_ / "templates" / "letterhead.rtf")
      << ToText(MakeTemplate("{Body}\\par\\qj {Addendum}\\par"));
  const auto report =
      WriteReport("1.2.3.1.8.1", "Old\r\n<Addendum Begin\r\nNo change\r\nAddendum End>");
  report->SetTitle("ADDENDUM");
  Store(*report);
  EXPECT_THAT(PagesOf(Render(admin_, "1.2.3.1.8.1", 17)),
              HasSubstr("\n<Addendum Begin\nNo change\nAddendum End>"));
}

TEST_F(PageTest, KeepsTheBlanksOfAText) {
  Store(*WriteReport("1.2.3.1.8.1", "Left   3 mm\r\n    in segment 4"));
  // Plain text keeps its blanks as they are, and only the line ends change from "\r\n" to "\n".
  // HTML merges a run of blanks into one, so of the three the first two become &nbsp; and the last
  // stays a normal blank, where a line may still break.
  EXPECT_THAT(ToText(Render(admin_, "1.2.3.1.8.1", 2)), HasSubstr("Left   3 mm\n    in segment 4"));
  EXPECT_THAT(ToText(Render(admin_, "1.2.3.1.8.1", 8)), HasSubstr("Left&nbsp;&nbsp; 3 mm"));
}

TEST_F(PageTest, OfRtfHasTheLettersOfItsFonts) {
  // The font declares character set 204, which is Cyrillic. Read with the Western set that \ansi
  // suggests, the same two bytes would be other letters.
  Store(*WriteReport("1.2.3.1.8.1",
                     "{\\rtf1\\ansi{\\fonttbl{\\f0\\fcharset204 Arial;}}\\f0 \\'cf\\'f0}"));
  EXPECT_THAT(PagesOf(Render(admin_, "1.2.3.1.8.1", 17)), HasSubstr("Пр"));
}

TEST_F(PageTest, ShowsEachOfSeveralTextsInItsFormat) {
  // The format has to be found for each text by itself: HTML, RTF and plain text stand in one
  // report, whether its kind is empty or HTM. The first claims to be windows-1252 although it is
  // UTF-8 here, so believing it would garble "Größe". The "<" of the last is no tag and must not
  // swallow what follows.
  for (const auto& [uid, kind] : {std::pair("1.2.3.1.8.1", ""), {"1.2.3.1.8.2", "HTM"}}) {
    const auto report = WriteReport(
        uid, "<html><head><meta charset='windows-1252'></head><body>Größe</body></html>");
    report->SRAttribute.FileKind = kind;
    EditReport(*report, [](TSRDocumentTree* tree) {
      AddText(tree, "Impression", "{\\rtf1 3 {\\b mm}}");
      AddText(tree, "Advice", "if < 5 mm");
    });
    Store(*report);
    const std::string page = PagesOf(Render(admin_, uid, 17));
    for (const char* text : {"Größe\n", "3 mm\n", "if < 5 mm"}) {
      EXPECT_THAT(page, HasSubstr(text)) << kind;
    }
  }
}

TEST_F(PageTest, IsTheTextThatTheReportServerHasOfIt) {
  constexpr int kRemoteText = 25;
  // The stored report says "text", but the expected answer is made up of the export type and the
  // UID, so it can't have come from the database. The MIME type is checked for the refused report
  // as well.
  const auto ask = [&](const std::string& uid, std::string& text, bool& may_be_kept) {
    Store(*WriteReport(uid, "text"));
    std::string mime_type;
    Binary data;
    const TReturnError error = CoReportRenderService(admin_).GetReportDataWithExportType(
        kStudy, "", uid, kRemoteText, mime_type, data, may_be_kept);
    EXPECT_EQ(mime_type, "text/plain; charset=utf-8");
    text = ToText(data);
    return error;
  };
  std::string text;
  bool may_be_kept = false;
  EXPECT_EQ(ask("1.2.3.1.8.1", text, may_be_kept).ErrorCode, 0);
  EXPECT_EQ(text, "25: 1.2.3.1.8.1");
  EXPECT_TRUE(may_be_kept);
  const TReturnError unknown = ask("1.2.3.1.8.9", text, may_be_kept);
  EXPECT_EQ(unknown.ErrorCode, -3);
  EXPECT_EQ(unknown.ErrorString, "No such report");
  // Were the failure kept, the report would stay unavailable even after the server has learned of
  // it.
  EXPECT_FALSE(may_be_kept);
}

// Other systems send scanned letters that way.
TEST_F(PageTest, OfAClinicalDocumentIsTheFileThatItWraps) {
  // Builds a document whose body is a file in Base64, with the title "Letter" to recognize it by
  // when the file isn't shown.
  const auto wrap = [](const std::string& type, const std::string& file) {
    return "<ClinicalDocument xmlns='urn:hl7-org:v3'><title>Letter</title><component><nonXMLBody>"
           "<text mediaType='" +
           type + "' representation='B64'>" + EncodeBase64(std::as_bytes(std::span(file))) +
           "</text></nonXMLBody></component></ClinicalDocument>";
  };
  int number = 0;
  // Only the first two can be unwrapped. A type that has no pages, an empty file and a picture
  // that can't be read fall back to the document itself, of which the title is visible.
  for (const auto& [document, shown] :
       {std::pair(wrap("application/pdf", ToText(MakePages("TXT", ToBytes("Dear Bob"), 0))),
                  "Dear Bob"),
        std::pair(wrap("text/plain", "Dear Ann"), "Dear Ann"),
        std::pair(wrap("video/mp4", "Dear Eve"), "Letter"),
        std::pair(wrap("application/pdf", ""), "Letter"),
        std::pair(wrap("image/jpeg", "no picture"), "Letter")}) {
    const std::string uid = "1.2.3.1.8.4" + std::to_string(++number);
    const auto report = WriteReport(uid, "text");
    report->SRAttribute.FileKind = "CCD";
    report->SetReportData(ToBytes(document));
    Store(*report);
    EXPECT_THAT(PagesOf(Render(admin_, uid, 17)), HasSubstr(shown));
  }
}

// Front ends show some files themselves. The viewer of a disc only knows pages.
TEST_F(PageTest, StandOnADiscForEveryFileThatHasAny) {
  int number = 0;
  // An empty second value means that no pages are expected. For such a kind the object comes back
  // empty, and the rest of the loop is skipped.
  for (const auto& [kind, shown] : {std::pair("XML", "Dear Bob"), std::pair("ABC", "")}) {
    const std::string uid = "1.2.3.1.8.5" + std::to_string(++number);
    const auto report = WriteReport(uid, "text");
    report->SRAttribute.FileKind = kind;
    report->SetReportData(ToBytes("<letter>Dear Bob</letter>"));
    // The pages are a new object, but they have to carry the date and the offset of the report,
    // not those of the moment when they were made.
    report->SeriesObjectAttribute.ContentDate = "20200102";
    report->SeriesObjectAttribute.UTCOffset = "+0200";
    Store(*report);
    TEnhancedSeriesObjectDescriptor object;
    object.SOPInstanceUID = uid;
    Ref<TEnhancedSeriesObjectDescriptor> found;
    const Binary for_disc =
        CoObjectStorageService(admin_).GetVODederoObjectInBackground(object, 0, found);
    ASSERT_EQ(for_disc.empty(), *shown == '\0') << kind;
    if (for_disc.empty()) continue;
    const auto pdf = std::dynamic_pointer_cast<TZRDicomPDF>(ReadDicomObject(for_disc));
    EXPECT_EQ(pdf->SeriesObjectAttribute.ContentDate(), "20200102");
    EXPECT_EQ(pdf->SeriesObjectAttribute.UTCOffset(), "+0200") << "by its reader's clock";
    const auto file = pdf->GetReportData();
    EXPECT_THAT(PagesOf({file.begin(), file.end()}), HasSubstr(shown));

    // The disc has them under the record of the report.
    WriteWholeFile(folder_ / "disc" / uid, ToText(for_disc));
    // The record is still that of a structured report, while the file it now points to is a PDF
    // object. The volume's base path and the local file ID together give the place written above,
    // so rendering has to go by what it reads, not by the record.
    Execute("UPDATE SERIESOBJECTS SET VOLUMEID = 'CD', LOCALFILEID = '" + uid +
            "' WHERE SOPINSTANCEUID = '" + uid + "'");
    GlobalDICOMFileSystem().Update({{.ID = "CD", .BasePath = folder_ / "disc"}});
    EXPECT_THAT(PagesOf(Render(admin_, uid, 17)), HasSubstr(shown));
  }
}

// Patients bring several discs, also to where these were made.
TEST_F(PageTest, OfDiscsAreStoredOnceAndNotBesideTheirReport) {
  AddPhysician("House", "ISREADINGPHYSICIAN");
  CoObjectStorageService storage(admin_);
  const auto pages = [&](const std::string& uid) {
    TEnhancedSeriesObjectDescriptor report;
    Ref<TEnhancedSeriesObjectDescriptor> found;
    report.SOPInstanceUID = uid;
    return storage.GetVODederoObjectInBackground(report, 0, found);
  };
  // Storing has to report success even if the object is not added, so only the count tells whether
  // it was kept.
  const auto count_with = [&](const Binary& document) {
    EXPECT_EQ(storage.StoreObject(document, "").StoreStatus, TStoreStatus::ssSuccess);
    return Number("SELECT COUNT(*) FROM PDFOBJECTS");
  };
  Store(*WriteReport("1.2.3.1.8.1", "3 mm"));
  const Binary draft = pages("1.2.3.1.8.1");
  const std::string uid = Sign("1.2.3.1.8.1", LogIn("House"));
  // Made twice from the same signed report, like two discs burned one after the other. While the
  // report is in the database, its pages are accepted but add no row.
  const Binary first = pages(uid), second = pages(uid);
  EXPECT_EQ(count_with(first), 0);

  Execute("DELETE FROM SROBJECTS");  // as at another hospital
  // Without the reports, the draft and the signed version count as two documents, but the second
  // copy of the signed one is known already: the counts go 1, 2, 2.
  EXPECT_EQ(count_with(draft), 1);
  EXPECT_EQ(count_with(first), 2);
  EXPECT_EQ(count_with(second), 2);
  // Both ends of the reference must be stored pages for a row to count, so the one row is the
  // signed version pointing to its draft.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM SRPREDECESSORDOCUMENTS R"
                   " JOIN PDFOBJECTS N ON N.SOPINSTANCEUID = R.REFSOPINSTANCEUID"
                   " JOIN PDFOBJECTS F ON F.SOPINSTANCEUID = R.PREDSOPINSTANCEUID"),
            1)
      << "the draft is replaced there, too";
}

TEST_F(PageTest, SaysWhyItCantBeShownAndLeavesTheReport) {
  // The title refers to a file outside the document. It must be refused with an error about its
  // XML, not shown with the contents of that file.
  const std::string entities =
      "<!DOCTYPE x [<!ENTITY e SYSTEM 'file:///etc/passwd'>]>"
      "<ClinicalDocument xmlns='urn:hl7-org:v3'><title>&e;</title></ClinicalDocument>";
  const std::pair<const char*, std::string> cases[] = {{"CCD", entities}, {"CCR", "rubbish"}};
  int number = 0;
  for (const auto& [kind, file] : cases) {
    const std::string uid = "1.2.3.1.8.4" + std::to_string(++number);
    const auto report = WriteReport(uid, "text");
    report->SRAttribute.FileKind = kind;
    report->SetReportData(ToBytes(file));
    Store(*report);
    std::string mime_type;
    Binary data;
    bool may_be_kept = false;
    const TReturnError error =
        CoReportRenderService(admin_).GetReportData(kStudy, "", uid, mime_type, data, may_be_kept);
    EXPECT_EQ(error.ErrorCode, -1) << kind;
    EXPECT_THAT(error.ErrorString, HasSubstr("XML"));
    EXPECT_FALSE(may_be_kept);
    // That a report can't be rendered is no reason to drop it: its record is still there after the
    // error.
    EXPECT_EQ(Number("SELECT COUNT(*) FROM SROBJECTS WHERE SOPINSTANCEUID = '" + uid + "'"), 1);
  }
}

TEST_F(PageTest, AreShownToNobodyWhoseSessionHasEnded) {
  const std::string uid = "1.2.3.1.8.1";
  Store(*WriteReport(uid, "Größe 3 mm"));
  // The session ID is freshly made up, so nobody has ever logged in with it.
  CoReportRenderService service(FrontEnd(Guid::New().Text()));
  std::string mime_type;
  Binary data;
  bool may_be_kept = false;
  // The four calls are made while the list is built, before the first check. The empty data at the
  // end therefore speaks for all of them, as they share the buffer.
  for (const TReturnError& answer :
       {service.GetReportData(kStudy, "", uid, mime_type, data, may_be_kept),
        service.GetReportDataWithExportType(kStudy, "", uid, 17, mime_type, data, may_be_kept),
        service.GetTemplateDataWithExportType(kStudy, "P1", "letterhead.rtf", "", 17, data,
                                              mime_type),
        service.GetDICOMObject(kStudy, "", uid, data)}) {
    EXPECT_EQ(answer.ErrorCode, 401);
    EXPECT_EQ(answer.ErrorString, "Unauthorized error");
    EXPECT_TRUE(data.empty());
  }
}

TEST_F(PageTest, HeadSpeaksOfAllStudiesOfItsGroup) {
  // A second study of the same patient. ID and issuer both have to match for the two to belong
  // together.
  CTImage image;
  image.PatientID = "P1";
  image.StudyInstanceUID = "1.2.3.3";
  image.SeriesInstanceUID = "1.2.3.3.1";
  const auto object = image.Make();
  object->PatientAttribute.IssuerOfPatientID = "HOSPITAL";
  Store(*object);
  // Enters both studies into the group, the primary one too, under the lowest study number.
  Execute(
      "INSERT INTO STUDYGROUP (PRIMARYINTERNALSTUDYID, INTERNALSTUDYID)"
      " SELECT (SELECT MIN(INTERNALSTUDYID) FROM PATIENTSTUDY), INTERNALSTUDYID FROM PATIENTSTUDY");
  Execute(
      "UPDATE PATIENTSTUDY SET STUDYDESCRIPTION = 'CHEST ' || STUDYINSTANCEUID, SYMPTOM = 'cough'");
  Execute(
      "UPDATE PATIENTMODULE SET HOMEPHONE = '5551234567', SSN = '12', CITY = 'Bonn', ZIPCODE = "
      "'53111'");
  TBookmarkRetrieveInfo ask;
  ask.ReportStatus = "DRAFT";
  ask.CurrencySymbol = "€";
  TReportBookmarkInfo info;
  ASSERT_TRUE(CoReportInfoService(admin_).GetBookmarkInfo(kStudy, ask, info));
  // The descriptions differ by their UIDs, so both studies show up, joined by a comma. The symptom
  // is the same in both and appears once.
  EXPECT_EQ(info.ExamDesc, "CHEST 1.2.3.3,CHEST 1.2.3.1");
  EXPECT_EQ(info.ScheduledModality, "CT") << "nobody ordered these";
  EXPECT_EQ(info.Symptoms, "cough");
  EXPECT_EQ(info.Facility_10, "City Clinic");
  EXPECT_EQ(info.PatientHomePhoneNumber, "(555)123-4567");
  EXPECT_EQ(info.PatientSSN, "12") << "it fits no mask";
  EXPECT_EQ(info.PatientAddress2, "Bonn 53111");
  EXPECT_EQ(info.PrimaryCoverageCoPay, "€0");
  EXPECT_EQ(info.ReportStatus, "DRAFT");
  EXPECT_EQ(info.UserName, "admin");
  TReportBookmarkInfoList list;
  // The unknown 9.9 makes the whole answer false, but what was found stays in the list. The known
  // study is asked for twice and listed once.
  EXPECT_FALSE(CoReportInfoService(admin_).GetBookmarkInfoList({kStudy, "9.9", kStudy}, ask, list));
  EXPECT_EQ(list.size(), 1u);
}

TEST_F(PageTest, HeadKnowsAllOfTheFacility) {
  CoFacilityInfoService facilities(admin_);
  TFacilityInfo clinic =
      facilities.GetFacility(Number("SELECT INTERNALFACILITYID FROM FACILITIES"));
  clinic.Notes = "Ring twice";
  clinic.AutoEmailList = "PDF";
  // Add gives a reference into the list. It stays good for adding rooms, as no further department
  // is added meanwhile.
  TDepartmentInfo& ward = clinic.DepartmentList.Add();
  ward.InternalDepartmentID = -1;
  ward.DepartmentName = "Surgery";
  for (const std::string number : {"1", "2"}) {
    TRoomInfo& room = ward.RoomList.Add();
    room.Room = "Ward " + number;
    room.ContactFax = "555" + number;
    room.AutoFaxList = "FINAL";
  }
  ASSERT_EQ(facilities.UpdateFacility(clinic, true, false).ErrorMessage, "");
  TReportInfo head;
  ASSERT_TRUE(CoReportInfoService(admin_).GetHeaderInfo(kStudy, head));
  EXPECT_EQ(head.FacilityInfo->FacilityName, "City Clinic");
  EXPECT_EQ(head.FacilityInfo->Notes, "Ring twice");
  EXPECT_EQ(head.FacilityInfo->AutoEmailList, "PDF");

  // Written in lower case while the room is called "Ward 2", so case must not matter. The two
  // rooms have different numbers, and 5552 shows that the right one was chosen.
  Execute("UPDATE PATIENTSTUDY SET PATLOCROOMDESC = 'ward 2'");
  TReportBookmarkInfo letter;
  ASSERT_TRUE(CoReportInfoService(admin_).GetBookmarkInfo(kStudy, {}, letter));
  EXPECT_EQ(letter.FacilityFaxNumbers, "5552");
}

}  // namespace
}  // namespace station
