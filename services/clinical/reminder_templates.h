#pragma once

#include "contract/patient_reminder_services.h"
#include "services/base/table.h"

namespace station {

// What patients are written when something is due.
TPatientReminderTemplateInfoList ReadReminderTemplates(DbClient& db, const Sql& rest);

}  // namespace station
