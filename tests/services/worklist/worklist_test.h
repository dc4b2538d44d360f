#pragma once

#include <string>
#include <vector>

#include "contract/worklist.h"
#include "tests/services/service_test.h"

namespace station {

// A column of a row that a test adds, and its value.
using Columns = std::vector<DbParam>;

class WorklistTest : public ServiceTest {
 protected:
  static void Insert(const std::string& table, const Columns& columns) {
    std::string names, places;
    for (const DbParam& column : columns) {
      names += (names.empty() ? "" : ", ") + column.name;
      places += (places.empty() ? ":" : ", :") + column.name;
    }
    Execute("INSERT INTO " + table + " (" + names + ") VALUES (" + places + ")", columns);
  }

  // A study of the patient, who is there already. Its number is also the end of its UID.
  static void AddStudy(int number, const std::string& patient_id, Columns columns = {}) {
    columns.push_back({"INTERNALSTUDYID", number});
    columns.push_back({"STUDYINSTANCEUID", Uid(number)});
    columns.push_back({"PATIENTID", patient_id});
    columns.push_back({"ISSUEROFPATIENTID", "CITY"});
    Insert("PATIENTSTUDY", columns);
  }
  static std::string Uid(int number) { return "1.2." + std::to_string(number); }

  static void AddPatient(const std::string& id, Columns columns = {}) {
    columns.push_back({"PATIENTID", id});
    columns.push_back({"ISSUEROFPATIENTID", "CITY"});
    Insert("PATIENTMODULE", columns);
  }

  // A search by the administrator, who sees everything.
  static TStudySearchRequest Request(int number_of_records = 50) {
    TStudySearchRequest request;
    request.RequestingUserName = "admin";
    request.NumberOfRecords = number_of_records;
    request.StudyQueryInfo->DateRangeValue = -1;
    return request;
  }

  static std::vector<int> Numbers(const TStudySearchResponse& response) {
    std::vector<int> numbers;
    for (const TStudySourceInfo& study : response.StudySourceInfoList) {
      numbers.push_back(study.InternalStudyID);
    }
    return numbers;
  }
  static std::vector<int> Search(const TStudySearchRequest& request,
                                 const ServiceConnection& connection = FrontEnd()) {
    return Numbers(
        CoPatientAndStudyQueryService(connection).GetStudiesForUserMatchingCriteria(request));
  }
};

}  // namespace station
