#pragma once

#include <memory>
#include <string_view>

#include "imaging/layers/layer.h"

namespace quennic {
class TPresentationState;
}

namespace station {

// The figures and texts that a presentation state has for a frame, whose number counts from 0: one
// graphic layer upon the other, and on each the texts above the figures. What is added to the state
// later, or moved in it, is seen by those that are read anew. What was just added is selected,
// once.
Layers ReadGraphicLayers(const std::shared_ptr<quennic::TPresentationState>& state,
                         std::string_view sop_instance_uid, int number);

// Ends TZRDrawObject::Hide for all of them.
void ShowHiddenMarks(quennic::TPresentationState& state);

// The one that a press is meant for: a text rather than a figure of the same graphic layer, then
// what is hit best, and of equals the lowest. Null where there is none.
TZRCustomLayer* FindLayerAt(const Layers& layers, const Viewport& viewport, TFloat64Point at);

}  // namespace station
