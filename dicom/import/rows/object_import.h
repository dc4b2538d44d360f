#pragma once

// The steps of an import, for its own files only.

#include <optional>
#include <string>

#include "data/access/dicom_rows.h"
#include "data/access/study_codes.h"
#include "data/import/patient_delegate.h"
#include "dicom/import/rows/import_module.h"
#include "dicom/import/rows/object_changes.h"

namespace station {

// Whose values hold where a row and an object differ.
enum class Winner {
  Object,  // it is newer
  Row,     // it is newer, but takes what it lacks
  RowOnly  // nothing goes into the row
};

// One attempt to record an object. Every level of the database has a step, which finds or makes the
// row and brings row and object together.
class ObjectImport {
 public:
  ObjectImport(DbConnection& connection, TZRDicomObject& object, const ImportOptions& options,
               ImportRules& rules, bool is_immutable);

  // Why the object is not to be stored; empty when it is.
  std::string FindStoredObject();
  void FindParents();

  void ProcessPatientInfo();
  void ProcessPatientVisitInfo();
  void ProcessStudyInfo();
  void ProcessSeriesInfo();
  void ProcessSeriesObjectInfo();

  // Minutes that the study's times are ahead of UTC.
  int StudyUTCOffset() const;
  void Keep() { changes_.Keep(); }

  RecordedObject result;

 private:
  bool IsObjectInfoNewer(TDateTime stored) const;
  // By the row's time stamp.
  Winner Compare(const DbRow& row, const char* time_stamp) const;
  bool TrustsDatabase() const;

  // Whether the row's value stays what it is.
  static bool RowWins(const DbRow& row, const char* column, Winner winner);

  // Texts that row and object both have. The first answers whether the object is to take the value.
  static bool Exchange(DbRow& row, const char* column, std::string& value, Winner winner);
  void Exchange(DbRow& row, const char* column, Text& attribute, Winner winner);
  template <class Module, std::size_t size>
  void ExchangeAll(DbRow& row, Module& module,
                   const std::pair<const char*, Text Module::*> (&columns)[size], Winner winner) {
    for (const auto& [column, attribute] : columns) {
      Exchange(row, column, module.*attribute, winner);
    }
  }
  // A date and a time of the object, which the row has as one value in this UTC offset; none: that
  // of the station.
  std::optional<TDateTime> ObjectTime(const Text& date, const Text& time,
                                      std::optional<int> utc_offset = {}) const;
  void ExchangeTime(DbRow& row, const char* column, std::optional<int> utc_offset, Text& date,
                    Text& time, Winner winner);

  // The key in the name of a folder that the object's file lies in already, from the volume's root;
  // 0 without one. Rows that are made anew get the keys that they had.
  int StoredKey(int folder) const;

  // Writes the row with the name of who changed it.
  void Post(DbRow& row);

  void ResolveStudyConflict();
  void SettleSeries();

  PatientIdentity ObjectPatient() const;
  void FindPatientOfNewStudy(const PatientIdentity& arrived,
                             std::optional<PatientConflictType>& conflict);
  void ExchangePatientName(Winner winner);
  void ExchangePatientContact(Winner winner);
  void ProcessPatientAllergies(Winner winner);

  void ProcessStudyTime(Winner winner);
  void ProcessStatus(Winner winner);
  bool IsPriorStudy() const;
  void ProcessPriority(Winner winner);
  void ProcessDepartment(Winner winner);
  void ProcessStudyPlayers(Winner winner);
  void ProcessConsultingPhysicians(const std::vector<DbRow>& players, Winner winner);
  CodeSequence& CodesOfObject(StudyCodes kind);
  std::vector<StoredCode> ObjectCodes(StudyCodes kind);
  void ProcessCodes(StudyCodes kind, Winner winner);

  int FreeSeriesNumber(int number) const;
  void SetSeriesNumber(int number);

  void ProcessStoredFile();
  void ProcessImageInfo();
  void ProcessFrames();

  DbConnection& connection_;
  TZRDicomObject& object_;
  const ImportOptions& options_;
  ImportRules& rules_;
  const bool is_immutable_;
  const SendingStation station_;
  const std::string user_name_;
  ObjectChanges changes_;

  bool has_default_issuer_ = false;
  std::optional<TDateTime> revised_;  // when the object was made, by the station's clock
  bool study_is_given_ = false;       // by the object's series; the object's own does not count
  int original_status_ = 0;           // of the study
  std::optional<DbRow> patient_, visit_, study_, series_, instance_;
};

}  // namespace station
