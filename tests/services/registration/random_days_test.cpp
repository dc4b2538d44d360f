// Random days at a practice. Whatever its people order, correct, give away, move, merge and delete,
// each person is one patient with their own allergies and visits, the images of an exam stay
// together where somebody has put them, and none is lost.

#include <gmock/gmock.h>

#include <algorithm>
#include <array>
#include <map>
#include <random>
#include <set>
#include <string>

#include "contract/patient_registration_info_service.h"
#include "contract/patient_study_series_record_service.h"
#include "contract/ris_study_info_service.h"
#include "data/dicomtypes/dicom_dates.h"
#include "foundation/dates.h"
#include "tests/services/records/storing_test.h"
#include "tests/support/ct_image.h"
#include "tests/support/rows.h"

namespace station {
namespace {

// Keeps a small model of the day beside the database. A step draws its parameters, does nothing if
// they don't fit the present state, and otherwise calls a service and repeats the effect in the
// maps and arrays below. The test then compares the model's text with that of the tables, so a
// step that changes the station has to change the model in the same way.
class RandomDaysTest : public StoringTest {
 protected:
  static constexpr int kPeople = 3, kExams = 6;

  // Devices may still have the former ID and name.
  struct Person {
    // Index 0 is what the person first comes with, index 1 what CorrectPatient enters. The flags
    // tell which one is current.
    std::array<std::string, 2> ids, last_names;
    std::string first_name, birth_date;
    bool has_new_id = false, has_new_name = false;
    int patient = 0;       // none yet
    int merged_into = -1;  // the person whose name and ID the patient has
  };
  struct Exam {
    int study = 0;
    // Zero while the station has no images of the series. MoveSeries can point a series to another
    // exam's study, so the entries may differ from each other and from study.
    std::array<int, 2> studies_of_series{};
    // Stays true when the study is deleted, so OrderExam leaves alone an exam that once had
    // images.
    bool has_images = false;
  };
  using Allergies = std::map<std::string, std::set<int>>;  // and the people who have them

  // Gives 0 to count - 1. Each draw moves random_ on, so one call more or less changes what the
  // rest of the day does.
  int Pick(int count) { return static_cast<int>(random_() / 7 % count); }

  // The people of each day are others, whom the station doesn't know yet.
  void BeginDay(int day) {
    // The day's number is the seed, so a day can be repeated alone. The first outputs for
    // neighbouring seeds differ by just the generator's multiplier, so ten are thrown away to let
    // the days drift apart.
    random_.seed(day);
    random_.discard(10);
    log_ = "Day " + std::to_string(day);
    day_ = std::to_string(day);
    const auto of_day = [&](const char* text) { return text + day_; };
    // On day 39 Anna has the IDs A1-39 and A2-39. She and Lena start with the same last name and
    // birth date. Karl has their birth date on even days, and Merge needs equal dates.
    people_ = {
        {{{of_day("A1-"), of_day("A2-")}, {of_day("GRUEN"), of_day("WEBER")}, "ANNA", "19700131"},
         {{of_day("L1-"), of_day("L2-")}, {of_day("GRUEN"), of_day("MAIER")}, "LENA", "19700131"},
         {{of_day("K1-"), of_day("K2-")},
          {of_day("HUBER"), of_day("HUBERT")},
          "KARL",
          day % 2 ? "19500101" : "19700131"}}};
    // Just the model starts empty. The database keeps the rows of earlier days, which is why
    // Stored and StoredAllergies select by day.
    exams_ = {};
    images_.clear();
    patients_.clear();
    came_with_.clear();
    allergies_.clear();
  }

  // Exam 4 of day 39 is 1.9.39.4. It belongs to person 4 % 3 = 1 and to visit V1, as 4 / 3 = 1.
  // Its series add .0 or .1.
  std::string Uid(int exam) const { return "1.9." + day_ + "." + std::to_string(exam); }
  std::string AccessionNumber(int exam) const { return "E" + std::to_string(exam) + "-" + day_; }
  // Each person comes twice.
  static std::string VisitNumber(int exam) { return "V" + std::to_string(exam / kPeople); }

