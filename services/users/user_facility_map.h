#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace station {

// Tells that a user works at a facility, with what lists show of both.
struct TZRUserFacilityMapModel {
  std::string UserID;
  std::int32_t InternalFacilityID = 0;
  std::string FacilityName;
  bool IsImaging = false;
  bool IsReferring = false;
  std::string PrimaryFacilityContact, Email, Address, City, State, Zip, BusinessPhoneNumber,
      FaxNumber, Country;
  std::int32_t InternalUserID = 0;
  std::string UserName, Prefix, LastName, FirstName, MiddleName, Suffix, NPI, DisplayName;

  bool operator==(const TZRUserFacilityMapModel&) const = default;
};

// Tells which users work where. Two lists are equal if they say the same in the same order.
class TZRUserFacilityMapListModel {
 public:
  TZRUserFacilityMapModel& Add(TZRUserFacilityMapModel model = {});
  void Clear() { list_.clear(); }
  void ClearUserIDs();

  // Delete only the first entry that fits.
  void Delete(int internal_user_id, int internal_facility_id);
  void Delete(int internal_facility_id);

  // Return null if there is no such entry. Upper and lower case count in names of facilities.
  const TZRUserFacilityMapModel* SearchModelByID(int internal_user_id,
                                                 int internal_facility_id) const;
  const TZRUserFacilityMapModel* SearchModelByName(int internal_user_id,
                                                   std::string_view facility_name) const;
  bool ContainsFacility(int internal_facility_id) const;
  bool ContainsUser(int internal_user_id) const;

  std::size_t Count() const { return list_.size(); }
  // Throws std::out_of_range.
  const TZRUserFacilityMapModel& GetItem(std::size_t index) const { return list_.at(index); }

  bool operator==(const TZRUserFacilityMapListModel&) const = default;

 private:
  std::vector<TZRUserFacilityMapModel> list_;
};

}  // namespace station
