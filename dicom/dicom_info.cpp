#include "dicom/dicom_info.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <stdexcept>

#include <boost/algorithm/string/join.hpp>

#include "data/dicomtypes/dicom_dates.h"
#include "foundation/log.h"
#include "foundation/numbers.h"
#include "foundation/text.h"

namespace station {
namespace {

// "nan" and "1e400" are no numbers to reckon with.
double Finite(double value) {
  return std::isfinite(value) ? value : 0;
}

// The log may be sent away. What people write, such as comments and reasons, may tell of the
// patient, and private groups may hold anything.
bool IsForLog(DcmTagKey tag) {
  if (tag.Group == 0x0010 || tag.Group % 2 == 1) return false;
  switch (DCMGetDICOMTagVR(tag.Group, tag.Element)) {
    case QUENNIC_VR_LO:
    case QUENNIC_VR_LT:
    case QUENNIC_VR_PN:
    case QUENNIC_VR_SH:
    case QUENNIC_VR_ST:
    case QUENNIC_VR_UC:
    case QUENNIC_VR_UN:
    case QUENNIC_VR_UT:
      return false;
    default:
      return true;
  }
}

}  // namespace

void DicomFile::BeginChange() {
  if (DoModified) BeforeChange.Fire();
}

void DicomFile::SetModified() {
  ++Changes;
  if (!DoModified) return;
  Modified = true;
  OnModified.Fire();
}

void DicomFile::SetModified(DcmTagKey tag) {
  SetModified();
  TagEvents.FireEvents(tag);
}

std::string TDicomInfo::GetTagStr(DcmTagKey tag) const {
  return Trim(DCMGetDICOMTagStr(item_, tag.Group, tag.Element));
}

std::string TDicomInfo::GetTagStrNested(DcmTagKey tag) const {
  return Trim(DCMGetDICOMTagStrNested(item_, tag.Group, tag.Element));
}

std::string TDicomInfo::GetDICOMStr(DcmTagKey tag) const {
  std::string text = GetTagStr(tag);
  try {
    switch (DCMGetDICOMTagVR(tag.Group, tag.Element)) {
      case QUENNIC_VR_DA:
        return DicomDAToDisplayStr(text);
      case QUENNIC_VR_TM:
        return DicomTMToDisplayStr(text);
      case QUENNIC_VR_DT:
        return DicomDTToDisplayStr(text);
      default:
        return text;
    }
  } catch (const std::runtime_error&) {
    return text;  // no date: shown as it is
  }
}

int TDicomInfo::GetTagIS(DcmTagKey tag) const {
  return IntegerValue(GetTagStr(tag));
}

double TDicomInfo::GetTagFloat(DcmTagKey tag) const {
  return Finite(DCMGetDICOMTagFloat64(item_, tag.Group, tag.Element));
}

std::uint16_t TDicomInfo::GetTagUint16(DcmTagKey tag) const {
  return DCMGetDICOMTagUint16(item_, tag.Group, tag.Element);
}

std::uint32_t TDicomInfo::GetTagUint32(DcmTagKey tag) const {
  return DCMGetDICOMTagUint32(item_, tag.Group, tag.Element);
}

std::vector<std::string> TDicomInfo::GetTagStrArray(DcmTagKey tag, bool skip_empty) const {
  return SplitValues(GetTagStr(tag), skip_empty);
}

std::vector<double> TDicomInfo::GetTagFloatArray(DcmTagKey tag) const {
  std::vector<double> values;
  for (const std::string& text : GetTagStrArray(tag, /*skip_empty=*/true)) {
    try {
      values.push_back(Finite(ZRStrToFloat(text)));
    } catch (const EConvertError&) {
      values.push_back(0);
    }
  }
  return values;
}

void TDicomInfo::SetTagStr(DcmTagKey tag, const std::string& value) {
  file_->BeginChange();
  DCMSetDICOMTagStr(item_, tag.Group, tag.Element, value.c_str());
  if (IsForLog(tag)) {
    LogMsgFmt("TDicomInfo.SetTagStr - ($%x, $%x) = %s", tag.Group, tag.Element, value);
  } else {
    LogMsgFmt("TDicomInfo.SetTagStr - ($%x, $%x)", tag.Group, tag.Element);
  }
  file_->SetModified(tag);
}

void TDicomInfo::SetTagInt(DcmTagKey tag, int value) {
  SetTagStr(tag, std::to_string(value));
}

void TDicomInfo::SetTagUint16(DcmTagKey tag, std::uint16_t value) {
  file_->BeginChange();
  DCMSetDICOMTagUint16(item_, tag.Group, tag.Element, value);
  file_->SetModified(tag);
}

void TDicomInfo::SetTagFloatArray(DcmTagKey tag, const std::vector<double>& values, int digits) {
  std::vector<std::string> texts;
  for (const double value : values) texts.push_back(FormatDicomDS(value, digits));
  SetTagStr(tag, JoinValues(texts));
}

void TDicomInfo::RemoveTag(DcmTagKey tag) {
  if (!TagExists(tag)) return;
  file_->BeginChange();
  DCMRemoveDICOMTag(item_, tag.Group, tag.Element);
  ++file_->Removals;
  file_->SetModified(tag);
}

std::string TDicomInfo::GetMetaInfoTagStr(DcmTagKey tag) const {
  return Trim(DCMGetMetaInfoTagStr(DCMGetMetaInfo(file_->Handle()), tag.Group, tag.Element));
}

void TDicomInfo::SetMetaInfoTagStr(DcmTagKey tag, const std::string& value) {
  DCMSetDicomHeaderTagStr(file_->Handle(), tag.Group, tag.Element, value.c_str());
  file_->SetModified(tag);
}

DcmItem* TDicomInfo::GetTagSQ(DcmTagKey sequence, std::uint32_t index) const {
  return DCMGetDICOMTagSQ(item_, sequence.Group, sequence.Element, index);
}

std::vector<DcmItem*> TDicomInfo::ListTagSQ(DcmTagKey sequence) const {
  std::vector<DcmItem*> items(16);
  for (;;) {
    const std::size_t count =
        DCMListDICOMTagSQ(item_, sequence.Group, sequence.Element, items.data(), items.size());
    const bool is_all = count < items.size();
    items.resize(is_all ? count : 4 * count);
    if (is_all) return items;
  }
}

DcmItem* TDicomInfo::FirstItem(DcmTagKey sequence) {
  return DCMNewDICOMTagSQ(item_, sequence.Group, sequence.Element, /*reuse=*/true);
}

DcmItem* TDicomInfo::AppendItem(DcmTagKey sequence) {
  return DCMNewDICOMTagSQ(item_, sequence.Group, sequence.Element, /*reuse=*/false);
}

void TDicomInfo::ClearTagSQ(DcmTagKey sequence) {
  if (!TagExists(sequence)) return;
  file_->BeginChange();
  DCMClearDICOMTagSQ(item_, sequence.Group, sequence.Element);
  ++file_->Removals;
  file_->SetModified(sequence);
}

std::string FormatDicomDS(double value, int digits) {
  constexpr std::size_t kLongest = 16;
  digits = std::min(digits, value < 1 ? 13 : 15);
  std::string text = FloatToStrFixedFormat(value, digits);
  while (text.size() > kLongest) text = FloatToStrFixedFormat(value, --digits);
  return text;
}

std::string FormatDicomCS(std::string_view text) {
  std::string code = ZRUpperCase(text);
  std::erase_if(code, [](char c) {
    return !((c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_' || c == ' ');
  });
  return Trim(Trim(code).substr(0, 16));
}

std::vector<std::string> SplitValues(std::string_view text, bool skip_empty) {
  std::vector<std::string> values;
  const std::string trimmed = Trim(text);
  for (std::size_t begin = 0; begin < trimmed.size();) {
    const std::size_t end = std::min(trimmed.find('\\', begin), trimmed.size());
    std::string value = Trim(std::string_view(trimmed).substr(begin, end - begin));
    if (!value.empty() || !skip_empty) values.push_back(std::move(value));
    begin = end + 1;
  }
  return values;
}

std::string JoinValues(const std::vector<std::string>& values) {
  return boost::algorithm::join(values, "\\");
}

std::string FirstValue(std::string_view text) {
  const auto values = SplitValues(text, /*skip_empty=*/true);
  return values.empty() ? std::string() : values.front();
}

int IntegerValue(std::string_view text) {
  if (text.starts_with('+')) text.remove_prefix(1);
  const std::size_t point = std::min(text.find('.'), text.size());
  if (text.find_first_not_of(".0", point) == text.npos) text = text.substr(0, point);  // "12.0"
  int value = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  return error == std::errc() && end == text.data() + text.size() ? value : 0;
}

}  // namespace station
