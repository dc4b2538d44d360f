#pragma once

#include <exception>
#include <vector>

#include "data/access/dataset_provider.h"

namespace station {

// Patients, visits, studies, series and objects, for services that publish more about them.
extern const std::vector<ProviderDefinition> kDicomDB;

// All patients with their races, which have a table of their own.
inline constexpr char kPatientsSql[] =
    "SELECT P.*, (SELECT RACES FROM GET_PATIENTRACES(P.INTERNALPATIENTID)) AS RACE"
    " FROM PATIENTMODULE P";

// For lists of studies: refuses a study whose patient or visit isn't recorded, and has one that is
// given to another patient leave what belongs to the former one.
ProviderDefinition OfPatients(ProviderDefinition studies);

// For `on_update_error`: another row has the key of a new one. If that is recorded by now, the next
// attempt sees it. If it can't be seen, its program waits for this one.
UpdateResponse LookAgain(RecordUpdate& update, const std::exception& failure);

}  // namespace station
