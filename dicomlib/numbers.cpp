#include "dicomlib/numbers.h"

#include <algorithm>
#include <iterator>

#include "quennic/base.h"

namespace quennic {
namespace {

// In the order of the public numbers, from 0 on.
constexpr E_TransferSyntax kSyntaxes[] = {
    EXS_LittleEndianImplicit,
    EXS_BigEndianImplicit,
    EXS_LittleEndianExplicit,
    EXS_BigEndianExplicit,
    EXS_JPEGProcess1,
    EXS_JPEGProcess2_4,
    EXS_JPEGProcess3_5,
    EXS_JPEGProcess6_8,
    EXS_JPEGProcess7_9,
    EXS_JPEGProcess10_12,
    EXS_JPEGProcess11_13,
    EXS_JPEGProcess14,
    EXS_JPEGProcess15,
    EXS_JPEGProcess16_18,
    EXS_JPEGProcess17_19,
    EXS_JPEGProcess20_22,
    EXS_JPEGProcess21_23,
    EXS_JPEGProcess24_26,
    EXS_JPEGProcess25_27,
    EXS_JPEGProcess28,
    EXS_JPEGProcess29,
    EXS_JPEGProcess14SV1,
    EXS_RLELossless,
    EXS_JPEGLSLossless,
    EXS_JPEGLSLossy,
    EXS_DeflatedLittleEndianExplicit,
    EXS_JPEG2000LosslessOnly,
    EXS_JPEG2000,
    EXS_MPEG2MainProfileAtMainLevel,
    EXS_MPEG2MainProfileAtHighLevel,
    EXS_MPEG4HighProfileLevel4_1,
    EXS_MPEG4BDcompatibleHighProfileLevel4_1,
    EXS_MPEG4HighProfileLevel4_2_For2DVideo,
    EXS_MPEG4HighProfileLevel4_2_For3DVideo,
    EXS_MPEG4StereoHighProfileLevel4_2,
    EXS_JPEG2000MulticomponentLosslessOnly,
    EXS_JPEG2000Multicomponent,
    EXS_JPIPReferenced,
    EXS_JPIPReferencedDeflate,
};
static_assert(std::size(kSyntaxes) == QUENNIC_SYNTAX_JPIP_DEFLATED + 1);
static_assert(kSyntaxes[QUENNIC_SYNTAX_JPEG_2000] == EXS_JPEG2000);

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

template <class T, std::size_t N>
std::int32_t position(const T (&table)[N], T value) {
  const auto found = std::find(std::begin(table), std::end(table), value);
  return found == std::end(table) ? -1 : static_cast<std::int32_t>(found - std::begin(table));
}

}  // namespace

E_TransferSyntax syntax_of_number(std::int32_t number) {
  return number >= 0 && number < std::ssize(kSyntaxes) ? kSyntaxes[number] : EXS_Unknown;
}

std::int32_t number_of(E_TransferSyntax syntax) {
  return position(kSyntaxes, syntax);
}

std::int32_t number_of(DcmEVR vr) {
  const std::int32_t number = position(kRepresentations, vr);
  return number >= 0 ? number : std::int32_t{QUENNIC_VR_UN};  // representations newer than ours
}

}  // namespace quennic
