#include "dicom/companions.h"

#include <algorithm>
#include <vector>

#include "data/dicomtypes/dicom_dates.h"
#include "data/dicomtypes/person_name.h"
#include "foundation/text.h"

namespace station {
namespace {

// Of longer texts, which devices write although they may not, the database has the beginning.
bool IsSameText(const std::string& a, const std::string& b) {
  const auto stored = [](const std::string& text) { return Trim(TrimAndTruncate(text, 64)); };
  return CompareTextIgnoreAccents(stored(a), stored(b)) == 0;
}

bool IsSameDay(const std::string& a, const std::string& b) {
  return a == b || (!b.empty() && TryDicomDAToDate(a) == TryDicomDAToDate(b));
}

// Titles and further names may come and go.
bool IsSamePerson(const std::string& a, const std::string& b) {
  const auto x = TZRDicomName::FromStoredName(a), y = TZRDicomName::FromStoredName(b);
  const auto may_be_same = [&](std::string TZRDicomName::*part) {
    return (x.*part).empty() || (y.*part).empty() || IsSameText(x.*part, y.*part);
  };
  return x.IsSameName(y) ||
         (!x.FamilyName.empty() && IsSameText(x.FamilyName, y.FamilyName) &&
          IsSameText(x.GivenName, y.GivenName) && may_be_same(&TZRDicomName::MiddleName) &&
          may_be_same(&TZRDicomName::Suffix));
}

bool AreSamePeople(const std::string& a, const std::string& b) {
  return std::ranges::equal(SplitValues(a), SplitValues(b), IsSamePerson);
}

constexpr struct {
  DcmTagKey text, beside;
  bool (*is_same)(const std::string&, const std::string&);
} kCompanions[] = {
    // Institution: address and code; department; description of a series
    {{0x0008, 0x0080}, {0x0008, 0x0081}, IsSameText},
    {{0x0008, 0x0080}, {0x0008, 0x0082}, IsSameText},
    {{0x0008, 0x1040}, {0x0008, 0x1041}, IsSameText},
    {{0x0008, 0x103E}, {0x0008, 0x103F}, IsSameText},
    // Referring physician: address, telephone and codes; codes of the others
    {{0x0008, 0x0090}, {0x0008, 0x0092}, AreSamePeople},
    {{0x0008, 0x0090}, {0x0008, 0x0094}, AreSamePeople},
    {{0x0008, 0x0090}, {0x0008, 0x0096}, AreSamePeople},
    {{0x0008, 0x1048}, {0x0008, 0x1049}, AreSamePeople},
    {{0x0008, 0x1050}, {0x0008, 0x1052}, AreSamePeople},
    {{0x0008, 0x1060}, {0x0008, 0x1062}, AreSamePeople},
    {{0x0008, 0x1070}, {0x0008, 0x1072}, AreSamePeople},
    // Who issued the patient's ID; date of birth in another calendar, and age
    {{0x0010, 0x0021}, {0x0010, 0x0024}, IsSameText},
    {{0x0010, 0x0030}, {0x0010, 0x0033}, IsSameDay},
    {{0x0010, 0x0030}, {0x0010, 0x0034}, IsSameDay},
    {{0x0010, 0x0030}, {0x0010, 0x1010}, IsSameDay}};

}  // namespace

void RemoveCompanions(TDicomInfo& place, DcmTagKey text, const std::string& other) {
  for (const auto& each : kCompanions) {
    if (each.text != text || !place.TagExists(each.beside)) continue;
    const std::string former = place.GetTagStr(text);
    if (!Trim(former).empty() && !each.is_same(former, other)) place.RemoveTag(each.beside);
  }
}

void RemoveCompanions(TDicomInfo& place, const TDicomInfo& others) {
  for (const auto& each : kCompanions) {
    if (!others.TagExists(each.text)) continue;
    RemoveCompanions(place, each.text, others.GetTagStr(each.text));
  }
}

}  // namespace station
