#pragma once

namespace station {

// Tells the browser within the front end, through the user's registry, how to show pages. Those who
// can't be told get the browser's defaults, and the log a line.
void WriteBrowserFeatures();

}  // namespace station
