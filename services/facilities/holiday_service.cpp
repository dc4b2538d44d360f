// Days on which nobody is examined.

#include "contract/holiday_service.h"
#include "foundation/dates.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "services/base/batch_save.h"

namespace station {
namespace {

const Table<THolidayInfo> kHolidays{
    {.name = "HOLIDAYLIST", .key = "HolidayID", .exchangeable = "Holiday"}};

class THolidayService : public TZRSecureRemoteADODataModule, public IHolidayService {
 public:
  THolidayInfoArray GetAllHolidays() override {
    return ReadAll(*this, kHolidays, {"ORDER BY HOLIDAY"});
  }

  TDBPostResultInfo PostHolidays(const THolidayInfoArray& HolidayList, const IntArray& DeletionIDs,
                                 THolidayInfoArray& SuccessModels, THolidayInfoArray& FailureModels,
                                 IntArray& OldSuccessIDs) override {
    THolidayInfoArray days = HolidayList;
    for (THolidayInfo& day : days) day.Holiday = DayNumber(day.Holiday);
    return BatchSave(*this, kHolidays, days, DeletionIDs, SuccessModels, FailureModels,
                     OldSuccessIDs);
  }
};

const ServiceRegistration<THolidayService> registration{"HolidayService"};

}  // namespace
}  // namespace station
