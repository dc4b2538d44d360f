/*
 * Gives Pascal scripts their view of a DICOM object: a table of Pascal declarations, each paired
 * with the native code that carries it out. A call arrives with the object and the tag numbers,
 * asks Dataset() for the current data set, and reads or writes there through the DCM functions.
 * Readers return whether a value was found and overwrite the script's variable in either case,
 * while writers first charge the script's Budget for what they add. Items of sequences are objects
 * too, which hold their owner and find their data set through it. File access is confined to the
 * station's temporary folder.
 */
#include "dicom/script/scriptable.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <filesystem>

#include "foundation/convert_error.h"
#include "foundation/files.h"
#include "foundation/numbers.h"
#include "foundation/text.h"

namespace station {
namespace {

namespace fs = std::filesystem;
using pascal::Budget;
using pascal::FromUtf8;
using pascal::Items;
using pascal::ItemsRef;
using pascal::Native;
using pascal::ObjectRef;
using pascal::Text;
using pascal::ToUtf8;
using pascal::Value;
using Integer = std::int64_t;
using Scriptable = TZRDicomObjectScriptable;

// A script comes with the settings of a station, and must not reach what else the station can.
fs::path CheckedPath(const std::string& path) {
  constexpr std::size_t kFile = 1 << 20;  // so that no loop fills the disk
  Budget::Charge(kFile);
  const fs::path folder = fs::weakly_canonical(TempBaseFolder());
  // An absolute path replaces the folder in this join, and weakly_canonical resolves ".." and
  // links, so the comparison below sees where the path really leads.
  const fs::path file = fs::weakly_canonical(folder / path);
  // Whole path components are compared, not characters: with the folder /tmp/st, the path
  // /tmp/st2/a differs at st2 and is refused, though its text begins alike. The folder itself is
  // refused too, as nothing is left of the path after it.
  const auto [end, differs] = std::mismatch(folder.begin(), folder.end(), file.begin(), file.end());
  // A NUL is refused because the path goes on as a C string, which would end there and name
  // another file than the one checked.
  if (end != folder.end() || differs == file.end() || path.find('\0') != std::string::npos) {
    throw pascal::ScriptError("'" + std::string(path.c_str()) +
                              "' is outside the station's temporary folder");
  }
  return file;
}

// What an element takes beside its value, about.
constexpr std::size_t kElement = 256;

// Data sets grow outside the script's own memory.
void WriteText(const Scriptable& object, Integer group, Integer element, const std::string& text) {
  // Charged before the write, so that a script over its budget is stopped before the data set
  // grows. The text is passed as a C string and therefore ends at its first NUL.
  Budget::Charge(text.size() + kElement);
  DCMSetDICOMTagStr(object.Dataset(), group, element, text.c_str());
}

// Nothing when the element can't be read as text, which callers must keep apart from a text that
// is there but empty.
std::optional<std::string> ReadText(const Scriptable& object, Integer group, Integer element) {
  const char* text = nullptr;
  DcmItem* const dataset = object.Dataset();
  if (!DCMReadTagStr(dataset, group, element, &text)) return std::nullopt;
  return std::string(DCMGetDICOMTagStr(dataset, group, element));
}

// The parts of a text that aren't empty, as `read` makes them. Nothing when there is no text or one
// part can't be read.
template <class Read>
bool ReadList(const Scriptable& object, Integer group, Integer element, ItemsRef& list, Read read) {
  // The script's variable gets a new list at once, so no values of an earlier read are left in it
  // when this one fails.
  list = pascal::MakeItems();
  const std::optional<std::string> text = ReadText(object, group, element);
  if (!text) return false;
  // Empty parts are dropped, so positions may shift: of three values with an empty one in the
  // middle, the list has two. A text with only empty parts gives an empty list and true.
  for (const std::string& part : SplitValues(*text, /*skip_empty=*/true)) {
    std::optional<Value> value = read(part);
    if (!value) {
      // One unreadable part voids the whole list, so that a script never works on the values that
      // happened to come before it.
      list = pascal::MakeItems();
      return false;
    }
    list->push_back(std::move(*value));
  }
  return true;
}

// The counterpart of ReadList: `write` turns each value into text, and the joined text is written,
// and charged, as a single element.
template <class Write>
void WriteList(const Scriptable& object, Integer group, Integer element, const ItemsRef& list,
               Write write) {
  std::vector<std::string> parts;
  for (const Value& value : *list) parts.push_back(write(value));
  WriteText(object, group, element, JoinValues(parts));
}

// "+12", with blanks around it as the value of an IS may have them.
std::optional<Value> ReadInteger(const std::string& value) {
  std::string text = Trim(value);
  // std::from_chars takes a minus but no plus, so one plus is removed: "+12" becomes 12. "+-5"
  // keeps its plus and is refused, where removing it would have let it pass as -5.
  if (text.starts_with('+') && !text.starts_with("+-")) text.erase(0, 1);
  std::int32_t number = 0;
  const char* const end = text.data() + text.size();
  const auto read = std::from_chars(text.data(), end, number);
  // The whole text must be one number that fits 32 bits. "12.5" stops at the point and 2147483648
  // is out of range, so neither is read; an empty text isn't either.
  if (read.ec != std::errc() || read.ptr != end) return std::nullopt;
  return Integer{number};
}

// Unlike ReadInteger, this turns a part that isn't a number into 0, so such a part doesn't void
// the list in ReadList: the parts 1.5, x and 2 are read as 1.5, 0 and 2.
std::optional<Value> ReadDecimal(const std::string& text) {
  try {
    return ZRStrToFloat(text);
  } catch (const EConvertError&) {
    return 0.0;
  }
}

// Makes a script function of one of the library's typed readers. The script side knows only 64-bit
// integers and doubles, so T, the type that the library stores, is deduced from the function and
// widened to Shown.
template <class T>
pascal::Function Reader(bool (*read)(DcmItem*, std::uint16_t, std::uint16_t, T*)) {
  using Shown = std::conditional_t<std::is_integral_v<T>, Integer, double>;
  return Native([read](Scriptable& object, Integer group, Integer element, Shown& value) {
    T stored{};
    bool found = read(object.Dataset(), group, element, &stored);
    // Infinity and NaN count as not found, so the script gets 0 and false and needn't expect them
    // in its arithmetic.
    if constexpr (std::is_floating_point_v<T>) found = found && std::isfinite(stored);
    value = found ? stored : T{};
    return found;
  });
}

// The reverse of Reader: the script's wide value is narrowed to the type that the library's
// function takes. A cast to 16 unsigned bits keeps only the low ones, so 65537 would become 1. The
// charge is flat, as numbers of these types are small beside kElement.
template <class T>
pascal::Function Writer(bool (*write)(DcmItem*, std::uint16_t, std::uint16_t, T)) {
  using Shown = std::conditional_t<std::is_integral_v<T>, Integer, double>;
  return Native([write](Scriptable& object, Integer group, Integer element, Shown value) {
    Budget::Charge(kElement);
    write(object.Dataset(), group, element, static_cast<T>(value));
  });
}

// Takes a pointer to a member, so that one function serves every flag: the member is chosen when
// the table is built, the object at each call.
pascal::Function Flag(bool Scriptable::*flag) {
  return Native([flag](Scriptable& object) { return object.*flag; });
}
pascal::Function SetFlag(bool Scriptable::*flag) {
  return Native([flag](Scriptable& object, bool value) { object.*flag = value; });
}
pascal::Function Name(std::string Scriptable::*name) {
  return Native([name](Scriptable& object) { return FromUtf8(object.*name); });
}
// The object's names are kept in UTF-8 while scripts have their own Text, so they are converted
// here on the way in and in Name on the way out.
pascal::Function SetName(std::string Scriptable::*name) {
  return Native([name](Scriptable& object, const Text& value) { object.*name = ToUtf8(value); });
}

// An item knows its owner, for which the call's own reference is needed.
bool TakeItem(const ObjectRef& owner, Integer group, Integer element, Integer index,
              ObjectRef& item) {
  // The new item shares ownership of its owner. A script may thus drop the outer object and go on
  // with the item, whose data set is found through that owner. When there is no such item, the
  // result is false and `item` stays as it was.
  const auto object = std::dynamic_pointer_cast<Scriptable>(owner);
  if (!object || !DCMGetDICOMTagSQ(object->Dataset(), group, element, index)) return false;
  // Readers of the object go down to the last one.
  constexpr int kDeepest = 100;
  // The outermost object has depth 0. One at depth 99 can still give an item, at depth 100, and
  // that one gives no more.
  if (object->Depth() >= kDeepest) throw pascal::ScriptError("Sequences are nested too deeply");
  const DcmTagKey sequence{static_cast<std::uint16_t>(group), static_cast<std::uint16_t>(element)};
  item = std::make_shared<Scriptable>(object, sequence, static_cast<std::uint32_t>(index));
  return true;
}

// Empty for a bare data set and for an item, as neither has a file, and when the library's
// description has no UID.
std::string TransferSyntax(const Scriptable& object) {
  QuennicSyntaxTraits traits{};
  if (object.File()) DCMDescribeTransferSyntax(DCMGetDICOMXferEnum(object.File()), &traits);
  return traits.uid ? traits.uid : "";
}

}  // namespace

// file_ is declared before dataset_ and so is set first, which the second initializer relies on:
// by then the parameter has been moved from. The file must not be null.
TZRDicomObjectScriptable::TZRDicomObjectScriptable(std::shared_ptr<DicomFile> file)
    : file_(std::move(file)), dataset_(DCMGetDICOMDataset(file_->Handle())) {
  ++file_->Removals;  // whatever was found in it before, the script may remove
}

// An item asks its owner, which may be an item itself, so the search runs from the outermost data
// set inwards on each call. Don't keep the pointer across calls that may change a sequence. The
// index is fixed: if other items move up, the object shows whichever now stands at that place.
DcmItem* TZRDicomObjectScriptable::Dataset() const {
  if (!owner_) return dataset_;
  return DCMGetDICOMTagSQ(owner_->Dataset(), sequence_.Group, sequence_.Element, index_);
}

int TZRDicomObjectScriptable::Depth() const {
  return owner_ ? owner_->Depth() + 1 : 0;
}

bool TZRDicomObjectScriptable::LoadFromFile(const std::string& path) {
  // Checked before anything is let go: a refused path throws and leaves the object as it was. A
  // file that can't be read, however, leaves it without file and data set.
  const fs::path checked = CheckedPath(path);
  // An item that loads a file stops being an item. With its owner still set, Dataset() would go on
  // looking in the old sequence.
  owner_.reset();
  file_.reset();
  dataset_ = nullptr;
  _DcmFileFormatHnd* const read = DCMReadDDO(checked.c_str(), 0);
  if (!read) return false;
  file_ = std::make_shared<DicomFile>(read);
  // Items taken from this object earlier refer to the object and not to its old data set, so from
  // now on they look in the one just read.
  dataset_ = DCMGetDICOMDataset(read);
  return true;
}

bool TZRDicomObjectScriptable::SaveToFile(const std::string& path) const {
  // Comes first, so a path outside the folder throws even for an object that has no file. With a
  // permitted path, such an object, a bare data set or an item, just gives false.
  const fs::path checked = CheckedPath(path);
  return file_ && DCMSaveDDO(File(), checked.c_str());
}

std::span<const pascal::Library::Line> DicomObjectMethods() {
  // Built once, on the first call, and static because the returned span only points to it. The
  // parameters of each native function follow those of its declaration, after the object itself,
  // so a change to one needs the same change to the other. Flags that the host sets, such as
  // BeforeProcessing, have a getter but no setter.
  static const pascal::Library::Line lines[] = {
      {"function ReadTagString(const TagGroup, TagAttribute: Word; var ReturnValue: string):"
       " Boolean",
       Native([](Scriptable& object, Integer group, Integer element, Text& value) {
         const std::optional<std::string> text = ReadText(object, group, element);
         // A missing element and an empty one both give an empty string, and only the result tells
         // them apart.
         value = FromUtf8(text.value_or(""));
         return text.has_value();
       })},
      {"function ReadTagUint16(const TagGroup, TagAttribute: Word; var ReturnValue: Uint16):"
       " Boolean",
       Reader(DCMReadTagUint16)},
      {"function ReadTagUint32(const TagGroup, TagAttribute: Word; var ReturnValue: Uint32):"
       " Boolean",
       Reader(DCMReadTagUint32)},
      {"function ReadTagFloat64(const TagGroup, TagAttribute: Word; var ReturnValue: Float64):"
       " Boolean",
       Reader(DCMReadTagFloat64)},
      {"function ReadTagSint16(const TagGroup, TagAttribute: Word; var ReturnValue: Sint16):"
       " Boolean",
       Reader(DCMReadTagSint16)},
      {"function ReadTagSint32(const TagGroup, TagAttribute: Word; var ReturnValue: Sint32):"
       " Boolean",
       Reader(DCMReadTagSint32)},
      {"function ReadTagStringArray(const TagGroup, TagAttribute: Word;"
       " var ReturnValue: TStringArray): Boolean",
       Native([](Scriptable& object, Integer group, Integer element, ItemsRef& list) {
         return ReadList(object, group, element, list, [](const std::string& part) {
           return std::optional<Value>(FromUtf8(part));
         });
       })},
      {"function ReadTagDecimalStringArray(const TagGroup, TagAttribute: Word;"
       " var ReturnValue: Float64Array): Boolean",
       Native([](Scriptable& object, Integer group, Integer element, ItemsRef& list) {
         // False only when the element has no readable text, as ReadDecimal has a value even for
         // parts that aren't numbers.
         return ReadList(object, group, element, list, ReadDecimal);
       })},
      {"function ReadTagDecimalString(const TagGroup, TagAttribute: Word;"
       " var ReturnValue: Float64): Boolean",
       Reader(DCMReadTagFloat64)},
      {"function ReadTagIntegerString(const TagGroup, TagAttribute: Word; var ReturnValue: Sint32):"
       " Boolean",
       Native([](Scriptable& object, Integer group, Integer element, Integer& value) {
         const std::optional<std::string> text = ReadText(object, group, element);
         // The element must hold a single number: with several, ReadInteger stops at the
         // separator, and the script gets 0 and false. ReadTagIntegerStringArray is there for
         // those.
         const std::optional<Value> number = text ? ReadInteger(*text) : std::nullopt;
         value = number ? AsInteger(*number) : 0;
         return number.has_value();
       })},
      {"function ReadTagIntegerStringArray(const TagGroup, TagAttribute: Word;"
       " var ReturnValue: Sint32Array): Boolean",
       Native([](Scriptable& object, Integer group, Integer element, ItemsRef& list) {
         return ReadList(object, group, element, list, ReadInteger);
       })},
      {"function ReadTagSequence(const TagGroup, TagAttribute: Word; const SequenceNumber: Word;"
       " var ReturnValue: TZRDicomObjectScriptable): Boolean",
       Native([](const ObjectRef& self, Integer group, Integer element, Integer index,
                 ObjectRef& item) { return TakeItem(self, group, element, index, item); })},
      {"function NewTagSequence(const TagGroup, TagAttribute: Word;"
       " var ReturnValue: TZRDicomObjectScriptable): Boolean",
       Native([](const ObjectRef& self, Integer group, Integer element, ObjectRef& item) {
         // Takes the reference and not a plain object, because TakeItem needs shared ownership for
         // the new item's link to its owner. What the script gets is the item at index 0.
         const auto* object = dynamic_cast<const Scriptable*>(self.get());
         Budget::Charge(kElement);
         if (object) DCMNewDICOMTagSQ(object->Dataset(), group, element, /*reuse=*/true);
         return TakeItem(self, group, element, 0, item);
       })},
      {"procedure WriteTagString(const TagGroup, TagAttribute: Word; const Value: string)",
       Native([](Scriptable& object, Integer group, Integer element, const Text& value) {
         WriteText(object, group, element, ToUtf8(value));
       })},
      {"procedure WriteTagUint16(const TagGroup, TagAttribute: Word; const Value: Uint16)",
       Writer(DCMSetDICOMTagUint16)},
      {"procedure WriteTagFloat64(const TagGroup, TagAttribute: Word; const Value: Float64)",
       Writer(DCMSetDICOMTagFloat64)},
      {"procedure WriteTagSint16(const TagGroup, TagAttribute: Word; const Value: Sint16)",
       Writer(DCMSetDICOMTagSint16)},
      {"procedure WriteTagUint32(const TagGroup, TagAttribute: Word; const Value: Uint32)",
       Writer(DCMSetDICOMTagUint32)},
      {"procedure WriteTagStringArray(const TagGroup, TagAttribute: Word;"
       " const Value: TStringArray)",
       Native([](Scriptable& object, Integer group, Integer element, const ItemsRef& list) {
         WriteList(object, group, element, list,
                   [](const Value& value) { return ToUtf8(AsText(value)); });
       })},
      {"procedure WriteTagDecimalStringArray(const TagGroup, TagAttribute: Word;"
       " const Value: Float64Array)",
       Native([](Scriptable& object, Integer group, Integer element, const ItemsRef& list) {
         // std::to_string wouldn't do here, as it has six fixed decimals and would make 0.0000001
         // a zero.
         WriteList(object, group, element, list,
                   [](const Value& value) { return FormatDicomDS(AsReal(value)); });
       })},
      {"procedure WriteTagDecimalString(const TagGroup, TagAttribute: Word; const Value: Float64)",
       Native([](Scriptable& object, Integer group, Integer element, double value) {
         WriteText(object, group, element, FormatDicomDS(value));
       })},
      {"procedure WriteTagIntegerString(const TagGroup, TagAttribute: Word; const Value: Sint32)",
       Native([](Scriptable& object, Integer group, Integer element, Integer value) {
         // A Longint has at most 11 characters, as in -2147483648, which fits the 12 that an IS
         // may have.
         WriteText(object, group, element, std::to_string(value));
       })},
      {"procedure WriteTagIntegerStringArray(const TagGroup, TagAttribute: Word;"
       " const Value: Sint32Array)",
       Native([](Scriptable& object, Integer group, Integer element, const ItemsRef& list) {
         WriteList(object, group, element, list,
                   [](const Value& value) { return std::to_string(AsInteger(value)); });
       })},
      {"procedure RemoveTag(const TagGroup, TagAttribute: Word)",
       Native([](Scriptable& object, Integer group, Integer element) {
         DCMRemoveDICOMTag(object.Dataset(), group, element);
       })},
      {"function RemoveTagSequence(const TagGroup, TagAttribute: Word): Boolean",
       Native([](Scriptable& object, Integer group, Integer element) {
         return DCMClearDICOMTagSQ(object.Dataset(), group, element);
       })},
      {"function IsTagPresent(const TagGroup, TagAttribute: Word): Boolean",
       Native([](Scriptable& object, Integer group, Integer element) {
         return DCMTagItemPresent(object.Dataset(), group, element);
       })},
      {"function LoadFromFile(const FileName: string): Boolean",
       Native(
           [](Scriptable& object, const Text& path) { return object.LoadFromFile(ToUtf8(path)); })},
      {"function SaveToFile(const FileName: string): Boolean",
       Native(
           [](Scriptable& object, const Text& path) { return object.SaveToFile(ToUtf8(path)); })},
      {"function GetTransferSyntax: string",
       Native([](Scriptable& object) { return FromUtf8(TransferSyntax(object)); })},
      {"function IsCineLoop: Boolean",
       Native([](Scriptable& object) { return object.File() && DCMIsCineImage(object.File()); })},
      {"function GenerateNewUID: string", Native([](Scriptable&) {
         // A UID has up to 64 characters, and one more is for the closing NUL.
         std::array<char, 65> uid{};
         return FromUtf8(DCMGenerateSOPUID(uid.data()));
       })},
      {"procedure SetSkipObject(const DoSkipObject: Boolean)", SetFlag(&Scriptable::SkipObject)},
      {"function GetSkipObject: Boolean", Flag(&Scriptable::SkipObject)},
      {"procedure SetRenderReportAsPDF(const DoRenderReportAsPDF: Boolean)",
       SetFlag(&Scriptable::RenderReportAsPDF)},
      {"function GetRenderReportAsPDF: Boolean", Flag(&Scriptable::RenderReportAsPDF)},
      {"procedure SetTranscodeToVideo(const ATranscodeToVideo: Boolean)",
       SetFlag(&Scriptable::TranscodeToVideo)},
      {"function GetTranscodeToVideo: Boolean", Flag(&Scriptable::TranscodeToVideo)},
      {"procedure SetNeedServerProcessing(const ANeedServerProcessing: Boolean)",
       SetFlag(&Scriptable::NeedServerProcessing)},
      {"function GetNeedServerProcessing: Boolean", Flag(&Scriptable::NeedServerProcessing)},
      {"function GetBeforeProcessing: Boolean", Flag(&Scriptable::BeforeProcessing)},
      {"function SendToPocketHealth: Boolean", Flag(&Scriptable::SendToPocketHealth)},
      {"function IsCFindResponse: Boolean", Flag(&Scriptable::IsCFindResponse)},
      {"function IsCFindRequest: Boolean", Flag(&Scriptable::IsCFindRequest)},
      {"function UseCFindRequestKeys: Boolean", Flag(&Scriptable::UseCFindRequestKeys)},
      {"procedure SetStoreTransferSyntax(const StoreTransferSyntax: string)",
       SetName(&Scriptable::StoreTransferSyntax)},
      {"function GetStoreTransferSyntax: string", Name(&Scriptable::StoreTransferSyntax)},
      {"procedure SetRelativeFileName(const RelativeFileName: string)",
       SetName(&Scriptable::RelativeFileName)},
      {"function GetRelativeFileName: string", Name(&Scriptable::RelativeFileName)},
      {"procedure SetVolumeID(const VolumeID: string)", SetName(&Scriptable::VolumeID)},
      {"function GetVolumeID: string", Name(&Scriptable::VolumeID)},
  };
  return lines;
}

}  // namespace station
