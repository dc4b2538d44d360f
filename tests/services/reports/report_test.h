/*
 * Gives tests of reports and templates a station that is ready to use, and the means to look into
 * documents. The free functions turn bytes into text and back, build RTF with bookmarks, and hand
 * a document to a command line program whose printed output comes back as text. The fixture stores
 * one CT study in its constructor, and its other methods build on that study: they give physicians
 * their rights, write reports and measurements, and fetch a document through the service on a
 * reader's connection.
 */
#pragma once

#include <gmock/gmock.h>

#include <cstdlib>
#include <fstream>
#include <span>

#include "contract/wadolibrary.h"
#include "foundation/config/system_settings.h"
#include "host/config_viewer.h"
#include "tests/services/records/storing_test.h"
#include "tests/support/ct_image.h"
#include "tests/support/documents.h"

namespace station {

// The size goes along with the pointer, so zero bytes within a PDF don't cut the text short.
inline std::string ToText(const Binary& bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

// No terminating zero is added, so the size of the result is that of the text.
inline Binary ToBytes(std::string_view text) {
  const auto bytes = std::as_bytes(std::span(text));
  return {bytes.begin(), bytes.end()};
}

// What a program says of a file.
inline std::string Ask(const std::string& program, const Binary& file) {
  const TempFolder folder;
  const std::string path = (folder / "file").string();
  // The stream is a temporary that closes at the end of this statement, so the file is complete
  // before the program opens it.
  std::ofstream(path, std::ios::binary) << ToText(file);
  // The shell reads this line, so the program may bring options of its own. Errors go to the same
  // file as the output and thus reach the caller, too.
  const std::string command = program + " " + path + " >" + path + ".txt 2>&1";
  EXPECT_EQ(std::system(command.c_str()), 0) << ReadWholeFile(path + ".txt");
  return ReadWholeFile(path + ".txt");
}

// What people read on the pages of a PDF document.
inline std::string PagesOf(const Binary& pdf) {
  const TempFolder folder;
  const std::string path = (folder / "pages.pdf").string();
  std::ofstream(path, std::ios::binary) << ToText(pdf);
  EXPECT_EQ(std::system(("pdftotext -layout " + path + " " + path + ".txt").c_str()), 0);
  return ReadWholeFile(path + ".txt");
}

// Text with bookmarks, as word processors write them: "{Facility}" becomes one of that name that
// holds it as a placeholder.
inline Binary MakeTemplate(std::string text) {
  // "{Facility}" becomes "{\*\bkmkstart Facility}Facility{\*\bkmkend Facility}". The search goes
  // on behind the whole mark, for its own braces would otherwise be taken for placeholders without
  // end. Each opening brace in the text needs its closing one.
  for (std::size_t place = 0; (place = text.find('{', place)) != text.npos;) {
    const std::size_t end = text.find('}', place);
    const std::string name = text.substr(place + 1, end - place - 1);
    const std::string mark = "{\\*\\bkmkstart " + name + "}" + name + "{\\*\\bkmkend " + name + "}";
    text.replace(place, end - place + 1, mark);
    place += mark.size();
  }
  // The outer group comes last, since the loop would take its brace for a placeholder.
  return ToBytes("{\\rtf1\\ansi " + text + "}");
}

// A station with a study of Jane Doe, who was scanned in the city clinic, and a folder for
// templates.
class ReportTest : public StoringTest {
 protected:
  ReportTest() {
    std::filesystem::create_directory(folder_ / "templates");
    ViewerConfiguration().System().TemplateLibraryPath.SetValue((folder_ / "templates").string());
    ViewerConfiguration().System().SignReportDelayInterval.SetValue(0);
    Insert("FACILITIES", {{"FACILITYNAME", "City Clinic"}});
    CTImage image;
    image.PatientID = "P1";
    image.PatientsName = "Müller^Jane";
    image.StudyInstanceUID = kStudy;
    image.SeriesInstanceUID = "1.2.3.1.1";
    const auto object = image.Make();
    // Templates may be limited to an issuer, and tests match them against this one.
    object->PatientAttribute.IssuerOfPatientID = "HOSPITAL";
    object->PatientAttribute.PatientsBirthDate = "19700131";
    object->StudyAttribute.InstitutionName = "City Clinic";
    Store(*object);
    // Store has to come first, as there is no study to update before it. Tests of templates start
    // from this modality and status.
    Execute("UPDATE PATIENTSTUDY SET SCHEDULEDMODALITY = 'CT', STATUSORDER = 120");
  }

  // The right is the name of a column in ROLELIST. It becomes part of the statement because a
  // parameter can stand for a value only. The role is found by the user's name.
  int AddPhysician(const std::string& name, const std::string& right) {
    const int id = AddUser(name);
    Execute("UPDATE ROLELIST SET CANREADSR = 'Y', CANTRANSCRIBE = 'Y', " + right +
                " = 'Y' WHERE ROLENAME = :NAME",
            {{"NAME", name}});
    return id;
  }

  // A diagnostic report that consists of a text.
  std::shared_ptr<TZRDicomSR> WriteReport(const std::string& uid, const std::string& text) {
    // The report isn't stored here, so a test can still change it before it calls Store.
    auto report = MakeReport(uid, QUENNIC_REPORT_COMPREHENSIVE);
    report->PatientAttribute.PatientsName = "Müller^Jane";
    report->SeriesAttribute.SeriesInstanceUID = "1.2.3.1.8";
    report->SetTitle("DRAFT");
    report->SetDocumentType("DIAGNOSTIC REPORT");
    EditReport(*report, [&](TSRDocumentTree* tree) { AddText(tree, "Findings", text.c_str()); });
    return report;
  }

  // As devices send it with their images, in values or on a page.
  void StoreMeasurement() {
    const auto measured = WriteReport("1.2.3.1.8.9", "Femur length 61 mm");
    const auto page = MakePDF("1.2.3.1.11.1");
    page->PatientAttribute.PatientsName = "Müller^Jane";
    page->SeriesAttribute.SeriesInstanceUID = "1.2.3.1.11";
    // The two have different types, so the list holds pointers to their common base, while the
    // variables above keep the documents alive.
    for (TZRDicomObject* document :
         std::initializer_list<TZRDicomObject*>{measured.get(), page.get()}) {
      document->SeriesObjectAttribute.InstanceCreatorUID = "1.2.3";
      Store(*document);
    }
  }

  // An error fails the test but doesn't end it, and the caller gets whatever data there is.
  Binary Render(const ServiceConnection& reader, const std::string& uid, int type) {
    std::string mime_type;
    Binary data;
    bool may_be_kept = false;
    const TReturnError error = CoReportRenderService(reader).GetReportDataWithExportType(
        kStudy, "", uid, type, mime_type, data, may_be_kept);
    EXPECT_EQ(error.ErrorCode, 0) << error.ErrorString;
    return data;
  }

  // The series extend this UID: 1.2.3.1.1 has the images, 1.2.3.1.8 the reports and 1.2.3.1.11 the
  // page.
  static constexpr const char* kStudy = "1.2.3.1";
};

}  // namespace station
