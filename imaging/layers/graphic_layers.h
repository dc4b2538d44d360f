#pragma once

#include <memory>
#include <string_view>

#include "imaging/layers/layer.h"

namespace quennic {
class TPresentationState;
}

namespace station {

// The figures and texts that a presentation state has for a frame, whose number counts from 0: one
// graphic layer upon the other, and on each the texts above the figures. They keep the state, and
// whoever takes an object out of it must make them anew.
Layers ReadGraphicLayers(const std::shared_ptr<quennic::TPresentationState>& state,
                         std::string_view sop_instance_uid, int number);

}  // namespace station
