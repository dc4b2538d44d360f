#pragma once

#include <string>
#include <string_view>

namespace station {

// What readers call the views of a breast: "MLO" for its code value, or nothing for a code that is
// no view.
std::string MGViewCodeToLabel(std::string_view view_code);

// Hanging protocols choose images by the older codes. Of today's number for a view or its modifier
// this is that code; others stay.
std::string ListedMGCode(std::string_view code);

// With its modifier, where that says more about any view: "MCC" is a magnified "CC".
std::string FormatMGViewLabelWithModifier(std::string_view view_code,
                                          std::string_view modifier_code);

// As it stands on the picture, where a modifier may also take the place of one certain view: "AT"
// for the axillary tail in an "MLO". A modifier alone says nothing.
std::string GetMGViewLabel(std::string_view view_code, std::string_view modifier_code);

}  // namespace station
