#pragma once

#include "data/access/providers.h"
#include "platform/exported.h"
#include "platform/rpc/record.h"

namespace station {

// Row sets and what goes with them, as bytes for callers outside of the process. Both functions
// exist for RowSet, DbValue, OwnerData, DataAnswer, std::vector<DbParam>, std::vector<std::string>
// and std::vector<std::optional<RowSet>>. No bytes at all stand for an empty value.
template <class T>
Binary Encode(const T& value);

// Throws EReadError or EROException for bytes that Encode has not made.
template <class T>
T Decode(const Binary& bytes);

// Rows as a variant holds them, that is, as an array of bytes: its type and its size come first.
// The records of worklists have them so.
VEXDRA_EXPORTED Binary EncodeAsVariant(const RowSet& rows);
VEXDRA_EXPORTED RowSet DecodeVariant(const Binary& bytes);

}  // namespace station
