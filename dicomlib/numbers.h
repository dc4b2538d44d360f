#pragma once

#include <cstdint>

#include "dcmtk/config/osconfig.h"
#include "dcmtk/dcmdata/dcvr.h"

namespace quennic {

// The public interface numbers value representations as an older DCMTK did.
std::int32_t number_of(DcmEVR vr);

}  // namespace quennic
