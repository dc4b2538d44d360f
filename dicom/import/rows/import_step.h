#pragma once

// For the import's own files only.

#include <cstddef>
#include <functional>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "data/access/study_codes.h"
#include "dicom/import/rows/found_rows.h"

namespace station {

// How a row and an object that differ are brought together. Each takes from the other what it
// lacks: an empty value never replaces one.
struct Precedence {
  bool object_wins;     // where both have a value
  bool row_may_change;  // else it doesn't even take what it lacks
};
inline constexpr Precedence kObjectFirst{.object_wins = true, .row_may_change = true};
inline constexpr Precedence kRowFirst{.object_wins = false, .row_may_change = true};
inline constexpr Precedence kRowStays{.object_wins = false, .row_may_change = false};

// One level of the database, whose row is written from what was found. What all levels need for it
// is here. A step leaves FoundRows as it is, and works on a row of its own.
class ImportStep {
 public:
  ImportStep(Arrival& arrival, const FoundRows& found, RecordedObject& result)
      : arrival_(arrival),
        found_(found),
        result_(result),
        object_(arrival.object),
        connection_(arrival.connection),
        changes_(arrival.changes) {}

 protected:
  // Which one wins by the row's time stamp.
  Precedence Compare(const DbRow& row, const char* time_stamp) const;
  // Whether somebody has corrected a row, which a copy may not know yet. `row` is one of those that
  // CORRECTIONTIMES counts, `owner` the column that names it.
  bool IsCorrected(int row, const char* owner, const DbValue& key) const;
  // Whether users of another station have registered it, so that devices don't change it.
  bool IsRegisteredElsewhere(int row, const char* owner, const DbValue& key) const;
  // Whether a user has merged the exam that the object's device names into this one. The device may
  // go on with it, but the user has chosen which of the two says what the exam is.
  bool IsOfJoinedExam(const DbRow& study) const;
  // Whether the study waits for its first images, which know its visit better than the order does
  // unless it was registered with the visit or a user has chosen it.
  bool AwaitsVisit() const;
  // Reports, states and the like.
  bool IsDocument() const;
  // As the reports do that devices write.
  bool TellsDose() const;
  // Documents, and images that readers save, tell of patient and study what their writer's screen
  // did, which may have been corrected since. Such images do so of their series, too.
  bool RepeatsWhatWasShown() const;

  // Whether the study has another UTC offset now than when the rows were found. The database has
  // moved the times of its series and objects with it.
  bool HasNewOffset(const DbRow& study) const;

  // From here on, objects don't bring back what users have emptied in this row, as CORRECTIONTIMES
  // counts them.
  void KeepEmptied(int row, const DbValue& key);
  // Asks the database once, and only if needed: most images bring nothing that their row lacks.
  bool IsEmptied(const std::string& column) const;

  // Whether the row's value stays what it is.
  bool RowWins(const DbRow& row, const char* column, Precedence precedence) const;

  // Texts that row and object both have. The first tells whether the object is to take the value.
  bool Exchange(DbRow& row, const char* column, std::string& value, Precedence precedence) const;
  void Exchange(DbRow& row, const char* column, Text& attribute, Precedence precedence);
  template <class Module, std::size_t size>
  void ExchangeAll(DbRow& row, Module& module,
                   const std::pair<const char*, Text Module::*> (&columns)[size],
                   Precedence precedence) {
    for (const auto& [column, attribute] : columns) {
      Exchange(row, column, module.*attribute, precedence);
    }
  }
  // A date and a time of the object, which the row has as one value in this UTC offset; none: that
  // of the station.
  void ExchangeTime(DbRow& row, const char* column, std::optional<int> utc_offset, Text& date,
                    Text& time, Precedence precedence);

  // Before the patient's visits or the day of a study change. Whoever changes a patient and studies
  // locks the patient first.
  void LockPatient(int patient) const;

  // Writes the row with the name of the user who changed it.
  void Post(DbRow& row);
  // For CHANGEDBYSESSION: 'STATION' where the object came by itself.
  DbValue Changer() const;

  Arrival& arrival_;
  const FoundRows& found_;
  RecordedObject& result_;
  TZRDicomObject& object_;
  DbConnection& connection_;
  ObjectChanges& changes_;

 private:
  int emptied_row_ = 0;  // none
  DbValue emptied_key_;
  mutable std::optional<std::vector<std::string>> emptied_;
};

// The steps, in their order. Each returns its row as it was written.
DbRow WritePatient(const ImportStep& step);
std::optional<DbRow> WriteVisit(const ImportStep& step, const DbRow& patient);
DbRow WriteStudy(const ImportStep& step, const DbRow& patient, const std::optional<DbRow>& visit);
// Instead of the two before where an object is only added to its study. That an ordered exam was
// made is true whoever saves its first images.
DbRow CompleteStudy(const ImportStep& step, const DbRow& patient);
DbRow WriteSeries(const ImportStep& step, const DbRow& study);
void WriteInstance(const ImportStep& step, const DbRow& study, const DbRow& series);
// All that is left to do for a copy of an object that its device has sent to this station, too: the
// two have made a number each for its study.
void SettleStudyNumbers(const ImportStep& step, const DbRow& study);

// Parts of WriteStudy: the people who take part in the study, and its codes. Call `before_change`
// before they change any.
void WriteStudyPlayers(const ImportStep& step, const DbRow& study, Precedence precedence,
                       const std::function<void()>& before_change);
void WriteStudyCodes(const ImportStep& step, const DbRow& study, StudyCodes kind,
                     Precedence precedence, const std::function<void()>& before_change);
std::vector<StoredCode> CodesOf(const TZRDicomObject& object, StudyCodes kind);

// Minutes that the study's times are ahead of UTC.
int StudyUTCOffset(const DbRow& study);

}  // namespace station
