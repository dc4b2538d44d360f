#pragma once

namespace station {

// The station's version, as it stands in log files and answers to front ends.
const char* StationVersion();
// Number of the source revision that it was built from; "REV-UNK" outside of a repository.
const char* StationRevision();

}  // namespace station
