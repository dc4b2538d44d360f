#pragma once

#include "contract/patient_reminder_services.h"
#include "services/base/table.h"

namespace station {

// Returns the letters that remind patients of something that is due.
TPatientReminderTemplateInfoList ReadReminderTemplates(DbClient& db, const Sql& rest);

}  // namespace station
