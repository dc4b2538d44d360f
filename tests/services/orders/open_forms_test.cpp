// Two users have forms of one patient and one exam open, and change both in lists beside them. In
// whatever order they save, a form changes only what its user has changed in it.

#include <gtest/gtest.h>

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <random>
#include <stdexcept>
#include <string>
#include <variant>
#include <vector>

#include "contract/patient_registration_info_service.h"
#include "contract/patient_study_series_record_service.h"
#include "contract/ris_study_info_service.h"
#include "contract/study_group_service.h"
#include "contract/study_player_service.h"
#include "tests/services/worklist/worklist_test.h"

namespace station {
namespace {

using Facts = std::map<std::string, std::string>;
using Place = std::variant<std::string*, std::int32_t*>;  // where a form has a fact
template <class R>
using Places = std::map<std::string, Place (*)(R&)>;

std::string Read(const Place& place) {
  if (const auto* number = std::get_if<std::int32_t*>(&place)) return std::to_string(**number);
  return *std::get<std::string*>(place);
}
void Write(const std::string& value, const Place& place) {
  if (const auto* number = std::get_if<std::int32_t*>(&place)) {
    **number = std::stoi(value);
  } else {
    *std::get<std::string*>(place) = value;
  }
}

struct Form {
  std::function<Facts()> open;
  // Returns what the form didn't show like this before, or nothing if it was refused.
  std::function<std::optional<Facts>(const Facts&)> save;
};

// Some front ends go on with the answer of a save, others with what they have sent.
template <class R>
Form FormOf(const Places<R>& places, bool keeps_sent, const std::function<R()>& read,
            const std::function<R(const R&)>& save) {
  const auto form = std::make_shared<R>();
  return {[=] {
            *form = read();
            Facts facts;
            for (const auto& [fact, place] : places) facts[fact] = Read(place(*form));
            return facts;
          },
          [=](Facts changes) -> std::optional<Facts> {
            std::erase_if(changes, [&](const auto& change) {
              return Read(places.at(change.first)(*form)) == change.second;
            });
            for (const auto& [fact, value] : changes) Write(value, places.at(fact)(*form));
            try {
              const R saved = save(*form);
              if (!keeps_sent) *form = saved;
              return changes;
            } catch (const std::exception&) {
              return std::nullopt;
            }
          }};
}

void Check(const TDBPostResultInfo& result) {
  if (!result.ErrorMessage.empty()) throw std::runtime_error(result.ErrorMessage);
}

Form Registration(const ServiceConnection& session, bool keeps_sent) {
  using R = TPatientRegistrationInfo;
  return FormOf<R>(
      {{"city", [](R& form) -> Place { return &form.ContactCity; }},
       {"phone", [](R& form) -> Place { return &form.ContactHomePhone; }},
       {"payer", [](R& form) -> Place { return &form.FinancialTypeID; }}},
      keeps_sent,
      [=] { return CoPatientRegistrationInfoService(session).GetPatientRegistration(7); },
      [=](const R& form) {
        R saved;
        Check(CoPatientRegistrationInfoService(session).UpdatePatientRegistration(form, "", "",
                                                                                  saved, {}));
        return saved;
      });
}

Form PatientRecord(const ServiceConnection& session, bool keeps_sent) {
  using R = TPatientRecord;
  return FormOf<R>(
      {{"city", [](R& form) -> Place { return &form.City; }},
       {"phone", [](R& form) -> Place { return &form.HomePhone; }}},
      keeps_sent,
      [=] {
        return *CoPatientStudySeriesRecordService(session)
                    .GetDetailedPatientRecordWithInternalPatID(7);
      },
      [=](const R& form) {
        return *CoPatientStudySeriesRecordService(session).SaveAndReturnUpdatedPatientRecord(
            form, "", "", false);
      });
}

Form StudyRecord(const ServiceConnection& session, bool keeps_sent) {
  using R = TStudyRecord;
  return FormOf<R>(
      {{"comments", [](R& form) -> Place { return &form.Comments; }},
       {"modality", [](R& form) -> Place { return &form.ScheduledModality; }},
       {"reader", [](R& form) -> Place { return &form.ReadingPhysician->LastName; }}},
      keeps_sent,
      [=] {
        return *CoPatientStudySeriesRecordService(session)
                    .GetDetailedStudyRecordWithInternalStudyID(1);
      },
      [=](const R& form) {
        return *CoPatientStudySeriesRecordService(session).SaveAndReturnUpdatedStudyRecord(form, 0,
                                                                                           "");
      });
}

Form StudyForm(const ServiceConnection& session, bool keeps_sent) {
  using R = TPatientStudyInfo;
  return FormOf<R>(
      {{"comments", [](R& form) -> Place { return &form.Comments; }},
       {"modality", [](R& form) -> Place { return &form.ScheduledModality; }},
       {"status", [](R& form) -> Place { return &form.StatusOrder; }},
       {"priority", [](R& form) -> Place { return &form.Priority; }},
       {"class", [](R& form) -> Place { return &form.PatientVisitInfo->PatientClass; }},
       {"reader", [](R& form) -> Place { return &form.ReadingPhysician->LastName; }}},
      keeps_sent, [=] { return CoRISStudyInfoService(session).GetStudyInfo("1.2.1"); },
      [=](const R& form) {
        R saved;
        Check(CoRISStudyInfoService(session).PostStudyInfo(form, "", "", saved, 0, false, false,
                                                           false, false, false, true, false, false,
                                                           false, false, false));
        return saved;
      });
}

const std::map<std::string, std::vector<std::string>> kValues{
    {"city", {"Bonn", "Ulm", "Rome"}},
    {"phone", {"1", "2", ""}},
    {"payer", {"1", "2"}},
    {"comments", {"Left knee", "Right knee", ""}},
    {"modality", {"CT", "MR", "US"}},
    {"status", {"80", "120", "200"}},
    {"priority", {"0", "20"}},
    {"class", {"I", "O", "E"}},
    {"reader", {"Reed", "Cole", "Baker"}}};

void ChangeInList(const ServiceConnection& session, const std::string& fact,
                  const std::string& value) {
  const StringArray study{"1.2.1"};
  if (fact == "payer") {
    CoPatientRegistrationInfoService(session).UpdateFinancialType("P1", std::stoi(value));
  } else if (fact == "modality") {
    CoRISStudyInfoService(session).UpdateScheduledModality(study[0], value, "", "");
  } else if (fact == "status") {
    CoStudyGroupService(session).SetStudyListStatusOrder(study, std::stoi(value), "", "", true);
  } else if (fact == "priority") {
    CoStudyGroupService(session).SetStudyListPriority(study, std::stoi(value), "", "");
  } else {
    TStudyPlayer reader;
    reader.PlayerType = TStudyPlayerType::sptReadingPhysician;
    reader.LastName = value;
    CoStudyPlayerService(session).AssignStudiesToPlayer(reader, study, "", "");
  }
}

class OpenFormsTest : public WorklistTest {};

TEST_F(OpenFormsTest, SaveWhatTheirUsersHaveChangedAndNothingElse) {
  AddPatient("P1", {{"INTERNALPATIENTID", 7}});
  Insert("PATIENTVISIT", {{"INTERNALVISITID", 1}, {"INTERNALPATIENTID", 7}});
  AddStudy(1, "P1", {{"INTERNALVISITID", 1}, {"STUDYDATETIME", "2024-03-07 10:15"}});
  const auto log_in = [] { return LogIn(TestDatabase::kAdministrator); };
  const ServiceConnection users[] = {log_in(), log_in()};
  const ServiceConnection observer = log_in();
  const auto stored = [&] {
    Facts facts = Registration(observer, false).open();
    facts.merge(StudyForm(observer, false).open());
    return facts;
  };
  for (int day = 1; day <= 5; ++day) {
    std::mt19937 random(day);
    const auto pick = [&](std::size_t count) { return random() / 7 % count; };
    const auto choose = [&](const std::string& fact) {
      const auto& values = kValues.at(fact);
      return values[pick(values.size())];
    };
    struct Window {
      const char* name;
      Form form;
      Facts shown;  // none while it is closed
    };
    std::vector<Window> windows[2];
    for (const int user : {0, 1}) {
      const ServiceConnection& session = users[user];
      const bool keeps_sent = pick(2) == 1;
      windows[user] = {{"registration", Registration(session, keeps_sent), {}},
                       {"patient", PatientRecord(session, keeps_sent), {}},
                       {"study", StudyRecord(session, keeps_sent), {}},
                       {"study form", StudyForm(session, keeps_sent), {}}};
    }
    Facts expected = stored();
    std::string story = "Day " + std::to_string(day);
    for (int step = 0; step < 100; ++step) {
      const std::size_t user = pick(2);
      auto& [name, form, shown] = windows[user][pick(4)];
      Facts changes;
      story += "\n" + std::to_string(user) + " ";
      if (pick(3) == 0) {
        const std::string fact =
            std::vector{"payer", "modality", "status", "priority", "reader"}[pick(5)];
        changes[fact] = choose(fact);
        ChangeInList(users[user], fact, changes[fact]);
        story += "list";
      } else if (shown.empty() || pick(6) == 0) {
        shown = form.open();
        story += std::string(name) + " opened";
      } else {
        for (const auto& [fact, value] : shown) {
          if (pick(3) == 0) changes[fact] = choose(fact);
        }
        const auto saved = form.save(changes);
        if (!saved) shown.clear();
        changes = saved.value_or(Facts());
        story += name + std::string(saved ? " saved" : " refused");
      }
      for (const auto& [fact, value] : changes) {
        story += " " + fact + "=" + value;
        expected[fact] = value;
      }
      ASSERT_EQ(stored(), expected) << story;
    }
  }
}

}  // namespace
}  // namespace station
