// Sends studies and objects to stations, users, machines and the archive: it queues them for those
// who do it.

#include <concepts>
#include <utility>

#include "contract/study_match_service.h"
#include "contract/study_transmit_service.h"
#include "database/connection/retry.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "services/base/rows.h"
#include "services/records/record_access.h"

namespace station {
namespace {

enum DestinationKind { kStation, kUser, kClientMachine, kArchive };

constexpr const char* kOtherStudiesSql = R"(
  SELECT O.STUDYINSTANCEUID
    FROM PATIENTSTUDY S
    LEFT JOIN LINKEDPATIENT L ON L.INTERNALPATIENTID = S.INTERNALPATIENTID
    LEFT JOIN LINKEDPATIENT M ON M.LINKID = L.LINKID
    JOIN PATIENTSTUDY O ON O.INTERNALPATIENTID = COALESCE(M.INTERNALPATIENTID, S.INTERNALPATIENTID)
   WHERE S.STUDYINSTANCEUID = ? AND O.STUDYINSTANCEUID <> S.STUDYINSTANCEUID)";

class TStudyTransmitService : public TZRSecureRemoteADODataModule, public IStudyTransmitService {
 public:
  void SendStudy(int DestinationKind, const std::string& DestinationName,
                 const std::string& StudyInstanceUID, const std::string& UserName, int Priority,
                 bool SendPriors, bool SameAsCurrent, int PriorPriority) override {
    CheckSeesPatientsOf(*this, SessionUserID(), {StudyInstanceUID});
    const Destination destination = Find(DestinationKind, DestinationName, CallerName(UserName));
    StringArray priors;
    if (SendPriors) {
      priors = CoStudyMatchService(Neighbours())
                   .GetLocalRelevantPriors(StudyInstanceUID, -1,
                                           destination.kind == kStation ? UserID(UserName) : -1);
    }
    QueueAll([&] {
      Queue(destination, StudyInstanceUID, "", Priority);
      for (const std::string& prior : priors) {
        Queue(destination, prior, "", SameAsCurrent ? Priority : PriorPriority);
      }
    });
  }

  void SendSeriesObject(int DestinationKind, const std::string& DestinationName,
                        const std::string& SopInstanceUID, const std::string& StudyInstanceUID,
                        const std::string& UserName, int Priority) override {
    const Destination destination = Find(DestinationKind, DestinationName, CallerName(UserName));
    QueueAll([&] { Queue(destination, StudyInstanceUID, SopInstanceUID, Priority); });
  }

  void SendSeries(int DestinationKind, const std::string& DestinationName,
                  const std::string& SeriesInstanceUID, const std::string& UserName,
                  int Priority) override {
    const Destination destination = Find(DestinationKind, DestinationName, CallerName(UserName));
    const auto study = Value<std::string>(
        *this, {"SELECT STUDYINSTANCEUID FROM GENERALSERIES WHERE SERIESINSTANCEUID = ?",
                SeriesInstanceUID});
    CheckSeesPatientsOf(*this, SessionUserID(), {study.value_or("")});
    const auto objects = Column<StringArray>(
        *this, {"SELECT SOPINSTANCEUID FROM SERIESOBJECTS WHERE SERIESINSTANCEUID = ?"
                " ORDER BY OBJECTNUMBER",
                SeriesInstanceUID});
    QueueAll([&] {
      for (const std::string& uid : objects) Queue(destination, study.value_or(""), uid, Priority);
    });
  }

  void SendSelectedImages(int DestinationKind, const std::string& DestinationName,
                          const TSendSelectedImagesInfoArray& SelectedImages,
                          const TSendSelectedImagesPSInfoArray& PSList, const std::string& UserName,
                          int Priority) override {
    const Destination destination = Find(DestinationKind, DestinationName, CallerName(UserName));
    const auto queue = [&](const auto& objects) {
      for (const auto& object : objects) {
        Queue(destination, object.StudyInstanceUID, object.SOPInstanceUID, Priority);
      }
    };
    QueueAll([&] {
      queue(SelectedImages);
      queue(PSList);
    });
  }