  bool IsPatient(const Person& person) const {
    return person.patient != 0 && person.merged_into < 0;
  }
  // Also one who was merged into somebody who was merged into that one.
  bool IsPartOf(int person, int other) const {
    while (person >= 0 && person != other) person = people_[person].merged_into;
    // After 0 was merged into 1 and 1 into 2, person 0 is part of 2, but 2 isn't part of 0. The
    // walk ends, since Merge joins two people who are both at the end of their chains.
    return person == other;
  }

  void StoreImage() {
    const int exam = Pick(kExams), series = Pick(2);
    Person& person = people_[exam % kPeople];
    CTImage image;
    // Index 0 without a draw until the ID has been corrected, then either one. The station has to
    // know the patient by both.
    image.PatientID = person.ids[person.has_new_id && Pick(2)];
    image.PatientsName =
        person.last_names[person.has_new_name && Pick(2)] + "^" + person.first_name;
    image.StudyInstanceUID = Uid(exam);
    image.SeriesInstanceUID = Uid(exam) + "." + std::to_string(series);
    image.InstanceNumber = 1 + Pick(3);
    image.Size = 8;
    const auto object = image.Make();
    object->PatientAttribute.PatientsBirthDate = person.birth_date;
    object->StudyAttribute.AccessionNumber = AccessionNumber(exam);
    object->StudyAttribute.StudyDate = ConvertDateTimeToDicomDA(Now());
    // Half of the images name a visit, admitted today for exams 0 to 2 and yesterday for 3 to 5.
    if (Pick(2)) {
      object->VisitAttribute.AdmissionID = VisitNumber(exam);
      object->VisitAttribute.AdmittingDate = ConvertDateTimeToDicomDA(Now() - exam / kPeople);
    }
    if (Pick(2))
      object->SeriesObjectAttribute.InstanceCreationDate = ConvertDateTimeToDicomDA(Now() + 2);
    Note("image " + image.SOPInstanceUID() + " of " + image.PatientID + " " + image.PatientsName);
    SCOPED_TRACE(log_);
    Store(*object);

    Exam& known = exams_[exam];
    known.has_images = true;
    int& study = known.studies_of_series[series];
    // A series goes where its earlier images are, even after a move. A new one goes to the exam's
    // study, which an order or the other series may have made. As study is a reference, the series
    // remembers the choice.
    if (study == 0) study = known.study;
    if (study == 0) {
      study = known.study =
          Number("SELECT INTERNALSTUDYID FROM GENERALSERIES WHERE SERIESINSTANCEUID = '" +
                 image.SeriesInstanceUID + "'");
      EXPECT_EQ(patients_.count(study), 0) << "another exam's";
      // Somebody's first images make a new patient, taken to be the one with the highest key.
      // Later studies go to the patient whom the person has by then, after a merge the surviving
      // one.
      if (person.patient == 0) {
        person.patient = Number("SELECT MAX(INTERNALPATIENTID) FROM PATIENTMODULE");
      }
      patients_[study] = person.patient;
    }
    images_[image.SOPInstanceUID()] = study;
  }

