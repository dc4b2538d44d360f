#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <map>
#include <string>
#include <vector>

#include "tests/dicomlib/images.h"
#include "tests/support/temp_folder.h"

namespace quennic {
namespace {

namespace fs = std::filesystem;

using Attributes = std::map<std::pair<uint16_t, uint16_t>, std::string>;

// Secondary Capture Image Storage.
constexpr const char* kImageClass = "1.2.840.10008.5.1.4.1.1.7";

// Each test begins with an empty folder and a new directory in it. After one image was added, the
// list holds its patient, study, series and image at the indices 0 to 3, which is what the fixed
// indices in the tests count on.
class FileSet : public testing::Test {
 protected:
  // Makes a file with these attributes besides those that every record needs, and adds it.
  bool add(const std::string& name, const Attributes& attributes) {
    const ObjectOwner object(DCMNewDDO());
    // The instance UID comes from the name without its first two letters: IM7 gets 1.4.7. Adding
    // the same name again therefore means the same instance, unless the test sets another UID.
    Attributes all{{{0x0008, 0x0016}, kImageClass}, {{0x0008, 0x0018}, "1.4." + name.substr(2)},
                   {{0x0008, 0x0060}, "OT"},        {{0x0010, 0x0010}, "Doe^Jane"},
                   {{0x0010, 0x0020}, "4711"},      {{0x0020, 0x000D}, "1.1"},
                   {{0x0020, 0x000E}, "1.2"}};
    // The test's values come after the defaults and win; an empty string blanks a default.
    for (const auto& [tag, value] : attributes) all[tag] = value;
    // The map is sorted by tag, so the character set (0008,0005) is set before the names.
    for (const auto& [tag, value] : all)
      DCMSetDICOMTagStr(DCMGetDICOMDataset(object.get()), tag.first, tag.second, value.c_str());
    return add(name, object);
  }

  bool add(const std::string& name, const ObjectOwner& object) {
    // The path tells where the file lies, the name what its record shall call it.
    const std::string path = (folder / name).string();
    EXPECT_TRUE(DCMSaveDDO(object.get(), path.c_str()));
    return DCMAddDicomDir(directory.get(), path.c_str(), name.c_str());
  }

  // One line for each record: its type and one of its attributes.
  std::vector<std::string> list(uint16_t group, uint16_t element) {
    struct Listing {
      uint16_t group, element;
      std::vector<std::string> lines;
    } listing{group, element, {}};
    // The callback is a plain function without captures, so the tag and the lines travel through
    // the user pointer.
    EXPECT_TRUE(DCMListDicomDir(
        directory.get(),
        [](int32_t type, _DcmFileFormatHnd* record, void* user) {
          auto& l = *static_cast<Listing*>(user);
          l.lines.push_back(std::to_string(type) + " " +
                            DCMGetDICOMTagStr(DCMGetDICOMDataset(record), l.group, l.element));
        },
        &listing));
    return listing.lines;
  }

  void reopen() {
    // Written first, since a change that was not written is lost with the old handle.
    EXPECT_TRUE(DCMWriteDicomDir(directory.get()));
    directory.reset(DCMNewDicomDir(folder.Path().c_str(), nullptr));
  }

  // The record of the only instance, or of its study, as it is stored.
  DcmItem* stored_record(const char* type) {
    reopen();
    // Read as an ordinary object, to see records that the listing may leave out. The item that is
    // returned belongs to this member and is good only until the next call.
    file.reset(DCMReadDDO((folder / "DICOMDIR").c_str(), -1));
    DcmItem* item = nullptr;
    // Goes through the Directory Record Sequence (0004,1220) and stops at the first record of the
    // wanted type (0004,1430). Behind the last item the pointer is null, which ends the loop and
    // is returned when nothing matched.
    for (uint32_t i = 0; (item = DCMGetDICOMTagSQ(DCMGetDICOMDataset(file.get()), 4, 0x1220, i));
         ++i)
      if (DCMGetDICOMTagStr(item, 4, 0x1430) == std::string(type)) break;
    return item;
  }

