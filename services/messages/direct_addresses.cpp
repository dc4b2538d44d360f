#include "services/messages/direct_addresses.h"

#include <charconv>

#include "foundation/config/config_main.h"
#include "foundation/config/system_settings.h"
#include "foundation/dates.h"
#include "foundation/text.h"
#include "platform/fold_case.h"
#include "platform/rpc/exceptions.h"
#include "platform/xml.h"
#include "services/base/rows.h"

namespace station {
namespace {

constexpr int kMessagingAddressWidth = 128;  // in messages

constexpr const char* kAddressesSql = R"(
SELECT COALESCE(M.MAILBOXID, 0) AS MAILBOXID, M.MAILBOXNAME, D.INTERNALFACILITYID AS FACILITYID,
       F.FACILITYNAME, D.INTERNALUSERID AS USERID, D.DIRECTADDRESS AS MESSAGINGADDRESS,
       IIF(D.INTERNALUSERID < 1, F.FACILITYNAME, U.USERNAME) AS MESSAGINGENTITYID, D.NPI,
       D.NPILOCATION AS NPIFACILITY, F.REFERRING AS ISREFERRING, F.IMAGING AS ISIMAGING,
       D.REGISTERDATETIME AS REGISTEREDDATETIME, COALESCE(D.DAACTIVE, 'Y') AS DAACTIVE
  FROM DIRECTREGISTERED D
  %s FACILITIES F ON F.INTERNALFACILITYID = D.INTERNALFACILITYID
  LEFT JOIN USERLIST U ON U.USERID = D.INTERNALUSERID
  LEFT JOIN MAILBOXADDRESS L ON UPPER(L.MESSAGINGADDRESS) = UPPER(D.DIRECTADDRESS)
  LEFT JOIN MAILBOX M ON M.MAILBOXID = L.MAILBOXID )";

int NumberIn(const std::string& text) {
  int number = 0;
  std::from_chars(text.data(), text.data() + text.size(), number);
  return number;
}

}  // namespace

TMailboxAddressInfoList ReadDirectAddresses(DbClient& db, const Sql& rest, SqlName facilities) {
  Sql sql(kAddressesSql, facilities);
  sql += rest;
  return Rows<TMailboxAddressInfoList>(db, sql);
}

Sql BeginsWith(const std::string& search) {
  const auto begin = [&](int width) { return ZRUpperCase(TrimAndTruncate(search, width)); };
  return {
      "(UPPER(D.DIRECTADDRESS) STARTING WITH ? OR UPPER(F.FACILITYNAME) STARTING WITH ?"
      " OR UPPER(U.USERNAME) STARTING WITH ? OR UPPER(D.NPI) STARTING WITH ?"
      " OR UPPER(D.NPILOCATION) STARTING WITH ?)",
      begin(128),
      begin(64),
      begin(64),
      begin(16),
      begin(16)};
}

void LinkToMailbox(DbClient& db, int mailbox, const TMailboxAddressInfo& address) {
  // Members of one that was deleted have read the mail until now.
  Execute(db, {"DELETE FROM MAILBOXADDRESS WHERE UPPER(MESSAGINGADDRESS) = UPPER(?)"
               " AND MAILBOXID <> ? AND MAILBOXID NOT IN (SELECT MAILBOXID FROM MAILBOX)",
               address.MessagingAddress, mailbox});
  Execute(db, {"UPDATE OR INSERT INTO MAILBOXADDRESS"
               " (MAILBOXID, MESSAGINGADDRESS, MESSAGINGENTITYID) VALUES (?, ?, ?)"
               " MATCHING (MAILBOXID, MESSAGINGADDRESS)",
               mailbox, address.MessagingAddress, address.MessagingEntityID});
}

