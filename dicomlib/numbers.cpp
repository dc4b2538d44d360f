#include "dicomlib/numbers.h"

#include <algorithm>
#include <iterator>

#include "quennic/base.h"

namespace quennic {
namespace {

// In the order of the public numbers, from 0 on.
constexpr DcmEVR kRepresentations[] = {
    EVR_AE,        EVR_AS,      EVR_AT,         EVR_CS,       EVR_DA,        EVR_DS,
    EVR_DT,        EVR_FL,      EVR_FD,         EVR_IS,       EVR_LO,        EVR_LT,
    EVR_OB,        EVR_OD,      EVR_OF,         EVR_OW,       EVR_PN,        EVR_SH,
    EVR_SL,        EVR_SQ,      EVR_SS,         EVR_ST,       EVR_TM,        EVR_UC,
    EVR_UI,        EVR_UL,      EVR_UR,         EVR_US,       EVR_UT,        EVR_ox,
    EVR_px,        EVR_xs,      EVR_lt,         EVR_na,       EVR_up,        EVR_item,
    EVR_metainfo,  EVR_dataset, EVR_fileFormat, EVR_dicomDir, EVR_dirRecord, EVR_pixelSQ,
    EVR_pixelItem, EVR_UNKNOWN, EVR_UN,
};
static_assert(std::size(kRepresentations) == QUENNIC_VR_UN + 1);
static_assert(kRepresentations[QUENNIC_VR_UT] == EVR_UT);

}  // namespace

std::int32_t number_of(DcmEVR vr) {
  const auto* found = std::ranges::find(kRepresentations, vr);
  return found == std::end(kRepresentations)
             ? std::int32_t{QUENNIC_VR_UN}  // representations newer than ours
             : static_cast<std::int32_t>(found - std::begin(kRepresentations));
}

}  // namespace quennic
