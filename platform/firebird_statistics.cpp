/*
 * Asks the service manager of a Firebird server for the statistics of a database's header page and
 * returns them as lines of text. The login's database name is split into the service to attach to
 * and the path to report on. The order is fixed: attach, start the report, query line after line
 * until none comes, detach.
 */
#include <array>
#include <string>

#include "platform/firebird_impl.h"

namespace station {

namespace {

struct Place {
  std::string service;  // the service manager on the database's host
  std::string path;
};

// "host:/path" names a server, "/path" this process.
Place ParseDatabaseName(const std::string& database) {
  // "db1:/data/a.fdb" becomes "db1:service_mgr" and "/data/a.fdb". A slash in front wins over a
  // later colon, so "/data/a:b.fdb" stays whole.
  const std::size_t colon = database.find(':');
  if (database.starts_with('/') || colon == std::string::npos) return {"service_mgr", database};
  return {database.substr(0, colon) + ":service_mgr", database.substr(colon + 1)};
}

}  // namespace

std::vector<std::string> FirebirdHeaderStatistics(const FirebirdLogin& login) {
  const Place place = ParseDatabaseName(login.database);
  FirebirdStatus status;
  FirebirdParameters attach(status, fb::IXpbBuilder::SPB_ATTACH);
  attach.Add(isc_spb_user_name, login.user);
  if (!login.password.empty()) attach.Add(isc_spb_password, login.password);
  FirebirdOwned<fb::IProvider> provider(FirebirdMaster()->getDispatcher());
  FirebirdOwned<fb::IService> service(
      provider->attachServiceManager(&status, place.service.c_str(), attach.size(), attach.data()));

  FirebirdParameters start(status, fb::IXpbBuilder::SPB_START);
  start.Add(isc_action_svc_db_stats);
  start.Add(isc_spb_dbname, place.path);
  start.Add(isc_spb_options, isc_spb_sts_hdr_pages);
  service->start(&status, start.size(), start.data());

  std::vector<std::string> lines;
  const unsigned char wanted[] = {isc_info_svc_line};
  std::array<unsigned char, 1024> answer;
  for (;;) {
    service->query(&status, 0, nullptr, sizeof wanted, wanted, answer.size(), answer.data());
    // The length follows the tag, low byte first: 0x2C 0x01 is 44 | 1 << 8 = 300. The text begins
    // behind these three bytes.
    const std::size_t size = answer[1] | answer[2] << 8;
    if (answer[0] != isc_info_svc_line || size == 0) break;
    lines.emplace_back(reinterpret_cast<const char*>(answer.data()) + 3, size);
  }
  service->detach(&status);
  // A detach that succeeds has released the interface already, so the owner must let go of it.
  service.release();
  return lines;
}

}  // namespace station
