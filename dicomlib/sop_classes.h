#pragma once

#include <string_view>

namespace quennic {

// What a SOP Class UID stands for, compared exactly.

bool is_image_class(std::string_view uid);
bool is_report_class(std::string_view uid);      // text, enhanced, comprehensive, mammography CAD
bool is_management_class(std::string_view uid);  // of patients, studies, results, interpretations

}  // namespace quennic
