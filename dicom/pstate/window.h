#pragma once

#include <optional>
#include <string>

#include "dicom/lut_sequence.h"
#include "dicom/pstate/display_attributes.h"

namespace quennic {
struct DVPSSoftcopyVOI;
struct LookupTable;
class TPresentationState;
}  // namespace quennic

namespace station {

// Which values of an image are seen.
struct TZRVOIWindow {
  double Center = 0;  // in modality values
  double Width = 0;
  std::string Function;  // "SIGMOID", or a straight line
  TLUTSequence Table;    // takes the place of the function, and is stretched over the window
};

// Nothing for a table that is cut off. `voi` and `attributes` belong to the state.
std::optional<TZRVOIWindow> ReadVOI(quennic::TPresentationState& state,
                                    const quennic::DVPSSoftcopyVOI& voi,
                                    const TZRPSDisplayAttributes& attributes,
                                    bool has_negative_values);
// Gives each table a window of its own, as it is seen: to be called before anything that changes or
// removes one of them, which would change the others.
void SettleTableWindows(quennic::TPresentationState& state,
                        const TZRPSDisplayAttributes& attributes);
TLUTSequence ReadTable(const quennic::LookupTable& table, bool has_negative_values);
// Whether the values in a window lie so close, as in maps and doses, that a table, which names
// whole ones, leaves few grays of them.
bool IsFineForTable(double width, double slope);

}  // namespace station
