// The series of an object.

#include <algorithm>

#include "data/dicomtypes/dicom_codes.h"
#include "dicom/image/image.h"
#include "dicom/import/rows/columns.h"
#include "dicom/import/rows/import_step.h"
#include "dicom/parent_info_object.h"
#include "foundation/text.h"

namespace station {
namespace {

// Documents are listed by what they are, whatever their writers call them.
constexpr std::pair<const char*, const char*> kDocumentModalities[] = {
    {"1.2.840.10008.5.1.4.1.1.88.11", "SR"},    {"1.2.840.10008.5.1.4.1.1.88.22", "SR"},
    {"1.2.840.10008.5.1.4.1.1.88.33", "SR"},    {"1.2.840.10008.5.1.4.1.1.88.34", "SR"},
    {"1.2.840.10008.5.1.4.1.1.88.50", "CADSR"}, {"1.2.840.10008.5.1.4.1.1.88.59", "KO"},
    {"1.2.840.10008.5.1.4.1.1.88.67", ""},      {"1.2.840.10008.5.1.4.1.1.104.1", "DOC"},
    {"1.2.840.10008.5.1.4.1.1.11.1", ""},       {"1.2.840.10008.5.1.4.1.1.9.4.1", ""}};

// Some converters write it in small letters, by which no list would find the exam.
std::string StoredModality(const std::string& sop_class, const std::string& written) {
  const std::string modality = ZRUpperCase(written);
  const auto* document = std::ranges::find(kDocumentModalities, sop_class,
                                           [](const auto& entry) { return entry.first; });
  if (document == std::end(kDocumentModalities)) {
    return modality == "DOC" ? "HC" : modality;  // a document that was scanned as an image
  }
  const std::string known = document->second;
  const bool is_spine_label = known == "SR" && modality == "SPL";
  return known.empty() || is_spine_label ? modality : known;
}

constexpr int kMixedContrast = -1;

// Enhanced images name their agents in a sequence, and tell of each frame whether these were given.
int Contrast(const TZRImageAttribute& image) {
  constexpr DcmTagKey kAgents{0x0018, 0x0012}, kIsAdministered{0x0018, 0x9342};
  const FrameGroups& groups = image.Groups();
  if (!groups.IsEnhanced() || !image.GetTagSQ(kAgents)) {
    return IsContrastAgentPresent(image.ContrastBolusAgent());
  }
  const auto is_given = [&](std::size_t frame) {
    return groups.Read(macro::kContrastUsage, static_cast<int>(frame)).GetTagStr(kIsAdministered) !=
           "NO";
  };
  for (std::size_t frame = 1; frame < groups.PlaceCount(); ++frame) {
    if (is_given(frame) != is_given(0)) return kMixedContrast;
  }
  return is_given(0);
}

class SeriesStep : public ImportStep {
 public:
  SeriesStep(const ImportStep& step, const DbRow& study)
      : ImportStep(step), study_(study), row_(FindRow()) {}

  DbRow Write() {
    auto& attribute = object_.SeriesAttribute;
    SetNumber(row_.AsInteger("SERIESNUMBER"));
    // Tells of a whole series, and is none of its objects.
    const bool is_info = dynamic_cast<const TZRDicomParentInfo*>(&object_);
    if (!is_info) {
      changes_.Set(attribute.Modality, StoredModality(object_.SeriesObjectAttribute.SOPClassUID(),
                                                      attribute.Modality()));
    }
    const Precedence precedence = WhoWins();
    if (found_.series) KeepEmptied(4, row_.AsString("SERIESINSTANCEUID"));
    Exchange(row_, "MODALITY", attribute.Modality, precedence);
    if (row_.IsNull("MODALITY")) {
      row_.Set("MODALITY", "OT");
      changes_.Set(attribute.Modality, "OT");
    }
    ExchangeTime(row_, "SERIESDATETIME", StudyUTCOffset(study_), attribute.SeriesDate,
                 attribute.SeriesTime, precedence);
    // Some devices leave it to the code of the region.
    if (!is_info && row_.AsString("MODALITY") == "MG" && attribute.BodyPartExamined().empty() &&
        row_.IsNull("BODYPARTEXAMINED")) {
      changes_.Set(attribute.BodyPartExamined, "BREAST");
    }
    const std::string told_side = attribute.Laterality();
    ExchangeAll(row_, attribute, kSeriesColumns, precedence);
    if (HasOwnSide()) changes_.Set(attribute.Laterality, told_side);
    if (!is_info) {
      ProcessSender();
      DescribeImages();
    }
    Post(row_);
    changes_.Set(attribute.SeriesInstanceUID, row_.AsString("SERIESINSTANCEUID"));
    SetNumber(row_.AsInteger("SERIESNUMBER"));
    return std::move(row_);
  }

 private:
  DbRow FindRow() const;
  DbRow NewRow() const;
  bool IsCorrectedHere() const {
    return row_.AsString("ISCORRECTED") == "Y" && !arrival_.options.process_all;
  }
  Precedence WhoWins() const;
  bool HasOwnSide() const;
  void ProcessSender();
  void DescribeImages();
  int FreeNumber(int number) const;
  void SetNumber(int number);

