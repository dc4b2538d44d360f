// The visit during which an object's study was made.

#include <cmath>

#include "dicom/import/emptied_columns.h"
#include "dicom/import/rows/columns.h"
#include "dicom/import/rows/import_step.h"
#include "foundation/text.h"

namespace station {
namespace {

class VisitStep : public ImportStep {
 public:
  VisitStep(const ImportStep& step, const DbRow& patient)
      : ImportStep(step), patient_(patient.AsInteger("INTERNALPATIENTID")) {}

  // Nothing where neither the object nor its study tells of one. The visit of somebody to whom the
  // study belonged before says nothing of its patient's.
  std::optional<DbRow> Write() {
    auto& attribute = object_.VisitAttribute;
    const std::string number =
        PresentNumber(TrimAndTruncate(attribute.AdmissionID(), 64));  // as it is stored
    const std::optional<TDateTime> time =
        arrival_.Time(attribute.AdmittingDate, attribute.AdmittingTime);
    bool is_told = !number.empty() && time && !found_.names_former_patient;
    std::optional<DbRow> row = FindVisit(number, time, is_told);
    if (!is_told) return row;
    if (row && row->AsString("VISITNUMBER") != number && !HasOwnNumber(*row)) {
      // Two exams may name their admissions at the same moment.
      LockPatient(patient_);
      row = FindVisit(number, time, is_told);
    }

    const bool has_another_number = row && row->AsString("VISITNUMBER") != number;
    const bool is_other = has_another_number && HasOwnNumber(*row);
    // Under a number that the station has made, devices tell the planned day.
    const bool repeats_plan =
        row && !has_another_number && !arrival_.options.process_all && !HasOwnNumber(*row);
    const Precedence precedence = row ? WhoWins(*row, is_other) : kObjectFirst;
    if (row) KeepEmptied(kVisitRow, row->AsInteger("INTERNALVISITID"));
    if (!row) {
      row.emplace(connection_, tables::kVisit);
      row->Set("INTERNALPATIENTID", patient_);
    }
    // A visit is often planned before anybody knows its number.
    if (!is_other) row->AssignFieldValue("VISITNUMBER", number);
    ExchangeTime(*row, "VISITDATETIME", {}, attribute.AdmittingDate, attribute.AdmittingTime,
                 repeats_plan && precedence.row_may_change ? kRowFirst : precedence);
    ExchangeAll(*row, attribute, kVisitColumns, precedence);
    // Some devices send the centimeters that were typed there, where meters belong.
    constexpr double kTallerThanAnybody = 1000;
    Number& height = object_.PatientAttribute.PatientsSize;
    if (height() > kTallerThanAnybody) changes_.Set(height, height() / 100);
    ExchangeNumber(*row, "HEIGHT", height, precedence);
    ExchangeNumber(*row, "WEIGHT", object_.PatientAttribute.PatientsWeight, precedence);
    if (row->IsStored() && row->IsModified()) {  // the visit's studies tell who has changed it
      row->Set("CHANGEDBYSESSION", Changer());
    }
    row->Post();
    return row;
  }

 private:
  // Devices repeat the number that the station made for the planned day. If the exam has moved to
  // the visit of another day since, which may have taken in the planned one, they mean that one.
  std::string PresentNumber(const std::string& told) const {
    if (told.empty() || !found_.study || found_.study->IsNull("INTERNALVISITID")) return told;
    const auto named = Find("VISITNUMBER = :VALUE", told);
    if (named ? HasOwnNumber(*named) : !IsOfGoneVisit(told)) return told;
    const auto present =
        Find("INTERNALVISITID = :VALUE", found_.study->AsInteger("INTERNALVISITID"));
    return present ? present->AsString("VISITNUMBER") : told;
  }

  bool IsOfGoneVisit(const std::string& number) const {
    DbStatement gone(connection_, "SELECT 1 FROM RDB$DATABASE WHERE IS_OF_GONE_VISIT(:NUMBER)");
    gone.Open({{"NUMBER", number}});
    return gone.Fetch();
  }

  std::optional<DbRow> FindVisit(const std::string& number, const std::optional<TDateTime>& time,
                                 bool& is_told) const {
    std::optional<DbRow> row;
    if (!number.empty()) row = Find("VISITNUMBER = :VALUE", number);
    if (!row && found_.study && !found_.study->IsNull("INTERNALVISITID")) {
      row = Find("INTERNALVISITID = :VALUE", found_.study->AsInteger("INTERNALVISITID"));
      is_told = is_told && found_.study->AsString("HL7UPDATED") != "Y";
      // The order was for the visit that its day had by then. There may have been a later
      // admission.
      if (is_told && row && AwaitsVisit() && HasOwnNumber(*row)) row.reset();
    }
    if (row || !is_told) return row;
    return Find(
        "CAST(VISITDATETIME AS DATE) = :VALUE"
        " AND NOT HAS_OWN_NUMBER(INTERNALVISITID, VISITNUMBER)",
        std::floor(*time));
  }

  std::optional<DbRow> Find(const char* condition, DbValue value) const {
    return DbRow::Find(connection_, tables::kVisit,
                       std::string("INTERNALPATIENTID = :PATIENT AND ") + condition,
                       {{"PATIENT", patient_}, {"VALUE", std::move(value)}});
  }

  bool HasOwnNumber(const DbRow& row) const {
    return Find("INTERNALVISITID = :VALUE AND HAS_OWN_NUMBER(INTERNALVISITID, VISITNUMBER)",
                row.AsInteger("INTERNALVISITID"))
        .has_value();
  }

  // What the object tells of a visit that has another number belongs to that one.
  Precedence WhoWins(const DbRow& row, bool is_other) const {
    if (arrival_.options.process_all) return Compare(row, "VISITDATETIME");
    const bool is_corrected = row.AsString("ISCORRECTED") == "Y";
    return is_other || is_corrected ? kRowFirst : Compare(row, "VISITDATETIME");
  }

  void ExchangeNumber(DbRow& row, const char* column, Number& value, Precedence precedence) {
    const double known = row.AsFloat(column);  // 0: nobody has measured it
    const bool row_wins = !precedence.row_may_change || (!precedence.object_wins && known > 0);
    if (value() > 0 && !row_wins) {
      // What users of another station have entered comes with seven digits.
      row.AssignFieldFloat(column, value(), arrival_.options.process_all ? 1e-6 : 0.01);
    } else if (known > 0) {
      changes_.Set(value, known);
    }
  }

  const int patient_;
};

}  // namespace

std::optional<DbRow> WriteVisit(const ImportStep& step, const DbRow& patient) {
  return VisitStep(step, patient).Write();
}

}  // namespace station
