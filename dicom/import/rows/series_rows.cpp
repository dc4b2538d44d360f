// The series of an object.

#include <algorithm>

#include "data/dicomtypes/dicom_codes.h"
#include "dicom/image/image.h"
#include "dicom/import/rows/columns.h"
#include "dicom/import/rows/object_import.h"
#include "dicom/parent_info_object.h"

namespace station {
namespace {

// Documents are listed by what they are, whatever their writers call them.
constexpr std::pair<const char*, const char*> kDocumentModalities[] = {
    {"1.2.840.10008.5.1.4.1.1.88.11", "SR"},  {"1.2.840.10008.5.1.4.1.1.88.22", "SR"},
    {"1.2.840.10008.5.1.4.1.1.88.33", "SR"},  {"1.2.840.10008.5.1.4.1.1.88.50", "CADSR"},
    {"1.2.840.10008.5.1.4.1.1.88.59", "KO"},  {"1.2.840.10008.5.1.4.1.1.88.67", ""},
    {"1.2.840.10008.5.1.4.1.1.104.1", "DOC"}, {"1.2.840.10008.5.1.4.1.1.11.1", ""},
    {"1.2.840.10008.5.1.4.1.1.9.4.1", ""}};

std::string StoredModality(const std::string& sop_class, const std::string& modality) {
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

}  // namespace

void ObjectImport::ProcessSeriesInfo() {
  auto& attribute = object_.SeriesAttribute;
  Precedence precedence = kObjectFirst;
  if (series_) {
    const bool is_newer =
        options_.update_rows && IsObjectInfoNewer(series_->AsDateTime("SERIESTIMESTAMP")) &&
        !IsCorrected(4, "G.SERIESINSTANCEUID", series_->AsString("SERIESINSTANCEUID"));
    precedence = is_newer ? kObjectFirst : kRowFirst;
    SetSeriesNumber(series_->AsInteger("SERIESNUMBER"));
  } else {
    series_.emplace(connection_, tables::kSeries);
    series_->AssignFieldValue("SERIESINSTANCEUID", attribute.SeriesInstanceUID());
    series_->AssignFieldValue("STUDYINSTANCEUID", study_->AsString("STUDYINSTANCEUID"));
    series_->Set("INTERNALSTUDYID", study_->AsInteger("INTERNALSTUDYID"));
    series_->Set("SERIESNUMBER", FreeSeriesNumber(attribute.SeriesNumber()));
  }

  // Tells of a whole series, and is none of its objects.
  const bool is_info = dynamic_cast<const TZRDicomParentInfo*>(&object_);
  if (!is_info) {
    changes_.Set(attribute.Modality,
                 StoredModality(object_.SeriesObjectAttribute.SOPClassUID(), attribute.Modality()));
  }
  Exchange(*series_, "MODALITY", attribute.Modality, precedence);
  if (series_->IsNull("MODALITY")) {
    series_->Set("MODALITY", "OT");
    changes_.Set(attribute.Modality, "OT");
  }
  ExchangeTime(*series_, "SERIESDATETIME", StudyUTCOffset(), attribute.SeriesDate,
               attribute.SeriesTime, precedence);
  ExchangeAll(*series_, attribute, kSeriesColumns, precedence);

  const auto* image = dynamic_cast<const TZRDicomImage*>(&object_);
  const int contrast =
      image ? IsContrastAgentPresent(image->ImageAttribute.ContrastBolusAgent()) : kMixedContrast;
  if (!is_info) {
    series_->AssignFieldValue(
        "CONTRAST", series_->IsNull("CONTRAST") || series_->AsInteger("CONTRAST") == contrast
                        ? contrast
                        : kMixedContrast);
  }
  if (image) {
    const std::vector<std::string> type = image->ImageAttribute.ImageType();
    if (type.size() > 2 && series_->IsNull("IMAGETYPE3")) {
      series_->AssignFieldValue("IMAGETYPE3", type[2]);
    }
    if (type.size() > 3 && series_->IsNull("IMAGETYPE4")) {
      series_->AssignFieldValue("IMAGETYPE4", type[3]);
    }
  }
  Post(*series_);
  changes_.Set(attribute.SeriesInstanceUID, series_->AsString("SERIESINSTANCEUID"));
  SetSeriesNumber(series_->AsInteger("SERIESNUMBER"));
}

// Within a study each number stands for one series; devices aren't as strict. Series that users
// begin, with a report or a dictation, have none yet.
int ObjectImport::FreeSeriesNumber(int number) const {
  constexpr int kNone = -1;
  const std::string study = study_->AsString("STUDYINSTANCEUID");
  DbStatement taken(connection_,
                    "SELECT 1 FROM GENERALSERIES WHERE STUDYINSTANCEUID = :STUDY"
                    " AND SERIESNUMBER = :NUMBER");
  taken.Open({{"STUDY", study}, {"NUMBER", number}});
  if (number != kNone && !taken.Fetch()) return number;
  DbStatement last(connection_,
                   "SELECT MAX(SERIESNUMBER) FROM GENERALSERIES WHERE STUDYINSTANCEUID = :STUDY");
  last.Open({{"STUDY", study}});
  last.Fetch();
  return std::max(static_cast<int>(last[0].AsInteger()), 0) + 1;
}

void ObjectImport::SetSeriesNumber(int number) {
  auto& attribute = object_.SeriesAttribute;
  const int old = attribute.SeriesNumber();
  if (old == number) return;
  changes_.OnUndo([&attribute, old] { attribute.SetSeriesNumber(old); });
  attribute.SetSeriesNumber(number);
}

}  // namespace station
