#pragma once

#include <string>
#include <string_view>

#include "platform/rpc/record_type.h"
#include "platform/vcl_types.h"

namespace station {

// Whether a form comes back as it was read, so that there is nothing to save. Only the members of
// `type` count, without the one of this name, such as the time when the form was read. An absent
// record is as good as an empty one, and front ends may keep whole seconds.
bool IsSameRecord(const Record& form, const Record& stored, const RecordType& type,
                  std::string_view except = {});

// Whether two texts have the same lines. The text boxes of some front ends turn their ends, or end
// the last one.
bool HasSameLines(const std::string& a, const std::string& b);

// Whether the form has this time. Some front ends keep whole seconds or minutes, and there are
// several values for none.
bool IsTimeShown(TDateTime form, TDateTime stored);

// One member of two records of the same type. Kinds that no form has are never the same, and stay.
bool IsSameMember(const Record& form, const Record& stored, const Member& member);
void CopyMember(const Record& from, Record& to, const Member& member);

}  // namespace station
