/*
 * Turns reports into HTML pages and XML and checks the text that comes out. The fixture holds an
 * object and the report opened from it; a test fills the report, writes it to a file in a
 * temporary folder and searches that file. The report supplies the content, while data such as the
 * patient's name come from the object passed along. Two tests also let DCMTK's own tools read the
 * XML or write it for comparison.
 */
#include <gtest/gtest.h>

#include <array>
#include <cstdlib>
#include <filesystem>
#include <regex>
#include <string>

#include "tests/dicomlib/images.h"
#include "tests/dicomlib/sr/reports.h"
#include "tests/support/temp_folder.h"

namespace quennic {
namespace {

bool holds(const std::string& text, std::string_view part) {
  return text.find(part) != text.npos;
}

class Page : public testing::Test {
 protected:
  // Writes the page over the one before and returns its text, so a test can change the report and
  // render again. The paragraph with Clinic is passed each time.
  std::string render(double zoom = 1, const char* style = nullptr, const char* block = nullptr,
                     const char* signature = nullptr, bool headings = true) {
    EXPECT_TRUE(TSRDocument_renderHTMLWithHeading(report.get(), object.get(), path.c_str(), style,
                                                  zoom, block, "<p>Clinic</p>", signature,
                                                  headings));
    return station::ReadWholeFile(path);
  }

  void verify(const char* date_time) {
    // DCMTK verifies only a completed document. The result is ignored because a test may verify
    // twice, and by then the report is complete already.
    TSRDocument_completeDocument(report.get(), "");
    EXPECT_TRUE(TSRDocument_verifyDocument(report.get(), "Roe^Richard^^Dr.", "", "", "", "Clinic",
                                           date_time));
  }

