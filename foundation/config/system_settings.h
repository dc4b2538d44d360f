#pragma once

#include "foundation/config/system_administration_settings.h"
#include "foundation/config/system_messages_settings.h"
#include "foundation/config/system_patients_settings.h"
#include "foundation/config/system_reporting_settings.h"
#include "foundation/config/system_viewing_settings.h"
#include "foundation/config/system_workflow_settings.h"

namespace station {

// What is not the business of another section.
struct TConfigSystem : AdministrationSettings,
                       WorkflowSettings,
                       ReportingSettings,
                       ViewingSettings,
                       PatientSettings,
                       MessageSettings {
  explicit TConfigSystem(const ConfigStores& stores)
      : AdministrationSettings(stores),
        WorkflowSettings(stores),
        ReportingSettings(stores),
        ViewingSettings(stores),
        PatientSettings(stores),
        MessageSettings(stores) {}
};

}  // namespace station
