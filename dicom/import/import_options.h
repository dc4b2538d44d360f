#pragma once

#include <functional>
#include <optional>
#include <string>

#include "contract/imagesource.h"

namespace station {

class TImportCoordinatorModule;

// How an object is taken in. The defaults are those of an object that arrives.
struct ImportOptions {
  bool update_rows = true;  // else what is stored counts as newer: the object takes its values
  bool save_file = true;
  TImportCoordinatorModule* coordinator = nullptr;  // null: the manager's own
  std::string volume_id;
  std::string file_name;  // that its sender wants for a new object; empty: the station makes one
  std::string save_user;  // empty: SYSTEM
  std::string session_guid;
  bool process_all = false;       // the object counts as newer than all that is stored
  bool is_changed = false;        // as it is to be stored here: newer than a stored copy
  bool is_from_reader = false;    // who has its patient and study from what the station showed
  bool skip_parent_info = false;  // writes the object's own row only
  // Which of the others it writes, where the patient and the study are known.
  bool patient_row = true, study_row = true, series_row = true;
  bool is_copy = false;           // of a station that tells apart what was corrected
  bool overwrite_status = false;  // of the study, also with a lower one
  bool auto_prior_can_overwrite = true;
  bool distribute = true;
  bool transcode = true;           // arriving films become videos
  int attempts = 2;                // of StoreObject, where another one can help
  std::optional<int> max_retries;  // none: the setting
  bool sleep_retry = true;
  // Called before anything is written, with the patient whose records the object joins, and the
  // study unless it is a new one. Refuses the object by an exception. Returns whether it may change
  // what the database has of them; else it is only added to its study.
  std::function<bool(int internal_patient_id, std::optional<int> internal_study_id)> check_patient =
      {};
};

struct ImportResult {
  TStoreStatus status = TStoreStatus::ssSuccess;
  std::string message;
  std::optional<int> new_status;    // that the study will have; none: unchanged
  std::optional<int> new_priority;  // none: unchanged
  std::string study;                // the UID of the one that the object belongs to
};

}  // namespace station
