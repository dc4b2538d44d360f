/*
 * Checks DICOM objects through their public interface, from single attributes and codes to
 * headers, storage, frames, slice planes, mammograms and overlays. Typically a dataset is built in
 * memory for a SOP class, written through raw tags or typed attributes, and read back through the
 * other of the two, so that a rule on either side shows. What is decided at creation, such as the
 * concrete type, is tested by creating an object anew from the same File. The logger and the file
 * system with its volumes are global, so the tests that set them up also reset them before they
 * end.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <span>
#include <vector>

#include "data/dicomtypes/dicom_errors.h"
#include "data/storage/dicom_file_system.h"
#include "dicom/companions.h"
#include "dicom/factory.h"
#include "dicom/image/mammography.h"
#include "dicom/object_header.h"
#include "dicom/parent_info_object.h"
#include "foundation/files.h"
#include "foundation/singleton_logger.h"
#include "tests/support/ct_image.h"

namespace station {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Plain CT keeps one set of attributes for the whole image, while the enhanced class below keeps
// them in functional groups that are shared or belong to one frame.
constexpr const char* kCT = "1.2.840.10008.5.1.4.1.1.2";
constexpr const char* kEnhancedCT = "1.2.840.10008.5.1.4.1.1.2.1";

// Image must be the type the factory makes for sop_class, or a base of it, because a failed cast
// yields null and the next line dereferences it. The object returned is a second one on the File
// of the first.
template <class Image = TZRDicomImage>
std::shared_ptr<Image> MakeImage(const char* sop_class, int frames = 1) {
  auto image = std::dynamic_pointer_cast<Image>(CreateEmptyDicomObject(sop_class));
  image->ImageAttribute.SetTagInt({0x0028, 0x0008}, frames);
  // The number of frames counts from the opening.
  return std::dynamic_pointer_cast<Image>(CreateDicomObject(image->File()));
}

// Goes through the rules between a typed attribute and its element: clean-up of text, units,
// several values, private blocks, codes and numbers that cannot be read.
TEST(Attribute, ReadsAndWritesByItsRules) {
  auto object = CreateEmptyDicomObject(kCT);
  auto& patient = object->PatientAttribute;
  // Outer blanks go and letters become capitals, but the blank inside stays: " ab 1 " is read as
  // "AB 1".
  patient.SetTagStr({0x0010, 0x0020}, " ab 1 ");
  EXPECT_EQ(patient.PatientID(), "AB 1");
  // The attribute counts in centimetres and the element in metres, so 180 is stored as "1.8".
  patient.PatientsSize = 180;
  EXPECT_EQ(patient.GetTagStr({0x0010, 0x1020}), "1.8");
  // 1.13 has no exact binary form, so this value shows whether the way from metres back to
  // centimetres yields 113 again.
  patient.PatientsSize = 113;
  EXPECT_EQ(patient.PatientsSize(), 113);
  // Seven significant digits are kept: 72.456789 becomes "72.45679".
  patient.PatientsWeight = 72.456789;
  EXPECT_EQ(patient.GetTagStr({0x0010, 0x1030}), "72.45679");
  // The empty value in the middle has to keep its place, or "3" would move up to second.
  patient.PatientsTelephoneNumbers = {"1", "", "3"};
  EXPECT_THAT(patient.PatientsTelephoneNumbers(), ElementsAre("1", "", "3"));
  // A backslash parts the values of an element. Assigning to the single-valued attribute replaces
  // the first value and leaves B and C behind it.
  patient.SetTagStr({0x0010, 0x1000}, "A\\B\\C");
  patient.OtherPatientIDs = "D";
  EXPECT_EQ(patient.GetTagStr({0x0010, 0x1000}), "D\\B\\C");

  // Race lies in a private block of group 3129, and writing it also enters the creator in
  // (3129,0010). Once another creator holds that block, its contents must no longer be read as a
  // race.
  patient.Race = "unknown";
  EXPECT_EQ(patient.GetTagStr({0x3129, 0x0010}), "Tolvane Race Identifier");
  patient.SetTagStr({0x3129, 0x0010}, "Somebody else");
  EXPECT_EQ(patient.Race(), "");

  EXPECT_EQ(patient.PatientsPrimaryLanguage(), "");
  EXPECT_FALSE(patient.TagExists({0x0010, 0x0101})) << "reading creates nothing";
  patient.PatientsPrimaryLanguage = "de";
  EXPECT_EQ(patient.PatientsPrimaryLanguage(), "de");
  // Clearing the language may not leave an empty Code Value, (0008,0100), in the item.
  patient.PatientsPrimaryLanguage = "";
  EXPECT_FALSE(TDicomInfo(object->File(), patient.GetTagSQ({0x0010, 0x0101})).TagExists({8, 0x100}))
      << "a code must not be empty";
  // Writing the code that is already there keeps its meaning and scheme. A different code drops
  // both, as "de" would otherwise still be called "English".
  const CodedEntry english{"en", "English", "RFC5646"};
  WriteCode(patient, {0x0010, 0x0101}, english);
  patient.PatientsPrimaryLanguage = "en";
  EXPECT_EQ(ReadCode(patient, {0x0010, 0x0101}), english);
  patient.PatientsPrimaryLanguage = "de";
  EXPECT_EQ(ReadCode(patient, {0x0010, 0x0101}), (CodedEntry{.Code = "de"}));

  // A negative size, one that is no number and one beyond the range of a double (1e400) are read
  // as 0, the same as no size.
  for (const char* size : {"-1", "nan", "1e400"}) {
    patient.SetTagStr({0x0010, 0x1020}, size);
    EXPECT_EQ(patient.PatientsSize(), 0) << size;
  }
  // An integer may carry a sign, a bare point or zero decimals. A true fraction is not cut to 1
  // but gives 0, and so do two values in one element.
  for (const auto& [text, number] :
       {std::pair("+12", 12), {"12.0", 12}, {"-3.", -3}, {"100", 100}, {"1.5", 0}, {"1\\2", 0}}) {
    patient.SetTagStr({0x0020, 0x0013}, text);
    EXPECT_EQ(patient.GetTagIS({0x0020, 0x0013}), number) << text;
  }
}

// RemoveCompanions compares the text still in the dataset with the one about to replace it, and
// removes the neighbouring element when the two differ in substance. Case, further name
// components, the old dotted form of a date and what lies beyond 64 characters do not count as
// differences.
TEST(Attribute, LeavesNothingBesideItThatIsWrongNow) {
  // The former text has 72 characters and the new one its first 64, which must pass as the same
  // text.
  const std::string stored(64, 'A'), longer = stored + "AND MORE";
  const struct {
    DcmTagKey text, beside;
    const char *former, *same, *other;
  } cases[] = {
      {{0x0008, 0x0090}, {0x0008, 0x0094}, "HOUSE^GREG", "House^Greg^X^Dr", "HOUSE^ANN"},
      {{0x0008, 0x1048}, {0x0008, 0x1049}, "A^B\\C^D", "A^B\\C^D^^Dr", "A^B"},
      {{0x0008, 0x0080}, {0x0008, 0x0081}, "Clinic A", "CLINIC A", ""},
      {{0x0008, 0x103E}, {0x0008, 0x103F}, longer.c_str(), stored.c_str(), "Knee"},
      {{0x0010, 0x0030}, {0x0010, 0x1010}, "1980.01.02", "19800102", "19500102"},
      {{0x0010, 0x0030}, {0x0010, 0x1010}, "", "19800102", nullptr},
  };
  for (const auto& c : cases) {
    const auto object = CreateEmptyDicomObject(kCT);
    TDicomInfo& info = object->DicomInfo();
    // The former text has to be in place before the call, since it is what the new one is compared
    // with.
    info.SetTagStr(c.text, c.former);
    info.SetTagStr(c.beside, "1");
    RemoveCompanions(info, c.text, c.same);
    EXPECT_TRUE(info.TagExists(c.beside)) << c.same;
    // With no former birth date there is nothing the new one could contradict, so that row has no
    // differing text and ends here.
    if (!c.other) continue;
    RemoveCompanions(info, c.text, c.other);
    EXPECT_FALSE(info.TagExists(c.beside)) << c.former;
  }
}

TEST(Attribute, TheLogNamesWhatPeopleWroteButDoesNotShowIt) {
  auto& logger = TZRSingletonLogger::GetInstance();
  std::string heard;
  // The logger outlives this test while the callback refers to a local string, so the callback
  // must be taken off again at the end. The line arrives as a view and is copied to be looked at
  // later.
  logger.SetOnAfterLogMessage([&](std::string_view line) { heard = line; });
  const struct {
    const char* what;
    DcmTagKey tag;
    const char* value;
    bool is_shown;
  } cases[] = {
      {"study", {0x0020, 0x000D}, "1.2.840.1", true},
      {"modality", {0x0008, 0x0060}, "CT", true},
      {"birth date", {0x0010, 0x0030}, "19800102", false},
      {"reason", {0x0032, 0x1030}, "Fracture", false},
      {"comments on the study", {0x0032, 0x4000}, "Is pregnant", false},
      {"comments on the visit", {0x0038, 0x4000}, "Is deaf", false},
      {"referring physician", {0x0008, 0x0090}, "House^Greg", false},
  };
  const auto object = CreateEmptyDicomObject(kCT);
  for (const auto& [what, tag, value, is_shown] : cases) {
    object->DicomInfo().SetTagStr(tag, value);
    // Without this check a logger that said nothing would pass for one that hides the value.
    EXPECT_THAT(heard, HasSubstr("SetTagStr")) << what;
    EXPECT_EQ(heard.find(value) != heard.npos, is_shown) << what << ": " << heard;
  }
  // Reached even after failed expectations, since EXPECT macros do not leave the function.
  logger.SetOnAfterLogMessage(nullptr);
}

// A decimal string holds at most 16 characters, sign, point and exponent included. For -1e200 / 3
// the sign and "e+199" take six of them, which leaves ten for the digits and the point, still
// enough for a relative error below 1e-7.
TEST(Attribute, NumbersFitTheirElement) {
  for (const double value : {0.1, 1234567.890123456, -0.0001234567890123456, -1.23456789012345e-7,
                             1.23456789012345e15, -1e200 / 3}) {
    const std::string text = FormatDicomDS(value);
    EXPECT_LE(text.size(), 16u) << text;
    EXPECT_NEAR(std::stod(text) / value, 1, 1e-7) << text;
  }
}

// A code is replaced as a whole: the second one has no meaning of its own and must not inherit
// "Chest". An empty entry removes the sequence itself.
TEST(Code, TakesTheOldMeaningWithIt) {
  auto image = MakeImage(kCT);
  auto& attribute = image->ImageAttribute;
  attribute.SetAnatomy(attribute.kAnatomicRegion, {"T-D3000", "Chest", "SRT"});
  attribute.SetAnatomy(attribute.kAnatomicRegion, {"T-D4000", "", "SRT"});
  EXPECT_EQ(attribute.Anatomy(attribute.kAnatomicRegion), (CodedEntry{"T-D4000", "", "SRT"}));
  attribute.SetAnatomy(attribute.kAnatomicRegion, {});
  EXPECT_FALSE(attribute.TagExists(attribute.kAnatomicRegion));
}

// A modifier is found in the item of the region it modifies as well as next to the region in the
// dataset.
TEST(Code, ModifiersLieWithinOrBesideWhatTheyModify) {
  auto image = MakeImage(kCT);
  auto& attribute = image->ImageAttribute;
  const DcmTagKey region = attribute.kAnatomicRegion, modifier = attribute.kAnatomicRegionModifier;
  attribute.SetAnatomy(region, {"T-D9200", "Knee", "SRT"});
  attribute.SetAnatomy(modifier, {"G-A100", "Right", "SRT"});
  EXPECT_EQ(attribute.Anatomy(modifier).Code, "G-A100");

  // The first modifier has to go, or the one written into the region's item below could not be
  // told from it.
  attribute.SetAnatomy(modifier, {});
  TDicomInfo knee(image->File(), attribute.GetTagSQ(region));
  WriteCode(knee, modifier, {"G-A101", "Left", "SRT"});
  EXPECT_EQ(attribute.Anatomy(modifier).Code, "G-A101");
  // An existing modifier inside the region is changed where it lies. A second one beside the
  // region would leave two that contradict each other.
  attribute.SetAnatomy(modifier, {"G-A100", "Right", "SRT"});
  EXPECT_EQ(ReadCode(knee, modifier).Code, "G-A100");
  EXPECT_FALSE(attribute.TagExists(modifier));
}

// Writing a value that is already there is no change, and neither is writing an empty text or a
// zero weight where nothing is stated. Such writes must not create the element either.
TEST(Attribute, OnlyChangesAreNoted) {
  auto object = CreateEmptyDicomObject(kCT);
  object->StudyAttribute.StudyDescription = "Chest";
  // Included because Race lies in a private block, where the comparison has to find the old value
  // through its creator.
  object->PatientAttribute.Race = "unknown";
  EXPECT_TRUE(object->IsModified());
  object->SetAsOld();
  object->StudyAttribute.StudyDescription = "Chest";
  object->PatientAttribute.Race = "unknown";
  object->PatientAttribute.PatientComments = "";
  object->PatientAttribute.PatientsWeight = 0;
  EXPECT_FALSE(object->IsModified());
  EXPECT_FALSE(object->DicomInfo().TagExists({0x0010, 0x4000}));
}

// Entries are parted by "~" and their components by "^". The entry with the use PRN is the
// patient's own, so reading, clearing and setting the address concern that one and leave the NET
// entry untouched.
TEST(Patient, FindsTheOwnAddressAmongOthers) {
  auto object = CreateEmptyDicomObject(kCT);
  auto& patient = object->PatientAttribute;
  patient.PatientsTelecomInfo = "^NET^Internet^work@x.org~^PRN^Internet^Ann@x.org";
  EXPECT_EQ(patient.PatientsPersonalEmail(), "ann@x.org");
  // The separator goes with the entry, so no "~" stays behind at the end.
  patient.SetPatientsPersonalEmail("");
  EXPECT_EQ(patient.PatientsTelecomInfo(), "^NET^Internet^work@x.org");
  patient.SetPatientsPersonalEmail("b@x.org");
  EXPECT_EQ(patient.PatientsTelecomInfo(), "^NET^Internet^work@x.org~^PRN^Internet^b@x.org");
}

TEST(Study, AddsACodeOnce) {
  auto object = CreateEmptyDicomObject(kCT);
  auto& codes = object->StudyAttribute.DiagnosisCodeSeq;
  // The code is cut from 20 to 16 characters when stored. The second Add must therefore recognise
  // the full code in the shortened one, or the same diagnosis would be entered twice.
  codes.Add({"12345678901234567890", "Long", "I10"});
  codes.Add({"12345678901234567890", "Long", "I10"});
  EXPECT_THAT(codes.Items(), ElementsAre(CodedEntry{"1234567890123456", "Long", "I10"}));
  // Its 24 characters, unlike the 20 of the diagnosis above, must come through whole, and they
  // must survive being written to bytes and read again.
  const CodedEntry procedure{"MRI SHOULDER WO CONTRAST", "Shoulder", "99PRACTICE"};
  object->StudyAttribute.ProcedureCodeSeq.Add(procedure);
  EXPECT_THAT(ReadDicomObject(object->ToBytes())->StudyAttribute.ProcedureCodeSeq.Items(),
              ElementsAre(procedure));
}

// CopyDBAttribute also takes over the character set. Texts already in the object are encoded in
// the former one, so they must remain readable after the switch, even when the new set lacks their
// letters.
TEST(Instance, KeepsItsTextsInTheCharacterSetOfAnother) {
  auto written = CreateEmptyDicomObject(kCT), source = CreateEmptyDicomObject(kCT);
  written->SeriesObjectAttribute.SpecificCharacterSet = "ISO_IR 100";
  written->PatientAttribute.PatientsName = "Müller";
  const std::vector<std::byte> bytes = written->ToBytes();
  for (const char* set : {"GB18030", "ISO_IR 144"}) {  // the second has no umlauts
    // Read afresh for each set, so that both cases start from the Latin-1 text and not from the
    // outcome of the case before.
    const auto object = ReadDicomObject(bytes);
    source->SeriesObjectAttribute.SpecificCharacterSet = set;
    object->SeriesObjectAttribute.CopyDBAttribute(source->SeriesObjectAttribute);
    EXPECT_EQ(object->PatientAttribute.PatientsName(), "Müller") << set;
  }
}

// As front ends do that write the files themselves.
TEST(Header, ComesBackCorrectedIntoItsObject) {
  // The size reappears below as the 16 rows that the header must still state without any pixels.
  const CTImage image{.Size = 16};
  const auto object = image.Make();
  object->StudyAttribute.StudyDescription = "Knee";
  const std::vector<std::byte> stripped = StripDicomObjectHeader(*object);
  const auto header = ReadDicomObject(std::span(stripped));
  EXPECT_FALSE(header->DicomInfo().TagExists({0x7FE0, 0x0010}));
  EXPECT_EQ(header->SeriesObjectAttribute.SOPInstanceUID(), image.SOPInstanceUID());
  EXPECT_EQ(header->DicomInfo().GetTagUint16({0x0028, 0x0010}), 16);

  // These stand for corrections made in the header while the object with the pixels waited:
  // another description, and another patient altogether.
  header->StudyAttribute.StudyDescription = "Shoulder";
  header->PatientAttribute.PatientID = "P2";
  header->PatientAttribute.OtherPatientIDs = "D";
  // Assigning "D" alone would replace the first value and give "D\B". As the patient ID differs
  // too, the merge must take the element as a whole and not leave B, a number of the former
  // patient.
  object->PatientAttribute.SetTagStr({0x0010, 0x1000}, "A\\B");
  MergeDicomObjectHeader(*object, header->ToBytes(), "\\A\\1.dcm");
  EXPECT_EQ(object->StudyAttribute.StudyDescription(), "Shoulder");
  EXPECT_EQ(object->PatientAttribute.GetTagStr({0x0010, 0x1000}), "D") << "another patient's";
  EXPECT_EQ(object->SeriesObjectAttribute.FileName(), "\\A\\1.dcm");
  // The corrections count as the object's stored state, not as an edit that remains to be saved.
  EXPECT_FALSE(object->IsModified());
  EXPECT_TRUE(object->DicomInfo().TagExists({0x7FE0, 0x0010}));
  // An empty header corrects nothing but still sets the file name, whereas nine bytes that form no
  // dataset are refused with an exception.
  MergeDicomObjectHeader(*object, {}, "\\B");
  EXPECT_EQ(object->SeriesObjectAttribute.FileName(), "\\B");
  EXPECT_THROW(MergeDicomObjectHeader(*object, std::vector(9, std::byte(7)), ""), EDicomDataset);
}

TEST(Header, SaysNothingThatItsObjectDoesNot) {
  const auto object = CTImage().Make();
  TDicomInfo& dataset = object->DicomInfo();
  // Compressed as JPEG 2000, so that there is a ratio which can be worked out from the pixels. The
  // ratio element is removed only afterwards, as the compression might state it.
  object->ForceCompressionChange({.TransferSyntaxUID = "1.2.840.10008.1.2.4.91"});
  constexpr DcmTagKey kRatio{0x0028, 0x2112}, kInstanceNumber{0x0020, 0x0013};
  dataset.RemoveTag(kRatio);
  dataset.RemoveTag(kInstanceNumber);
  // Texts that a round trip through a number could alter, such as "1.50e+01" or ten decimals,
  // beside an element that is present but empty. Stripping and merging must return them character
  // for character.
  const std::pair<DcmTagKey, std::string> exact[] = {
      {{0x0020, 0x0052}, "1.2.3"},    {{0x0020, 0x0032}, "-159.82565509\\0\\1.50e+01"},
      {{0x0018, 0x1164}, "0.8\\0.8"}, {{0x0010, 0x1000}, "A\\B"},
      {{0x0010, 0x1020}, ""},         {{0x0028, 0x0030}, "0.7231404958\\0.7231404958"}};
  for (const auto& [tag, value] : exact) dataset.SetTagStr(tag, value);

  const auto header = ReadDicomHeader(StripDicomObjectHeader(*object));
  EXPECT_GT(header->DicomInfo().GetTagFloat(kRatio), 1) << "which only the pixels tell";
  EXPECT_EQ(header->DicomInfo().GetTagStr({0x0018, 0x1164}), "0.8\\0.8");
  // Emptied after the header was taken, so the merge meets an object without a patient ID. Its
  // other IDs "A\B" must still come back in full.
  object->PatientAttribute.PatientID = "";  // the station has made one
  MergeDicomObjectHeader(*object, header->ToBytes(), "");
  for (const auto& [tag, value] : exact) EXPECT_EQ(dataset.GetTagStr(tag), value);
  // A number the object does not state may not turn up with a default, neither in the header nor
  // through the merge.
  for (const DcmTagKey none : {kInstanceNumber, DcmTagKey{0x0018, 0x1063}}) {
    EXPECT_FALSE(header->DicomInfo().TagExists(none));
    EXPECT_FALSE(dataset.TagExists(none));
  }
}

// A header has no pixels, so type, transfer syntax and view codes must be recoverable from the
// rest. The casts to references throw std::bad_cast if ReadDicomHeader makes an object of another
// type.
TEST(Header, TellsHowMammogramsAndSegmentationsHang) {
  const auto mammogram = MakeImage<TZRDicomMGImage>("1.2.840.10008.5.1.4.1.1.1.2");
  mammogram->SetViewCode({.Code = "R-10242"}, {.Code = "R-102D2"});
  mammogram->SetTransferSyntax(QUENNIC_SYNTAX_JPEG_BASELINE);
  auto header = ReadDicomHeader(StripDicomObjectHeader(*mammogram));
  EXPECT_EQ(header->TransferSyntax(), QUENNIC_SYNTAX_JPEG_BASELINE);
  EXPECT_EQ(dynamic_cast<TZRDicomMGImage&>(*header).ViewCode().Code, "R-10242");
  EXPECT_EQ(dynamic_cast<TZRDicomMGImage&>(*header).ViewModifierCode().Code, "R-102D2");

  auto film = CTImage{.Size = 16}.Make();  // of a class that only its pixels tell to be an image
  film->SeriesObjectAttribute.SOPClassUID = "1.2.840.10008.5.1.4.1.1.66.4";
  // The type is chosen at creation, so the object has to be made again after its SOP class was
  // changed.
  film = CreateDicomObject(film->File());
  header = ReadDicomHeader(StripDicomObjectHeader(*film));
  EXPECT_EQ(dynamic_cast<TZRDicomImage&>(*header).ImageAttribute.Rows(), 16);
}

// Each becomes a row of the database, and a new one of the station's own list of codes.
TEST(Study, TakesNoFloodOfCodes) {
  // The items are appended to the dataset directly and not through Add. Of the 200 different
  // codes, 0 to 199, the attribute hands out 101.
  auto object = CreateEmptyDicomObject(kCT);
  for (int i = 0; i < 200; ++i) {
    TDicomInfo(object->File(), object->DicomInfo().AppendItem({0x0008, 0x1032}))
        .SetTagInt({0x0008, 0x0100}, i);
  }
  EXPECT_EQ(object->StudyAttribute.ProcedureCodeSeq.Items().size(), 101u);
}

// SetAsNew leaves the object new but not modified and keeps it in its series. The UID in the
// file's meta information, (0002,0003), must follow the new SOP Instance UID, since the two name
// the same instance.
TEST(Object, ANewIdentityKeepsTheSeries) {
  auto object = CreateEmptyDicomObject(kCT);
  object->SeriesAttribute.SeriesInstanceUID = "1.2.3";
  object->SeriesAttribute.SetSeriesNumber(7);
  object->SeriesObjectAttribute.UTCOffset = "+0100";
  object->SetAsNew();
  EXPECT_TRUE(object->IsNew());
  EXPECT_FALSE(object->IsModified());
  EXPECT_EQ(object->SeriesAttribute.SeriesInstanceUID(), "1.2.3");
  EXPECT_EQ(object->SeriesAttribute.SeriesNumber(), 7);
  EXPECT_EQ(object->DicomInfo().GetMetaInfoTagStr({0x0002, 0x0003}),
            object->SeriesObjectAttribute.SOPInstanceUID());
  // The first eight characters of the date and time are the date, which must match the content
  // date.
  EXPECT_EQ(object->SeriesObjectAttribute.AcquisitionDateTime().substr(0, 8),
            object->SeriesObjectAttribute.ContentDate());
}

// The renewal is silent for OnModified, yet listeners to the UID hear of it exactly once.
// OnNewObject has to run after the UID is final, because what its listener reads there is compared
// with the UID at the end.
TEST(Object, ANewIdentityIsNoChangeOfTheUsers) {
  auto object = CreateEmptyDicomObject(kCT);
  object->SeriesAttribute.SeriesInstanceUID = "1.2.3";
  int changes = 0;
  const auto noted = object->File()->OnModified.Hook([&] { ++changes; });
  std::string new_uid;
  const auto renewed =
      object->OnNewObject.Hook([&] { new_uid = object->SeriesObjectAttribute.SOPInstanceUID(); });
  int uids = 0;
  const auto uid = object->File()->TagEvents.RegisterEvent({0x0008, 0x0018}, [&] { ++uids; });
  object->SetAsNew("+0200");
  EXPECT_EQ(changes, 0);
  EXPECT_EQ(uids, 1);
  EXPECT_EQ(new_uid, object->SeriesObjectAttribute.SOPInstanceUID());
  EXPECT_EQ(object->SeriesObjectAttribute.UTCOffset(), "+0200");
  // An ordinary edit shows that the hook was live all along, so the zero above means silence and
  // not a missing connection.
  object->StudyAttribute.StudyID = "7";
  EXPECT_EQ(changes, 1);
}

// DICOM writes an offset as a sign and four digits. None of these texts has that form, and still
// the renewal must succeed and replace them.
TEST(Object, IsMadeNewWhateverItsDeviceTellsOfTheTime) {
  for (const char* offset : {"Z", "+01:00", "0100"}) {
    auto object = CreateEmptyDicomObject(kCT);
    object->SeriesObjectAttribute.UTCOffset = offset;
    object->SetAsNew("+0200");
    EXPECT_EQ(object->SeriesObjectAttribute.UTCOffset(), "+0200") << offset;
  }
}

// The original is changed and then released before the copy is looked at, so the copy may share
// neither values nor lifetime with it. Clone returns the base type, but the object behind it must
// still be an image.
TEST(Object, ACopyLivesOnItsOwn) {
  std::shared_ptr<TZRDicomObject> copy;
  {
    auto object = MakeImage(kCT);
    object->PatientAttribute.PatientID = "A";
    copy = object->Clone();
    object->PatientAttribute.PatientID = "B";
  }
  EXPECT_EQ(copy->PatientAttribute.PatientID(), "A");
  EXPECT_TRUE(std::dynamic_pointer_cast<TZRDicomImage>(copy));
}

TEST(Object, IsStoredAndReadFromAVolume) {
  const auto root = ZRGetUniqueFileName("objects", TempBaseFolder(), "");
  std::filesystem::create_directories(root);
  // Volumes are known by name in a global table. With "V" as the sole entry, Save has one place to
  // go and returns that name.
  GlobalDICOMFileSystem().Update({{"V", root.string()}});
  auto object = CreateEmptyDicomObject("1.2.840.10008.5.1.4.1.1.66");
  object->SeriesObjectAttribute.SetFileName("A\\B.dcm");
  object->PatientAttribute.PatientsName = "Müller^Anna";
  // Set after the name was written, so the name must survive the change of character set as well
  // as the way through the file.
  object->SeriesObjectAttribute.SpecificCharacterSet = "ISO_IR 192";
  EXPECT_EQ(object->Save({}), "V");
  EXPECT_FALSE(object->IsModified());
  // The name was set without a leading backslash and is looked up with one; both must lead to the
  // same file.
  EXPECT_EQ(ReadStoredDicomObject("V", "\\A\\B.dcm")->PatientAttribute.PatientsName(),
            "Müller^Anna");
  EXPECT_THROW(ReadStoredDicomObject("V", "\\A\\C.dcm"), EDicomDataset);
  // The table is emptied before the folder goes, so that no later test finds a volume without a
  // folder.
  GlobalDICOMFileSystem().Update({});
  std::filesystem::remove_all(root);
}

// The file is written uncompressed while the object in memory stays deflated. Backslashes in the
// file name become folders below the target, and a name that climbs out of it with ".." is
// refused.
TEST(Object, IsExportedWithoutBeingChanged) {
  const auto folder = ZRGetUniqueFileName("export", TempBaseFolder(), "");
  auto object = CreateEmptyDicomObject("1.2.840.10008.5.1.4.1.1.66");
  object->SetTransferSyntax(QUENNIC_SYNTAX_DEFLATED);
  object->SeriesObjectAttribute.SetFileName("A\\B.dcm");
  object->UnCompressionExportToFileSystem(folder.string());
  EXPECT_EQ(object->TransferSyntax(), QUENNIC_SYNTAX_DEFLATED);
  EXPECT_EQ(ReadDicomObject(folder / "A/B.dcm")->TransferSyntax(), QUENNIC_SYNTAX_EXPLICIT);
  object->SeriesObjectAttribute.SetFileName("..\\C.dcm");
  EXPECT_THROW(object->ExportToFileSystem(folder.string(), {}), EZRDiskException);
  std::filesystem::remove_all(folder);
}

TEST(ParentInfo, IsStoredUncompressed) {
  auto object = CreateEmptyDicomObject(TZRDicomParentInfo::kSOPClassUID);
  ASSERT_TRUE(std::dynamic_pointer_cast<TZRDicomParentInfo>(object));
  object->SetTransferSyntax(QUENNIC_SYNTAX_DEFLATED);
  // For this class compressing means the opposite of its name: the deflated object ends up in the
  // uncompressed explicit syntax.
  object->Compress({});
  EXPECT_EQ(object->TransferSyntax(), QUENNIC_SYNTAX_EXPLICIT);
}

// Several frames make a video for ultrasound in any case, but for CT only once lossy compression
// has made the values useless to measure. That may be stated in the attribute or follow from the
// syntax, as with JPEG baseline. MPEG-2 counts as video even with one frame.
TEST(Video, IsWhatNobodyMeasures) {
  constexpr const char* kUltrasound = "1.2.840.10008.5.1.4.1.1.3.1";
  const struct {
    const char* sop_class;
    int syntax;
    int frames;
    const char* lossy;
    bool expected;
  } cases[] = {{kUltrasound, QUENNIC_SYNTAX_EXPLICIT, 9, "", true},
               {kUltrasound, QUENNIC_SYNTAX_EXPLICIT, 1, "", false},
               {kCT, QUENNIC_SYNTAX_EXPLICIT, 9, "", false},
               {kCT, QUENNIC_SYNTAX_EXPLICIT, 9, "01", true},
               {kCT, QUENNIC_SYNTAX_JPEG_BASELINE, 9, "", true},
               {kCT, QUENNIC_SYNTAX_MPEG2_MAIN_LEVEL, 1, "", true}};
  for (const auto& c : cases) {
    auto image = MakeImage(c.sop_class, c.frames);
    // Points to the frame time, so the frames follow each other in time.
    image->ImageAttribute.FrameIncrementPointer = "(0018,1063)";
    image->SeriesObjectAttribute.LossyImageCompression = c.lossy;
    image->SetTransferSyntax(c.syntax);
    // TranscodeToVideo is looked at on an object created after the syntax and the attributes were
    // set, because it must reflect them.
    EXPECT_EQ(CreateDicomObject(image->File())->TranscodeToVideo, c.expected)
        << c.sop_class << ' ' << c.syntax << ' ' << c.frames;
  }
}

TEST(Image, BelievesAPixelRangeThatCanBe) {
  using Range = std::optional<std::pair<int, int>>;
  // The range of the series goes before that of the image, and if it is 0 to 0 the image's is not
  // used instead. Both ends must be stated and fit the bits: 0xFC00 is -1024 when signed, 4095
  // exceeds 8 bits, and 65535 exceeds 12 bits stored. The full 16-bit range yields nothing, though
  // the full 8-bit range is believed.
  const struct {
    int bits, representation;
    int series_min, series_max, min, max;  // -1: not stated
    Range expected;
    int bits_stored = -1;
  } cases[] = {
      {16, 0, -1, -1, 5, 1000, Range({5, 1000})},
      {16, 0, 0, 4095, 5, 1000, Range({0, 4095})},
      {16, 0, 0, 0, 5, 1000, std::nullopt},
      {16, 0, -1, -1, 5, -1, std::nullopt},
      {8, 0, -1, -1, 0, 4095, std::nullopt},
      {16, 1, -1, -1, 0xFC00, 1000, Range({-1024, 1000})},
      {16, 1, -1, -1, 0x8000, 1000, std::nullopt},
      {16, 0, -1, -1, 0, 65535, std::nullopt, 12},
      {16, 0, -1, -1, 0, 65535, std::nullopt, 16},
      {8, 0, -1, -1, 0, 255, Range({0, 255}), 8},
      {16, 0, -1, -1, 0, 4095, Range({0, 4095}), 12},
      {16, 1, -1, -1, 0xF800, 2047, Range({-2048, 2047}), 12},
  };
  for (const auto& c : cases) {
    auto image = MakeImage(kCT);
    auto& attribute = image->ImageAttribute;
    const std::pair<std::uint16_t, int> values[] = {
        {0x0100, c.bits}, {0x0101, c.bits_stored}, {0x0103, c.representation}, {0x0106, c.min},
        {0x0107, c.max},  {0x0108, c.series_min},  {0x0109, c.series_max}};
    for (const auto& [element, value] : values) {
      // A -1 leaves the element out, which is not the same as writing a zero.
      if (value >= 0) attribute.SetTagUint16({0x0028, element}, static_cast<std::uint16_t>(value));
    }
    EXPECT_EQ(attribute.StatedPixelRange(), c.expected) << &c - cases;
  }
}

TEST(Image, HasNoPaddingThatItsPixelsCannotHold) {
  using Range = std::optional<std::pair<int, int>>;
  // Value and limit may come in either order and are returned from low to high. The range is cut
  // to what the pixels can hold: with 8 signed bits, 0xF830 is -2000 and 0xFF81 is -127, which
  // leaves -128 to -127. If nothing is left, there is no padding.
  const struct {
    int bits, representation;
    std::uint16_t value, limit;
    Range expected;
  } cases[] = {
      {16, 1, 0xF830, 0xF830, Range({-2000, -2000})}, {16, 0, 0xF830, 0, Range({0, 0xF830})},
      {8, 0, 0xF830, 0xF830, std::nullopt},           {8, 0, 0xF830, 200, Range({200, 255})},
      {8, 1, 0xF830, 0xFF81, Range({-128, -127})},
  };
  for (const auto& c : cases) {
    auto image = MakeImage(kCT);
    auto& attribute = image->ImageAttribute;
    const std::pair<std::uint16_t, int> values[] = {
        {0x0100, c.bits}, {0x0103, c.representation}, {0x0120, c.value}, {0x0121, c.limit}};
    for (const auto& [element, value] : values) {
      attribute.SetTagUint16({0x0028, element}, static_cast<std::uint16_t>(value));
    }
    EXPECT_EQ(attribute.PixelPadding(), c.expected) << &c - cases;
  }
}

TEST(Image, SpacingComesFromTheDetectorWhereThePatientsIsMissing) {
  auto image = MakeImage(kCT);
  image->ImageAttribute.SetTagStr({0x0018, 0x1164}, "0.2\\0.2");
  image->ImageAttribute.SetTagStr({0x0018, 0x1114}, "1.25");
  // The spacing at the detector divided by the magnification: 0.2 / 1.25 = 0.16. A spacing set for
  // the image itself takes precedence from then on.
  EXPECT_NEAR(image->ImageAttribute.PixelSpacing(0).Row, 0.16, 1e-12);
  image->ImageAttribute.SetPixelSpacing(0, {0.3, 0.4});
  EXPECT_EQ(image->ImageAttribute.PixelSpacing(0), (Float64Pair{0.3, 0.4}));
  image->ImageAttribute.PixelSpacingCalibrationType = "FIDUCIAL";
  EXPECT_EQ(image->DicomInfo().GetTagStr({0x0028, 0x0A02}), "FIDUCIAL");
}

TEST(EnhancedImage, ChangingOneFrameLeavesTheOthers) {
  auto image = MakeImage<TZRDicomEnhancedImage>(kEnhancedCT, 3);
  ASSERT_TRUE(image);
  auto& attribute = image->ImageAttribute;
  // The window is placed in the shared groups, where it holds for all three frames. Changing frame
  // 1 must then give the other frames their own copy of 40 or leave them the shared one.
  TDicomInfo shared(image->File(), attribute.FirstItem({0x5200, 0x9229}));
  TDicomInfo(image->File(), shared.FirstItem(macro::kFrameVOILUT))
      .SetTagFloatArray({0x0028, 0x1050}, {40});
  EXPECT_THAT(attribute.WindowCenter(2), ElementsAre(40));
  // A width below 1 is raised, so 0.5 comes back as 1.
  attribute.SetWindow(1, {50}, {0.5});
  EXPECT_THAT(attribute.WindowCenter(0), ElementsAre(40));
  EXPECT_THAT(attribute.WindowCenter(1), ElementsAre(50));
  EXPECT_THAT(attribute.WindowWidth(1), ElementsAre(1));
  EXPECT_THAT(attribute.WindowCenter(2), ElementsAre(40));
}

// The stated two thousand million frames must not be believed, or room would be made for groups of
// frames that do not exist.
TEST(EnhancedImage, HasNoMoreFramesThanItsPixelsCanHold) {
  auto image = MakeImage<TZRDicomEnhancedImage>(kEnhancedCT, 2'000'000'000);
  auto& attribute = image->ImageAttribute;
  // Rows, columns and bits allocated are all 8, so a frame takes 8 * 8 = 64 bytes and the pixels
  // below suffice for 12,000 frames.
  for (const std::uint16_t element : {0x0010, 0x0011, 0x0100}) {
    DCMSetDICOMTagUint16(attribute.Dataset(), 0x0028, element, 8);
  }
  const std::vector<std::uint8_t> pixels(64 * 12'000);
  DCMAddUint8Pixel(pixels.data(), pixels.size(), 0x7FE0, 0x0010, attribute.Dataset());
  EXPECT_EQ(attribute.NumberOfFrames(), 12'000);
  // Frames count from 0, so 11,999 is the last and 12,000 is already out of range.
  attribute.SetWindow(11'999, {50}, {400});
  EXPECT_THAT(attribute.WindowCenter(11'999), ElementsAre(50));
  EXPECT_THROW(attribute.SetWindow(12'000, {50}, {400}), std::out_of_range);
}

TEST(EnhancedImage, FindsFramesAfterTheirGroupsWereRemoved) {
  auto image = MakeImage<TZRDicomEnhancedImage>(kEnhancedCT, 3);
  auto& attribute = image->ImageAttribute;
  attribute.SetPixelSpacing(2, {0.3, 0.4});
  attribute.Groups().Write(macro::kPixelMeasures, 2).SetTagStr({0x0018, 0x0050}, "5");
  EXPECT_EQ(image->GetAnnotationString({0x0018, 0x0050}, 2), "5");
  EXPECT_EQ(image->GetAnnotationString({0x0018, 0x0050}, 1), "");
  // Removes the groups of the single frames behind the back of whoever looked them up before.
  // Reading must then report no spacing instead of using a removed item, and writing must build
  // the groups again as far as frame 2.
  attribute.RemoveTag({0x5200, 0x9230});
  EXPECT_FALSE(attribute.PixelSpacing(2).IsValid());
  attribute.SetPixelSpacing(2, {0.5, 0.5});
  EXPECT_EQ(attribute.PixelSpacing(2).Row, 0.5);
}

// A slope without an intercept gives a mapping whose SlopeAndIntercept is empty, so a caller has
// to test the mapping and its parts separately.
TEST(Image, TellsMeasuredValuesWhereBothPartsAreThere) {
  auto image = MakeImage(kCT);
  auto& attribute = image->ImageAttribute;
  EXPECT_FALSE(attribute.RealWorldValueMapping(0));
  TDicomInfo item(image->File(), attribute.FirstItem({0x0040, 0x9096}));
  item.SetTagStr({0x0040, 0x9225}, "0.5");
  EXPECT_FALSE(attribute.RealWorldValueMapping(0)->SlopeAndIntercept);
  item.SetTagStr({0x0040, 0x9224}, "-7");
  EXPECT_EQ(attribute.RealWorldValueMapping(0)->SlopeAndIntercept->Intercept, -7);
  EXPECT_FALSE(attribute.RealWorldValueMapping(0)->FirstAndLastValueMapped);
}

// The sign of the mapped range follows from how the two elements were written, not from the pixel
// representation. Read the other way, -1024 would become 64512 and 65535 would become -1.
TEST(Image, TellsMeasuredValuesWhicheverSignTheirRangeHas) {
  auto image = MakeImage(kCT);
  auto& attribute = image->ImageAttribute;
  const TDicomInfo item(image->File(), attribute.FirstItem({0x0040, 0x9096}));
  DCMSetDICOMTagSint16(item.Dataset(), 0x0040, 0x9216, -1024);
  DCMSetDICOMTagSint16(item.Dataset(), 0x0040, 0x9211, 3071);
  for (const std::uint16_t is_signed : {1, 0}) {
    attribute.SetTagUint16({0x0028, 0x0103}, is_signed);
    EXPECT_EQ(attribute.RealWorldValueMapping(0)->FirstAndLastValueMapped, std::pair(-1024, 3071));
  }
  DCMSetDICOMTagUint16(item.Dataset(), 0x0040, 0x9216, 0);
  DCMSetDICOMTagUint16(item.Dataset(), 0x0040, 0x9211, 65535);
  for (const std::uint16_t is_signed : {1, 0}) {
    attribute.SetTagUint16({0x0028, 0x0103}, is_signed);
    EXPECT_EQ(attribute.RealWorldValueMapping(0)->FirstAndLastValueMapped, std::pair(0, 65535));
  }
}

// The slice has 100 rows and 200 columns and so covers 200 by 200 mm. All slices share one frame
// of reference, which makes their positions comparable.
std::shared_ptr<TZRDicomImage> MakeSlice(const char* position, const char* orientation) {
  auto image = MakeImage(kCT);
  auto& attribute = image->ImageAttribute;
  attribute.SetTagUint16({0x0028, 0x0010}, 100);
  attribute.SetTagUint16({0x0028, 0x0011}, 200);
  attribute.SetTagStr({0x0028, 0x0030}, "2\\1");  // rows 2 mm apart, columns 1 mm
  attribute.SetTagStr({0x0020, 0x0052}, "1.2.3");
  attribute.SetTagStr({0x0020, 0x0032}, position);
  attribute.SetTagStr({0x0020, 0x0037}, orientation);
  return image;
}

TEST(Plane, PlacesPixelsInThePatientAndBack) {
  const auto axial = MakeSlice("-100\\-100\\50", "1\\0\\0\\0\\1\\0");
  const TZRImagePlane& plane = axial->ImagePlane();
  EXPECT_EQ(plane.GetImagePlaneTypeAnnotation(0), "Axial");
  EXPECT_EQ(plane.GetSliceNormalPosition(0), 50);
  // Column 30 lies 30 * 1 mm to the side and row 10 lies 10 * 2 mm down: (-100 + 30, -100 + 20,
  // 50).
  const Float64Triple place = plane.GetWorldVector({30, 10}, 0);
  EXPECT_EQ(place, (Float64Triple{-70, -80, 50}));
  EXPECT_EQ(plane.GetProjection(place, 0), TFloat64Point(30, 10));
  EXPECT_EQ(plane.DistanceFromVector({0, 0, 53}, 0), 3);
  // The column direction is 0.9 long and not a unit vector, so the plane is not valid.
  EXPECT_FALSE(MakeSlice("0\\0\\0", "1\\0\\0\\0\\0.9\\0")->ImagePlane().GetValidImagePlane(0));
}

TEST(Plane, DrawsTheLineWhereSlicesCross) {
  const auto axial = MakeSlice("-100\\-100\\50", "1\\0\\0\\0\\1\\0");
  const auto coronal = MakeSlice("-100\\0\\150", "1\\0\\0\\0\\0\\-1");
  // The coronal slice lies at y = 0 and the axial one starts at y = -100 with rows 2 mm apart, so
  // the line runs along row 100 / 2 = 50 over the full 200 columns.
  const auto line = axial->ImagePlane().GetScoutLine(coronal->ImagePlane(), 0, 0, 10);
  ASSERT_TRUE(line);
  EXPECT_NEAR(line->Pt1.Y, 50, 1e-9);
  EXPECT_NEAR(line->Pt2.Y, 50, 1e-9);
  EXPECT_NEAR(std::abs(line->Pt1.X - line->Pt2.X), 200, 1e-9);
  EXPECT_FALSE(axial->ImagePlane().GetScoutLine(axial->ImagePlane(), 0, 0, 90));
}

TEST(Plane, DrawsTheLineOfATiltedSliceWhereItCrosses) {
  // An axial slice that rises by 1 mm for each 4 mm to the back, on a coronal one 40 mm behind its
  // middle. A topogram shows that middle, wherever its plane lies.
  const auto tilted = MakeSlice("-100\\-97.01425\\-24.25356", "1\\0\\0\\0\\0.9701425\\0.2425356");
  // At y = 40 the tilted slice has risen to z = 40 / 4 = 10, which is row (100 - 10) / 2 = 45 of
  // the coronal one. The localizer shows the middle at z = 0, hence row 50.
  for (const auto& [type, row] : {std::pair("ORIGINAL\\PRIMARY\\AXIAL", 45),
                                  {"", 45},
                                  {"ORIGINAL\\PRIMARY\\LOCALIZER", 50}}) {
    const auto coronal = MakeSlice("-100\\40\\100", "1\\0\\0\\0\\0\\-1");
    coronal->SeriesAttribute.Modality = "CT";
    coronal->ImageAttribute.SetTagStr({0x0008, 0x0008}, type);
    const auto line = coronal->ImagePlane().GetScoutLine(tilted->ImagePlane(), 0, 0, 30);
    ASSERT_TRUE(line) << type;
    for (const TFloat64Point end : {line->Pt1, line->Pt2}) EXPECT_NEAR(end.Y, row, 1e-3) << type;
    EXPECT_NEAR(std::abs(line->Pt1.X - line->Pt2.X), 200, 1e-3) << type;
  }
}

// A quarter turn clockwise: what was on top comes to the right, and the first pixel is the one
// that was in the last row of the first column.
constexpr TAffineMatrix kClockwise{0, -1, 1, 0, 0, 0};
constexpr TAffineMatrix kMirrored{-1, 0, 0, 1, 0, 0};

// Lists right, bottom, left, top, into and out of the picture. Without any directions the five
// blanks between them remain.
std::string Edges(const PatientDirections& d) {
  return d.Right + ' ' + d.Bottom + ' ' + d.Left + ' ' + d.Top + ' ' + d.Into + ' ' + d.OutOf;
}

TEST(Plane, NamesTheEdgesOfThePicture) {
  const auto axial = MakeSlice("0\\0\\0", "1\\0\\0\\0\\1\\0");
  EXPECT_EQ(Edges(axial->ImagePlane().GetPatientOrientationAnnotation({}, 0)), "L P R A H F");
  EXPECT_EQ(Edges(axial->ImagePlane().GetPatientOrientationAnnotation(kClockwise, 0)),
            "A L P R H F");
  // Turning or mirroring the picture moves the letters at its edges, but the directions into and
  // out of the picture stay with the slice.
  EXPECT_EQ(Edges(axial->ImagePlane().GetPatientOrientationAnnotation(kMirrored, 0)),
            "R P L A H F");
  // The row runs 0.8 to the left and 0.6 to the back; the smaller share is not named.
  const auto tilted = MakeSlice("0\\0\\0", "0.8\\0.6\\0\\0\\0\\-1");
  EXPECT_EQ(tilted->ImagePlane().GetPatientOrientationAnnotation({}, 0).Right, "L");

  // The two stated directions give the edges, and the third follows from them: A to the right and
  // F below make L point into the picture. Of "FL" the first letter counts. A single value or an
  // unknown letter yields nothing.
  auto projection = MakeImage(kCT);  // without a plane
  const struct {
    const char* orientation;
    const char* expected;
  } cases[] = {
      {"L\\P", "L P R A H F"}, {"A\\FL", "A F P H L R"}, {"L", "     "}, {"X\\P", "     "}};
  for (const auto& c : cases) {
    projection->DicomInfo().SetTagStr({0x0020, 0x0020}, c.orientation);
    EXPECT_EQ(Edges(projection->ImagePlane().GetPatientOrientationAnnotation({}, 0)), c.expected);
  }

  // Here the orientation stands in the shared groups and must be found for the second frame as
  // well.
  auto of_breast = MakeImage<TZRDicomMGImage>("1.2.840.10008.5.1.4.1.1.13.1.4", 2);
  TDicomInfo shared(of_breast->File(), of_breast->ImageAttribute.FirstItem({0x5200, 0x9229}));
  TDicomInfo(of_breast->File(), shared.FirstItem(macro::kPatientOrientation))
      .SetTagStr({0x0020, 0x0020}, "A\\L");
  EXPECT_EQ(of_breast->ImagePlane().GetPatientOrientationAnnotation({}, 1).Right, "A");

  // The row (2/3, 2/3, -1/3) leans equally to L and P, so both are named, and the weaker third
  // part is left out.
  const char* kHeart = "0.66667\\0.66667\\-0.33333\\-0.33333\\0.66667\\0.66667";
  const char* kEdges = "LP PH RA AF LH RF";
  EXPECT_EQ(
      Edges(MakeSlice("0\\0\\0", kHeart)->ImagePlane().GetPatientOrientationAnnotation({}, 0)),
      kEdges);

  // The orientation comes from the detector's item and is used for reconstructed slices, but not
  // for a whole body picture.
  auto of_camera = MakeImage("1.2.840.10008.5.1.4.1.1.20", 2);
  TDicomInfo(of_camera->File(), of_camera->DicomInfo().FirstItem({0x0054, 0x0022}))
      .SetTagStr({0x0020, 0x0037}, kHeart);
  for (const auto& [type, edges] : {std::pair("RECON TOMO", kEdges), {"WHOLE BODY", "     "}}) {
    of_camera->ImageAttribute.ImageType = {"ORIGINAL", "PRIMARY", type};
    EXPECT_EQ(Edges(of_camera->ImagePlane().GetPatientOrientationAnnotation({}, 1)), edges) << type;
  }
}

// What is turned stays where it is in the patient.
TEST(Plane, TurnedPixelsKeepTheirPlace) {
  const auto image = MakeSlice("-100\\-100\\50", "1\\0\\0\\0\\1\\0");
  // Kept as a copy, because the image is given another place below and the old one is needed for
  // comparison.
  const TZRImagePlane before = image->ImagePlane();
  // The position is that of the first pixel. After the clockwise turn this is the former pixel at
  // row 99, column 0, and after mirroring the one at column 199 of row 0.
  EXPECT_EQ(before.TransformOrientation(kClockwise, 0).Position, before.GetWorldVector({0, 99}, 0));
  EXPECT_EQ(before.TransformOrientation(kMirrored, 0).Position, before.GetWorldVector({199, 0}, 0));

  SetImagePlace(image->ImageAttribute, 0, before.TransformOrientation(kMirrored, 0));
  EXPECT_EQ(image->ImagePlane().GetWorldVector({199, 0}, 0), before.ImagePositionPatient(0));
}

TEST(Mammogram, IsTurnedUntilItLiesAsExpected) {
  // An empty fix says the picture already lies as expected, while nullopt says this cannot be
  // decided. View and directions are required, and for CC the side too, but not for CV. The
  // picture is turned clockwise first and mirrored afterwards: 270 degrees bring L, P, R, A to P,
  // R, A, L, and the flip then swaps right and left. Of two letters the first decides.
  const struct {
    const char *view, *laterality;
    bool in_anatomical_position;
    PatientDirections shown;
    std::optional<MGOrientationFix> expected;
  } cases[] = {
      {"MLO", "R", true, {"H", "A", "F", "P", "", ""}, MGOrientationFix{270, false}},
      {"MLO", "R", true, {"A", "F", "P", "H", "", ""}, MGOrientationFix{}},
      {"MLO", "R", true, {"A", "FP", "P", "HA", "", ""}, MGOrientationFix{}},
      {"MLO", "R", true, {}, std::nullopt},
      {"CC", "R", false, {"A", "L", "P", "R", "", ""}, MGOrientationFix{0, true}},
      {"CC", "L", true, {"A", "L", "P", "R", "", ""}, MGOrientationFix{180, false}},
      {"CC", "L", false, {"L", "P", "R", "A", "", ""}, MGOrientationFix{270, true}},
      {"MLO", "R", false, {"HR", "A", "FL", "P", "", ""}, MGOrientationFix{270, true}},
      {"CV", "", true, {"R", "H", "L", "F", "", ""}, MGOrientationFix{180, true}},
      {"CC", "", true, {"A", "L", "P", "R", "", ""}, std::nullopt},
      {"", "R", true, {"A", "L", "P", "R", "", ""}, std::nullopt},
  };
  for (const auto& c : cases) {
    const auto fix = DecideOrientationFix(c.view, c.laterality, c.in_anatomical_position, c.shown);
    // Fatal, because expected is dereferenced below and may only be so once both are known to hold
    // a value.
    ASSERT_EQ(fix.has_value(), c.expected.has_value()) << c.view << c.laterality;
    if (!fix) continue;
    EXPECT_EQ(fix->RotationAngle, c.expected->RotationAngle) << c.view << c.laterality;
    EXPECT_EQ(fix->HFlip, c.expected->HFlip) << c.view << c.laterality;
  }
}

TEST(Overlays, TheShutterCoversWithItsGray) {
  auto image = MakeImage(kCT);
  auto& dataset = image->DicomInfo();
  for (const std::uint16_t group : {0x6000, 0x6002}) {
    dataset.SetTagStr({group, 0x0040}, "G");
    // An origin is row, then column, and may lie outside the image, hence the negative column.
    dataset.SetTagStr({group, 0x0050}, "3\\-2");
  }
  dataset.SetTagStr({0x0018, 0x1600}, "BITMAP");
  dataset.SetTagUint16({0x0018, 0x1622}, 4096);
  // The shutter names the overlay that serves as its bitmap. That one alone receives the gray
  // value 4096, while the other reports -1.
  dataset.SetTagUint16({0x0018, 0x1623}, 0x6002);
  const auto overlays = image->Overlays();
  ASSERT_EQ(overlays.size(), 2u);
  EXPECT_EQ(overlays[0].ShutterPresentationValue, -1);
  EXPECT_EQ(overlays[1].ShutterPresentationValue, 4096);
  EXPECT_EQ(overlays[1].OverlayOrigin().Column, -2);
}

}  // namespace
}  // namespace station