  // With all other studies of their patients.
  StringArray DeleteFromPushQueue(const TCacheStopStudyInfoList& ACacheStopStudyInfoList) override {
    StringArray handled;
    handled.MakePresent();
    for (const TCacheStopStudyInfo& study : ACacheStopStudyInfoList) {
      handled.push_back(study.StudyUID);
      const auto others = Column<StringArray>(*this, {kOtherStudiesSql, study.StudyUID});
      handled.insert(handled.end(), others.begin(), others.end());
      Retry(2, [&] {
        ChangeScope([&] {
          Remove(study.ClientMachineName, study.StudyUID);
          for (const std::string& uid : others) Remove(study.ClientMachineName, uid);
        });
      });
    }
    return handled;
  }

 private:
  struct Destination {
    int kind;
    std::string name;
    int service_id;
    std::string user;  // who sends
  };

  int UserID(const std::string& name) {
    return SessionUserID() > 0
               ? SessionUserID()
               : Value<int>(*this, {"SELECT USERID FROM USERLIST WHERE USERNAME = ?", name})
                     .value_or(-1);
  }

  // Throws for a place that nobody knows, before anything is queued that would wait for ever.
  Destination Find(int kind, const std::string& name, const std::string& user) {
    kind &= 0xff;
    if (kind > kArchive) {
      throw EROException("Unknown DestinationKind value " + std::to_string(kind));
    }
    Destination destination{kind, name, -1, user};
    if (kind == kStation) {
      const auto id =
          Value<int>(*this, {"SELECT SERVICEID FROM SERVICELIST WHERE SERVICENAME = ?", name});
      if (!id) throw EROException("There is no station " + name);
      destination.service_id = *id;
    }
    return destination;
  }

  // The whole study where no object is named. Users and machines always get all of it.
  void Queue(const Destination& to, const std::string& study, const std::string& object,
             int priority) {
    switch (to.kind) {
      case kStation:
        if (object.empty()) {
          Call(*this, "TRANSMIT_STUDY",
               {{"SERVICEID", to.service_id},
                {"STUDYINSTANCEUID", study},
                {"PRIORITY", priority},
                {"USERNAME", to.user}});
        } else {
          Call(*this, "TRANSMIT_OBJECT",
               {{"SERVICEID", to.service_id},
                {"SOPINSTANCEUID", object},
                {"STUDYINSTANCEUID", study},
                {"PRIORITY", priority},
                {"USERNAME", to.user}});
        }
        break;
      case kUser:
        Call(*this, "ADDTOQUEUE_BY_USERNAME",
             {{"STUDYINSTANCEUID", study},
              {"DESTUSERNAME", to.name},
              {"PRIORITY", priority},
              {"USERNAME", "SYSTEM"}});
        break;
      case kClientMachine:
        Call(*this, "ADDTOQUEUE",
             {{"DESTINATIONNAME", to.name},
              {"STUDYINSTANCEUID", study},
              {"DESTUSERNAME", to.user},
              {"PRIORITY", priority},
              {"USERNAME", "SYSTEM"}});
        break;
      default:
        if (object.empty()) {
          Call(*this, "ADD_ARCHIVESTUDYQUEUE",
               {{"STUDYINSTANCEUID", study}, {"PRIORITY", priority}});
        } else {
          Call(*this, "ADD_ARCHIVEQUEUE",
               {{"STUDYINSTANCEUID", study}, {"SOPINSTANCEUID", object}, {"PRIORITY", priority}});
        }
    }
  }

  // Others may queue objects of the same study.
  template <std::invocable Work>
  void QueueAll(Work&& work) {
    Retry(5, [&] { ChangeScope(work); });
  }

  void Remove(const std::string& machine, const std::string& study) {
    Call(*this, "DELETEFROMPUSHQUEUE", {{"DESTINATIONNAME", machine}, {"STUDYINSTANCEUID", study}});
  }
};

const ServiceRegistration<TStudyTransmitService> registration{"StudyTransmitService"};

}  // namespace
}  // namespace station