  const DbRow& study_;
  DbRow row_;
};

DbRow SeriesStep::FindRow() const {
  if (!found_.series) return NewRow();
  if (!HasNewOffset(study_)) return *found_.series;
  return FindSeries(connection_, found_.series->AsString("SERIESINSTANCEUID")).value();
}

DbRow SeriesStep::NewRow() const {
  const auto& attribute = object_.SeriesAttribute;
  DbRow row(connection_, tables::kSeries);
  row.AssignFieldValue("SERIESINSTANCEUID", attribute.SeriesInstanceUID());
  row.AssignFieldValue("STUDYINSTANCEUID", study_.AsString("STUDYINSTANCEUID"));
  row.Set("INTERNALSTUDYID", study_.AsInteger("INTERNALSTUDYID"));
  row.Set("SERIESNUMBER", FreeNumber(attribute.SeriesNumber()));
  // It has followed others that users have moved or merged, which they may part again.
  if (found_.is_study_given || IsOfJoinedExam(study_)) {
    row.AssignFieldValue("FIRSTSTUDYINSTANCEUID", found_.exam_uid);
  }
  return row;
}

// A newer object corrects its series also where the station relies on what it knows of patients and
// studies, but not what a user has corrected.
Precedence SeriesStep::WhoWins() const {
  if (!found_.series) return kObjectFirst;
  if (IsCorrectedHere()) return kRowFirst;
  const bool is_newer =
      arrival_.options.update_rows && (IsDocument() || !RepeatsWhatWasShown()) &&
      arrival_.IsNewer(found_.told, found_.series->AsDateTime("SERIESTIMESTAMP")) &&
      !IsCorrected(4, "G.SERIESINSTANCEUID", row_.AsString("SERIESINSTANCEUID"));
  return is_newer ? kObjectFirst : kRowFirst;
}

// The file of such an image keeps what its device has told of the series, too. It shows that a user
// has corrected the side since, and not the device meant two.
bool SeriesStep::HasOwnSide() const {
  const auto* image = dynamic_cast<const TZRDicomImage*>(&object_);
  return image && !image->ImageAttribute.ImageLaterality().empty();
}

// The station that the series came from. Its files keep that for a database that is made of them.
void SeriesStep::ProcessSender() {
  Text& sender = object_.StudyAttribute.SourceAETitle;
  const bool is_first = row_.IsNull("CONTRAST");  // another station may have told of the series
  const bool is_told_by_file = arrival_.station.AETitle.empty() && !arrival_.options.save_file;
  const std::string known = is_told_by_file ? sender() : arrival_.station.AETitle;
  if (is_first) row_.AssignFieldValue("RECEIVEDAETITLE", ZRUpperCase(known));
  const char* const column = "ORIGINALRECEIVEDAETITLE";
  const std::string title =
      row_.IsNull("RECEIVEDAETITLE") ? study_.AsString(column) : row_.AsString("RECEIVEDAETITLE");
  if (!title.empty()) changes_.Set(sender, title);
}

void SeriesStep::DescribeImages() {
  const auto* image = dynamic_cast<const TZRDicomImage*>(&object_);
  const int contrast = image ? Contrast(image->ImageAttribute) : kMixedContrast;
  const bool is_same = row_.IsNull("CONTRAST") || row_.AsInteger("CONTRAST") == contrast;
  if (row_.IsNull("CONTRAST") || !IsCorrectedHere()) {
    row_.AssignFieldValue("CONTRAST", is_same ? contrast : kMixedContrast);
  }
  if (!image) return;
  const std::vector<std::string> type = image->ImageAttribute.ImageType();
  if (type.size() > 2 && row_.IsNull("IMAGETYPE3")) row_.AssignFieldValue("IMAGETYPE3", type[2]);
  if (type.size() > 3 && row_.IsNull("IMAGETYPE4")) row_.AssignFieldValue("IMAGETYPE4", type[3]);
}

// Within a study each number stands for one series; devices aren't as strict. Series that users
// begin, with a report or a dictation, have none yet.
int SeriesStep::FreeNumber(int number) const {
  constexpr int kNone = -1;
  const std::string study = study_.AsString("STUDYINSTANCEUID");
  DbStatement taken(connection_,
                    "SELECT 1 FROM GENERALSERIES WHERE STUDYINSTANCEUID = :STUDY"
                    " AND SERIESNUMBER = :NUMBER");
  taken.Open({{"STUDY", study}, {"NUMBER", number}});
  if (number != kNone && !taken.Fetch()) return number;
  DbStatement last(connection_,
                   "SELECT MAX(SERIESNUMBER) FROM GENERALSERIES WHERE STUDYINSTANCEUID = :STUDY"
                   " AND SERIESNUMBER < 2147483647");  // which has no next one
  last.Open({{"STUDY", study}});
  last.Fetch();
  return std::max(static_cast<int>(last[0].AsInteger()), 0) + 1;
}

void SeriesStep::SetNumber(int number) {
  auto& attribute = object_.SeriesAttribute;
  const int old = attribute.SeriesNumber();
  if (old == number) return;
  changes_.OnUndo([&attribute, old] { attribute.SetSeriesNumber(old); });
  attribute.SetSeriesNumber(number);
}

}  // namespace

DbRow WriteSeries(const ImportStep& step, const DbRow& study) {
  return SeriesStep(step, study).Write();
}

}  // namespace station
