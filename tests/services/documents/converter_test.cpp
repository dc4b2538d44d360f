// Documents become pages in an office that sees nothing but them.

#include <gmock/gmock.h>
#include <signal.h>

#include <atomic>
#include <cstring>
#include <fstream>
#include <sstream>
#include <thread>

#include "foundation/encoding.h"
#include "platform/jpeg_encoder.h"
#include "platform/xml.h"
#include "services/documents/clinical_html.h"
#include "services/documents/document_converter.h"
#include "services/documents/html_page.h"
#include "services/documents/image_pdf.h"
#include "tests/services/reports/report_test.h"

namespace station {
namespace {

using ::testing::AllOf;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::Not;
using ::testing::StartsWith;

// The grey content is of no interest. Tests recognise a picture by its format and its pixel size
// in the listing of pdfimages, so those that must tell two pictures apart give them different
// sizes.
Binary Picture(int width, int height) {
  Bitmap bitmap(width, height, Bitmap::Format::Gray);
  bitmap.Fill(90);
  return CompressJpeg(bitmap, 90);
}

// One job with a value of each kind: plain text, text of several lines, a picture, bytes that are
// no picture, and an HTML body. The pages are read back as text, where a form feed stands between
// pages.
TEST(DocumentConverter, FillsPagesAsPeopleSeeThem) {
  const Binary letterhead = MakeTemplate(
      "{Facility}\\par {PatientName}\\par {Logo}\\par {Body}\\par {Signature}\\par {Facility_3}");
  // MakeTemplate turns each name in braces into a bookmark of that name. The order in which
  // Bookmarks returns them is left open.
  EXPECT_THAT(Bookmarks({.document = letterhead}),
              ::testing::UnorderedElementsAre("Facility", "PatientName", "Logo", "Body",
                                              "Signature", "Facility_3"));
  // The forced break makes the second page visible in the text as a form feed right before "Zweite
  // Seite", and the table shows that both cells of a row arrive.
  const Binary body = ToBytes(
      "<html><head><meta charset='utf-8'></head><body><table><tr><td>Größe</td><td>3 mm</td></tr>"
      "</table><p style='page-break-before: always'>Zweite Seite</p></body></html>");
  // A text carries a list of names: "None" is no mark of this letterhead, so the value has to
  // reach "PatientName". "Signature" gets a text as well as bytes that are no picture; the text
  // must still be written and the job must not fail.
  const DocumentJob job{
      .document = letterhead,
      .texts = {{{"Facility"}, "City Clinic"},
                {{"None", "PatientName"}, "Müller, Jürgen\nHauptstraße 1"},
                {{"Signature"}, "Signed by House"}},
      .images = {{"Logo", Picture(200, 40)}, {"Signature", ToBytes("no picture")}},
      .body = body};
  const Binary pdf = RunDocumentJob(job);
  const std::string pages = PagesOf(pdf);
  EXPECT_THAT(pages, AllOf(HasSubstr("City Clinic"), HasSubstr("Müller, Jürgen\nHauptstraße 1"),
                           HasSubstr("Größe"), HasSubstr("3 mm"), HasSubstr("\fZweite Seite"),
                           HasSubstr("Signed by House")));
  // A name found here would be sample text left in the page. "Facility_3" has no entry of its own
  // in the job, yet its name must be gone, too.
  for (const char* name : {"Logo", "Body", "Facility_3", "PatientName"}) {
    EXPECT_THAT(pages, Not(HasSubstr(name))) << "a placeholder";
  }
  // A picture leaves no trace in the text of the pages, so the images of the PDF are listed
  // instead. The encoding "jpeg" in that list shows that the logo is in it.
  EXPECT_THAT(Ask("pdfimages -list", pdf), HasSubstr("jpeg"));
  // Set REPORT_PAGES to an existing folder to look at the letter with your own eyes. Without it
  // nothing is written, and no check depends on it.
  if (const char* folder = std::getenv("REPORT_PAGES")) {
    std::ofstream(std::string(folder) + "/letter.pdf", std::ios::binary) << ToText(pdf);
  }
}

// As many programs write reports for screens.
TEST(DocumentConverter, LosesNoColumnAtTheEdgeOfThePaper) {
  // At 96 pixels an inch, 1000 pixels are about 10.4 inches, more than the width of an upright A4
  // or Letter page. Cells and rows are left open, which HTML allows.
  const Binary report = ToBytes(
      "<html><body><table width=1000><tr><td>one<td>two<td>three<td>four</table></body></html>");
  // The same report takes three ways into the pages: as the document itself, as a document within
  // a letterhead, and as the body of a template. Each way has to narrow the table.
  for (const DocumentJob& job :
       {DocumentJob{.document = report},
        DocumentJob{.document = report, .letterhead = MakeTemplate("{Body}")},
        DocumentJob{.document = MakeTemplate("{Body}"), .body = report}}) {
    // The first and the last column are enough: a table that runs over the right edge would lose
    // "four" first.
    EXPECT_THAT(PagesOf(RunDocumentJob(job)), AllOf(HasSubstr("one"), HasSubstr("four")));
  }
  // At 96 pixels an inch this scan would be 1800 / 96 = 18.75 inches high. It has to shrink to fit
  // on the page, which raises its resolution in the PDF.
  const Binary scan = Picture(500, 1800);
  const Binary pdf =
      RunDocumentJob({.document = ToBytes("<html><body><img src='data:image/jpeg;base64," +
                                          EncodeBase64(scan) + "'></body></html>")});
  // pdfimages lists the resolution at which a picture is shown. A 96 there would mean that it kept
  // its natural size and was not shrunk.
  EXPECT_THAT(Ask("pdfimages -list", pdf), Not(HasSubstr(" 96 "))) << "twice as long as the page";
  // RTF measures in twips, 1440 an inch, and \cellx gives the right edge of a cell. The second
  // cell is thus 9000 - 6000 = 3000 twips or about 2.1 inches wide, while 400 pixels at 96 an inch
  // need about 4.2.
  const std::string column = "\\trowd\\cellx6000\\cellx9000\\intbl by\\cell {Signature}\\cell\\row";
  // Each place is narrower than its picture for another reason: the page itself, a cell, a left
  // indent, an indent of the first line and a frame of fixed width. An indent of 7000 twips leaves
  // at most 5240 of the 12240 of a Letter page, but 400 pixels take 6000. Looking at the width of
  // the page alone would not be enough.
  for (const auto& [page, width] :
       {std::pair<std::string, int>("{Signature}", 2400),
        {column, 400},
        {"\\pard\\li7000 {Signature}\\par", 400},
        {"\\pard\\fi7000 {Signature}\\par", 400},
        {"\\pard\\absw3000\\posx5000\\posy3000 {Signature}\\par\\pard after", 400}}) {
    // The height is a third of the width, so it is the width that has to be brought down in these
    // places.
    const Binary letter = RunDocumentJob(
        {.document = MakeTemplate(page), .images = {{"Signature", Picture(width, width / 3)}}});
    EXPECT_THAT(Ask("pdfimages -list", letter), AllOf(HasSubstr("jpeg"), Not(HasSubstr(" 96 "))))
        << page;
  }
  // The mark begins in an indented paragraph and ends in one without an indent, so there is no
  // single indent to measure the room by. Only the absence of an exception is checked here.
  const std::string two_lines =
      "{\\rtf1 \\li700{\\*\\bkmkstart Signature}by\\par\\pard Dr.{\\*\\bkmkend Signature}\\par}";
  EXPECT_NO_THROW(RunDocumentJob(
      {.document = ToBytes(two_lines), .images = {{"Signature", Picture(400, 130)}}}));
}

TEST(DocumentConverter, WritesValuesAsTheirPlaceLooksNotAsTheLabelBeforeThem) {
  // Each label is bold and ends right where its mark begins, so a value that took its look from
  // the character before it would turn bold. B holds a form field of the same name, and the empty
  // C stands directly before D.
  const Binary letter = ToBytes(
      "{\\rtf1 {\\b Name: }{\\*\\bkmkstart A}A{\\*\\bkmkend A}\\par"
      "{\\b Born: }{\\*\\bkmkstart B}{\\field{\\*\\fldinst FORMTEXT "
      "{\\*\\formfield{\\fftype0{\\*\\ffname B}}}}"
      "{\\fldrslt date}}{\\*\\bkmkend B}\\par"
      "{\\b CT:}{\\*\\bkmkstart Body}Body{\\*\\bkmkend Body}\\par"
      "{\\*\\bkmkstart C}{\\*\\bkmkend C}{\\*\\bkmkstart D}D{\\*\\bkmkend D}\\par}");
  // HTML shows where bold ends, which the text of pages can't. The closing tag has to come before
  // each value, for the inserted body just as for the texts.
  EXPECT_THAT(ToText(RunDocumentJob({.document = letter,
                                     .texts = {{{"A"}, "Doe"}, {{"B"}, "1950"}},
                                     .body = ToBytes("<html><body><p>None</p></body></html>"),
                                     .extension = "html"})),
              AllOf(HasSubstr("<b>Name: </b>Doe"), HasSubstr("<b>Born: </b>1950"),
                    HasSubstr("<b>CT:</b>None")));
  // The matcher wants each name exactly once: B must not be listed twice although its mark and its
  // form field share the name, and the empty C must not be lost next to D.
  EXPECT_THAT(Bookmarks({.document = letter}),
              ::testing::UnorderedElementsAre("A", "B", "Body", "C", "D"));
}

TEST(DocumentConverter, WritesValuesThatBeginALineAsItGoesOn) {
  const auto letter = DecodeBase64(
      "UEsDBBQAAAAIAAAAIVh0JJxTuwAAAD4BAAATAAAAW0NvbnRlbnRfVHlwZXNdLnhtbJWQuQ7CMAyGX6XKiqgRAwNq"
      "uwArMPACVuq2EbkUuxxvT8o1sDHa//FZrk73SFzcnPVcq0EkrgFYD+SQyxDJZ6ULyaHkMfUQUZ+xJ1guFivQwQt5"
      "mcvUoZpqSx2OVordLa/ZBF+rRJZVsXkZJ1atMEZrNErW4eLbH8r8TShz8unhwUSeZYOCpjpcKCXTUnHEJHt0uQ6u"
      "IbXQBj26jCgn41+80HVG0zc/tcUUNDEb3ztbfhWHxn/ugOfbmgdQSwMEFAAAAAgAAAAhWFnf7VyFAAAA7wAAAAsA"
      "AABfcmVscy8ucmVsc43PMQ4CIRAF0KsQDrCzsbAwQGVja7zABAaWuDAEMOrtpbBYjYXl/P/zklFnWrFHzm2JpYlH"
      "WnPTcum9HACaXShhm7hQHo3nmrCPswYoaK8YCHbzvIe6NaRRW1OcnJYoxeVZ6B+YvY+WjmxviXL/4X8thow1UNfy"
      "ztWBe8fTYCUYBR//mRdQSwMEFAAAAAgAAAAhWCstSomZAAAA7AAAABEAAAB3b3JkL2RvY3VtZW50LnhtbE1Puw7C"
      "MAz8lSozwhUDQ9RWYmBH4gvSJrRVsRM5RoG/J02lwnLnewznJmnrhxc6kuqNT4o6tWoSCRogDpNDE48+OMrZwzMa"
      "yZJHSJ5tYD+4GGca8Qmnuj4DmplU1yTde/tZOWzCL2h4uYthqZKebatqlQ8y6Fp1UfDfupLdOyXgArdCfXZgV9Id"
      "qt4zrZZsQcFQcNsAv/+6L1BLAQIUAxQAAAAIAAAAIVh0JJxTuwAAAD4BAAATAAAAAAAAAAAAAACAAQAAAABbQ29u"
      "dGVudF9UeXBlc10ueG1sUEsBAhQDFAAAAAgAAAAhWFnf7VyFAAAA7wAAAAsAAAAAAAAAAAAAAIAB7AAAAF9yZWxz"
      "Ly5yZWxzUEsBAhQDFAAAAAgAAAAhWCstSomZAAAA7AAAABEAAAAAAAAAAAAAAIABmgEAAHdvcmQvZG9jdW1lbnQu"
      "eG1sUEsFBgAAAAADAAMAuQAAAGICAAAAAA==");
  // One bold element has to hold the value and the words behind it. "<b>, born</b>" after a plain
  // "Doe" would fail, so the value must take the look of what follows it.
  EXPECT_THAT(ToText(RunDocumentJob({.document = Binary(letter.begin(), letter.end()),
                                     .texts = {{{"A"}, "Doe"}},
                                     .extension = "html"})),
              HasSubstr("<b>Doe, born</b>"));
}

// The office gets those in pieces.
TEST(DocumentConverter, LongParagraphsLoseNoWord) {
  // Numbered words make each loss, repetition or change of order visible, wherever the text is cut
  // into pieces.
  std::string text;
  // A break follows each twelfth word, after w11, w23 and so on, so the paragraph has many lines
  // but no end before w9999.
  for (int i = 0; i < 10000; ++i) text += "w" + std::to_string(i) + (i % 12 == 11 ? "<br>" : " ");
  // The last word stands in a paragraph of its own, which shows that the text goes on properly
  // behind the long one.
  const std::string pages = PagesOf(RunDocumentJob(
      {.document = ToBytes("<html><body><p>" + text + "</p><p>w10000</p></body></html>")}));
  std::istringstream words(pages);
  int count = 0;
  // The count is also the number expected next. The first wrong word ends the test, since all
  // words after it would be wrong as well.
  for (std::string word; words >> word; ++count) ASSERT_EQ(word, "w" + std::to_string(count));
  // This catches an end that is cut off, which the loop can't notice: w0 to w9999 and w10000 make
  // 10001 words.
  EXPECT_EQ(count, 10001);
}

// The office begins marks a character late where a page begins with a table, ends those of an
// inserted part with the last of them, and begins a new page with a part that has a first page.
TEST(DocumentConverter, FillsATemplateWithinALetterhead) {
  // Letterhead and template both begin with this table and both ask for a different first page by
  // \titlepg. The same two names therefore stand in both, and each value has to be written twice.
  const std::string table =
      "\\titlepg\\trowd\\cellx4000\\intbl {PatientName}\\line {City}\\cell\\row\\pard ";
  const DocumentJob job{
      .document = MakeTemplate(table + "Findings: {ExamDesc}\\par Signed {Signature}\\par end"),
      .letterhead = MakeTemplate(table + "{Body}\\par {Facility}"),
      .texts = {{{"PatientName"}, "Doe"},
                {{"City"}, "Bonn"},
                {{"ExamDesc"}, "CT"},
                {{"Signature"}, "by House"},
                {{"Facility"}, "Clinic"}}};
  std::string pages = PagesOf(RunDocumentJob(job));
  std::erase(pages, '\n');
  // From the letterhead come "DoeBonn" and, at the end, "Clinic"; all between them comes from the
  // template. The only form feed is the last one, so the inserted template must not begin a page
  // of its own.
  EXPECT_EQ(pages, "DoeBonnDoeBonnFindings: CTSigned by HouseendClinic\f");
}

// Who marks a line or a cell with three clicks marks its end, too. Word marks where somebody was
// last at work, may go on recording changes, and marks a cell by its column.
TEST(DocumentConverter, FillsWholeLinesAndCells) {
  // The mark usually covers the sample text "A", which has to make way for the value. Cases that
  // need another sample or an empty mark write the start of the mark themselves.
  const std::string begin = "{\\*\\bkmkstart A}A", end = "{\\*\\bkmkend A}";
  const std::string table = "\\trowd\\cellx2000\\cellx4000\\intbl ", row = "\\row\\pard ";
  // Where a mark reaches beyond its text, over the end of a paragraph, a cell or a row, the value
  // must not swallow what stands there. A mark over several lines loses all its sample text: "A"
  // and "B" both give way to one "Doe". With \bkmkcolf1\bkmkcoll1 the mark means the second cell
  // only, as columns count from 0, so "one" in the first cell stays.
  const std::string cases[] = {
      "\\revisions one\\par " + begin + end + " two three",
      "one\\par " + begin + "{\\*\\bkmkstart _GoBack}{\\*\\bkmkend _GoBack}" + end + " two three",
      "one\\par " + begin + "\\par " + end + "two\\par three",
      "one\\par " + table + begin + "\\cell " + end + "two\\cell" + row + "three",
      "one\\par " + table + begin + "\\cell two\\cell" + row + end + "three",
      "one\\par " + table + begin + "\\cell two\\cell\\row" + end + "\\pard three",
      "one\\par " + begin + "\\par " + table + end + "two\\cell three\\cell" + row,
      "one\\par " + begin + "\\par B\\par " + table + end + "two\\cell three\\cell" + row,
      table + "one\\cell" + row + begin + "\\par B" + end + "\\par two three",
      table + "one {\\*\\bkmkstart A}Name" + end + "\\cell two\\cell" + row + "three",
      table + "{\\*\\bkmkstart \\bkmkcolf1\\bkmkcoll1 A}one\\cell A\\cell\\row" + end +
          "\\pard two three",
      "one {\\*\\bkmkstart A}{\\field{\\*\\fldinst FORMTEXT {\\*\\formfield{\\fftype0{\\*\\ffname "
      "A}}}}"
      "{\\fldrslt x}}" +
          end + " two three",
      "one {\\*\\bkmkstart A}{\\field{\\*\\fldinst FILLIN \"A\"}{\\fldrslt x}}" + end +
          " two three",
      "one {\\*\\bkmkstart B}" + begin + end + " two{\\*\\bkmkend B} three",
      "one " + begin + " {\\*\\bkmkstart B}B{\\*\\bkmkend B}" + end + " two three",
      "{\\field{\\*\\fldinst HYPERLINK \"x\"}{\\fldrslt one}} {\\*\\bkmkstart A}" + end +
          "\\par two three",
      // as the office itself writes marks of several lines
      "{\\*\\bkmkstart A}{\\*\\bkmkstart B}{\\*\\bkmkend B}one\\par " + begin + end + " two three"};
  // All cases are written so that they read the same once filled, whatever their structure. A new
  // case has to keep to these four words.
  for (const std::string& text : cases) {
    // Splitting at white space makes the check independent of lines, cells and gaps in the layout.
    std::istringstream words(PagesOf(RunDocumentJob(
        {.document = ToBytes("{\\rtf1\\ansi " + text + "}"), .texts = {{{"A"}, "Doe"}}})));
    // The whole list is compared, so left over sample text fails as surely as a lost neighbour.
    // The empty braces are the iterator that marks the end of the stream.
    EXPECT_THAT(std::vector<std::string>(std::istream_iterator<std::string>(words), {}),
                ElementsAre("one", "Doe", "two", "three"))
        << text;
  }
}

// An empty cell, marked by its column, of a table that the page begins with, and a line in a form
// control. Two lines behind a table, and one before a table, in whose first cell its mark ends.
// Fields of a form. Empty marks in an empty last line, also in RTF, and in a frame.
TEST(DocumentConverter, FillsWhatWordMarksInItsOwnWay) {
  // All of these are kept in Base64, the RTF at the end included, so that one loop can decode and
  // fill them alike.
  const std::string files[] = {
      "UEsDBBQAAAAIAAAAIVjA1ifEqwAAAC8BAAATAAAAW0NvbnRlbnRfVHlwZXNdLnhtbJWQuw7CMAxFf6XKitpUDAyo7QL8"
      "AT9gpU4bkYcVp1D+nrQ8BsTCaJ97fSQ35zshF7OznlsxpkR7KVmN6ICrQOgz0SE6SHmMgyRQFxhQbut6J1XwCX0q03JD"
      "dM0RNUw2Fac5r9kE34qIlkVxeAYXVyuAyBoFKXN59f2XpXwZqtxcMzwa4k0OCPnTsJC/BEFro7APanK5Ut1C7CkGhczG"
      "D85WH+LA+LdYrn/qHlBLAwQUAAAACAAAACFYaQOOg4UAAADvAAAACwAAAF9yZWxzLy5yZWxzjc8xDgIhEAXQqxAOsLOx"
      "sDBAZWNrvACBgSUuDBkw6u2lsFiNheX8//OSUWdcbU9U2pJqE4+8lqbl0ns9ADS3YLZtooplNIE42z5OjlCtu9qIsJvn"
      "PfDWkEZtTXHyWrIUl2fFf2AKITk8krtlLP2H/7UYsuWIXcs7sQf/jqfBSjAKPv4zL1BLAwQUAAAACAAAACFY3i2Icd0A"
      "AADEAQAAEQAAAHdvcmQvZG9jdW1lbnQueG1sfZHBbsMgDIZfpeIB5mSHHVASqa220w6T9gQUWBs1YGQ8sb59QyDtKk27"
      "/P4NyP5suiQN6m9nPW9+3OSjTL04MQcJEPXJOhWfMFg/330hOcVzSkdISCYQahvj6I9uguemeQGnRi+GLskDmkuOfJiW"
      "QIvqrKHc49kpOn+yIt4kOZpeNGI2Xjnbi222Gqe3kSL3oq3puyoZ5BKl5IDedpBNVlo0LFq61Z5wO4KVZkV49eYGUJ8V"
      "6Gi4hg+C6vboed7Uv3O09zl2D6i7B9C/CNpKUCb43Q8qD6y7hfu/DVdQSwECFAMUAAAACAAAACFYwNYnxKsAAAAvAQAA"
      "EwAAAAAAAAAAAAAAgAEAAAAAW0NvbnRlbnRfVHlwZXNdLnhtbFBLAQIUAxQAAAAIAAAAIVhpA46DhQAAAO8AAAALAAAA"
      "AAAAAAAAAACAAdwAAABfcmVscy8ucmVsc1BLAQIUAxQAAAAIAAAAIVjeLYhx3QAAAMQBAAARAAAAAAAAAAAAAACAAYoB"
      "AAB3b3JkL2RvY3VtZW50LnhtbFBLBQYAAAAAAwADALkAAACWAgAAAAA=",
      "UEsDBBQAAAAIAAAAIVj3S4B1wgAAAHYBAAATAAAAW0NvbnRlbnRfVHlwZXNdLnhtbH2QuQ7CMAyGX6XKiqgRAwOi"
      "LMAKDLyAlbptRC7FLsfbk3INCBjt//gsLw7XSFxcnPVcqU4kzgFYd+SQyxDJZ6UJyaHkMbUQUR+xJZhOJjPQwQt5"
      "GcvQoZaLNTXYWyk2l7xmE3ylEllWxephHFiVwhit0ShZh5OvPyjjJ6HMybuHOxN5lA0KvhIG5TfgmdudKCVTU7HH"
      "JFt02QXnkGqog+5dTpb/a77cGZrGaHrnh7aYgiZm41tny7fi0PjX/XB/9/IGUEsDBBQAAAAIAAAAIVhhey9DiQAA"
      "APIAAAALAAAAX3JlbHMvLnJlbHONzzsOAiEQBuCrEA6ws1pYGKCy2dZ4AQLDIy6PDBj19lJYrMbCcuaffH9GnHHV"
      "PZbcQqyNPdKam+Sh93oEaCZg0m0qFfNIXKGk+xjJQ9Xmqj3Cfp4PQFuDK7E12WIlp8XuOLs8K/5jF+eiwVMxt4S5"
      "/6j4uhiyJo9d8nshC/a9ngbLQQn4eFG9AFBLAwQUAAAACAAAACFYCFIs5dkAAAAnAgAAEQAAAHdvcmQvZG9jdW1l"
      "bnQueG1spVJbbsMgELxKxAGydj76gWxLTRTlADkBBmpbMSxaqEhy+viR2nVr5Sc/M7swOxotZJErlN9G27C5mtZ6"
      "HnNWh+A4gJe1NsJv0Wnb3X0hGRG6liqISMoRSu19YyvTwi5JPsCIxrIii7xEdes5lO2TTtSovqw6PmALRQaL80AD"
      "yh5dD2NfoNWDctDTgG6clSPRj9M0WSJejKDLOQgKm8gblbOEdYUVRufsk8Ev/+uK+zLBbaGY7Y9WTebwZ3QtQjpH"
      "2C8i3FcjvLG6/wnTOeGL1U2C8flg/hrFA1BLAQIUAxQAAAAIAAAAIVj3S4B1wgAAAHYBAAATAAAAAAAAAAAAAACA"
      "AQAAAABbQ29udGVudF9UeXBlc10ueG1sUEsBAhQDFAAAAAgAAAAhWGF7L0OJAAAA8gAAAAsAAAAAAAAAAAAAAIAB"
      "8wAAAF9yZWxzLy5yZWxzUEsBAhQDFAAAAAgAAAAhWAhSLOXZAAAAJwIAABEAAAAAAAAAAAAAAIABpQEAAHdvcmQv"
      "ZG9jdW1lbnQueG1sUEsFBgAAAAADAAMAuQAAAK0CAAAAAA==",
      "UEsDBBQAAAAIAAAAIVh0JJxTuwAAAD4BAAATAAAAW0NvbnRlbnRfVHlwZXNdLnhtbJWQuQ7CMAyGX6XKiqgRAwNquw"
      "ArMPACVuq2EbkUuxxvT8o1sDHa//FZrk73SFzcnPVcq0EkrgFYD+SQyxDJZ6ULyaHkMfUQUZ+xJ1guFivQwQt5mcvU"
      "oZpqSx2OVordLa/ZBF+rRJZVsXkZJ1atMEZrNErW4eLbH8r8TShz8unhwUSeZYOCpjpcKCXTUnHEJHt0uQ6uIbXQBj"
      "26jCgn41+80HVG0zc/tcUUNDEb3ztbfhWHxn/ugOfbmgdQSwMEFAAAAAgAAAAhWFnf7VyFAAAA7wAAAAsAAABfcmVs"
      "cy8ucmVsc43PMQ4CIRAF0KsQDrCzsbAwQGVja7zABAaWuDAEMOrtpbBYjYXl/P/zklFnWrFHzm2JpYlHWnPTcum9HA"
      "CaXShhm7hQHo3nmrCPswYoaK8YCHbzvIe6NaRRW1OcnJYoxeVZ6B+YvY+WjmxviXL/4X8thow1UNfyztWBe8fTYCUY"
      "BR//mRdQSwMEFAAAAAgAAAAhWBBFgD8YAQAAdQMAABEAAAB3b3JkL2RvY3VtZW50LnhtbL2Ty07DMBBFfyXyB+DSBY"
      "sosdRAkVggJMiC7SSePNT4obHbtH+Pk7YJYgNIUTfjx1yf8Vxpkj6Wptwr1D46qk67uE9Z472NOXdlgwrcnbGoQ64y"
      "pMCHI9W8NyQtmRKda3WtOr5erR64glYzkfRxYeRpWO0QaAgjPXYWSkyZJXRIB2TCaIwSHtJiiDTJq04+NkDRtMtPNj"
      "wssL5UqKon8DDsNCgMugN0KdswPhbDo3/Rdu/5iL1q+USbqxXG7BTQ7sMD+YBpZcruWXTGTsBR2mrnKQ9oET2/vb/m"
      "2898/Pt8/6ceHFog8Mj4D70Xm39YgVp+J1z72Go5dcF/c39J67NFrF/P1mc3tT5b0vr1JW3HeB4GPg+a+AJQSwECFA"
      "MUAAAACAAAACFYdCScU7sAAAA+AQAAEwAAAAAAAAAAAAAAgAEAAAAAW0NvbnRlbnRfVHlwZXNdLnhtbFBLAQIUAxQA"
      "AAAIAAAAIVhZ3+1chQAAAO8AAAALAAAAAAAAAAAAAACAAewAAABfcmVscy8ucmVsc1BLAQIUAxQAAAAIAAAAIVgQRY"
      "A/GAEAAHUDAAARAAAAAAAAAAAAAACAAZoBAAB3b3JkL2RvY3VtZW50LnhtbFBLBQYAAAAAAwADALkAAADhAgAAAAA=",
      "UEsDBBQAAAAIAAAAIVh0JJxTuwAAAD4BAAATAAAAW0NvbnRlbnRfVHlwZXNdLnhtbJWQuQ7CMAyGX6XKiqgRAwNquwAr"
      "MPACVuq2EbkUuxxvT8o1sDHa//FZrk73SFzcnPVcq0EkrgFYD+SQyxDJZ6ULyaHkMfUQUZ+xJ1guFivQwQt5mcvUoZpq"
      "Sx2OVordLa/ZBF+rRJZVsXkZJ1atMEZrNErW4eLbH8r8TShz8unhwUSeZYOCpjpcKCXTUnHEJHt0uQ6uIbXQBj26jCgn"
      "41+80HVG0zc/tcUUNDEb3ztbfhWHxn/ugOfbmgdQSwMEFAAAAAgAAAAhWGF7L0OJAAAA8gAAAAsAAABfcmVscy8ucmVs"
      "c43POw4CIRAG4KsQDrCzWlgYoLLZ1ngBAsMjLo8MGPX2UlisxsJy5p98f0accdU9ltxCrI090pqb5KH3egRoJmDSbSoV"
      "80hcoaT7GMlD1eaqPcJ+ng9AW4MrsTXZYiWnxe44uzwr/mMX56LBUzG3hLn/qPi6GLImj13yeyEL9r2eBstBCfh4Ub0A"
      "UEsDBBQAAAAIAAAAIVhlUiA1pwAAADQBAAARAAAAd29yZC9kb2N1bWVudC54bWyNkMEKgzAMhl9F+gCL87BDUWGD3Qd7"
      "gmo7FW1S0o5ubz87Qb0MdvnyJ/n5ISmj1NQ+rcGQveyEXsZK9CE4CeDb3ljlD+QMzrsHsVVhbrmDSKwdU2u8H7CzExR5"
      "fgKrBhR1GWVD+p2qS+CEUBOaEpJI5C/d6mmIRqt4vAfFIYty0JU4ilmgsqYSZwF71xX16oE/koot6fIrqdgnedOGGy+D"
      "5RbY/lR/AFBLAQIUAxQAAAAIAAAAIVh0JJxTuwAAAD4BAAATAAAAAAAAAAAAAACAAQAAAABbQ29udGVudF9UeXBlc10u"
      "eG1sUEsBAhQDFAAAAAgAAAAhWGF7L0OJAAAA8gAAAAsAAAAAAAAAAAAAAIAB7AAAAF9yZWxzLy5yZWxzUEsBAhQDFAAA"
      "AAgAAAAhWGVSIDWnAAAANAEAABEAAAAAAAAAAAAAAIABngEAAHdvcmQvZG9jdW1lbnQueG1sUEsFBgAAAAADAAMAuQAA"
      "AHQCAAAAAA==",
      "UEsDBBQAAAAIAAAAIVh0JJxTuwAAAD4BAAATAAAAW0NvbnRlbnRfVHlwZXNdLnhtbJWQuQ7CMAyGX6XKiqgRAwNquwAr"
      "MPACVuq2EbkUuxxvT8o1sDHa//FZrk73SFzcnPVcq0EkrgFYD+SQyxDJZ6ULyaHkMfUQUZ+xJ1guFivQwQt5mcvUoZpq"
      "Sx2OVordLa/ZBF+rRJZVsXkZJ1atMEZrNErW4eLbH8r8TShz8unhwUSeZYOCpjpcKCXTUnHEJHt0uQ6uIbXQBj26jCgn"
      "41+80HVG0zc/tcUUNDEb3ztbfhWHxn/ugOfbmgdQSwMEFAAAAAgAAAAhWGkDjoOFAAAA7wAAAAsAAABfcmVscy8ucmVs"
      "c43PMQ4CIRAF0KsQDrCzsbAwQGVja7wAgYElLgwZMOrtpbBYjYXl/P/zklFnXG1PVNqSahOPvJam5dJ7PQA0t2C2baKK"
      "ZTSBONs+To5QrbvaiLCb5z3w1pBGbU1x8lqyFJdnxX9gCiE5PJK7ZSz9h/+1GLLliF3LO7EH/46nwUowCj7+My9QSwME"
      "FAAAAAgAAAAhWFoOpoHlAAAAsAEAABEAAAB3b3JkL2RvY3VtZW50LnhtbHVR0YrDIBD8lbIfcCY96IPEQAt9D/QLrG6b"
      "0OrK6tX2708TuBzl7mV0Z2dnFu2ytGS+HPq0ebq7jzIrGFMKUohoRnQ6flBAX3oXYqdTKfkqMrENTAZjnPzV3cW2aXbC"
      "6clD32V5JvuqZ6jAFWZ3GYM2qCAwRuQHQk8eO1G6fUWeMfwMhmEevbB2OPAm19U+m6aBemUdFHhKB4yTxUo99t6MxAoS"
      "PlMlxnfipaAFsaQs3meim9N8OyXNqSgmq2A7B/gSqmBf5avs6O0qEm/r/unVrl6Hf73a314RTRp4IZZ3FOsf9d9QSwEC"
      "FAMUAAAACAAAACFYdCScU7sAAAA+AQAAEwAAAAAAAAAAAAAAgAEAAAAAW0NvbnRlbnRfVHlwZXNdLnhtbFBLAQIUAxQA"
      "AAAIAAAAIVhpA46DhQAAAO8AAAALAAAAAAAAAAAAAACAAewAAABfcmVscy8ucmVsc1BLAQIUAxQAAAAIAAAAIVhaDqaB"
      "5QAAALABAAARAAAAAAAAAAAAAACAAZoBAAB3b3JkL2RvY3VtZW50LnhtbFBLBQYAAAAAAwADALkAAACuAgAAAAA=",
      EncodeBase64(ToBytes("{\\rtf1 one\\par {\\*\\bkmkstart A}{\\*\\bkmkend A}\\par "
                           "{\\*\\bkmkstart B}{\\*\\bkmkend B}\\par}"))};
  // Both values go into each file, and the words must come out in this order with nothing left of
  // sample texts.
  for (const std::string& text : files) {
    const auto file = DecodeBase64(text);
    std::istringstream words(PagesOf(RunDocumentJob({.document = Binary(file.begin(), file.end()),
                                                     .texts = {{{"A"}, "Doe"}, {{"B"}, "Bonn"}}})));
    EXPECT_THAT(std::vector<std::string>(std::istream_iterator<std::string>(words), {}),
                ElementsAre("one", "Doe", "Bonn"));
  }
}

// Those that a template begins with, its headings, numbers and last line, each in a style of its
// own.
TEST(DocumentConverter, KeepsTheLookOfLinesWithinALetterhead) {
  // Letter and letterhead share these styles and both begin with a heading. Style 2 has an indent
  // of 3000 twips, which is more than two inches and shows as spaces before its text.
  const std::string begin =
      "{\\rtf1{\\stylesheet{\\s0 Normal;}{\\s1\\outlinelevel0 heading 1;}{\\s2\\li3000 Place;}}"
      "\\titlepg\\pard\\s1\\outlinelevel0 ";
  // The paragraph right before the place of the letter has a bullet, so its look could spread to
  // the first line that is inserted there.
  const std::string letterhead = begin +
                                 "Clinic\\par\\pard{\\*\\pn\\pnlvlblt{\\pntxtb -}}CT\\par\\pard "
                                 "{\\*\\bkmkstart Body}{\\*\\bkmkend Body}\\par}";
  // A heading comes first, then a numbered line that starts at 1, then an indented one, then a
  // last line in the plain style. Each has to keep its own look next to a neighbour of another.
  const std::string letter =
      begin +
      "Report\\par\\pard{\\*\\pn\\pnlvlbody\\pndec\\pnstart1{\\pntxta .}}normal\\par"
      "\\pard\\s2\\li3000 Bonn\\par\\pard\\s0 Dear}";
  for (const char* kind : {"docx", "odt"}) {
    // The RTF is first converted to the format under test, so letter and letterhead are read as
    // docx or odt and not as the RTF written above.
    const auto saved = [&](const std::string& text) {
      return RunDocumentJob({.document = ToBytes(text), .extension = kind});
    };
    // "1. " before the second line shows that the number is kept. The space before "Bonn" comes
    // from the indent, and "Dear" at the very start of its line shows that the indent did not
    // spread to it.
    EXPECT_THAT(
        PagesOf(RunDocumentJob({.document = saved(letter), .letterhead = saved(letterhead)})),
        AllOf(HasSubstr(" CT\n\nReport\n1. "), HasSubstr(" Bonn\nDear\n")))
        << kind;
  }
}

TEST(DocumentConverter, KeepsDictatedLinesCloseWhereThoseOfTheLetterheadAreApart) {
  // In this letterhead the plain style puts 800 twips, or 40 points, behind each paragraph. That
  // shows as an empty line in the text of the pages.
  const std::string letterhead =
      "{\\rtf1{\\stylesheet{\\s0\\sa800 Normal;}}\\pard\\sa800 Clinic\\par "
      "{\\*\\bkmkstart Body}{\\*\\bkmkend Body}\\par end}";
  // The report says nothing about distances, resets its paragraph, or states a distance of zero in
  // its own style. In no case may it take over the 800 twips of the letterhead's style of the same
  // name.
  for (const char* begin : {"", "\\pard ", "{\\stylesheet{\\sb0\\sa0 Normal;}}\\pard\\sb0\\sa0 "}) {
    const std::string report = std::string("{\\rtf1") + begin + "{one}\\par two\\par}";
    // No empty line may stand between "one" and "two", but one has to follow "two", where the
    // report ends and the letterhead goes on.
    EXPECT_THAT(PagesOf(RunDocumentJob({.document = ToBytes(letterhead), .body = ToBytes(report)})),
                HasSubstr("one\ntwo\n\n"))
        << begin;
  }
  // The other way round: the letterhead has no distances, and the one that the report asks for
  // itself has to survive.
  const std::string close =
      "{\\rtf1 Clinic\\par {\\*\\bkmkstart Body}{\\*\\bkmkend Body}\\par end}";
  EXPECT_THAT(PagesOf(RunDocumentJob(
                  {.document = ToBytes(close), .body = ToBytes("{\\rtf1\\pard\\sa800 one}")})),
              HasSubstr("one\n\n"));
}

TEST(DocumentConverter, BeginsATemplateWhereTheLetterheadHasRoomForIt) {
  // Without a place for the body the template follows the letterhead on the same page. In the
  // second case the place stands in a new section, which begins a new page by default, hence the
  // form feed before "Dear".
  const std::pair<const char*, const char*> cases[] = {
      {"Clinic", "Clinic\nDear\nend\n\f"},
      {"Clinic\\par\\sect\\sectd {Body}\\par", "Clinic\n\fDear\nend\n\f"}};
  for (const auto& [letterhead, pages] : cases) {
    EXPECT_EQ(PagesOf(RunDocumentJob({.document = MakeTemplate("Dear\\par end"),
                                      .letterhead = MakeTemplate(letterhead)})),
              pages);
  }
}

TEST(DocumentConverter, FillsPlacesInTheOrderInWhichTheyStand) {
  // Such a mark covers no character at all. Several in a row share one position, so writing into
  // one could push its neighbours to the wrong side of the new text.
  const auto empty = [](const std::string& name) {
    return "{\\*\\bkmkstart " + name + "}{\\*\\bkmkend " + name + "}";
  };
  // The letter has a "Body" of its own besides the one of the letterhead: the letter goes into
  // that of the letterhead, and the findings go into that of the letter.
  const std::string letter = "{\\rtf1 one " + empty("A") + empty("B") + empty("C") + "\\par " +
                             empty("Body") + "\\par end}";
  // The texts are given as C, A, B on purpose. Their order in the job must not decide where they
  // land.
  std::string pages =
      PagesOf(RunDocumentJob({.document = ToBytes(letter),
                              .letterhead = MakeTemplate("Clinic\\par {Body}"),
                              .texts = {{{"C"}, "3"}, {{"A"}, "1"}, {{"B"}, "2"}},
                              .body = ToBytes("<html><body>Findings</body></html>")}));
  std::erase(pages, '\n');
  // "123" proves the order of the three marks. "Findings" between "one 123" and "end" proves that
  // it went to the letter's mark and not to that of the letterhead.
  EXPECT_EQ(pages, "Clinicone 123Findingsend\f");
}

// As a Mac inserts them.
TEST(DocumentConverter, ShowsPageNumbersInFormControlsAtTheirSide) {
  const auto letter = DecodeBase64(
      "UEsDBBQAAAAIAAAAIVh0JJxTuwAAAD4BAAATAAAAW0NvbnRlbnRfVHlwZXNdLnhtbJWQuQ7CMAyGX6XKiqgRAwNquw"
      "ArMPACVuq2EbkUuxxvT8o1sDHa//FZrk73SFzcnPVcq0EkrgFYD+SQyxDJZ6ULyaHkMfUQUZ+xJ1guFivQwQt5mcvU"
      "oZpqSx2OVordLa/ZBF+rRJZVsXkZJ1atMEZrNErW4eLbH8r8TShz8unhwUSeZYOCpjpcKCXTUnHEJHt0uQ6uIbXQBj"
      "26jCgn41+80HVG0zc/tcUUNDEb3ztbfhWHxn/ugOfbmgdQSwMEFAAAAAgAAAAhWFnf7VyFAAAA7wAAAAsAAABfcmVs"
      "cy8ucmVsc43PMQ4CIRAF0KsQDrCzsbAwQGVja7zABAaWuDAEMOrtpbBYjYXl/P/zklFnWrFHzm2JpYlHWnPTcum9HA"
      "CaXShhm7hQHo3nmrCPswYoaK8YCHbzvIe6NaRRW1OcnJYoxeVZ6B+YvY+WjmxviXL/4X8thow1UNfyztWBe8fTYCUY"
      "BR//mRdQSwMEFAAAAAgAAAAhWJ0IeVTpAAAAtAEAABEAAAB3b3JkL2RvY3VtZW50LnhtbHVRQW7DIBD8SsQDumkPPV"
      "jGkhVVvfqQDxBDjCWzoGVb7N8X7NRWVPXCMrOzM2KpU6V9/+UM8ml2E8YqSWGZQwUQe2ucii8+GMy9uyenOEMaIHnS"
      "gXxvYhxxcBO8nc/v4NSIoqlTdfN6KTVqfpSLR84ZBYX16KiUOylnOjqlKpEKUqBHIzL6brG3nqRgM3Mh7C/hFA05JV"
      "NzO40DSkHjYFfNIsWrgKaG3X7LmPTFqpLxuF2XYKS4meKzyQ/xiJHpmkObrv38KL2DeVb+Y2tQH6awvhaeNwD7XsJu"
      "xk2eKx3+M7rtEo5/an4AUEsBAhQDFAAAAAgAAAAhWHQknFO7AAAAPgEAABMAAAAAAAAAAAAAAIABAAAAAFtDb250ZW"
      "50X1R5cGVzXS54bWxQSwECFAMUAAAACAAAACFYWd/tXIUAAADvAAAACwAAAAAAAAAAAAAAgAHsAAAAX3JlbHMvLnJl"
      "bHNQSwECFAMUAAAACAAAACFYnQh5VOkAAAC0AQAAEQAAAAAAAAAAAAAAgAGaAQAAd29yZC9kb2N1bWVudC54bWxQSw"
      "UGAAAAAAMAAwC5AAAAsgIAAAAA");
  // The wide gap behind "end" shows that something stands farther to the right on the same line
  // instead of on a line of its own.
  EXPECT_THAT(PagesOf(RunDocumentJob({.document = Binary(letter.begin(), letter.end())})),
              StartsWith("end   "));
}

TEST(DocumentConverter, KeepsTextBoxesBesideOnlyLines) {
  // The text box is anchored to the very paragraph that holds the mark. Replacing that paragraph
  // as a whole would take the box with it.
  const std::string line =
      "{\\shp{\\*\\shpinst\\shpright3000\\shptop1000\\shpbottom1900\\shpbypara"
      "{\\sp{\\sn shapeType}{\\sv 202}}{\\shptxt Clinic\\par}}}"
      "{\\*\\bkmkstart Body}{\\*\\bkmkend Body}";
  EXPECT_THAT(PagesOf(RunDocumentJob({.document = ToBytes("{\\rtf1 " + line + "}"),
                                      .body = ToBytes("<html><body>Findings</body></html>")})),
              AllOf(HasSubstr("Findings"), HasSubstr("Clinic")));
  // The same line in the head of the page, where the mark is now filled with a text and not with a
  // body.
  const Binary head = ToBytes("{\\rtf1{\\header " + line + "\\par}end\\par}");
  // With the empty text only "Clinic" is really checked, as each string contains an empty one. It
  // shows that a line left without text keeps its box.
  for (const std::string text : {"North", ""}) {
    EXPECT_THAT(PagesOf(RunDocumentJob({.document = head, .texts = {{{"Body"}, text}}})),
                AllOf(HasSubstr(text), HasSubstr("Clinic")));
  }
}

TEST(DocumentConverter, FillsHeadsThatLaterSectionsRepeat) {
  // The second section has no head of its own and so repeats that of the first. Its page must
  // begin with the value, and the sample text may be left on neither page.
  const std::string pages = PagesOf(
      RunDocumentJob({.document = ToBytes("{\\rtf1{\\header {\\*\\bkmkstart A}Name{\\*\\bkmkend A}"
                                          "\\par}one\\sect\\sectd\\sbkpage two\\par}"),
                      .texts = {{{"A"}, "Doe"}}}));
  EXPECT_THAT(pages, AllOf(HasSubstr("\fDoe"), Not(HasSubstr("Name"))));
}

TEST(DocumentConverter, GivesPagesBehindADifferentFirstOneItsSize) {
  // With \titlepg the first page is laid out apart from the following ones, so setting the size
  // for one of them would leave the other as it was.
  const Binary letter = ToBytes("{\\rtf1\\titlepg{\\header\\pard Head\\par}one\\page two}");
  // Width and height are in inches: 5 x 72 = 360 and 8 x 72 = 576 points.
  const Binary pages = RunDocumentJob({.document = letter, .width = 5, .height = 8});
  // Asked for pages up to the second, pdfinfo prints a size for each page, which lets both be
  // compared.
  EXPECT_THAT(Ask("pdfinfo -l 2", pages), AllOf(HasSubstr("Page    1 size:  360 x 576 pts"),
                                                HasSubstr("Page    2 size:  360 x 576 pts")));
}

TEST(DocumentConverter, FillsTextBoxesInHeadsOfPagesThatOnlyTheFindingsMake) {
  // With \titlepg this head belongs to the pages after the first. The template itself has only one
  // page, so neither the head nor the box in it is shown until the findings add a second page.
  const std::string head =
      "\\titlepg{\\header\\pard x{\\shp{\\*\\shpinst\\shpright3000\\shpbottom900\\shpbypara"
      "{\\sp{\\sn shapeType}{\\sv 202}}{\\shptxt {\\*\\bkmkstart A}{\\*\\bkmkend A}\\par}}}\\par}";
  for (const std::string kind : {"rtf", "odt", "docx"}) {
    // Each round first saves the template in one format and then fills that copy, because each
    // format keeps heads and boxes in its own way.
    const Binary letter =
        RunDocumentJob({.document = ToBytes("{\\rtf1" + head + "one\\par}"), .extension = kind});
    std::string pages = PagesOf(RunDocumentJob(
        {.document = letter,
         .texts = {{{"A"}, "Doe"}},
         .body = ToBytes("<html><body><p style='page-break-before: always'>two</body></html>")}));
    // The box stands beside the line, which leaves a gap of unknown width in the text. Without
    // spaces and line ends only the order and the page break count.
    std::erase_if(pages, [](char each) { return each == ' ' || each == '\n'; });
    // Page one shows no head. Page two begins with "x" and the filled box, followed by the
    // finding.
    EXPECT_EQ(pages, "one\fxDoetwo\f") << kind;
  }
}

TEST(DocumentConverter, WritesFindingsWhereTheTemplateHasThemOrBelowIt) {
  // The letterhead's place takes the template in both cases. If the template has a place of its
  // own, the findings go there, before "end"; if not, they follow the template but still come
  // before "foot" of the letterhead.
  const std::pair<const char*, const char*> cases[] = {
      {"Dear\\par {Body}\\par end", "ClinicDearFindingsendfoot\f"},
      {"Dear\\par end", "ClinicDearendFindingsfoot\f"}};
  for (const auto& [letter, words] : cases) {
    std::string pages =
        PagesOf(RunDocumentJob({.document = MakeTemplate(letter),
                                .letterhead = MakeTemplate("Clinic\\par {Body}\\par foot"),
                                .body = ToBytes("<html><body>Findings</body></html>")}));
    std::erase(pages, '\n');
    EXPECT_EQ(pages, words);
  }
}

TEST(DocumentConverter, NumbersFindingsFromTheFirstOneOn) {
  // A title and a line end stand before the list. Neither may become a line of its own that takes
  // the first number or leaves "stone" without one.
  const Binary findings = ToBytes(
      "<html><head><title>CT</title></head><body>\n<ol><li>stone<li>cyst</ol></body></html>");
  // The place is a line of its own, the rest of a line that begins with a label, or a paragraph
  // with its own alignment, indent and line distance. The list must be numbered from 1 in all of
  // them.
  for (const char* place :
       {"{Body}", "Findings: {Body}", "\\pard\\qj\\li400\\sl276 {Body}\\par end"}) {
    EXPECT_THAT(PagesOf(RunDocumentJob({.document = MakeTemplate(place), .body = findings})),
                AllOf(HasSubstr("1. stone"), HasSubstr("2. cyst")))
        << place;
  }
}

TEST(DocumentConverter, FillsTablesAtTheBeginningOfSections) {
  const std::string table = "\\trowd\\cellx4000\\intbl {City}\\cell\\row\\pard ";
  // \sbknone lets the section go on where the last one ended, while the first kind begins a new
  // page. In both the table is the very first thing in the section.
  const std::string begins[] = {"\\sect\\sectd ", "\\sect\\sectd\\sbknone "};
  for (const std::string& section : begins) {
    // The second table stands behind ordinary text and has the same mark, so a mark shifted at the
    // beginning of the section shows up next to one that is not.
    std::string pages = PagesOf(RunDocumentJob(
        {.document = MakeTemplate("one\\par" + section + table + "end\\par " + table + "end\\par"),
         .texts = {{{"City"}, "Bonn"}}}));
    // Page ends are dropped as well, since the two kinds of section differ in them.
    std::erase_if(pages, [](char c) { return c == '\n' || c == '\f'; });
    EXPECT_EQ(pages, "oneBonnendBonnend") << section;
  }
}

TEST(DocumentConverter, ReadsAndWritesTheUsualFormats) {
  Binary document = ToBytes("<html><body>Gr&ouml;&szlig;e</body></html>");
  // Each result is the source of the next round, so a loss in one format is still seen at the end.
  // The job names only the format to write; what it reads has to be recognised by its bytes. Plain
  // text comes last because it would drop whatever the others still have to carry.
  for (const char* extension : {"docx", "rtf", "doc", "odt", "html", "txt"}) {
    document = RunDocumentJob({.document = document, .extension = extension});
  }
  EXPECT_THAT(ToText(document), HasSubstr("Größe"));
}

TEST(DocumentConverter, LeavesOutWhatIsStruckOut) {
  // Deleted and inserted words are both still in the file, each with its mark. Showing the deleted
  // one would turn the finding into "no a fracture".
  const Binary report = ToBytes("{\\rtf1 There is {\\deleted no }{\\revised a }fracture.\\par}");
  for (const char* extension : {"txt", "html"}) {
    // Text and HTML are checked apart from pages, as a format that can be edited might well keep
    // deleted words.
    EXPECT_THAT(ToText(RunDocumentJob({.document = report, .extension = extension})),
                HasSubstr("There is a fracture."));
  }
  EXPECT_THAT(PagesOf(RunDocumentJob({.document = report})), HasSubstr("There is a fracture."));
}

TEST(DocumentConverter, ShowsWhatWordHasChosen) {
  // The field holds its condition and, as \fldrslt, the result that was chosen last.
  const Binary letter = ToBytes(
      "{\\rtf1 {\\*\\bkmkstart A}Ann{\\*\\bkmkend A}: {\\field{\\*\\fldinst IF 1 = 1 \"no\" \"a\"}"
      "{\\fldrslt no}} fracture\\par}");
  // Without any values the letter is shown as it is, with the stored result of the field.
  EXPECT_THAT(PagesOf(RunDocumentJob({.document = letter})), HasSubstr("Ann: no fracture"));
  // A given value is enough to drop the stored result, even an empty one. Computing the field anew
  // would not pass either, because 1 = 1 chooses "no" again.
  EXPECT_THAT(PagesOf(RunDocumentJob({.document = letter, .texts = {{{"A"}, ""}}})),
              Not(HasSubstr("no")))
      << "it may have been about somebody else";
}

TEST(DocumentConverter, ShowsAllFindingsAlsoInARowThatRepeatsOnEachPage) {
  // A row in <thead> is repeated at the top of each page. If it is higher than a page, there is no
  // room left for its rest, so it must not be treated as a head then.
  const auto in_row = [](const std::string& text) {
    return ToBytes("<html><body><table width='600'><thead><tr><td>" + text +
                   "</td></tr></thead></table>end");
  };
  // The same 200 lines, once as plain text for the body and once as HTML that stands in the row
  // from the start.
  std::string findings, lines;
  for (int line = 1; line <= 200; ++line) {
    findings += "line" + std::to_string(line) + "\n";
    lines += "line" + std::to_string(line) + "<br>";
  }
  // In the first job the row is small until the findings are inserted, so its height can only be
  // judged afterwards. The anchor shows that a named place in HTML serves as a bookmark.
  for (const DocumentJob& job :
       {DocumentJob{.document = in_row("<a name='Body'></a>"), .body = ToBytes(findings)},
        DocumentJob{.document = in_row(lines)}}) {
    EXPECT_THAT(PagesOf(RunDocumentJob(job)), AllOf(HasSubstr("line200"), HasSubstr("end")));
  }
}

TEST(DocumentConverter, KeepsNothingOfSomebodyElseWhoseLetterHasBecomeATemplate) {
  // Filling keeps the marks, so the saved letter can be filled again. Now they cover Ann's data
  // instead of sample text.
  const Binary letter =
      RunDocumentJob({.document = MakeTemplate("For {Name}, allergies: {Allergies}, see {Place}"),
                      .texts = {{{"Name"}, "Ann"}, {{"Allergies"}, "iodine"}, {{"Place"}, "Bonn"}},
                      .extension = "docx"});
  // An empty value has to wipe out "iodine" rather than leave it alone. "Place" is given twice,
  // first empty and then with "Bonn", and the empty one must not win.
  EXPECT_THAT(PagesOf(RunDocumentJob({.document = letter,
                                      .texts = {{{"Allergies"}, ""},
                                                {{"Name"}, "Bob"},
                                                {{"Place"}, ""},
                                                {{"Place"}, "Bonn"}}})),
              HasSubstr("For Bob, allergies: , see Bonn"));
}

TEST(DocumentConverter, ShowsNoSignatureOfSomebodyElseWhoseLetterHasBecomeATemplate) {
  // The saved letter carries a picture 200 pixels wide within the mark, and its width identifies
  // it below.
  const Binary letter = RunDocumentJob({.document = MakeTemplate("by {SignatureImage}"),
                                        .images = {{"SignatureImage", Picture(200, 40)}},
                                        .extension = "docx"});
  // pdfimages writes "image" in the line of each picture, but not in its heading, so no match
  // means no picture at all.
  EXPECT_THAT(Ask("pdfimages -list",
                  RunDocumentJob({.document = letter, .texts = {{{"SignatureImage"}, ""}}})),
              Not(HasSubstr("image")));
  // Now the same mark gets an empty text and a new picture. The text must not remove the new
  // picture, only the old one may go.
  const std::string pictures =
      Ask("pdfimages -list", RunDocumentJob({.document = letter,
                                             .texts = {{{"SignatureImage"}, ""}},
                                             .images = {{"SignatureImage", Picture(100, 50)}}}));
  // The widths tell the pictures apart: 100 is the new one, 200 that of the first letter.
  EXPECT_THAT(pictures, AllOf(HasSubstr(" 100 "), Not(HasSubstr(" 200 "))));
}

TEST(DocumentConverter, KeepsAValueWithinAMarkWithoutOne) {
  // "Clinic" lies within "Place". Clearing the outer mark for its empty value would delete what
  // the inner one has to show, whichever of them is filled first.
  const Binary letter = ToBytes(
      "{\\rtf1 {\\*\\bkmkstart Place}at {\\*\\bkmkstart Clinic}City Clinic{\\*\\bkmkend Clinic}"
      "{\\*\\bkmkend Place}\\par}");
  EXPECT_THAT(PagesOf(RunDocumentJob(
                  {.document = letter, .texts = {{{"Place"}, ""}, {{"Clinic"}, "City Clinic"}}})),
              HasSubstr("City Clinic"));
}

TEST(DocumentConverter, KeepsParagraphsOfATemplateThatAMarkWithoutAValueCovers) {
  // An empty value clears a mark within a line, as with the allergies above. This mark covers two
  // paragraphs, and their words belong to the template, so both have to stay.
  const Binary letter = ToBytes(
      "{\\rtf1 {\\*\\bkmkstart Comments}Thank you\\par for coming.{\\*\\bkmkend Comments}\\par}");
  EXPECT_THAT(PagesOf(RunDocumentJob({.document = letter, .texts = {{{"Comments"}, ""}}})),
              HasSubstr("Thank you\nfor coming."));
}

TEST(DocumentConverter, NamesPagesAfterNobodyWhoseLetterTheirTemplateWas) {
  // The name stands in the properties of the file and also in a field that shows the title. The
  // properties must go, but computing the field after that would empty a line of the letter.
  const Binary letter = ToBytes(
      "{\\rtf1{\\info{\\title For John}{\\author Tom}}"
      "{\\field{\\*\\fldinst TITLE}{\\fldrslt For John}} Dear Ann\\par}");
  const Binary pages = RunDocumentJob({.document = letter});
  // pdfinfo prints the title and the author of the PDF, the properties that viewers show.
  EXPECT_THAT(Ask("pdfinfo", pages), AllOf(Not(HasSubstr("John")), Not(HasSubstr("Tom"))));
  EXPECT_THAT(PagesOf(pages), HasSubstr("For John Dear Ann")) << "as the letter says";
}

TEST(DocumentConverter, ReadsTextInAnyEncoding) {
  using namespace std::string_view_literals;
  // UTF-8 without and with a byte order mark, a single-byte encoding as text and as HTML, and
  // UTF-16. The lines end in all three usual ways. The views need their suffix since UTF-16
  // contains zero bytes, at which a plain C string would end. The "e" is written as \x65 because a
  // hexadecimal escape takes in all hex digits that follow it.
  for (const std::string_view text :
       {"Größe\r\nzwei"sv, "\xEF\xBB\xBFGröße\nzwei"sv, "Gr\xF6\xDF\x65\rzwei"sv,
        "<html><body>Gr\xF6\xDF\x65<br>zwei"sv,
        "\xFF\xFEG\0r\0\xF6\0\xDF\0e\0\n\0z\0w\0e\0i\0"sv}) {
    EXPECT_THAT(PagesOf(RunDocumentJob({.document = ToBytes(text)})), HasSubstr("Größe\nzwei"));
  }
}

TEST(DocumentConverter, ReadsPagesWhateverTheySayOfThemselves) {
  // A mere fragment, a page that claims windows-1252 but is UTF-8, and one whose claim is true.
  // The bytes have to decide, not the claim. The last literal is split so that its "e" does not
  // become part of the escape before it.
  for (const char* html : {"<p>Größe <b>3 mm</b></p>",
                           "<html><head><meta charset='windows-1252'></head><body>Größe 3 mm",
                           "<html><head><meta charset='windows-1252'></head><body>Gr\xF6\xDF"
                           "e 3 mm"}) {
    // Nothing may come before the text, and the line has to end right behind it, so neither tags
    // nor wrongly read characters can hide there.
    EXPECT_THAT(PagesOf(RunDocumentJob({.document = WholePage(ToBytes(html))})),
                StartsWith("Größe 3 mm\n"))
        << html;
  }
}

TEST(DocumentConverter, PutsALetterTogether) {
  // The class for single steps: a document is loaded, its marks are filled one after the other,
  // and it is then read or saved. The functions further down convert files or bytes in one go.
  TZRDocumentConverter letter, findings;
  findings.InitializeDocumentStream(
      ToBytes("<html><body><ul><li>Chest</ul><table><tr><td>Liver</td><td>12 cm</td></tr>"
              "<tr><td>Spleen, left</td><td>9 cm</td></tr></table></body></html>"));
  const TempFolder folder;
  std::string text =
      ToText(MakeTemplate("Dear {Name},\\par {Body}\\par {Amendment}\\par end\\par"));
  // MakeTemplate has no head of the page, so one is put before the first word. The checks below
  // use "Clinic" to tell whether heads are included.
  text.insert(text.find("Dear"), "{\\header Clinic\\par}");
  // The stream is a temporary and is closed at the end of this statement, so the file is complete
  // before it is read.
  std::ofstream(folder / "letter.rtf", std::ios::binary) << text;
  letter.InitializeDocumentFromFile(folder / "letter.rtf");
  EXPECT_TRUE(letter.CheckIfBookMarkExist("Body"));
  EXPECT_FALSE(letter.CheckIfBookMarkExist("Date"));
  letter.WriteToBookmarkForDocumentStream("Name", "Dr. House");
  // The text has to be in its mark before the next call, which looks for the word within it.
  letter.WriteToBookmarkForDocumentStream("Amendment", "ADDENDUM: no ADDENDUM");
  // The word occurs twice in the mark, and only the one at its beginning is replaced: "ADDENDUM:
  // no ADDENDUM" becomes "Signed addendum: no ADDENDUM".
  letter.UpdateAmendBeginForDocumentStream("Amendment", "ADDENDUM", "Signed addendum");
  // "end" is not in the mark "Name", only further down in the letter. The call must change
  // nothing, and the check below still finds "end".
  letter.UpdateAmendBeginForDocumentStream("Name", "end", "lost");
  letter.AddDocIntoBody(findings);
  // Columns are padded to the widest cell and two spaces: "Spleen, left" has 12 characters, so "12
  // cm" and "9 cm" both begin after 14. The text starts with "Dear" because the head is left out
  // here.
  EXPECT_THAT(
      letter.GetPlainTextBody(),
      AllOf(StartsWith("Dear Dr. House,\n- Chest\nLiver         12 cm\nSpleen, left  9 cm\n"),
            HasSubstr("Signed addendum: no ADDENDUM\nend")));
  // The head is part of the text only when asked for, and then it comes first.
  EXPECT_THAT(letter.SaveTextStream({.headers_and_footers = true}), StartsWith("Clinic\n"));

  // Nothing has created the folder "new" yet, so the conversion has to do it.
  ConvertDocument(kExportPdf, folder / "letter.rtf", folder / "new" / "letter.pdf");
  EXPECT_THAT(PagesOf(ToBytes(ReadWholeFile(folder / "new" / "letter.pdf"))), HasSubstr("Clinic"));
  // The working directory belongs to the whole process, so it is remembered here and set back
  // below. Later tests and the removal of the temporary folder should not meet a changed one.
  const std::filesystem::path here = std::filesystem::current_path();
  std::filesystem::current_path(folder / "new");
  // Both paths are relative to the folder just entered, and the text file is expected there
  // afterwards.
  ConvertDocument(kExportText, "../letter.rtf", "letter.txt");
  std::filesystem::current_path(here);
  EXPECT_THAT(ReadWholeFile(folder / "new" / "letter.txt"), HasSubstr("Dear"));
  // The last argument leaves out heads and feet, as the next check shows: the text is there,
  // "Clinic" is not.
  const Binary body = ConvertDocumentIntoStream(kExportWord, folder / "letter.rtf", true);
  EXPECT_THAT(PagesOf(ConvertStreamDocumentIntoStream(kExportPdf, body)),
              AllOf(HasSubstr("Dear"), Not(HasSubstr("Clinic"))));
  // An empty document is an error and not an empty page.
  EXPECT_THROW(ConvertStreamDocumentIntoStream(kExportPdf, {}), EDocumentConversion);
}

// Their bytes would be read as text.
TEST(DocumentConverter, LeavesPagesAsTheyAre) {
  const Binary pages = RunDocumentJob({.document = ToBytes("Findings")});
  // Pages asked for as pages come back byte by byte the same.
  EXPECT_EQ(ConvertStreamDocumentIntoStream(kExportPdf, pages), pages);
  // There is no way back from pages to text, and no way to write into their marks, so both are
  // refused with an exception instead of yielding rubbish.
  EXPECT_THROW(ConvertStreamDocumentIntoStream(kExportText, pages), EDocumentConversion);
  EXPECT_THROW(RunDocumentJob({.document = pages, .texts = {{{"Body"}, "Findings"}}}),
               EDocumentConversion);
}

TEST(DocumentConverter, ReplacesNothingBeyondABookmark) {
  // The word to be replaced stands in a cell right behind the mark, where a search that runs on
  // past the end of the mark would find it.
  const std::string table = "\\trowd\\cellx4000\\intbl ADDENDUM\\cell\\row\\pard ";
  const std::string pages =
      PagesOf(RunDocumentJob({.document = MakeTemplate("{Amendment}\\par " + table + "end\\par"),
                              .texts = {{{"Amendment"}, "none"}},
                              .replacements = {{"Amendment", "ADDENDUM", "Signed addendum"}}}));
  // The value and the cell must both be unchanged.
  EXPECT_THAT(pages, AllOf(HasSubstr("none\n"), HasSubstr("ADDENDUM\n")));
}

// The work of one user must not hold up another. Five long jobs of user 1 are started before a
// short one of user 2, which must not have to wait for all of them.
TEST(DocumentConverter, LetsUsersTakeTurns) {
  std::string book = "<html><body>";
  for (int i = 0; i < 3000; ++i) book += "<p>A line of a long book</p>";
  // The counter and the book are declared before the threads. std::jthread joins when it is
  // destroyed, so the threads end while what they refer to still exists.
  std::atomic<int> books = 0;
  std::vector<std::jthread> writer;
  for (int i = 0; i < 5; ++i) {
    writer.emplace_back([&] {
      RunDocumentJob({.user_id = 1, .document = ToBytes(book)});
      // Counted only after the job is done, so the number tells how many books went before the
      // short job.
      ++books;
    });
  }
  std::this_thread::sleep_for(std::chrono::milliseconds(50));  // they wait by now
  RunDocumentJob({.user_id = 2, .document = ToBytes("a line")});
  // Strictly by arrival, all five books would come first. Two leaves room for the one in progress
  // and one more that ends around the time of the short job.
  EXPECT_LE(books, 2);
}

TEST(DocumentConverter, RefusesWhatItCantRead) {
  const Binary text = ToBytes("text");
  // The signature of a ZIP file with no archive behind it, an unknown format to write, and the
  // signature of old Office files with damaged content. None of them may be taken for plain text.
  for (const DocumentJob& job :
       {DocumentJob{.document = ToBytes("PK\x03\x04 a spreadsheet, perhaps")},
        DocumentJob{.document = text, .extension = "exe"},
        DocumentJob{.document = ToBytes("\xD0\xCF\x11\xE0 damaged")}}) {
    EXPECT_THROW(RunDocumentJob(job), EDocumentConversion);
  }
  // A refused document must not spoil the jobs that come after it.
  EXPECT_THAT(PagesOf(RunDocumentJob({.document = text})), HasSubstr("text")) << "it goes on";
}

TEST(DocumentConverter, ShowsNothingFromOutside) {
  const TempFolder folder;
  const std::string secret = (folder / "secret.html").string();
  // Like the letter above, this file is closed at the end of the statement and can be read when
  // the jobs run.
  std::ofstream(secret) << "<html><body>secret</body></html>";
  // The first field has a stored result, the second has none, so there is nothing to show for it
  // but the file itself.
  const std::string fields =
      "{\\rtf1 before {\\field{\\*\\fldinst INCLUDETEXT \"" + secret +
      "\"}{\\fldrslt none}} after {\\field{\\*\\fldinst INCLUDETEXT \"/etc/passwd\"}}}";
  const std::string html =
      "<html><body>before <iframe src='file://" + secret +
      "'></iframe><object data='file:///etc/passwd'></object> after</body></html>";
  // The words around the references have to be there, so refusing the whole document would not
  // pass. "secret" is also part of the path, so the instruction of the field must not appear
  // either; "root:" would come from the password file.
  for (const std::string& document : {fields, html}) {
    EXPECT_THAT(PagesOf(RunDocumentJob({.document = ToBytes(document)})),
                AllOf(HasSubstr("before"), HasSubstr("after"), Not(HasSubstr("secret")),
                      Not(HasSubstr("root:"))));
  }
}

TEST(DocumentConverter, ComesBackWhenItDies) {
  const Binary text = ToBytes("text");
  // The first job makes sure that there is a running office to kill.
  RunDocumentJob({.document = text});
  const std::string children = "/proc/self/task/";
  int killed = 0;
  // Linux lists a child under the thread that started it, so the lists of all threads of this
  // process are read.
  for (const auto& task : std::filesystem::directory_iterator(children)) {
    std::ifstream list(task.path() / "children");
    // The signal can't be caught, so the child has no chance to clean up. Only signals that were
    // really sent are counted.
    for (pid_t child; list >> child;) killed += kill(child, SIGKILL) == 0;
  }
  // If no child was found, the last check would pass without proving anything.
  EXPECT_GT(killed, 0);
  EXPECT_THAT(PagesOf(RunDocumentJob({.document = text})), HasSubstr("text"));
}

TEST(ImagePdf, HasPagesOfTheirRealSize) {
  std::vector<PageResolution> pages;
  // A usual picture, a tiny one and a very long one. The expected sizes below come from one point
  // a pixel, that is 72 pixels an inch.
  Binary pictures[] = {Picture(300, 200), Picture(10, 20), Picture(20, 28800)};
  constexpr std::uint8_t kOneAnInch[] = {1, 0, 1, 0, 1};
  // In a JFIF header the unit of the density is at offset 13, followed by two bytes each for x and
  // y. The picture now claims one pixel an inch, which would make its page 300 x 72 = 21600 points
  // wide. The expected 300 x 200 shows that such a claim is not believed.
  std::memcpy(pictures[0].data() + 13, kOneAnInch, sizeof kOneAnInch);  // behind "JFIF"
  const Binary pdf = PicturesToPdf(pictures, &pages);
  const std::string info = Ask("pdfinfo -l 3", pdf);
  // 14400 points is the usual limit for the side of a PDF page. The picture of 28800 pixels is
  // therefore halved in both directions, from 20 x 28800 to 10 x 14400, and keeps its shape.
  EXPECT_THAT(info,
              AllOf(HasSubstr("Title:           Scanned Document"), HasSubstr("300 x 200 pts"),
                    HasSubstr("10 x 20 pts"), HasSubstr("10 x 14400 pts")));
  // One entry is reported for each picture, in addition to the PDF.
  EXPECT_EQ(pages.size(), 3u);
  const Binary no_picture = ToBytes("%PDF-1.4");
  // Bytes that are no picture raise an exception rather than make an empty page.
  EXPECT_THROW(PicturesToPdf({&no_picture, 1}), EInvalidPicture);
}

TEST(ClinicalDocument, IsShownWithoutItsTricks) {
  // Head and tail enclose the text of a section, so that each case below varies only that text or
  // what stands before the document.
  const std::string head =
      "<ClinicalDocument xmlns='urn:hl7-org:v3'><title>Summary</title>"
      "<recordTarget><patientRole><patient><administrativeGenderCode code='F'/></patient>"
      "</patientRole></recordTarget><component><structuredBody><component><section>"
      "<title>Allergies</title><text>";
  const std::string tail =
      "</text></section></component></structuredBody></component></ClinicalDocument>";
  // The text marked as deleted must not be shown. The escaped tag must stay escaped, or it would
  // turn into a real script in the page.
  const std::string page = ClinicalDocumentToHtml(
      ToBytes(head +
              "<content revised='delete'>Milk</content><table><tbody><tr><td>Nüsse</td></tr>"
              "</tbody></table>&lt;script&gt;" +
              tail),
      "CDA.xsl");
  EXPECT_THAT(page, AllOf(HasSubstr("<td>F</td>"), HasSubstr("Allergies"), HasSubstr("<td>N"),
                          Not(HasSubstr("Milk")), Not(HasSubstr("<script>"))));
  // The single byte FC is not valid UTF-8, and nothing declares another encoding. It has to be
  // read as "ü", so that both pages are equal.
  EXPECT_EQ(ClinicalDocumentToHtml(ToBytes(head + "N\xFCsse" + tail), "CDA.xsl"),
            ClinicalDocumentToHtml(ToBytes(head + "Nüsse" + tail), "CDA.xsl"))
      << "as older systems write it";
  // Here the encoding is declared and has to be obeyed: F8 is "ř" in ISO-8859-2 but "ø" in
  // ISO-8859-1, so the fallback used above would give a wrong name.
  const std::string page_of_czech = ClinicalDocumentToHtml(
      ToBytes("<?xml version='1.0' encoding='ISO-8859-2'?>" + head + "P\xF8\xEDjmen\xED" + tail),
      "CDA.xsl");
  EXPECT_EQ(page_of_czech, ClinicalDocumentToHtml(ToBytes(head + "Příjmení" + tail), "CDA.xsl"));
  // The entity refers to a file on this machine. The document has to be rejected as a whole, not
  // shown with the content of the file or with a gap.
  EXPECT_THROW(
      ClinicalDocumentToHtml(
          ToBytes("<!DOCTYPE x [<!ENTITY e SYSTEM 'file:///etc/passwd'>]>" + head + "&e;" + tail),
          "CDA.xsl"),
      EXMLError);
  // What is not XML at all raises the same exception, so callers need to handle only one kind.
  EXPECT_THROW(ClinicalDocumentToHtml(ToBytes("rubbish"), "CDA.xsl"), EXMLError);
  // The other kind of record goes through the same function and differs only in its stylesheet.
  const std::string record = ClinicalDocumentToHtml(
      ToBytes(
          "<ContinuityOfCareRecord xmlns='urn:astm-org:CCR'><Body><Alerts><Alert><Description>"
          "<Text>Peanuts</Text></Description></Alert></Alerts></Body></ContinuityOfCareRecord>"),
      "CCR.xsl");
  EXPECT_THAT(record, AllOf(HasSubstr("Alerts"), HasSubstr("Peanuts")));
}

}  // namespace
}  // namespace station
