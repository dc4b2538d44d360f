#pragma once

#include <cstdint>

#include "dcmtk/config/osconfig.h"
#include "dcmtk/dcmdata/dcvr.h"
#include "dcmtk/dcmdata/dcxfer.h"

namespace quennic {

// The numbers of the public interface are those of an older DCMTK. All code below the exports uses
// today's; these functions stand between.

// EXS_Unknown for a number that is no transfer syntax.
E_TransferSyntax syntax_of_number(std::int32_t number);

// -1 for a transfer syntax that has no number.
std::int32_t number_of(E_TransferSyntax syntax);
std::int32_t number_of(DcmEVR vr);

}  // namespace quennic
