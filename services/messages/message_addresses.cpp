#include "services/messages/message_addresses.h"

#include "foundation/edit_mask.h"
#include "foundation/text.h"
#include "services/base/rows.h"

namespace station {
namespace {

void ShowPhone(const DbStatement& row, TMessageAddressInfo& address) {
  const std::string mask = row["CELLPHONESIMPLEMASK"].AsString();
  address.CellPhoneDisplay =
      mask.empty()
          ? address.CellPhone
          : FormatMaskedValue(address.CellPhone, mask, row["CELLPHONEEXTENDEDMASK"].AsString());
}

DbValue Flag(bool value) {
  return value ? "Y" : "N";
}

constexpr const char* kOrder =
    " ORDER BY ADDRESSTYPE DESC, ISREFERRINGFACILITY DESC, ISIMAGINGFACILITY DESC, ADDRESS";

TMessageAddressInfo FirstPhone(DbClient& db, const Statement& sql) {
  const auto found = Rows<TMessageAddressInfoList>(db, sql, ShowPhone);
  return found.empty() ? TMessageAddressInfo() : found[0];
}

}  // namespace

TMessageAddressInfoList FindAddresses(DbClient& db, int user_id,
                                      const TMessageGetAddressQueryInfo& query) {
  constexpr int kLongestSearch = 128;
  return Rows<TMessageAddressInfoList>(
      db,
      std::string("SELECT DISTINCT * FROM GETADDRESSLISTEX(:USERID, :TEXT, :USERS, :MAILBOXES,"
                  " :REFERRING, :PROVIDERS, :IMAGINGFACILITIES, :REFERRINGFACILITIES, :PATIENTS,"
                  " 'Y', :MOST)") +
          kOrder,
      {{"USERID", user_id},
       {"TEXT", ZRUpperCase(TrimAndTruncate(query.SearchQuery, kLongestSearch))},
       {"USERS", Flag(query.IsUserType)},
       {"MAILBOXES", Flag(query.IsMailBoxType)},
       {"REFERRING", Flag(query.IsReferringPhysicianType)},
       {"PROVIDERS", Flag(query.IsProviderType)},
       {"IMAGINGFACILITIES", Flag(query.IsImagingFacilityType)},
       {"REFERRINGFACILITIES", Flag(query.IsReferringFacilityType)},
       {"PATIENTS", Flag(query.IsPatientType)},
       {"MOST", std::max(query.MaxRecordToFetch, 0)}},
      ShowPhone);
}

TMessageAddressInfoList FromAddresses(DbClient& db, int user_id) {
  return Rows<TMessageAddressInfoList>(
      db,
      std::string("SELECT DISTINCT * FROM GETFROMADDRESSLISTBYUSERIDEX(:USERID, 'Y')"
                  " WHERE ADDRESSID > 0") +
          kOrder,
      {{"USERID", user_id}});
}

TMessageAddressInfo PhoneOfUser(DbClient& db, int user_id) {
  return FirstPhone(db, {"SELECT * FROM GETIMADDRESSINFOBYUSERID(?)", user_id});
}

TMessageAddressInfo PhoneOfPatient(DbClient& db, int patient_id) {
  TMessageAddressInfo address =
      FirstPhone(db, {"SELECT * FROM GETIMADDRESSINFOBYINTERNALPATID(?)", patient_id});
  address.IsPatient = address.AddressID > 0;
  return address;
}

}  // namespace station
