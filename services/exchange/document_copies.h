#pragma once

#include <functional>

#include "database/connection/db_statement.h"
#include "dicom/object.h"

namespace station {

// Gives the other studies of a study group their copies of a report or document that has come for
// one of them: all studies once it is final, the primary one before. Each copy is an object of its
// own, which `store` takes in. Documents of the patient are in no need of it.
void CopyToStudyGroup(DbClient& db, TZRDicomObject& document,
                      const std::function<void(TZRDicomObject& copy)>& store);

}  // namespace station
