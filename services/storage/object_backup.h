#pragma once

#include "platform/rpc/client.h"

namespace station {

// Copies the next objects to the volume that "Object Backup Volume ID" names, while "Object Backup
// Enabled" is on. Returns whether nothing more can be done now.
bool BackUpObjects(const ServiceConnection& station);

// Throws what keeps that volume from taking copies that are wanted: its disk is missing or full.
void CheckBackupVolume();

}  // namespace station
