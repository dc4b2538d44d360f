// Sends copies to other stations as long as there are any to be sent.

#include <algorithm>
#include <atomic>
#include <chrono>
#include <map>
#include <mutex>
#include <set>
#include <thread>
#include <utility>
#include <vector>

#include "contract/replication_service.h"
#include "foundation/config/config_main.h"
#include "foundation/config/dicom_settings.h"
#include "foundation/config/system_settings.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "host/server_connection.h"
#include "host/station_task.h"
#include "services/base/station_turn.h"
#include "services/exchange/peer.h"

namespace station {
namespace {

constexpr int kUnreached = -2, kFailed = -1, kDone = 2;
constexpr int kOwnNumber = 1;

StringArray EmptyList() {
  StringArray list;
  list.MakePresent();
  return list;
}

// What a study has for one station: first its corrections, which decide where objects belong, then
// the objects. Several of these are under way at once: while one is read and converted another one
// travels.
class StudyDelivery {
 public:
  explicit StudyDelivery(const TReplicationStudyInfo& study) : study_(study) {
    for (const TReplicationObjectInfo& object : study.ObjectInfos) {
      const bool is_object = !object.SeriesInstanceUID.empty();
      (is_object ? objects_ : corrections_).push_back(object.SOPInstanceUID);
    }
  }

  // Returns whether the station may get the next study at once.
  bool Run(CoReplicationService& queue) {
    for (const StringArray* list : {&corrections_, &objects_}) {
      queue.SetThreadID(*list, study_.StudyInstanceUID, study_.ServiceID, kOwnNumber);
    }
    Send(corrections_, 1);
    if (!objects_.empty()) {
      gives_up_ = !failed_.empty();
      sent_ = failed_ = EmptyList();
      Send(objects_, Configuration().Dicom().DICOMMaxTransmitAssocs.GetValue());
      // Series that are new there have missed their corrections. Objects that are still to come go
      // with theirs.
      gives_up_ = !failed_.empty();
      Send(corrections_, 1);
    }
    // With images that can't be read, a study waits for some minutes, and keeps no other one back.
    // Nor does one that was corrected meanwhile, whose turn comes again behind them.
    const bool is_parked = has_unreadable_ && !is_refused_;
    const int status = failed_.empty() ? kDone : is_unreached_ && !is_parked ? kUnreached : kFailed;
    queue.SetReplicationStatus(study_.StudyInstanceUID, study_.ServiceID, status, is_parked, sent_,
                               failed_, EmptyList());
    return failed_.empty() || is_parked || (is_corrected_ && !is_refused_);
  }

 private:
  void Send(const StringArray& uids, std::size_t most) {
    std::atomic<std::size_t> next = 0;
    std::vector<std::jthread> senders;
    while (senders.size() < std::min(most, uids.size())) {
      senders.emplace_back([&] { SendNext(uids, next); });
    }
  }

  void SendNext(const StringArray& uids, std::atomic<std::size_t>& next) {
    const TZRServerConnectionImpl own = ServerConnection();
    CoReplicationService service(own);
    const std::string own_title = Trim(Configuration().Dicom().DICOMAETitle.GetValue());
    for (std::size_t i; (i = next++) < uids.size();) {
      const std::string& uid = uids[i];
      std::string error;
      bool is_sent = false;
      const bool is_tried = !gives_up_ && !IsStationStopping();
      try {
        is_sent =
            is_tried && service.ReplicateObject(study_.StudyInstanceUID, uid, "", study_.Priority,
                                                own_title, study_.AETitle, study_.DestinationURL,
                                                study_.BurnPS, study_.CustomScript, error);
      } catch (const EStudyCorrected&) {
        gives_up_ = is_corrected_ = true;
      } catch (const std::exception& failure) {  // the others would fail as well
        gives_up_ = is_unreached_ = true;
        error = PeerFailure(failure);
      }
      if (is_tried && !is_sent && !is_corrected_) {
        const bool is_unreadable = error.empty() && !study_.DestinationURL.empty();
        (is_unreadable ? has_unreadable_ : is_refused_) = true;
        LogMsgFmt("Replication - %s stays: %s", uid, error);
      }
      const std::lock_guard lock(mutex_);
      (is_sent ? sent_ : failed_).push_back(uid);
    }
  }

  const TReplicationStudyInfo& study_;
  StringArray corrections_ = EmptyList(), objects_ = EmptyList();
  std::atomic<bool> gives_up_ = false, has_unreadable_ = false, is_refused_ = false,
                    is_corrected_ = false, is_unreached_ = false;
  std::mutex mutex_;  // guards:
  StringArray sent_ = EmptyList(), failed_ = EmptyList();
};

// Sends what waits for longest and is most urgent. Returns whether nothing more can be done now.
bool SendCopies(const ServiceConnection& station) {
  // Stations that didn't take something are tried again after the interval, however much the others
  // still get meanwhile.
  using Clock = std::chrono::steady_clock;
  static std::map<int, Clock::time_point> resting;
  const std::chrono::milliseconds interval(
      Configuration().System().ReplicationServiceTimer.GetValue());
  std::erase_if(resting, [&](const auto& each) { return Clock::now() - each.second >= interval; });
  CoReplicationService queue(station);
  queue.ResetAllThreadID();  // there is one worker, so that these belong to one that died
  std::set<int> served, failed;
  bool is_completed = false;
  for (const TReplicationStudyInfo& study : queue.FetchStudies(10, 100)) {
    if (resting.contains(study.ServiceID)) continue;
    try {
      (StudyDelivery(study).Run(queue) ? served : failed).insert(study.ServiceID);
    } catch (const EStationError& failure) {
      // Somebody has just moved some of its images to another study, for example.
      LogMsgFmt("Replication - Study %s waits: %s", study.StudyInstanceUID, failure.what());
    }
  }
  queue.ProcessReplicationQueue(100, is_completed);
  for (const int service : failed) resting[service] = Clock::now();
  const bool goes_on =
      std::ranges::any_of(served, [](int service) { return !resting.contains(service); });
  if (!goes_on) resting.clear();
  return !goes_on;
}

const StationTask replication{"Replication", &TConfigSystem::ReplicationServiceTimer,
                              [](const ServiceConnection& station) {
                                return InTurn("REPLICATION", [&] { return SendCopies(station); });
                              },
                              std::chrono::milliseconds(1)};

}  // namespace
}  // namespace station
