#pragma once

#include <vector>

#include "data/access/dataset_provider.h"

namespace station {

// Patients, visits, studies, series and objects, for services that publish more about them.
extern const std::vector<ProviderDefinition> kDicomDB;

}  // namespace station
