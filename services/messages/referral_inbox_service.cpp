// Works off the requests that referring physicians have sent: complete ones are ordered.

#include <exception>

#include "contract/mobileportal.h"
#include "contract/ref_inbox_service.h"
#include "foundation/config/config_main.h"
#include "foundation/dates.h"
#include "foundation/log.h"
#include "host/exceptions.h"
#include "host/service_locator.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "host/station_task.h"
#include "platform/rpc/exceptions.h"
#include "services/base/rows.h"
#include "services/station/scheduled_work.h"

namespace station {
namespace {

// Works through the REFERRALINBOX table on a schedule. The station task calls the service, which
// reads the waiting rows into memory and places an order for each complete one that has none yet,
// then logs and deletes the row. A request that lacks a needed value is logged and deleted without
// an order, while one whose order is refused stays for the next run. ISORDERED carries the state
// from run to run: it is set as soon as the order is placed, so a row whose removal failed is
// later just removed.
constexpr const char* kRequestsSql = R"(
SELECT R.*, S.INTERNALSTUDYTYPEID, F.INTERNALFACILITYID, U.USERID
  FROM REFERRALINBOX R
  LEFT JOIN STUDYTYPES S ON S.INTERNALSTUDYTYPEID = R.STUDYTYPEID
  LEFT JOIN FACILITIES F ON F.INTERNALFACILITYID = R.FACILITYID
  LEFT JOIN USERLIST U ON U.USERID = R.REFUSERID
 ORDER BY R.REQUESTEDDATETIME, R.PATIENTLASTNAME, R.PATIENTFIRSTNAME)";

// Replaces the ids by the names behind them, so the log can be read without the request. It
// selects from REFERRALINBOX itself and would insert nothing once the row is deleted.
constexpr const char* kLogSql = R"(
INSERT INTO REFERRALINBOXLOG (LOGDATETIME, PATIENTLASTNAME, PATIENTFIRSTNAME, PATIENTPHONE,
       REQUESTEDDATETIME, AUTHORIZATIONNUMBER, FACILITY, USERNAME, USERLASTNAME, USERFIRSTNAME,
       STUDYTYPE, ACTIONTYPE, CANCELLATIONUSER)
SELECT LOCALTIMESTAMP, R.PATIENTLASTNAME, R.PATIENTFIRSTNAME, R.PATIENTPHONE, R.REQUESTEDDATETIME,
       R.AUTHORIZATIONNUMBER, F.FACILITYNAME, U.USERNAME, U.LASTNAME, U.FIRSTNAME, S.DESCRIPTION,
       0, -1
  FROM REFERRALINBOX R
  LEFT JOIN FACILITIES F ON F.INTERNALFACILITYID = R.FACILITYID
  LEFT JOIN USERLIST U ON U.USERID = R.REFUSERID
  LEFT JOIN STUDYTYPES S ON S.INTERNALSTUDYTYPEID = R.STUDYTYPEID
 WHERE R.INTERNALINBOXID = :ID)";

struct Request {
  int id = 0;
  int physician_id = 0;
  std::string last_name, first_name;
  TDateTime birth_date = 0;
  int facility_id = 0;
  int referring_facility_id = 0;
  int study_type_id = 0;
  std::string authorization;
  TDateTime requested = 0;
  bool is_time_requested = false;
  std::string comments;
  int message_id = 0;
  // True when an earlier run placed the order but could not remove the row.
  bool is_ordered = false;

  // Physician, referring facility and authorization may be missing. With a facility id of 0, for
  // example, the request is incomplete, and the loop below removes it without calling Order.
  bool IsComplete() const {
    return !last_name.empty() && !first_name.empty() && birth_date > 0 && facility_id > 0 &&
           study_type_id > 0;
  }
};

class TRefInboxService : public TZRSecureRemoteADODataModule, public IRefInboxService {
 public:
  // A request on which the practice's server fails waits, and keeps none of the others waiting. The
  // caller learns of the first one.
  void CleanupReferralInbox() override {
    // An exception_ptr keeps the fault alive beyond its catch block, so it can be rethrown with
    // its own type after the loop.
    std::exception_ptr failure;
    for (const Request& request : Requests()) {
      try {
        // Skips the removal only when Order returns false. Incomplete requests and those already
        // ordered fall through to Remove.
        if (request.IsComplete() && !request.is_ordered && !Order(request)) continue;
      } catch (const EZRWinHttpException&) {  // the server is out of reach for all of them
        // Handlers are tried in order, so these two stand before the general one. They end the run
        // at once, and the requests not yet reached stay in the table.
        throw;
      } catch (const EZRServerConnectionFault&) {
        throw;
      } catch (const EStationError& fault) {
        LogMsg("Referral " + std::to_string(request.id) + " was not ordered: " + fault.what());
        if (!failure) failure = std::current_exception();
        continue;
      }
      Remove(request.id);
    }
    if (failure) std::rethrow_exception(failure);
  }

