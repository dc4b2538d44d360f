/*
 * Runs small Pascal scripts through PrepareForSending on images built in memory. A script shows
 * its effect in three ways: by the attributes it leaves in the object, by the returned flag that
 * tells whether the object is to be sent, and by an EDicomScript if it fails. The table-driven
 * scripts write what they found into one text attribute, which the C++ side then compares.
 */
#include "dicom/script/executor.h"
#include "gmock/gmock.h"
#include "tests/support/ct_image.h"

namespace station {
namespace {

using ::testing::HasSubstr;
using ::testing::ThrowsMessage;

// The scripts spell this tag as $0010, $4000, so a change here has to be made in their texts as
// well.
constexpr DcmTagKey kResult{0x0010, 0x4000};  // Patient Comments

// What scripts do with an object that is sent, and what they find there.
TEST(DicomScript, ReadsAndWritesAnObject) {
  const struct {
    // Dates are tried at their edges: from 31 January 1970 to 30 January 2020 is one day short of
    // 50 years, so 49, and a month after 31 January 2024 is cut to 29 February. DayOfWeek counts
    // from Sunday as 1, DayOfTheWeek from Monday, hence 5 and 4 for the same Thursday. A UID has
    // at most 64 characters, so its length div 65 is 0.
    const char* script;
    const char* result;  // in Patient Comments
  } cases[] = {
      {"var A: TStringArray; begin MyDicomObject.WriteTagString($0008, $0008, 'A\\\\B\\');"
       " if MyDicomObject.ReadTagStringArray($0008, $0008, A) then"
       " MyDicomObject.WriteTagString($0010, $4000, IntToStr(Length(A)) + A[1]) end.",
       "2B"},
      {"var N: Sint32Array; D: Float64Array; begin"
       " MyDicomObject.WriteTagString($0009, $0010, '1\\X\\3');"
       " if not MyDicomObject.ReadTagIntegerStringArray($0009, $0010, N) then"
       " MyDicomObject.ReadTagDecimalStringArray($0009, $0010, D);"
       " MyDicomObject.WriteTagDecimalStringArray($0010, $4000, D) end.",
       "1\\0\\3"},
      {"var Item: TZRDicomObjectScriptable; S: string; begin"
       " MyDicomObject.NewTagSequence($0040, $0275, Item); Item.WriteTagString($0040, $0007, 'x');"
       " MyDicomObject.ReadTagSequence($0040, $0275, 0, Item); Item.ReadTagString($0040, $0007, S);"
       " if not MyDicomObject.ReadTagSequence($0040, $0275, 1, Item) then"
       " MyDicomObject.WriteTagString($0010, $4000, S) end.",
       "x"},
      {"var Rows: Word; D: string; begin MyDicomObject.ReadTagUint16($0028, $0010, Rows);"
       " MyDicomObject.ReadTagString($0010, $0030, D); MyDicomObject.WriteTagString($0010, $4000,"
       " IntToStr(Rows) + ' ' + IntToStr(YearsBetween(EncodeDate(StrToInt(Copy(D, 1, 4)), 1, 31),"
       " EncodeDate(2020, 1, 30))) + ' ' + FormatDateTime('yyyymmdd',"
       " IncMonth(EncodeDate(2024, 1, 31), 1))) end.",
       "64 49 20240229"},
      {"var D: TDateTime; begin if not TryEncodeDate(2023, 2, 29, D) and TryEncodeDate(2024, 2, 29,"
       " D) then MyDicomObject.WriteTagString($0010, $4000, IntToStr(DayOfWeek(D)) + ' ' +"
       " IntToStr(DayOfTheWeek(D)) + ' ' + IntToStr(DateTimeToUnix(D)) + ' ' +"
       " FormatDateTime('yyyymmdd', UnixToDateTime(86399))) end.",
       "5 4 1709164800 19700101"},
      {"begin if not MyDicomObject.IsTagPresent($0010, $2160) and"
       " (MyDicomObject.GetTransferSyntax = '1.2.840.10008.1.2.1') then"
       " MyDicomObject.WriteTagIntegerString($0010, $4000, Length(MyDicomObject.GenerateNewUID) div"
       " 65) end.",
       "0"},
      // An empty text is one, too, but a number isn't.
      {"var S: string; begin MyDicomObject.WriteTagString($0008, $0090, '');"
       " if MyDicomObject.ReadTagString($0008, $0090, S) and"
       " not MyDicomObject.ReadTagString($0028, $0010, S) then"
       " MyDicomObject.WriteTagString($0010, $4000, 'x') end.",
       "x"},
  };
  // A number is whole, and fits.
  for (const std::string value : {"+12 ", "x", "1.5", "3000000000", "+-5", ""}) {
    // The script writes only after a successful read, so a refused value shows as an empty
    // attribute. 3000000000 is refused because a Sint32 ends at 2147483647.
    const std::string script = "var I: Sint32; begin MyDicomObject.WriteTagString($0009, $0010, '" +
                               value +
                               "'); if MyDicomObject.ReadTagIntegerString($0009, $0010, I) then"
                               " MyDicomObject.WriteTagIntegerString($0010, $4000, I) end.";
    const auto object = CTImage().Make();
    EXPECT_TRUE(PrepareForSending(*object, script)) << value;
    EXPECT_EQ(object->DicomInfo().GetTagStr(kResult), value == "+12 " ? "12" : "") << value;
  }
  for (const auto& [script, result] : cases) {
    const auto object = CTImage().Make();
    EXPECT_TRUE(PrepareForSending(*object, script)) << script;
    EXPECT_EQ(object->DicomInfo().GetTagStr(kResult), result) << script;
  }
}

// A peer reads all texts in the one character set that the object declares.
TEST(DicomScript, WritesInTheCharacterSetOfTheObject) {
  const auto object = CTImage().Make();
  object->SeriesObjectAttribute.SpecificCharacterSet = "ISO_IR 100";
  PrepareForSending(*object, "begin MyDicomObject.WriteTagString($0010, $4000, 'Größe') end.");
  const std::vector<std::byte> bytes = object->ToBytes();
  const std::string_view written(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  // In ISO 8859-1 ö is F6 and ß is DF. The literal is split because the e would otherwise count as
  // a further digit of the hex escape.
  EXPECT_THAT(written, HasSubstr("Gr\xF6\xDF"
                                 "e"));
}

TEST(DicomScript, MayRemoveTheFramesOfAnImage) {
  const auto image = std::dynamic_pointer_cast<TZRDicomImage>(
      CreateEmptyDicomObject("1.2.840.10008.5.1.4.1.1.2.1"));
  image->DicomInfo().SetTagInt({0x0028, 0x0008}, 2);
  for (const int frame : {0, 1}) image->ImageAttribute.SetWindow(frame, {40}, {400});
  PrepareForSending(*image, "begin MyDicomObject.RemoveTagSequence($5200, $9230) end.");
  // The groups have to notice the removal: a pointer kept from before would lead to a deleted
  // item.
  EXPECT_EQ(image->ImageAttribute.Groups().OfFrame(1).Dataset(), nullptr);
}

TEST(DicomScript, DecidesWhetherAnObjectIsSent) {
  const auto object = CTImage().Make();
  EXPECT_FALSE(PrepareForSending(*object, "begin MyDicomObject.SetSkipObject(True) end."));
  // The skip wins over the error that follows it: the call returns false, though the same StrToInt
  // throws further down, where nothing was skipped.
  EXPECT_FALSE(
      PrepareForSending(*object, "begin MyDicomObject.SetSkipObject(True); StrToInt('x') end."));
  // A skipped object keeps its creation date; once it is to be sent it gets a new one, as the
  // check after the next script shows.
  EXPECT_EQ(object->SeriesObjectAttribute.InstanceCreationDate(), "20240201");
  EXPECT_TRUE(PrepareForSending(
      *object, "begin MyDicomObject.SetStoreTransferSyntax('1.2.840.10008.1.2.4.70') end."));
  EXPECT_EQ(object->StoreTransferSyntax, "1.2.840.10008.1.2.4.70");
  EXPECT_NE(object->SeriesObjectAttribute.InstanceCreationDate(), "20240201");
  // The next script has no part in what an earlier one wanted.
  EXPECT_TRUE(PrepareForSending(*object, ""));
  EXPECT_EQ(object->StoreTransferSyntax, "");

  // Names that a script was to remove must not get away because it has failed.
  EXPECT_THAT([&] { PrepareForSending(*object, "begin\n  StrToInt('x') end."); },
              ThrowsMessage<EDicomScript>(
                  "Script Runtime Error: 'x' is not a valid integer value at [2:3]"));
  // These scripts have to end with an error and not run on. In the second name a C string would
  // end at #0, so what follows has to be checked too. The last script makes each new item inside
  // the one before, one level deeper per pass.
  const struct {
    const char* script;
    const char* reason;
  } cases[] = {
      {"begin MyDicomObject.LoadFromFile('/etc/x') end.", "outside the station's temporary folder"},
      {"begin MyDicomObject.SaveToFile('x'#0'/../../y') end.",
       "outside the station's temporary folder"},
      {"begin while True do MyDicomObject.SaveToFile('endless/x') end.", "memory"},
      {"var Item: TZRDicomObjectScriptable; begin Item := MyDicomObject; while True do"
       " Item.NewTagSequence($0040, $0275, Item) end.",
       "nested too deeply"},
  };
  for (const auto& [script, reason] : cases) {
    EXPECT_THAT([&] { PrepareForSending(*CTImage().Make(), script); },
                ThrowsMessage<EDicomScript>(HasSubstr(reason)))
        << script;
  }
}

}  // namespace
}  // namespace station