  void CorrectPatient() {
    Person& person = people_[Pick(kPeople)];
    if (!IsPatient(person)) return;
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

  void AddAllergy() {
    const int who = Pick(kPeople);
    const std::string allergy = Pick(2) ? "NUTS" : "LATEX";
    const int patient = people_[who].patient;
    // The model has one entry for each name, so an allergy that the patient already has, perhaps
    // through a merge, isn't entered again.
    if (!IsPatient(people_[who]) || allergies_[patient].contains(allergy)) return;
    Note("patient " + std::to_string(patient) + " is allergic to " + allergy);
    TPatientRegistrationInfo form = desk_.GetPatientRegistration(patient);
    form.PatientAllergyList.Add().AllergyName = allergy;
    EXPECT_EQ(desk_.UpdatePatientRegistration(form, "", "", form, {}).ErrorMessage, "") << log_;
    allergies_[patient][allergy] = {who};
  }

  // Plans an exam before its images. The order names no study UID, but shares its accession number
  // with the images from StoreImage, which must then land in the ordered study.
  void OrderExam() {
    const int exam = Pick(kExams), patient = people_[exam % kPeople].patient;
    Exam& planned = exams_[exam];
    if (patient == 0 || planned.study != 0 || planned.has_images) return;
    Note("order exam " + std::to_string(exam));
    TPatientStudyInfo form;
    // The form is also where the result goes, so this -1 has become the new study's key by the
    // time it is read below.
    form.InternalStudyID = -1;
    form.InternalPatientID = patient;
    form.StatusOrder = 20;
    form.AccessionNumber = AccessionNumber(exam);
    form.StudyDateTime = Now();
    form.PatientVisitInfo->VisitNumber = VisitNumber(exam);
    EXPECT_EQ(CoRISStudyInfoService(admin_)
                  .PostStudyInfo(form, "", "", form, 0, false, false, false, false, false, false,
                                 false, false, false, false, false)
                  .ErrorMessage,
              "")
        << log_;
    planned.study = form.InternalStudyID;
    patients_[planned.study] = patient;
  }

  // The desk takes two people for one.
  void Merge() {
    const int who = Pick(kPeople), other = Pick(kPeople);
    const Person &from = people_[who], &to = people_[other];
    if (who == other || !IsPatient(from) || !IsPatient(to) || from.birth_date != to.birth_date) {
      return;
    }
    // Copied, because from refers into people_, and the loop below overwrites from.patient.
    const int old = from.patient, patient = to.patient;
    Note("merge patient " + std::to_string(old) + " into " + std::to_string(patient));
    TPatientRegistrationInfo form = desk_.GetPatientRegistration(patient);
    TInsuredCoverageSummaryList coverages;
    EXPECT_EQ(
        desk_.MergePatientRegistrations("", "", old, patient, form, form, coverages).ErrorMessage,
        "")
        << log_;
    people_[who].merged_into = other;
    for (Person& person : people_) {
      if (person.patient == old) person.patient = patient;
    }
    for (auto& [study, owner] : patients_) {
      if (owner != old) continue;
      owner = patient;
      // A study can gather several people here. Anna's exam has {0, 1} after 0 was merged into 1
      // and 1 into 2.
      came_with_[study].insert(who);
    }
    for (const auto& [allergy, people] : allergies_[old]) {
      allergies_[patient][allergy].insert(people.begin(), people.end());
    }
    allergies_.erase(old);
  }

  // It turns out to be wrong. All else follows an exam that came with the person.
  void UndoMerge() {
    // Looks for studies of this person, or of people merged into them, that the surviving patient
    // still has. Unless one of these came with this person's merge, the step does nothing.
    const int who = Pick(kPeople), holder = people_[who].patient;
    std::set<int> exams;
    bool has_come_with_one = false;
    for (int exam = 0; exam < kExams; ++exam) {
      const int study = exams_[exam].study;
      if (study == 0 || patients_[study] != holder || !IsPartOf(exam % kPeople, who)) continue;
      exams.insert(study);
      has_come_with_one |= came_with_[study].contains(who);
    }
    if (people_[who].merged_into < 0 || !has_come_with_one) return;

    const Person person = people_[who];
    TPatientRegistrationInfo form;
    form.PatientID = person.ids[person.has_new_id];
    form.IssuerOfPatientID = "HOSPITAL";
    form.LastName = person.last_names[person.has_new_name];
    form.FirstName = person.first_name;
    form.BirthDate = *TryDicomDAToDate(person.birth_date);
    Note("register " + form.PatientID + " again");
    EXPECT_EQ(desk_.AddPatientRegistration(form, "", "", form).ErrorMessage, "") << log_;
    const int patient = form.InternalPatientID;
    for (const int study : exams) GiveStudy(study, patient);

    // No call here hands the allergies back. The station is expected to have moved them with the
    // studies. One that both people had is then on both patients.
    for (int i = 0; i < kPeople; ++i) {
      if (!IsPartOf(i, who)) continue;
      people_[i].patient = patient;
      for (auto& [allergy, people] : allergies_[holder]) {
        if (people.erase(i) > 0) allergies_[patient][allergy].insert(i);
      }
    }
    // ExpectedAllergies prints an entry without looking at its people, so one that nobody has any
    // more must go.
    std::erase_if(allergies_[holder], [](const auto& allergy) { return allergy.second.empty(); });
    people_[who].merged_into = -1;
  }

  void GiveSomeStudy() {
    const Exam& exam = exams_[Pick(kExams)];
    const int patient = people_[Pick(kPeople)].patient;
    if (exam.study != 0 && exam.has_images && patient != 0) GiveStudy(exam.study, patient);
  }

  void GiveStudy(int study, int patient) {
    Note("give study " + std::to_string(study) + " to patient " + std::to_string(patient));
    TStudyRecord form = *records_.GetDetailedStudyRecordWithInternalStudyID(study);
    form.InternalPatientID = patient;
    records_.SaveAndReturnUpdatedStudyRecord(form, 0, "");
    // Compares with the former owner, so it has to come before the assignment. A study given to
    // somebody else no longer counts as brought by a merge, and UndoMerge doesn't start from it.
    if (patients_[study] != patient) came_with_.erase(study);
    patients_[study] = patient;
  }

  // The exam's own study stays as it is. Further images of this series follow it to the new study,
  // while a series that is still unknown goes to the exam's.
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

  // Takes along series that were moved in from other exams and spares those moved out. The key is
  // copied first, because the loop sets exam.study to zero.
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
      // Several people may share the patient, who has the name of the one not merged into another.
      const auto person = std::ranges::find_if(people_, [&](const Person& person) {
        return person.patient == patient && person.merged_into < 0;
      });
      rows += (rows.empty() ? "" : "; ") + image + " " + std::to_string(study) + " " +
              std::to_string(patient) + " " + person->first_name;
    }
    return rows;
  }
  // The joins drop an image that has lost its series, study or patient, and the comparison then
  // fails. Order and separators have to match Expected, which follows the order of the map.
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

