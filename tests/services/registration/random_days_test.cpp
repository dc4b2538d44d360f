// Random days at a practice. Whatever its people correct, give away, move and delete, each person
// is one patient, the images of an exam stay together where somebody has put them, and none is
// lost.

#include <gmock/gmock.h>

#include <algorithm>
#include <array>
#include <map>
#include <random>
#include <string>

#include "contract/patient_study_series_record_service.h"
#include "data/dicomtypes/dicom_dates.h"
#include "foundation/dates.h"
#include "tests/services/records/storing_test.h"
#include "tests/support/ct_image.h"
#include "tests/support/rows.h"

namespace station {
namespace {

class RandomDaysTest : public StoringTest {
 protected:
  static constexpr int kPeople = 3, kExams = 6;

  // Devices may still have the former ID and name.
  struct Person {
    std::array<std::string, 2> ids, last_names;
    std::string first_name, birth_date;
    bool has_new_id = false, has_new_name = false;
    int patient = 0;  // none yet
  };
  struct Exam {
    int study = 0;
    std::array<int, 2> studies_of_series{};
  };

  int Pick(int count) { return static_cast<int>(random_() / 7 % count); }

  // The people of each day are others, whom the station doesn't know yet.
  void BeginDay(int day) {
    random_.seed(day);
    random_.discard(10);
    log_ = "Day " + std::to_string(day);
    day_ = std::to_string(day);
    const auto of_day = [&](const char* text) { return text + day_; };
    people_ = {
        {{{of_day("A1-"), of_day("A2-")}, {of_day("GRUEN"), of_day("WEBER")}, "ANNA", "19700131"},
         {{of_day("L1-"), of_day("L2-")}, {of_day("GRUEN"), of_day("MAIER")}, "LENA", "19700131"},
         {{of_day("K1-"), of_day("K2-")},
          {of_day("HUBER"), of_day("HUBERT")},
          "KARL",
          "19500101"}}};
    exams_ = {};
    images_.clear();
    patients_.clear();
  }

  std::string Uid(int exam) const { return "1.9." + day_ + "." + std::to_string(exam); }

  void StoreImage() {
    const int exam = Pick(kExams), series = Pick(2);
    Person& person = people_[exam % kPeople];
    CTImage image;
    image.PatientID = person.ids[person.has_new_id && Pick(2)];
    image.PatientsName =
        person.last_names[person.has_new_name && Pick(2)] + "^" + person.first_name;
    image.StudyInstanceUID = Uid(exam);
    image.SeriesInstanceUID = Uid(exam) + "." + std::to_string(series);
    image.InstanceNumber = 1 + Pick(3);
    image.Size = 8;
    const auto object = image.Make();
    object->PatientAttribute.PatientsBirthDate = person.birth_date;
    object->StudyAttribute.AccessionNumber = "E" + std::to_string(exam) + "-" + day_;
    if (Pick(2))
      object->SeriesObjectAttribute.InstanceCreationDate = ConvertDateTimeToDicomDA(Now() + 2);
    Note("image " + image.SOPInstanceUID() + " of " + image.PatientID + " " + image.PatientsName);
    SCOPED_TRACE(log_);
    Store(*object);

    Exam& known = exams_[exam];
    int& study = known.studies_of_series[series];
    if (study == 0) study = known.study;
    if (study == 0) {
      study = known.study =
          Number("SELECT INTERNALSTUDYID FROM GENERALSERIES WHERE SERIESINSTANCEUID = '" +
                 image.SeriesInstanceUID + "'");
      EXPECT_EQ(patients_.count(study), 0) << "another exam's";
      if (person.patient == 0) {
        person.patient = Number("SELECT MAX(INTERNALPATIENTID) FROM PATIENTMODULE");
      }
      patients_[study] = person.patient;
    }
    images_[image.SOPInstanceUID()] = study;
  }

  void CorrectPatient() {
    Person& person = people_[Pick(kPeople)];
    if (person.patient == 0) return;
    TPatientRecord form = *records_.GetDetailedPatientRecordWithInternalPatID(person.patient);
    if (Pick(2)) {
      person.has_new_id = true;
      form.PatientID = person.ids[1];
    } else {
      person.has_new_name = true;
      form.Name->LastName = person.last_names[1];
    }
    Note("correct patient: " + form.PatientID + " " + form.Name->LastName);
    records_.SaveAndReturnUpdatedPatientRecord(form, "", "", false);
  }