  // Must stand before the directory: members are destroyed in reverse order, so the directory is
  // closed while its folder still exists.
  station::TempFolder folder;
  DicomDirOwner directory{DCMNewDicomDir(folder.Path().c_str(), "TEST")};
  ObjectOwner file;
};

using Lines = std::vector<std::string>;

TEST_F(FileSet, ListsInstancesBelowTheirSeriesByNumber) {
  for (const auto& [name, number] :
       {std::pair{"IM1", "5"}, {"IM2", "1"}, {"IM3", "3"}, {"IM4", "3"}, {"IM5", ""}, {"IM6", "7"}})
    EXPECT_TRUE(add(name, {{{0x0020, 0x0013}, number}}));
  // This time IM3 has no instance number, yet it is to be listed once and keep its place.
  EXPECT_TRUE(add("IM3", Attributes{}));  // once more
  // By number this is none, 1, 3, 3, 5, 7. IM3 and IM4 share a number and stay in the order in
  // which they came. Only instances have a Referenced File ID (0004,1500), so the lines of their
  // parents are empty.
  const Lines expected{"10 ", "15 ", "14 ", "4 IM5", "4 IM2", "4 IM3", "4 IM4", "4 IM1", "4 IM6"};
  EXPECT_EQ(list(0x0004, 0x1500), expected);
  reopen();
  EXPECT_EQ(list(0x0004, 0x1500), expected);

  // What is added to a DICOMDIR that was read finds its place as well.
  EXPECT_TRUE(add("IM7", {{{0x0020, 0x0013}, "4"}}));
  EXPECT_TRUE(add("IM1", Attributes{}));
  // Number 4 goes between the 3 of IM4 and the 5 of IM1, which is index 7: behind three parents
  // and four images. IM1 was there before, so 3 parents and 7 images make 10.
  EXPECT_EQ(list(0x0004, 0x1500)[7], "4 IM7");
  EXPECT_EQ(list(0x0004, 0x1500).size(), 10u);
}

TEST_F(FileSet, TellsPatientsApartByIdOrElseByName) {
  add("IM1", Attributes{});
  // The same ID under another name is still the patient of IM1.
  add("IM2", {{{0x0010, 0x0010}, "Other^Name"}});
  add("IM3", {{{0x0010, 0x0020}, ""}});                          // the name of IM1
  add("IM4", {{{0x0010, 0x0020}, ""}, {{0x0010, 0x0010}, ""}});  // nobody
  add("IM5", {{{0x0010, 0x0020}, ""}, {{0x0010, 0x0010}, ""}});  // nobody else
  add("IM6", {{{0x0010, 0x0020}, "4712"}});
  // An issuer on one side only does not part two equal IDs, so IM7 joins IM6.
  add("IM7", {{{0x0010, 0x0020}, "4712"}, {{0x0010, 0x0021}, "Here"}});
  add("IM8", {{{0x0010, 0x0020}, "1"}, {{0x0010, 0x0021}, "Here"}, {{0x0010, 0x0010}, "A"}});
  // Two different issuers do part them: ID 1 from Here and ID 1 from Elsewhere are two patients.
  // IM10 then returns to the first of them.
  add("IM9", {{{0x0010, 0x0020}, "1"}, {{0x0010, 0x0021}, "Elsewhere"}, {{0x0010, 0x0010}, "B"}});
  add("IM10", {{{0x0010, 0x0020}, "1"}, {{0x0010, 0x0021}, "Here"}, {{0x0010, 0x0010}, "A"}});
  Lines patients;
  for (const std::string& line : list(0x0010, 0x0010))
    if (line.starts_with("10 ")) patients.push_back(line);
  // Ten files make six patients: IM1 to IM3, then IM4, IM5, IM6 with IM7, IM8 with IM10, and IM9.
  EXPECT_EQ(patients, (Lines{"10 Doe^Jane", "10 ", "10 ", "10 Doe^Jane", "10 A", "10 B"}));
}

// Each of its images would have a patient of its own.
TEST_F(FileSet, KnowsAPatientWhoseIdADeviceHasFilledUpWithAZero) {
  add("IM1", {{{0x0010, 0x0020}, "471"}});
  std::string bytes = station::ReadWholeFile(folder / "IM1");
  // DICOM fills odd values up to an even length, so 471 is stored with a space behind it.
  // Exchanging that one byte leaves all lengths in the file as they are.
  bytes.replace(bytes.find("471 "), 4, "471\0", 4);
  station::WriteWholeFile(folder / "IM1", bytes);
  EXPECT_TRUE(DCMAddDicomDir(directory.get(), (folder / "IM1").c_str(), "IM1"));
  // The ID with the zero has to match the one listed before; otherwise a second patient with
  // records of its own would appear.
  EXPECT_EQ(list(0x0010, 0x0020), (Lines{"10 471", "15 471", "14 471", "4 471"}));
}

// An exam is exported, corrected, and exported once more to the same folder.
TEST_F(FileSet, ListsNothingThatWasReplaced) {
  // A name with an umlaut is UTF-8 here and has to declare it; the plain names leave the character
  // set empty.
  const auto set_of = [](std::string_view name) {
    return name.find("ö") == name.npos ? "" : "ISO_IR 192";
  };
  const auto export_as = [&](const char* id, const char* name, const char* first,
                             const char* last) {
    // Each export works on a directory that was read from the disc, as a later session would.
    reopen();
    for (const auto& [file, uid] : {std::pair{"IM1", first}, {"IM2", last}})
      add(file, {{{0x0010, 0x0020}, id},
                 {{0x0010, 0x0010}, name},
                 {{0x0008, 0x0005}, set_of(name)},
                 {{0x0008, 0x0018}, uid}});
    // Five records give five names. The first three, of patient, study and series, are dropped
    // below; what remains are the names of both images and then the instance UIDs (0004,1511) of
    // all records. A record left over from an earlier export would make the result longer.
    Lines lines = list(0x0010, 0x0010);
    for (const std::string& line : list(0x0004, 0x1511)) lines.push_back(line);
    return std::vector(lines.begin() + 3, lines.end());
  };
  const auto expected = [](const std::string& name, const char* first, const char* last) {
    return Lines{"4 " + name, "4 " + name, "10 ", "15 ", "14 ", first, last};
  };
  export_as("4711", "Do^Jane", "1.4.1", "1.4.2");
  for (const char* name : {"Döe^Jane", "Doe^Jane"})
    EXPECT_EQ(export_as("4711", name, "1.4.1", "1.4.2"), expected(name, "4 1.4.1", "4 1.4.2"));
  // The same files now belong to another patient, so nothing of 4711 may remain.
  EXPECT_EQ(export_as("12", "Roe^Ann", "1.4.1", "1.4.2"),
            expected("Roe^Ann", "4 1.4.1", "4 1.4.2"));
  // IM1 now holds the instance that IM2 had, and IM2 a new one. Neither the old file name nor the
  // old UID may keep a record alive.
  EXPECT_EQ(export_as("12", "Roe^Ann", "1.4.2", "1.4.3"),
            expected("Roe^Ann", "4 1.4.2", "4 1.4.3"));
}

// As earlier versions did.
TEST_F(FileSet, ListsAFileOnceThatHadTwoPatients) {
  const Attributes right{{{0x0010, 0x0020}, "12"}, {{0x0008, 0x0018}, "1.4.9"}};
  add("IM1", right);
  add("IM2", {{{0x0008, 0x0018}, "1.4.8"}});
  reopen();
  std::string bytes = station::ReadWholeFile(folder / "DICOMDIR");
  // The record of IM2 now names the file and the instance of IM1. Both replacements have the
  // length of what they replace, so the offsets between the records stay right.
  bytes.replace(bytes.find("IM2"), 3, "IM1").replace(bytes.find("1.4.8"), 5, "1.4.9");
  station::WriteWholeFile(folder / "DICOMDIR", bytes);
  directory.reset(DCMNewDicomDir(folder.Path().c_str(), nullptr));
  // One file below two patients: twice a patient, study, series and image.
  EXPECT_EQ(list(0x0010, 0x0020).size(), 8u);
  // Adding the file for patient 12 has to remove its record below 4711, together with the parents
  // that this leaves empty.
  add("IM1", right);
  EXPECT_EQ(list(0x0010, 0x0020), (Lines{"10 12", "15 12", "14 12", "4 12"}));
  // The name IM3 is new, but the instance 1.4.9 is listed already; the UID alone has to lead to
  // the old record.
  add("IM3", {{{0x0010, 0x0020}, "15"}, {{0x0008, 0x0018}, "1.4.9"}});
  EXPECT_EQ(list(0x0010, 0x0020), (Lines{"10 15", "15 15", "14 15", "4 15"}))
      << "exported for another patient under another name";
}

TEST_F(FileSet, GivesEachKindItsRecord) {
  // listed is the type that the listing reports for the instance, or 0 when its record is stored
  // but not listed, as for RT PLAN and OVERLAY.
  struct Case {
    const char *sop_class, *record;
    int listed;
  };
  for (const Case& c : {Case{kImageClass, "IMAGE", 4},
                        {"1.2.840.10008.5.1.4.1.1.104.1", "IMAGE", 4},  // a PDF
                        {"1.2.840.10008.5.1.4.1.1.88.11", "SR DOCUMENT", 20},
                        {"1.2.840.10008.5.1.4.1.1.88.59", "KEY OBJECT DOC", 28},
                        {"1.2.840.10008.5.1.4.1.1.11.1", "PRESENTATION", 21},
                        {"1.2.840.10008.5.1.4.1.1.9.1.1", "WAVEFORM", 22},
                        {"1.2.999.424242.1.1.2", "PRIVATE", 12},
                        {"1.2.840.10008.5.1.4.1.1.481.5", "RT PLAN", 0},
                        {"1.2.840.10008.5.1.4.1.1.8", "OVERLAY", 0}}) {
    SCOPED_TRACE(c.record);
    // Without this the next kind would be added to the directory that stored_record() wrote for
    // the last one.
    fs::remove(folder / "DICOMDIR");
    directory.reset(DCMNewDicomDir(folder.Path().c_str(), nullptr));
    EXPECT_TRUE(add("IM1", {{{0x0008, 0x0016}, c.sop_class}}));
    // The second time has to find the record that is there, also for the kinds that are not
    // listed.
    EXPECT_TRUE(add("IM1", {{{0x0008, 0x0016}, c.sop_class}}));
    DcmItem* record = stored_record(c.record);
    ASSERT_TRUE(record);
    EXPECT_STREQ(DCMGetDICOMTagStr(record, 4, 0x1510), c.sop_class);
    // Only a private record has a Private Record UID (0004,1432).
    EXPECT_STREQ(DCMGetDICOMTagStr(record, 4, 0x1432),
                 c.listed == 12 ? "1.2.999.424242.1.1.4" : "");
    Lines types;
    // No record has a tag (0000,0000), so each line is just the type and a space.
    for (const std::string& line : list(0, 0)) types.push_back(line);
    Lines expected{"10 ", "15 "};
    // A private record lies directly below its study, without a series between them.
    if (c.listed != 12) expected.push_back("14 ");
    if (c.listed) expected.push_back(std::to_string(c.listed) + " ");
    EXPECT_EQ(types, expected);
  }
}

TEST_F(FileSet, GivesStudiesATime) {
  // The study date is empty and the study time absent; the series date (0008,0021) and the content
  // time (0008,0033) step in for them.
  add("IM1", {{{0x0008, 0x0020}, ""}, {{0x0008, 0x0021}, "20240105"}, {{0x0008, 0x0033}, "1230"}});
  DcmItem* study = stored_record("STUDY");
  EXPECT_STREQ(DCMGetDICOMTagStr(study, 8, 0x20), "20240105");
  EXPECT_STREQ(DCMGetDICOMTagStr(study, 8, 0x30), "1230");
  add("IM2", {{{0x0020, 0x000D}, "1.9"}});
  // IM2 has no date of any kind, and its study still gets one of eight characters. Index 4 is this
  // second study, behind the four records of IM1.
  EXPECT_EQ(list(8, 0x20)[4].size(), std::string("15 YYYYMMDD").size());
}

TEST_F(FileSet, TellsOfReportsWhoVerifiedThemLastAndTheirConcept) {
  const ObjectOwner object(DCMNewDDO());
  DcmItem* dataset = DCMGetDICOMDataset(object.get());
  TSRDocument_makeNewSR("4711", nullptr, nullptr, nullptr, object.get(), QUENNIC_REPORT_BASIC_TEXT);
  const ReportOwner report(TSRDocument_open(object.get(), true));
  TSRDocument_completeDocument(report.get(), "");
  // Verified twice; the record has to show the later time.
  for (const char* time : {"20240101120000", "20240102120000"})
    TSRDocument_verifyDocument(report.get(), "Doe^Jane", "", "", "", "Clinic", time);
  TSRDocumentTree* tree = TSRDocument_getDocumentTree(report.get());
  for (int32_t relationship :
       {QUENNIC_RELATIONSHIP_CONTAINS, QUENNIC_RELATIONSHIP_HAS_CONCEPT_MOD}) {
    // Back to the root each time, so that both items become its children and not one the child of
    // the other.
    TSRDocumentTree_goToRoot(tree);
    TSRDocumentTree_addContentItem(tree, relationship, QUENNIC_CONTENT_CODE, QUENNIC_ADD_BELOW);
  }
  TSRDocument_write(report.get(), object.get());
  // The document has both items, while its record is to take over the concept modifier alone.
  EXPECT_TRUE(DCMGetDICOMTagSQ(dataset, 0x0040, 0xA730, 1));
  EXPECT_TRUE(add("SR1", object));

  DcmItem* record = stored_record("SR DOCUMENT");
  EXPECT_STREQ(DCMGetDICOMTagStr(record, 0x0040, 0xA030), "20240102120000");
  EXPECT_STREQ(DCMGetDICOMTagStr(DCMGetDICOMTagSQ(record, 0x0040, 0xA043, 0), 8, 0x0104), "New");
  EXPECT_STREQ(DCMGetDICOMTagStr(DCMGetDICOMTagSQ(record, 0x0040, 0xA730, 0), 0x0040, 0xA010),
               "HAS CONCEPT MOD");
  EXPECT_FALSE(DCMGetDICOMTagSQ(record, 0x0040, 0xA730, 1));
}

TEST_F(FileSet, ShowsNamesWhateverTheirCharacterSet) {
  // Four letters of one byte each in ISO 8859-5. The listing gives them back as UTF-8, whatever
  // the file had.
  add("IM1", {{{0x0008, 0x0005}, "ISO_IR 144"}, {{0x0010, 0x0010}, "\xB8\xD2\xD0\xDD"}});
  add("IM2", {{{0x0010, 0x0020}, "4712"}, {{0x0020, 0x000D}, "1.9"}});
  reopen();
  EXPECT_EQ(list(0x0010, 0x0010)[3], "4 Иван");
  // Index 7 is the image of the second patient, behind the four records of the first and three
  // parents of its own. Its file declares no character set.
  EXPECT_EQ(list(0x0010, 0x0010)[7], "4 Doe^Jane");
}

TEST_F(FileSet, KnowsAPatientWhoseFilesDifferInTheirCharacterSet) {
  // The same issuer in Latin-1 and in UTF-8. Compared byte by byte the two would differ and make
  // two patients of one.
  for (const auto& [name, set, issuer] :
       {std::tuple{"IM1", "ISO_IR 100", "K\xF6ln"}, {"IM2", "ISO_IR 192", "K\xC3\xB6ln"}})
    EXPECT_TRUE(add(name, {{{0x0008, 0x0005}, set}, {{0x0010, 0x0021}, issuer}}));
  EXPECT_EQ(list(0x0010, 0x0021), (Lines{"10 Köln", "15 Köln", "14 Köln", "4 Köln", "4 Köln"}));
}

TEST_F(FileSet, WritesPathsTheWayOfDicom) {
  add("IM1", Attributes{});
  const std::string path = (folder / "IM1").string();
  // A drive or a server name falls away, small letters become capitals, and dots and hyphens are
  // dropped, so im0001.dcm becomes IM0001DCM. Empty parts and .. vanish as well, but .. does not
  // take the a-1 before it along.
  for (const auto& [written, id] :
       {std::pair{"C:\\DISC\\IMAGES\\im0001.dcm", "4 DISC\\IMAGES\\IM0001DCM"},
        {"\\\\SERVER\\SHARE\\DIR\\F.DCM", "4 SHARE\\DIR\\FDCM"},
        {"/disc//a-1/../b_2", "4 DISC\\A1\\B_2"}}) {
    // Nothing was written, so each round starts with an empty directory.
    directory.reset(DCMNewDicomDir(folder.Path().c_str(), nullptr));
    EXPECT_TRUE(DCMAddDicomDir(directory.get(), path.c_str(), written));
    EXPECT_EQ(list(0x0004, 0x1500).back(), id);
  }
  // Of three dots nothing is left that could name a file.
  EXPECT_FALSE(DCMAddDicomDir(directory.get(), path.c_str(), "..."));
}

// As Linux does with discs that have no other names than those of ISO 9660.
TEST_F(FileSet, IsFoundInSmallLetters) {
  fs::create_directory(folder / "IMAGES");
  add("IMAGES/IM1", Attributes{});
  EXPECT_TRUE(DCMWriteDicomDir(directory.get()));
  // The order matters: the file is renamed inside the folder that already has its new name.
  for (const auto& [from, to] :
       {std::pair{"DICOMDIR", "dicomdir"}, {"IMAGES", "Images"}, {"Images/IM1", "Images/im1"}})
    fs::rename(folder / from, folder / to);
  directory.reset(DCMNewDicomDir(folder.Path().c_str(), nullptr));
  // The image is listed under the name it has on the disc, not under the one in its record.
  ASSERT_EQ(list(0x0004, 0x1500), (Lines{"10 ", "15 ", "14 ", "4 Images\\im1"}));
  EXPECT_TRUE(DCMWriteDicomDir(directory.get()));
  EXPECT_FALSE(fs::exists(folder / "DICOMDIR")) << "it would stand beside the other one";
}

TEST_F(FileSet, FindsStudiesThatOnlyTheirFileTells) {
  // As if another maker had written the record: in place of its UID it names a file.
  add("IM1", {{{0x0020, 0x0010}, "IM1"}});
  EXPECT_TRUE(DCMWriteDicomDir(directory.get()));
  std::string content = station::ReadWholeFile(folder / "DICOMDIR");
  // Overwrites as many bytes as the new text has. Both texts are equally long, so nothing behind
  // them moves.
  const auto rename = [&](std::string_view from, std::string_view to) {
    const std::size_t place = content.find(from);
    ASSERT_NE(place, content.npos);
    content.replace(place, to.size(), to);
  };
  // The bytes are a little-endian tag with its representation: (0020,000D) UI becomes (0020,000C)
  // UI, and the record has no study UID any more.
  rename({"\x20\0\x0D\0UI", 6}, {"\x20\0\x0C\0UI", 6});  // Study Instance UID
  // The ID of the study was chosen to be IM1, so that it turns into the name of that file. The
  // literal is split because \x15CS would be read as a longer hexadecimal number.
  rename({"\x20\0\x10\0SH", 6}, {"\x04\0\0\x15"
                                 "CS",
                                 6});  // Study ID, Referenced File ID
  station::WriteWholeFile(folder / "DICOMDIR", content);
  directory.reset(DCMNewDicomDir(folder.Path().c_str(), nullptr));
  add("IM2", Attributes{});
  add("IM3", {{{0x0020, 0x000D}, "1.9"}});
  // IM2 shares study 1.1 with IM1 and has to land beside it, which takes a look into the file IM1.
  // IM3 opens a second study below the same patient.
  EXPECT_EQ(list(0, 0), (Lines{"10 ", "15 ", "14 ", "4 ", "4 ", "15 ", "14 ", "4 "}));
}

TEST_F(FileSet, IsNotLostWhenItCannotBeReadOrWritten) {
  EXPECT_FALSE(DCMNewDicomDir("", nullptr));
  EXPECT_FALSE(DCMNewDicomDir(nullptr, nullptr));
  add("IM1", Attributes{});
  reopen();
  add("IM2", Attributes{});
  // An unwritten change is forgotten.
  directory.reset(DCMNewDicomDir(folder.Path().c_str(), nullptr));
  // Only patient, study, series and IM1 were written.
  EXPECT_EQ(list(0, 0).size(), 4u);

  const std::string content = station::ReadWholeFile(folder / "DICOMDIR");
  station::WriteWholeFile(folder / "DICOMDIR", "no DICOM file");
  EXPECT_FALSE(DCMNewDicomDir(folder.Path().c_str(), nullptr));
  // A file that is no DICOMDIR is refused and stays as it is, not replaced by an empty directory.
  EXPECT_EQ(station::ReadWholeFile(folder / "DICOMDIR"), "no DICOM file");

  const DicomDirOwner nowhere(DCMNewDicomDir((folder / "missing").c_str(), nullptr));
  EXPECT_FALSE(DCMWriteDicomDir(nowhere.get()));
  EXPECT_FALSE(DCMAddDicomDir(directory.get(), (folder / "missing").c_str(), "IM9"));
}

TEST_F(FileSet, IsSharedWithDcmtk) {
  // Runs in the folder of the file set and returns 0 on success. It needs DCMTK's command-line
  // tools on the path; their output is thrown away.
  const auto run = [&](const std::string& command) {
    return std::system(
        ("cd " + folder.Path().string() + " && (" + command + ") >/dev/null 2>&1").c_str());
  };
  const Image image;
  for (int i = 1; i <= 3; ++i) {
    const ObjectOwner object = image.holding(image.counting());
    DcmItem* dataset = DCMGetDICOMDataset(object.get());
    const std::string number = std::to_string(i);
    DCMSetDICOMTagStr(dataset, 0x0008, 0x0018, ("1.4." + number).c_str());
    DCMSetDICOMTagStr(dataset, 0x0008, 0x0060, "OT");
    DCMSetDICOMTagStr(dataset, 0x0010, 0x0020, "4711");
    DCMSetDICOMTagStr(dataset, 0x0020, 0x000D, "1.1");
    DCMSetDICOMTagStr(dataset, 0x0020, 0x000E, "1.2");
    DCMSetDICOMTagStr(dataset, 0x0020, 0x0013, number.c_str());
    EXPECT_TRUE(add("IM" + number, object));
  }
  const Lines ours = list(0x0004, 0x1500);
  EXPECT_TRUE(DCMWriteDicomDir(directory.get()));
  // The status is that of the last command, so grep has to find the class of a DICOMDIR in the
  // dump.
  EXPECT_EQ(run("dcmftest DICOMDIR && dcmdump DICOMDIR | grep =MediaStorageDirectoryStorage"), 0);

  // DCMTK adds a file to ours, and makes one that we read.
  fs::copy(folder / "IM3", folder / "IM4");
  // IM4 is a copy of IM3, so it first gets an instance UID of its own; -nb keeps dcmodify from
  // leaving a backup file. Then +A adds it to the existing DICOMDIR, where it makes one record
  // more.
  EXPECT_EQ(run("dcmodify -nb -gin IM4 && dcmmkdir +I +A IM4"), 0);
  directory.reset(DCMNewDicomDir(folder.Path().c_str(), nullptr));
  EXPECT_EQ(list(0x0004, 0x1500).size(), ours.size() + 1);
  fs::remove(folder / "DICOMDIR");
  EXPECT_EQ(run("dcmmkdir +I IM1 IM2 IM3"), 0);
  directory.reset(DCMNewDicomDir(folder.Path().c_str(), nullptr));
  // The directory that DCMTK made from the same three files has to list exactly like ours.
  EXPECT_EQ(list(0x0004, 0x1500), ours);
}

TEST(FileSetId, HasOnlyWhatDicomAllows) {
  // Capitals, digits, spaces and underscores, 16 characters at most: the third has 16, and the one
  // with a Q below has 17.
  for (const char* id : {"STUDY_2024", "A B", "ABCDEFGHIJKLMNOP"})
    EXPECT_TRUE(DCMIsValidFileset(id));
  for (const char* id : {"study", "A\\B", "ABCDEFGHIJKLMNOPQ", "", "Ä"})
    EXPECT_FALSE(DCMIsValidFileset(id)) << id;
  EXPECT_FALSE(DCMIsValidFileset(nullptr));
}

TEST(Object, IsFitForAFileSetWithWhatItsRecordsNeed) {
  // changed is laid over a complete set of attributes; the value - means that the attribute is
  // left out altogether.
  struct Case {
    const char* sop_class;
    Attributes changed;
    bool is_fit;
  };
  // A name may be empty but not absent, while the ID and the modality need a value. An overlay
  // becomes fit through its number (0020,0022).
  const Case cases[] = {
      {"1.2.840.10008.5.1.4.1.1.2", {}, true},
      {"1.2.840.10008.5.1.4.1.1.2", {{{0x0010, 0x0010}, ""}}, true},
      {"1.2.840.10008.5.1.4.1.1.2", {{{0x0010, 0x0010}, "-"}}, false},  // removed
      {"1.2.840.10008.5.1.4.1.1.2", {{{0x0010, 0x0020}, ""}}, false},
      {"1.2.840.10008.5.1.4.1.1.2", {{{0x0008, 0x0060}, ""}}, false},
      {"1.2.840.10008.5.1.4.1.1.11.1", {}, true},
      {"1.2.840.10008.5.1.4.1.1.88.59", {}, false},  // key objects
      {"1.2.840.10008.5.1.4.1.1.104.1", {}, false},  // a PDF
      {"1.2.840.10008.5.1.4.1.1.8", {}, false},      // an overlay
      {"1.2.840.10008.5.1.4.1.1.8", {{{0x0020, 0x0022}, "1"}}, true},
      {"1.2.999.424242.1.1.2", {}, false},  // a word-processor report
      {"1.2.999.424242.1.1.2", {{{0x3013, 0x0010}, "CREATOR"}}, true},
      {"", {}, false},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.sop_class);
    const ObjectOwner object(DCMNewDDO());
    DcmItem* dataset = DCMGetDICOMDataset(object.get());
    Attributes all{{{0x0008, 0x0016}, c.sop_class}, {{0x0008, 0x0060}, "CT"},
                   {{0x0010, 0x0010}, "Doe"},       {{0x0010, 0x0020}, "4711"},
                   {{0x0020, 0x000D}, "1.1"},       {{0x0020, 0x000E}, "1.2"}};
    for (const auto& [tag, value] : c.changed) all[tag] = value;
    for (const auto& [tag, value] : all)
      if (value != "-") DCMSetDICOMTagStr(dataset, tag.first, tag.second, value.c_str());
    EXPECT_EQ(DCMIsValidImage(object.get()), c.is_fit);
    EXPECT_FALSE(DCMIsValidPart10Image(object.get()));  // has no meta header yet
    // As soon as the meta header names the class, both checks have to agree.
    DCMSetMetaInfoTagStr(DCMGetMetaInfo(object.get()), 0x0002, 0x0002, c.sop_class);
    EXPECT_EQ(DCMIsValidPart10Image(object.get()), c.is_fit);
  }
  EXPECT_FALSE(DCMIsValidImage(nullptr));
}

}  // namespace
}  // namespace quennic
