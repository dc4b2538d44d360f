#pragma once

#include <memory>
#include <vector>

#include "foundation/config/config_table.h"
#include "imaging/layers/annotation_template.h"
#include "platform/exported.h"
#include "platform/rpc/client.h"

namespace station {

// What a front end hands from the station to the pictures that it shows
// (imaging/picture/picture.h).

// Returns the texts around pictures, which say whose they are, for PictureTexts::Templates.
VEXDRA_EXPORTED std::vector<TAnnotations> ReadAnnotationTemplates(
    const ServiceConnection& connection);

// Returns how the station and its users want pictures, for OpenPictureSettings. The connection is
// used by another thread from then on, so it has to be one of its own.
VEXDRA_EXPORTED std::unique_ptr<ConfigSource> PictureSettingsOf(
    const ServiceConnection& connection);

}  // namespace station