  void GiveStudy() {
    const int study = exams_[Pick(kExams)].study, patient = people_[Pick(kPeople)].patient;
    if (study == 0 || patient == 0) return;
    Note("give study " + std::to_string(study) + " to patient " + std::to_string(patient));
    TStudyRecord form = *records_.GetDetailedStudyRecordWithInternalStudyID(study);
    form.InternalPatientID = patient;
    records_.SaveAndReturnUpdatedStudyRecord(form, 0, "");
    patients_[study] = patient;
  }

  void MoveSeries() {
    const int exam = Pick(kExams), series = Pick(2), study = exams_[Pick(kExams)].study;
    const std::string uid = Uid(exam) + "." + std::to_string(series);
    if (study == 0 || exams_[exam].studies_of_series[series] == 0) return;
    Note("move series " + uid + " to study " + std::to_string(study));
    TSeriesRecord form = *records_.GetSeriesRecordWithSeriesUID(uid);
    form.InternalStudyID = study;
    records_.SaveAndReturnUpdatedSeriesRecord(form, 0, "");
    exams_[exam].studies_of_series[series] = study;
    for (auto& [image, where] : images_) {
      if (image.starts_with(uid + ".")) where = study;
    }
  }

  void DeleteStudy() {
    const int study = exams_[Pick(kExams)].study;
    if (study == 0) return;
    Note("delete study " + std::to_string(study));
    records_.DeleteStudyRecord(study, "");
    patients_.erase(study);
    std::erase_if(images_, [&](const auto& image) { return image.second == study; });
    for (Exam& exam : exams_) {
      if (exam.study == study) exam.study = 0;
      for (int& where : exam.studies_of_series) {
        if (where == study) where = 0;
      }
    }
  }

  void Note(const std::string& what) { log_ += "\n" + what; }

  // Each image with its study and patient, and the patient's first name.
  std::string Expected() const {
    std::string rows;
    for (const auto& [image, study] : images_) {
      const int patient = patients_.at(study);
      const auto person = std::ranges::find(people_, patient, &Person::patient);
      rows += (rows.empty() ? "" : "; ") + image + " " + std::to_string(study) + " " +
              std::to_string(patient) + " " + person->first_name;
    }
    return rows;
  }
  std::string Stored() const {
    return ReadRows(*BorrowConnection(*GetADODBPool()),
                    "SELECT O.SOPINSTANCEUID, S.INTERNALSTUDYID, P.INTERNALPATIENTID, P.GIVENNAME"
                    " FROM SERIESOBJECTS O"
                    " JOIN GENERALSERIES G ON G.SERIESINSTANCEUID = O.SERIESINSTANCEUID"
                    " JOIN PATIENTSTUDY S ON S.INTERNALSTUDYID = G.INTERNALSTUDYID"
                    " JOIN PATIENTMODULE P ON P.INTERNALPATIENTID = S.INTERNALPATIENTID"
                    " WHERE O.SOPINSTANCEUID STARTING WITH '1.9." +
                        day_ + ".' ORDER BY 1");
  }

  CoPatientStudySeriesRecordService records_{admin_};
  std::minstd_rand random_;
  std::string day_, log_;
  std::array<Person, kPeople> people_;
  std::array<Exam, kExams> exams_;
  std::map<std::string, int> images_;  // and their studies
  std::map<int, int> patients_;        // of the studies
};

// Hundreds of days, or steps of other kinds, find rarer faults.
TEST_F(RandomDaysTest, EverythingStaysWithWhomItWasGivenTo) {
  for (int day = 1; day <= 15 && !HasFailure(); ++day) {
    BeginDay(day);
    for (int step = 0; step < 30 && !HasFailure(); ++step) {
      switch (Pick(9)) {
        case 0:
          CorrectPatient();
          break;
        case 1:
          GiveStudy();
          break;
        case 2:
          MoveSeries();
          break;
        case 3:
          DeleteStudy();
          break;
        default:
          StoreImage();
      }
      EXPECT_EQ(Stored(), Expected()) << log_;
    }
  }
}

}  // namespace
}  // namespace station