  // Members are initialized in this order: path needs the folder, report needs the object.
  station::TempFolder folder;
  std::string path = (folder / "report.html").string();
  ObjectOwner object = new_report();
  ReportOwner report = open(object);
};

TEST_F(Page, StandsInTheFrameThatTheCallerGives) {
  add_text(report, "Findings", "a < b & ä");
  // The page is compared as a whole, so a changed line break fails too. The caller's block goes in
  // as markup, while the report's own text is escaped and ä stays as UTF-8.
  EXPECT_EQ(render(1, "report.css", "<b>Head</b>"),
            "<html>\n<head>\n"
            "<meta http-equiv=\"Content-Type\" content=\"text/html; charset=utf-8\" />\n"
            "<STYLE TYPE=\"text/css\", MEDIA = \"screen\">\n<!--\n--->\n</STYLE>\n"
            "<title>New</title>\n"
            "<link rel=stylesheet type=\"text/css\" href=\"report.css\">\n"
            "</head>\n<body>\n<div id=\"headerdiv\">\n<b>Head</b>\n</div>\n<p>Clinic</p>\n"
            "<h1>New</h1>\n<div>\n<b>Findings:</b><br>\na &lt; b &amp; ä\n</div>\n<p>\n"
            "</body>\n</html>\n");
}

TEST_F(Page, EnlargesTextsAboveTheirSize) {
  for (const auto& [zoom, small] :
       {std::pair{0.5, ""}, {1.0, ""}, {1.25, "97%"}, {1.5, "116%"}, {2.0, "154%"}}) {
    const std::string page = render(zoom);
    // Up to a zoom of 1 no size is set; 1.25 gives 97% and 2 gives 154%.
    EXPECT_EQ(holds(page, "font-size"), *small != 0) << zoom;
    EXPECT_TRUE(holds(page, small)) << zoom;
  }
}

TEST_F(Page, EscapesTheTitleOfAReceivedReport) {
  TSRDocumentTree* tree = TSRDocument_getDocumentTree(report.get());
  TSRDocumentTree_goToRoot(tree);
  // The concept name of the root item becomes the title, and in a received report it can hold
  // anything.
  TZRContentItem_setConceptName(TSRDocumentTree_getCurrentContentItem(tree), "1", "2",
                                "</title><script>");
  EXPECT_FALSE(holds(render(), "<script>"));
}

TEST_F(Page, HidesNamesOfTextsAndTheMarkOfPatientDocuments) {
  add_text(report, "Findings", "no fracture");
  add_text(report, "Document Level Type", "Patient Level");
  std::string page = render();
  EXPECT_TRUE(holds(page, "Findings") && holds(page, "no fracture"));
  // Level occurs in both the name and the value of the marker, so neither may be on the page.
  EXPECT_FALSE(holds(page, "Level"));
  page = render(1, nullptr, nullptr, nullptr, false);
  EXPECT_TRUE(!holds(page, "Findings") && holds(page, "no fracture"));

  // The report itself keeps them.
  TSRDocument_write(report.get(), object.get());
  // Hiding is a matter of the page alone: the dataset still has the text, and the XML still has
  // the marker.
  EXPECT_STREQ(DCMGetDICOMTagStrNested(DCMGetDICOMDataset(object.get()), 0x0040, 0xA160),
               "no fracture");
  EXPECT_TRUE(TSRDocument_writeXML(report.get(), object.get(), path.c_str()));
  EXPECT_TRUE(holds(station::ReadWholeFile(path), "Patient Level"));
}

TEST_F(Page, KeepsFiguresInTheirColumns) {
  // Browsers join blanks, so all but the last of a run become no-break spaces, and at the start of
  // a line all of them. Tabs go to the next multiple of eight: CCA ends at 3, two tabs lead to 16,
  // hence 12 no-break spaces and a blank. Blanks at the end of a line are dropped.
  add_text(report, "Findings", "Größe  left  right  \nCCA\t\t12\n  ICA 1 2");
  std::string page = render();
  // A no-break space takes two bytes in UTF-8; an underscore in its place makes the expected text
  // readable.
  for (std::size_t at; (at = page.find("\u00A0")) != page.npos;) page.replace(at, 2, "_");
  EXPECT_TRUE(holds(page, "Größe_ left_ right<br>\nCCA____________ 12<br>\n__ICA 1 2\n")) << page;
}

// "Pregnancies: 2 1" would be read as 21.
TEST_F(Page, NamesTheUnitsOfMeasuredValuesInWords) {
  TSRDocumentTree* tree = TSRDocument_getDocumentTree(report.get());
  // The unit 1 stands for a plain number and isn't shown, cm stays as it is, and the other two
  // codes give way to their meaning.
  for (const auto& [value, unit, meaning, shown] :
       {std::array{"2", "1", "no units", "2"},
        {"5.3", "cm", "centimeter", "5.3 cm"},
        {"-450", "[hnsf'U]", "Hounsfield unit", "-450 Hounsfield unit"},
        {"145", "{H.B.}/min", "beats per minute", "145 beats per minute"}}) {
    TZRContentItem* item = add_item(tree, QUENNIC_CONTENT_NUM, "Value");
    EXPECT_TRUE(TZRContentItem_setNumericValue(item, value, unit, "UCUM", meaning));
    // Without the tags the value stands on a line of its own, so the pattern can rule out anything
    // before or after it.
    const std::string page = std::regex_replace(render(), std::regex("<[^>]*>"), "");
    EXPECT_TRUE(std::regex_search(page, std::regex("\n" + std::string(shown) + " *\n"))) << page;
  }
}

TEST_F(Page, EndsWithWhoVerifiedTheReport) {
  EXPECT_FALSE(holds(render(), "<small>"));
  verify("20240105143012+0100");
  // A signature given by the caller takes the place of the generated one and is escaped like other
  // text.
  EXPECT_TRUE(holds(render(1, nullptr, nullptr, "R & R"), "<small>\nR &amp; R</small>\n</body>"));
  // Date and time are those of the user's locale.
  const std::string page = render(1, nullptr, nullptr, "");
  std::smatch time;
  ASSERT_TRUE(std::regex_search(
      page, time,
      std::regex("<small>\nSigned by \nDr. Richard Roe at \n(.*) GMT\\+01:00</small>")));
  // The hour isn't checked, since a locale may write 14 or 2. The seconds come out as 00 although
  // 12 were given.
  EXPECT_TRUE(holds(time[1], "2024") && holds(time[1], ":30:00")) << time[1];

  // A date without a time is accepted, but nothing then follows the word at.
  verify("20240105");
  EXPECT_TRUE(holds(render(), "Dr. Richard Roe at \n</small>"));
}

TEST_F(Page, IsNoSuccessWhenItIsNotWritten) {
  EXPECT_FALSE(TSRDocument_renderHTML(report.get(), nullptr, path.c_str(), nullptr, 1, nullptr, "",
                                      nullptr));
  EXPECT_FALSE(std::filesystem::exists(path));
  const std::string nowhere = (folder / "no/such/folder.html").string();
  EXPECT_FALSE(TSRDocument_renderHTML(report.get(), object.get(), nowhere.c_str(), nullptr, 1,
                                      nullptr, "", nullptr));
  // Opening /dev/full works and writing to it fails, so success may not be reported just because
  // the file could be opened.
  EXPECT_FALSE(TSRDocument_writeXML(report.get(), object.get(), "/dev/full"));
  const ReportOwner empty(TSRDocument_new());
  EXPECT_FALSE(TSRDocument_renderHTML(empty.get(), object.get(), path.c_str(), nullptr, 1, nullptr,
                                      "", nullptr));
  EXPECT_EQ(station::ReadWholeFile(path), "");
}

TEST_F(Page, TakesItsHeaderFromTheObject) {
  DcmItem* dataset = DCMGetDICOMDataset(object.get());
  // The object is changed after the report was opened from it, so the name can only come from the
  // object passed to the call. In ISO_IR 100 the byte FC is ü, which has to arrive as UTF-8.
  DCMSetDICOMTagStr(dataset, 0x0008, 0x0005, "ISO_IR 100");
  DCMSetDICOMTagStr(dataset, 0x0010, 0x0010, "M\xFCller^Eva");
  EXPECT_TRUE(TSRDocument_writeXML(report.get(), object.get(), path.c_str()));
  const std::string xml = station::ReadWholeFile(path);
  EXPECT_TRUE(holds(xml, "encoding=\"UTF-8\"") && holds(xml, "<last>Müller</last>"));
}

TEST_F(Page, AsXmlCanBeReadWhateverItsTextsHold) {
  object = new_report(QUENNIC_REPORT_COMPREHENSIVE);
  report = open(object);
  TSRDocumentTree* tree = TSRDocument_getDocumentTree(report.get());
  // XML 1.0 allows no form feed, not even escaped. It becomes a blank, and the words around it
  // stay apart.
  add_text(report, "Findings", "Page 1\fPage 2\nEnd");
  const uint64_t findings = TSRDocumentTree_getNodeID(tree);
  add_text(report, "Impression", "as described");
  // The cursor stands on Impression, added last, so the reference leads from there to Findings.
  EXPECT_TRUE(TSRDocumentTree_addByReferenceRelationship(tree, QUENNIC_RELATIONSHIP_INFERRED_FROM,
                                                         findings));
  EXPECT_TRUE(TSRDocument_writeXML(report.get(), object.get(), path.c_str()));
  // The xml2dsr tool has to be in the PATH; it fails if the XML can't be parsed or makes no
  // report.
  EXPECT_EQ(std::system(("xml2dsr " + path + " " + path + ".dcm").c_str()), 0);
  EXPECT_TRUE(holds(station::ReadWholeFile(path), "Page 1 Page 2"));
}

TEST_F(Page, AsXmlIsTheOneOfDcmtk) {
  const char* samples = std::getenv("STATION_SAMPLES");
  if (!samples) GTEST_SKIP() << "STATION_SAMPLES names no folder";
  for (const char* name : {"test-SR.dcm", "reportsi.dcm"}) {
    const std::string sample = std::string(samples) + "/" + name;
    const std::string expected = (folder / "expected.xml").string();
    // The options make dsr2xml tolerate errors in the reports and convert texts to UTF-8, which
    // the library does too. Without them the two files could not be compared byte by byte.
    ASSERT_EQ(
        std::system(
            ("dsr2xml -Er -Ev -Ec -Ee +U8 " + sample + " " + expected + " 2>/dev/null").c_str()),
        0);
    object.reset(DCMReadDDO(sample.c_str(), -1));
    report = open(object);
    ASSERT_TRUE(report);
    EXPECT_TRUE(TSRDocument_writeXML(report.get(), object.get(), path.c_str()));
    EXPECT_EQ(station::ReadWholeFile(path), station::ReadWholeFile(expected));
  }
}

}  // namespace
}  // namespace quennic
