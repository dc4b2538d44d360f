// Presentation states, reports, key object selections and PDF files on their way into the station.

#include <gmock/gmock.h>

#include <cstdlib>
#include <thread>

#include "data/dicomtypes/dicom_errors.h"
#include "dicom/factory.h"
#include "dicom/import/import_manager.h"
#include "dicom/import/object_update.h"
#include "foundation/config/config_main.h"
#include "foundation/config/system_settings.h"
#include "tests/dicom/import/import_station.h"
#include "tests/support/documents.h"

namespace station {
namespace {

using testing::HasSubstr;
using testing::ThrowsMessage;

class DocumentImportTest : public ImportStation {
 protected:
  // All that the import of documents writes.
  static std::string AllRows() {
    // The table's name stands before its rows, so two results are equal only if the same rows are
    // in the same tables.
    std::string rows;
    for (const char* table :
         {"PSOBJECTS", "SROBJECTS", "PDFOBJECTS", "REFSERIESOBJECTSMAPPING", "KEYOBJECTSMAPPING",
          "SRIDENTICALDOCUMENTS", "SRPREDECESSORDOCUMENTS", "DOCUMENTTYPE"}) {
      rows += std::string(table) + ": " + Rows("SELECT * FROM " + std::string(table)) + "\n";
    }
    return rows;
  }
};

TEST_F(DocumentImportTest, PresentationStateNamesItsImages) {
  // None of the images is stored here yet.
  ProcessObject(*MakePresentationState("1.9.1", {{"1.5.1", ""},
                                                 {"1.5.2", "3\\5"},
                                                 {"1.5.3", "x"},
                                                 {"", ""},
                                                 {std::string(70, '1'), ""},
                                                 {"1.5.1", ""}}));
  EXPECT_EQ(Rows("SELECT * FROM PSOBJECTS"),
            "2024-02-01 12:15 House^Gregory Window for bones 1.2.3.1.1 1.9.1 BONES");
  // Frames count from 1 in the object and from 0 in the table, so "3\5" becomes 2 and 4. An
  // unreadable frame number gives 0. 1.5.1 is named twice without frames and takes the rows 0 and
  // 1. References with an empty UID, or one of 70 characters where DICOM allows 64, are left out.
  EXPECT_EQ(Rows("SELECT SOPINSTANCEUID, REFSOPCLASSUID, REFSOPINSTANCEUID, REFFRAMENUMBER"
                 " FROM REFSERIESOBJECTSMAPPING ORDER BY 3, 4"),
            "1.9.1 1.2.840.10008.5.1.4.1.1.2 1.5.1 0; 1.9.1 1.2.840.10008.5.1.4.1.1.2 1.5.1 1; "
            "1.9.1 1.2.840.10008.5.1.4.1.1.2 1.5.2 2; 1.9.1 1.2.840.10008.5.1.4.1.1.2 1.5.2 4; "
            "1.9.1 1.2.840.10008.5.1.4.1.1.2 1.5.3 0");
}

TEST_F(DocumentImportTest, ReplacedPresentationStateForgetsItsOldImages) {
  ProcessObject(*MakePresentationState("1.9.1", {{"1.5.1", ""}, {"1.5.2", ""}}));
  // Without process_all an object that is already stored is refused, even if its content differs.
  EXPECT_THAT(
      [] {
        ProcessObject(*MakePresentationState("1.9.1", {{"1.5.3", ""}}));
      },
      ThrowsMessage<EDiscardObject>("Object 1.9.1 already exists."));
  ProcessObject(*MakePresentationState("1.9.1", {{"1.5.2", ""}, {"1.5.3", ""}}),
                {.process_all = true});
  // The references are replaced, not added to: 1.5.1 is gone, 1.5.2 is there once and 1.5.3 is
  // new.
  EXPECT_EQ(Rows("SELECT REFSOPINSTANCEUID FROM REFSERIESOBJECTSMAPPING ORDER BY 1"),
            "1.5.2; 1.5.3");
}

TEST_F(DocumentImportTest, ReportTellsWhatItSaysAndWhoSignedIt) {
  // The first text of the report repeats this notice in other letter case. It is expected to be
  // missing from REPORTCONTENT below, so the comparison has to ignore case.
  Configuration().System().ReportViewerNotice.SetValue("See our page for how to open this report.");
  const auto report = MakeReport("1.9.2", QUENNIC_REPORT_COMPREHENSIVE);
  report->SetTitle("Chest");
  report->SetDocumentType("form letter");
  EditReport(*report, [](TSRDocumentTree* tree) {
    AddText(tree, "Notice", "SEE OUR PAGE for how to open this report.");
    AddText(tree, "Finding", "Lungs are clear.");
    AddText(tree, "Conclusion", "Müller & Söhne: gesund.");
  });
  report->SRAttribute.CompleteDocument();
  // 14:00 at an offset of two hours is 12:00 in UTC, which is what OBSERVATIONDATETIME has below.
  report->SRAttribute.VerifyDocument({.DateTime = "20240201140000+0200",
                                      .ObserverName = "House^Gregory",
                                      .ObserverIDCode = {"7", "Physician", "99TOLVANE"},
                                      .Organization = "Hospital"});
  // A report may be verified more than once, but its row has room for one observer. The first one
  // stays, with his ID 7.
  report->SRAttribute.VerifyDocument({.ObserverName = "Wilson", .Organization = "Hospital"});
  report->SRAttribute.AddReference(ReferenceList::CurrentRequestedProcedureEvidence,
                                   {"1.2.3.1", "1.2.3.1.1", kCT, "1.5.1"});
  ProcessObject(*report);

  EXPECT_EQ(Rows("SELECT TITLE, COMPLETED, VERIFIED, DISTRIBUTED, OBSERVATIONDATETIME,"
                 " OBSERVERNAME, OBSERVERORGANIZATION, OBSERVERID, CODEVALUE, CODESCHEMEDESIG,"
                 " CODEMEANING, ISPATIENTLEVELDOCUMENT, DOCTYPENAME, PATIENTLEVEL"
                 " FROM SROBJECTS JOIN DOCUMENTTYPE USING (DOCTYPEID)"),
            "Chest Y Y N 2024-02-01 12:00 House^Gregory Hospital 7 DT.01 99TOLVANE Chest N"
            " FORM LETTER N");
  // The texts are joined by an empty line with Windows line ends, and the umlauts arrive as UTF-8.
  EXPECT_EQ(Rows("SELECT REPORTCONTENT FROM SROBJECTS"),
            "Lungs are clear.\r\n\r\nMüller & Söhne: gesund.");
  // The evidence names an image without frames, which is stored as frame 0.
  EXPECT_EQ(Rows("SELECT REFSOPINSTANCEUID, REFFRAMENUMBER FROM REFSERIESOBJECTSMAPPING"),
            "1.5.1 0");
  EXPECT_EQ(Rows("SELECT * FROM SRIDENTICALDOCUMENTS"), "1.9.2 1.9.2");
}

TEST_F(DocumentImportTest, KeyObjectsAreFoundFrameByFrame) {
  const auto selection = MakeReport("1.9.3", QUENNIC_REPORT_KEY_OBJECTS);
  EditReport(*selection, [](TSRDocumentTree* tree) {
    // As with presentation states, these frames are stored counted from 0: as 0 and 2, in two rows
    // with the same node.
    const std::int32_t frames[] = {1, 3};
    TZRContentItem_setImagePSFrameReferenceValue(AddItem(tree, QUENNIC_CONTENT_IMAGE), kCT, "1.5.1",
                                                 kPresentationState, "1.9.1", frames, 2);
    TZRContentItem_setImageReferenceValue(AddItem(tree, QUENNIC_CONTENT_IMAGE), kCT, "1.5.2");
    TZRContentItem_setWaveformReferenceValue(AddItem(tree, QUENNIC_CONTENT_WAVEFORM),
                                             "1.2.840.10008.5.1.4.1.1.9.4.1", "1.5.3");
    AddText(tree, "Key Object Description", "Nodule");
  });
  ProcessObject(*selection);
  constexpr const char* kKeyObjects =
      "SELECT NODEID, REFSOPINSTANCEUID, REFFRAMENUMBER, REFPSSOPINSTANCEUID FROM KEYOBJECTSMAPPING"
      " ORDER BY 1, 3";
  const std::string rows = Rows(kKeyObjects);
  // The items are the nodes 2 to 4 in the order in which they were added. The description refers
  // to no object and has no row, and "-" stands for a missing presentation state.
  EXPECT_EQ(rows, "2 1.5.1 0 1.9.1; 2 1.5.1 2 1.9.1; 3 1.5.2 0 -; 4 1.5.3 0 -");

  // Writing the selection to bytes and reading it builds a new tree. Its node numbers must match
  // the old ones, or a stored NODEID would point to another item. process_all is needed because
  // the object is already there.
  ProcessObject(*ReadDicomObject(selection->ToBytes()), {.process_all = true});
  EXPECT_EQ(Rows(kKeyObjects), rows) << "read once more, its items are the same";
}

TEST_F(DocumentImportTest, DocumentsAreFiledUnderTheirType) {
  // An empty type counts as a diagnostic report. Known types are found whatever their case, and an
  // entry of the list keeps its own spelling, as Befund does. FORM in capitals is filed as STUDY
  // FORM, but "form" becomes a type named FORM.
  const struct {
    const char* type;
    const char* filed_under;
  } cases[] = {{"", "DIAGNOSTIC REPORT"},
               {"Prior Report", "PRIOR REPORT"},
               {"Befund", "Befund"},
               {"FORM", "STUDY FORM"},
               {"form", "FORM"}};
  Execute("INSERT INTO DOCUMENTTYPE (DOCTYPENAME) VALUES ('Befund')");
  int number = 0;
  for (const auto& [type, filed_under] : cases) {
    const std::string uid = "1.9.4." + std::to_string(++number);
    const auto report = MakeReport(uid, QUENNIC_REPORT_BASIC_TEXT);
    report->SetDocumentType(type);
    ProcessObject(*report);
    EXPECT_EQ(Rows("SELECT DOCTYPENAME FROM SROBJECTS JOIN DOCUMENTTYPE USING (DOCTYPEID)"
                   " WHERE SOPINSTANCEUID = '" +
                   uid + "'"),
              filed_under);
  }
  // The test sets no type here; a dose report is filed under a type of its own.
  ProcessObject(*MakeReport("1.9.4.9", QUENNIC_REPORT_RADIATION_DOSE));
  EXPECT_EQ(Rows("SELECT DOCTYPENAME FROM SROBJECTS JOIN DOCUMENTTYPE USING (DOCTYPEID)"
                 " WHERE SOPINSTANCEUID = '1.9.4.9'"),
            "RADIATION DOSE REPORT");
}

// Reports come back from archives and other stations, which know nothing of the list here.
TEST_F(DocumentImportTest, ReportsStayReportsWhateverTheListCallsThem) {
  // From here on no entry is called DIAGNOSTIC REPORT; number 1 has the name Befund instead.
  Execute("UPDATE DOCUMENTTYPE SET DOCTYPENAME = 'Befund' WHERE DOCTYPEID = 1");
  const auto filed = [](const char* type, const char* uid) {
    const auto report = MakePDF(uid);
    report->SetDocumentType(type);
    ProcessObject(*report);
    // The update brings the type from the database back into the document. It must still count as
    // a diagnostic report then, although the list has another name for it.
    UpdateObject(*BorrowConnection(*GetADODBPool()), *report);
    EXPECT_TRUE(report->IsDiagnosticReport()) << report->GetDocumentType();
    return Rows("SELECT DOCTYPEID FROM PDFOBJECTS WHERE SOPINSTANCEUID = '" + std::string(uid) +
                "'");
  };
  // The standard name still leads to number 1, and so does the new name. A preliminary report has
  // its own number, 90000, and doesn't share that of the final ones.
  EXPECT_EQ(filed("DIAGNOSTIC REPORT", "1.9.4.1"), "1");
  EXPECT_EQ(filed("Befund", "1.9.4.2"), "1");
  EXPECT_EQ(filed("DIAGNOSTIC PRELIMINARY", "1.9.4.3"), "90000");
}

TEST_F(DocumentImportTest, NewTypeIsAddedOnceWhoeverBringsIt) {
  std::vector<std::jthread> senders;
  for (int i = 0; i < 8; ++i) {
    // Eight senders bring the same unknown type at once, each with a report and a series of its
    // own. Whoever comes second in adding the type has to use the row that is there; an error
    // would show up in the message.
    senders.emplace_back([i] {
      const auto report = MakeReport("1.9.5." + std::to_string(i), QUENNIC_REPORT_BASIC_TEXT);
      report->SeriesAttribute.SeriesInstanceUID = "1.2.3.1.9." + std::to_string(i);
      report->SetDocumentType("Discharge Letter");
      EXPECT_EQ(StoreObject(*report).message, "");
    });
  }
  // Waits for the senders, as destroying a jthread joins it.
  senders.clear();
  EXPECT_EQ(Rows("SELECT COUNT(*) FROM SROBJECTS"), "8");
  EXPECT_EQ(Rows("SELECT COUNT(*) FROM DOCUMENTTYPE WHERE DOCTYPENAME = 'DISCHARGE LETTER'"), "1");
}

TEST_F(DocumentImportTest, PDFFileOfThePatientReplacesAnother) {
  const auto pdf = MakePDF("1.9.6");
  pdf->SetTitle("Consent");
  pdf->SetDocumentType("Prior Report");
  // This flag also brings the row in PATIENTLEVELDOCUMENTMAPPING that is checked below.
  pdf->SetIsPatientLevelDocument(true);
  pdf->PDFAttribute.ContentCreatorName = "House^Gregory";
  // This test stores no object 1.9.5. The link is kept all the same.
  pdf->PDFAttribute.PredecessorSOPInstanceUID = "1.9.5";
  ProcessObject(*pdf);
  // Type number 2 is PRIOR REPORT, found from "Prior Report".
  EXPECT_EQ(Rows("SELECT TITLE, DISTRIBUTED, DOCTYPEID, ISPATIENTLEVELDOCUMENT, CREATORSNAME"
                 " FROM PDFOBJECTS"),
            "Consent N 2 Y House^Gregory");
  EXPECT_EQ(Rows("SELECT * FROM PATIENTLEVELDOCUMENTMAPPING"), "1.9.6");
  EXPECT_EQ(Rows("SELECT * FROM SRPREDECESSORDOCUMENTS"), "1.9.6 1.9.5");
}

TEST_F(DocumentImportTest, SecondImportChangesNothing) {
  // Makes new objects for each round, so that none of them carries what an earlier import may have
  // changed in memory.
  const auto make = [] {
    const auto report = MakeReport("1.9.2", QUENNIC_REPORT_BASIC_TEXT);
    EditReport(*report, [](TSRDocumentTree* tree) { AddText(tree, "Finding", "None"); });
    return std::vector<std::shared_ptr<TZRDicomObject>>{
        MakePresentationState("1.9.1", {{"1.5.1", ""}}), report, MakePDF("1.9.6")};
  };
  for (const auto& document : make()) ProcessObject(*document);
  const std::string rows = AllRows();
  // Each of the three kinds has to be refused, and the rows must stay as they were.
  for (const auto& document : make()) EXPECT_THROW(ProcessObject(*document), EDiscardObject);
  EXPECT_EQ(AllRows(), rows);
  // Now the documents are really processed again. References that were added without removing the
  // old ones would show as extra rows.
  for (const auto& document : make()) ProcessObject(*document, {.process_all = true});
  EXPECT_EQ(AllRows(), rows);
}

TEST_F(DocumentImportTest, StoredDocumentsFollowTheDatabase) {
  const auto state = MakePresentationState("1.9.1", {{"1.5.1", ""}});
  const auto report = MakeReport("1.9.2", QUENNIC_REPORT_BASIC_TEXT);
  const auto selection = MakeReport("1.9.3", QUENNIC_REPORT_KEY_OBJECTS);
  const std::string long_title(64, 'x');
  // The two bytes are one character in UTF-8, so the title has 65 characters in 66 bytes. That is
  // more than its row keeps.
  selection->SetTitle("\xC3\x9C" + long_title);
  const auto pdf = MakePDF("1.9.6");
  const auto findings = MakeReport("1.9.8", QUENNIC_REPORT_COMPREHENSIVE);
  // Makes this a report of the Mammography CAD class, whose modality is checked at the end.
  findings->DicomInfo().SetTagStr({0x0008, 0x0016}, "1.2.840.10008.5.1.4.1.1.88.50");
  findings->SeriesAttribute.SeriesInstanceUID = "1.2.3.1.8";
  for (TZRDicomObject* document : std::initializer_list<TZRDicomObject*>{
           state.get(), report.get(), selection.get(), pdf.get(), findings.get()}) {
    ProcessObject(*document);
  }
  // Only the family name changes. The given name has to survive, hence ROE^JANE below.
  Execute("UPDATE PATIENTMODULE SET FAMILYNAME = 'ROE'");
  // The study's time is local, 60 minutes ahead of UTC: 00:30 on the 2nd is 23:30 on the 1st. The
  // documents keep the offset +0000, so they must get the converted time, and the date changes
  // with it.
  Execute("UPDATE PATIENTSTUDY SET UTCOFFSET = 60, STUDYDATETIME = '2024-02-02 00:30'");
  // Converted in the same way: 00:15 on the 2nd becomes 23:15 on the 1st.
  Execute("UPDATE PSOBJECTS SET TITLE = 'LUNG', CREATIONDATETIME = '2024-02-02 00:15'");
  Execute("UPDATE SROBJECTS SET TITLE = 'Final', DOCTYPEID = 2 WHERE SOPINSTANCEUID = '1.9.2'");
  Execute("UPDATE PDFOBJECTS SET TITLE = 'Consent', DOCTYPEID = 2, CREATORSNAME = 'Wilson'");

  const auto update = [](TZRDicomObject& document) {
    UpdateObject(*BorrowConnection(*GetADODBPool()), document);
    EXPECT_EQ(document.PatientAttribute.PatientsName(), "ROE^JANE");
    EXPECT_EQ(document.StudyAttribute.StudyDate() + document.StudyAttribute.StudyTime(),
              "20240201233000");
    EXPECT_EQ(document.SeriesObjectAttribute.UTCOffset(), "+0000");
    // The creation time of the object itself isn't touched, although the other times move.
    EXPECT_EQ(document.SeriesObjectAttribute.InstanceCreationTime(), "120000");
  };
  update(*state);
  EXPECT_EQ(state->PSAttribute.PresentationLabel(), "LUNG");
  EXPECT_EQ(state->PSAttribute.PSCreationDate() + state->PSAttribute.PSCreationTime(),
            "20240201231500");
  // The row still says 23:15:00. A document that agrees with it to the second keeps its fraction,
  // so an update loses no precision.
  state->PSAttribute.PSCreationTime = "231500.25";
  update(*state);
  EXPECT_EQ(state->PSAttribute.PSCreationTime(), "231500.25");
  update(*report);
  EXPECT_EQ(report->GetTitle() + " " + report->GetDocumentType(), "Final PRIOR REPORT");
  update(*selection);
  // The row has a shortened title. Copying it back would cut the title in the document, so one
  // that merely lacks the end isn't taken for a change.
  EXPECT_EQ(selection->GetTitle(), "\xC3\x9C" + long_title) << "though its row has less";
  // Selections of key objects get no document type from the update.
  EXPECT_EQ(selection->GetDocumentType(), "");
  update(*pdf);
  EXPECT_EQ(pdf->GetTitle() + " " + pdf->GetDocumentType(), "Consent PRIOR REPORT");
  EXPECT_EQ(pdf->PDFAttribute.ContentCreatorName(), "Wilson");
  update(*findings);
  EXPECT_EQ(findings->SeriesAttribute.Modality(), "SR") << "outside of this station's lists";

  const auto stranger = MakePDF("1.9.7");
  // An object without a row can't be brought up to date, and this has to be an error, not a silent
  // success.
  EXPECT_THROW(UpdateObject(*BorrowConnection(*GetADODBPool()), *stranger), EDicomDB);
}

TEST_F(DocumentImportTest, IncompleteDocumentsAreRefusedAndLeaveNoRow) {
  // Takes a single element out of a document that is otherwise complete and returns the message of
  // the refusal.
  const auto without = [](const std::shared_ptr<TZRDicomObject>& document, DcmTagKey tag) {
    document->DicomInfo().RemoveTag(tag);
    return StoreObject(*document).message;
  };
  // (0042,0011) holds the PDF file itself.
  EXPECT_THAT(without(MakePDF("1.9.6"), {0x0042, 0x0011}), HasSubstr("no PDF file"));
  // (0040,A040) is the value type of the root item, without which the report has no readable
  // content.
  EXPECT_THAT(without(MakeReport("1.9.2", QUENNIC_REPORT_BASIC_TEXT), {0x0040, 0xA040}),
              HasSubstr("no content"));
  // The patient's row is checked as well, since a refused document must not leave behind the
  // patient it came with.
  EXPECT_EQ(Rows("SELECT COUNT(*) FROM SERIESOBJECTS"), "0");
  EXPECT_EQ(Rows("SELECT COUNT(*) FROM PATIENTMODULE"), "0");
}

// Programs that measure lesions write these.
TEST_F(DocumentImportTest, MeasurementsInSpaceAreAReport) {
  const auto report = MakeReport("1.9.2", QUENNIC_REPORT_COMPREHENSIVE);
  report->SetTitle("Nodules");
  // Turns the report into one of the Comprehensive 3D SR class.
  report->DicomInfo().SetTagStr({0x0008, 0x0016}, "1.2.840.10008.5.1.4.1.1.88.34");
  // Goes through bytes so that the factory has to choose the type of the object from the new class
  // UID, as it does for a file that arrives.
  ProcessObject(*ReadDicomObject(report->ToBytes()));
  EXPECT_EQ(Rows("SELECT TITLE, MODALITY FROM SROBJECTS JOIN SERIESOBJECTS USING (SOPINSTANCEUID)"
                 " JOIN GENERALSERIES USING (SERIESINSTANCEUID)"),
            "Nodules SR");
}

TEST_F(DocumentImportTest, TakesReportsOfOtherMakers) {
  const char* const samples = std::getenv("STATION_SAMPLES");
  if (!samples) GTEST_SKIP() << "STATION_SAMPLES doesn't name the folder of sample files";
  for (const char* name : {"test-SR.dcm", "reportsi.dcm", "reportsi_with_empty_number_tags.dcm"}) {
    const auto object = ReadArrivingObject(std::string(samples) + "/" + name);
    const ImportResult result = StoreObject(*object);
    EXPECT_EQ(result.status, TStoreStatus::ssSuccess) << name << ": " << result.message;
  }
  // One of the three samples has this title. Its observer's name must arrive with the umlaut
  // intact.
  EXPECT_EQ(Rows("SELECT TITLE, COMPLETED, VERIFIED, OBSERVERNAME, OBSERVERID FROM SROBJECTS"
                 " WHERE TITLE = 'Diagnosis'"),
            "Diagnosis Y Y Riesmeier^Jörg 1705");
}

}  // namespace
}  // namespace station
