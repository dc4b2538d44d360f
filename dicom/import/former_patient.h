#pragma once

#include <functional>

#include "dicom/modules/patient.h"

namespace station {

// Empties what an object tells of its patient beside the ID, because its study was given to another
// one. Where the new patient's record has gaps, the former one's name or allergies don't fill them.
// Weight and height stay, which were measured for the images. Returns what undoes it.
std::function<void()> ForgetPatient(TZRPatientAttribute& patient);

}  // namespace station