 private:
  std::vector<Request> Requests() {
    std::vector<Request> requests;
    for (OpenQuery row(*this, kRequestsSql); row.Fetch();) {
      // The ids of physician, facility and study type come from the joined tables, so a key in the
      // request that matches no row there arrives as NULL. The referring facility is taken as the
      // request has it.
      requests.push_back({.id = row["INTERNALINBOXID"].AsInteger(),
                          .physician_id = row["USERID"].AsInteger(),
                          .last_name = row["PATIENTLASTNAME"].AsString(),
                          .first_name = row["PATIENTFIRSTNAME"].AsString(),
                          .birth_date = row["PATIENTBIRTHDATE"].AsDateTime(),
                          .facility_id = row["INTERNALFACILITYID"].AsInteger(),
                          .referring_facility_id = row["REFERRINGFACILITYID"].AsInteger(),
                          .study_type_id = row["INTERNALSTUDYTYPEID"].AsInteger(),
                          .authorization = row["AUTHORIZATIONNUMBER"].AsString(),
                          .requested = row["REQUESTEDDATETIME"].AsDateTime(),
                          .is_time_requested = row["REQUESTEDTIMESPECIFIED"].AsBoolean(),
                          .comments = row["COMMENTS"].AsString(),
                          .message_id = row["MESSAGEID"].AsInteger(),
                          .is_ordered = row["ISORDERED"].AsBoolean()});
    }
    return requests;
  }

  // Of the only patient who can be meant.
  std::string PhoneOf(const Request& request) {
    // Two rows are enough to tell one match from several: with none or two the phone stays empty.
    // The collation ignores case and accents, so "Muller" also finds "Müller".
    const auto phones = Column<StringArray>(
        *this, {"SELECT FIRST 2 COALESCE(BUSINESSPHONE, '') FROM PATIENTMODULE"
                " WHERE FAMILYNAME COLLATE UNICODE_CI_AI = ?"
                " AND GIVENNAME COLLATE UNICODE_CI_AI = ? AND BIRTHDATE = ?",
                request.last_name, request.first_name, DayNumber(request.birth_date)});
    return phones.size() == 1 ? phones[0] : "";
  }

  // Whether the request has become an order. One that is refused waits for the next time.
  bool Order(const Request& request) {
    CoAppointmentOrderService orders(
        TServiceLocator::GetInstance().GetConnection(ServerRole::SecureWebServer));
    IntArray study_types;
    study_types.push_back(request.study_type_id);
    const TReturnError error = orders.PlaceOrder(
        request.physician_id, request.last_name, request.first_name, request.birth_date,
        PhoneOf(request), request.facility_id, request.referring_facility_id, study_types,
        request.authorization, request.requested, request.comments, request.is_time_requested,
        request.message_id);
    // A refusal comes back as a code and not as an exception. It is logged, but
    // CleanupReferralInbox doesn't report it to its caller.
    if (error.ErrorCode != 0) {
      LogMsg("Referral " + std::to_string(request.id) + " was not ordered: " + error.ErrorString);
      return false;
    }
    // Should its removal fail, it isn't ordered again.
    Execute(*this,
            {"UPDATE REFERRALINBOX SET ISORDERED = 'Y' WHERE INTERNALINBOXID = ?", request.id});
    return true;
  }

  void Remove(int id) {
    // The log entry goes first because it reads the row that the second statement deletes. A
    // failure reported in the status is only logged, and the loop goes on to the next request.
    const TDBPostResultInfo result = WriteScope([&](TDBPostResultInfo&) {
      Execute(*this, kLogSql, {{"ID", id}});
      Execute(*this, {"DELETE FROM REFERRALINBOX WHERE INTERNALINBOXID = ?", id});
    });
    if (result.Status != TDBResultStatus::dbrsSuccess)
      LogMsg("Referral " + std::to_string(id) + " was not removed: " + result.ErrorMessage);
  }
};

const ServiceRegistration<TRefInboxService> registration{"RefInboxService"};

// Runs at the interval set in RuleBasedTaskRefreshInterval and reaches the service through its
// client, on the station's connection.
const StationTask inbox{"Referral inbox", &TConfigSystem::RuleBasedTaskRefreshInterval,
                        [](const ServiceConnection& station) {
                          RunScheduled("REFERRAL INBOX",
                                       [&] { CoRefInboxService(station).CleanupReferralInbox(); });
                          return true;
                        }};

}  // namespace
}  // namespace station