  std::string ExpectedAllergies() const {
    std::string rows;
    for (const auto& [patient, allergies] : allergies_) {
      for (const auto& [allergy, people] : allergies) {
        rows += (rows.empty() ? "" : "; ") + std::to_string(patient) + " " + allergy;
      }
    }
    return rows;
  }
  // The IDs of a day's people end in its number, as in A1-39. An allergy stored twice gives two
  // rows where the model has one.
  std::string StoredAllergies() const {
    return ReadRows(*BorrowConnection(*GetADODBPool()),
                    "SELECT A.INTERNALPATIENTID, A.ALLERGYNAME FROM PATIENTALLERGIES A"
                    " JOIN PATIENTMODULE P ON P.INTERNALPATIENTID = A.INTERNALPATIENTID"
                    " WHERE P.PATIENTID LIKE '%-" +
                        day_ + "' ORDER BY 1, 2");
  }

  CoPatientStudySeriesRecordService records_{admin_};
  CoPatientRegistrationInfoService desk_{admin_};
  std::minstd_rand random_;
  std::string day_, log_;
  std::array<Person, kPeople> people_;
  std::array<Exam, kExams> exams_;
  std::map<std::string, int> images_;       // and their studies
  std::map<int, int> patients_;             // of the studies
  std::map<int, std::set<int>> came_with_;  // studies, and whose merges have brought them
  std::map<int, Allergies> allergies_;      // of the patients
};

// Former faults show on these days. Hundreds of others, or steps of other kinds, find rarer ones.
TEST_F(RandomDaysTest, EverythingStaysWithWhomItWasGivenTo) {
  // Stops at the first failure, so the log ends with the step that showed it.
  for (int day = 39; day <= 60 && !HasFailure(); ++day) {
    BeginDay(day);
    for (int step = 0; step < 30 && !HasFailure(); ++step) {
      // Of the 16 values seven store an image and two undo a merge, which needs a fitting merge
      // first and so often does nothing.
      switch (Pick(16)) {
        case 0:
          CorrectPatient();
          break;
        case 1:
          GiveSomeStudy();
          break;
        case 2:
          MoveSeries();
          break;
        case 3:
          DeleteStudy();
          break;
        case 4:
          AddAllergy();
          break;
        case 5:
          OrderExam();
          break;
        case 6:
          Merge();
          break;
        case 7:
        case 8:
          UndoMerge();
          break;
        default:
          StoreImage();
      }
      EXPECT_EQ(Stored(), Expected()) << log_;
      EXPECT_EQ(StoredAllergies(), ExpectedAllergies()) << log_;
      // A study's visit has to belong to the study's patient. This looks at the rows of all days.
      EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTSTUDY S JOIN PATIENTVISIT V"
                       " ON V.INTERNALVISITID = S.INTERNALVISITID"
                       " WHERE V.INTERNALPATIENTID <> S.INTERNALPATIENTID"),
                0)
          << log_;
    }
  }
}

}  // namespace
}  // namespace station