void RecordRegistration(DbClient& db, TMailboxAddressInfo& address) {
  RequireChangeScope(db);
  // A second click must find what the first one has registered.
  Value<int>(
      db, {"SELECT 1 FROM FACILITIES WHERE INTERNALFACILITYID = ? WITH LOCK", address.FacilityID});
  std::string former;
  if (address.UserID < 0) {
    // The facility registers the same address anew.
    if (Value<int>(db, {"SELECT FIRST 1 1 FROM DIRECTREGISTERED WHERE INTERNALUSERID < 0"
                        " AND INTERNALFACILITYID = ? AND UPPER(DIRECTADDRESS) = UPPER(?)",
                        address.FacilityID, address.MessagingAddress})) {
      former = address.MessagingAddress;
    }
  } else {
    OpenQuery row(db, {"SELECT FIRST 1 D.DIRECTADDRESS, L.MAILBOXID FROM DIRECTREGISTERED D"
                       " LEFT JOIN MAILBOXADDRESS L"
                       " ON UPPER(L.MESSAGINGADDRESS) = UPPER(D.DIRECTADDRESS)"
                       " WHERE D.INTERNALUSERID = ? AND D.INTERNALFACILITYID = ?"
                       " ORDER BY D.REGISTERDATETIME DESC",
                       address.UserID, address.FacilityID});
    if (row.Fetch()) {
      former = row[0].AsString();
      address.MailboxID = row[1].AsInteger();
    }
  }
  if (!former.empty()) RemoveRegistration(db, former);

  address.RegisteredDateTime = Now();
  Execute(db, {"INSERT INTO DIRECTREGISTERED (DIRECTADDRESS, INTERNALUSERID, INTERNALFACILITYID,"
               " NPI, NPILOCATION, REGISTERDATETIME, DAACTIVE) VALUES (?, ?, ?, ?, ?, ?, 'Y')",
               address.MessagingAddress, address.UserID, address.FacilityID,
               address.UserID > 0 ? DbValue(Trim(address.NPI)) : DbValue(), address.NPIFacility,
               address.RegisteredDateTime});
  // Others may have registered it before, and their mailbox stays the only one that reads its mail.
  address.MailboxID = Value<int>(db, {"SELECT FIRST 1 MAILBOXID FROM MAILBOXADDRESS"
                                      " WHERE UPPER(MESSAGINGADDRESS) = UPPER(?)",
                                      address.MessagingAddress})
                          .value_or(address.MailboxID);
  if (address.MailboxID > 0) LinkToMailbox(db, address.MailboxID, address);
  if (former.empty() || former == address.MessagingAddress) return;
  // What has come to the former address or was sent from there goes on to be seen, and drafts can
  // be sent.
  const std::string present = TrimAndTruncate(address.MessagingAddress, kMessagingAddressWidth);
  Execute(db, {"UPDATE MESSAGETOUSERLIST T SET MESSAGINGADDRESS = ?"
               " WHERE UPPER(MESSAGINGADDRESS) = UPPER(?) AND ADDRESSTYPE IN (2, 3)"
               " AND (RECIPIENTLIST IS NOT NULL"
               " OR (SELECT STATUS FROM MESSAGES M WHERE M.MESSAGEID = T.MESSAGEID) = 0)",
               present, former});
  Execute(db, {"UPDATE MESSAGES SET FROMUSERADDRESS = ?"
               " WHERE UPPER(FROMUSERADDRESS) = UPPER(?) AND ADDRESSTYPE IN (2, 3)",
               present, former});
  if (!Configuration().System().AllowUnregisterDAUsedByUserAndFacility.GetValue()) return;
  for (const SqlName table : {SqlName("USERLIST"), SqlName("FACILITIES")}) {
    Execute(db, {"UPDATE %s SET DIRECTADDRESS = ? WHERE UPPER(DIRECTADDRESS) = UPPER(?)", table,
                 address.MessagingAddress, former});
  }
}

void RemoveRegistration(DbClient& db, const std::string& address) {
  Execute(db, {"DELETE FROM DIRECTREGISTERED WHERE UPPER(DIRECTADDRESS) = UPPER(?)", address});
  Execute(db, {"DELETE FROM MAILBOXADDRESS WHERE UPPER(MESSAGINGADDRESS) = UPPER(?)", address});
}

bool CanUnregister(DbClient& db, const std::string& address) {
  const auto latest = Column<StringArray>(
      db,
      "SELECT FIRST 2 DIRECTADDRESS FROM DIRECTREGISTERED WHERE INTERNALUSERID > 0"
      " ORDER BY REGISTERDATETIME DESC");
  const bool is_last =
      std::ranges::all_of(latest, [&](const auto& one) { return SameText(one, address); });
  return !is_last ||
         !Value<int>(db, "SELECT FIRST 1 1 FROM DIRECTREGISTERED WHERE INTERNALUSERID < 0");
}

TMessageDirectAddressInfoList ReadAddressBook(const std::string& xml) {
  TMessageDirectAddressInfoList entries;
  entries.MakePresent();
  const XMLDocument document = XMLDocument::Parse(xml);
  const XMLNode result = document.Root().Child("result");
  const bool has_entries =
      result && result.ChildText("Status") == "OK" && NumberIn(result.ChildText("RowCount")) > 0;
  if (!has_entries) {
    const std::string message = result ? result.ChildText("Message") : "";
    if (!message.empty()) throw EROException(message);
    return entries;
  }
  const struct {
    const char* element;
    std::string TMessageDirectAddressInfo::*member;
  } kMembers[] = {{"City", &TMessageDirectAddressInfo::City},
                  {"State", &TMessageDirectAddressInfo::State},
                  {"Zip", &TMessageDirectAddressInfo::Zip},
                  {"ClinicName", &TMessageDirectAddressInfo::ClinicName},
                  {"DeaNumber", &TMessageDirectAddressInfo::DeaNumber},
                  {"Email", &TMessageDirectAddressInfo::Email},
                  {"Fax", &TMessageDirectAddressInfo::FaxNumber},
                  {"Phone", &TMessageDirectAddressInfo::PhoneNumber},
                  {"FirstName", &TMessageDirectAddressInfo::FirstName},
                  {"LastName", &TMessageDirectAddressInfo::LastName},
                  {"MiddleName", &TMessageDirectAddressInfo::MiddleName},
                  {"NamePrefix", &TMessageDirectAddressInfo::Prefix},
                  {"NameSuffix", &TMessageDirectAddressInfo::Suffix},
                  {"Npi", &TMessageDirectAddressInfo::NPI},
                  {"NpiLocation", &TMessageDirectAddressInfo::NPILocation},
                  {"SourceType", &TMessageDirectAddressInfo::SourceType},
                  {"SpecialtyCode", &TMessageDirectAddressInfo::SpecialtyCode}};
  const XMLNode details = document.Root().Child("directAddressDetailArray");
  if (!details) return entries;
  for (const XMLNode& detail : details.Children()) {
    const std::string address = detail.ChildText("DirectAddress");
    if (address.empty()) continue;
    TMessageDirectAddressInfo& entry = entries.Add();
    entry.DirectAddress = address;
    for (const auto& [element, member] : kMembers) entry.*member = detail.ChildText(element);
    entry.Address = detail.ChildText("AddressLine1");
    const std::string second_line = detail.ChildText("AddressLine2");
    if (!second_line.empty()) entry.Address += " " + second_line;
    entry.SpecialtyMask = NumberIn(detail.ChildText("SpecialtyMask"));
  }
  return entries;
}

}  // namespace station
