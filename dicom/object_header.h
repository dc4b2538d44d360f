#pragma once

#include <cstddef>
#include <span>
#include <string>
#include <vector>

#include "dicom/object.h"
#include "platform/exported.h"

namespace station {

// The header of an object is what the database keeps of it. A program that writes a station's files
// into the cloud sends the header first, takes what comes back over into the object, and then
// writes the file.

// Copies everything that the database keeps of an object and of its patient, study, series and
// visit. Codes are added, none goes.
VEXDRA_EXPORTED void CopyDBFields(const TZRDicomObject& source, TZRDicomObject& destination);

// Returns the header as a DICOM file in memory, without pixels. Returns nothing, and logs why, for
// an object that can't be written.
VEXDRA_EXPORTED std::vector<std::byte> StripDicomObjectHeader(const TZRDicomObject& object);

// Brings a header into its object and gives the object the name of its file. An empty header only
// does the latter. Throws EDicomDataset for a header of another object.
VEXDRA_EXPORTED void MergeDicomObjectHeader(TZRDicomObject& object,
                                            std::span<const std::byte> header,
                                            const std::string& file_name);

}  // namespace station
