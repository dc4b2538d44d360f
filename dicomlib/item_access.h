#pragma once

#include <atomic>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "dcmtk/config/osconfig.h"
#include "dcmtk/dcmdata/dctag.h"

class DcmElement;
class DcmItem;

namespace quennic {

// Every attribute that the library reads or writes for a caller passes through these functions.
// They look at the item itself, not into its sequences. A null item gives the empty result.

// Set up by the host: texts are cut to the length that their value representation allows.
extern std::atomic<bool> verify_texts_on_set;

// Null when absent.
DcmElement* FindElement(DcmItem* item, const DcmTagKey& tag);

// The value as UTF-8 text, several values joined by backslashes; null when it is absent, empty or
// has no text. Of a person name in another character set it is the ideographic group where there is
// one. The text stays until the element changes or is asked for again.
const char* GetItem(const DcmTagKey& tag, DcmItem* item, bool search_sub_items = false);

// Of each person name the part between the first and the second "="; all of it when that says
// nothing.
std::string IdeographicNames(std::string_view names);

// The value at this position as a number; 0 when there is none.
std::uint16_t GetUint16Element(DcmItem* item, const DcmTagKey& tag, unsigned long position = 0);
std::int16_t GetSint16Element(DcmItem* item, const DcmTagKey& tag);
std::uint32_t GetUint32Element(DcmItem* item, const DcmTagKey& tag);
std::int32_t GetSint32Element(DcmItem* item, const DcmTagKey& tag);
double GetFloat64Element(DcmItem* item, const DcmTagKey& tag);
std::uint16_t GetUint16OrSint16Element(DcmItem* item, const DcmTagKey& tag);

// The number at this position, also where a device wrote it with a decimal comma.
OFCondition ReadDecimal(DcmElement& element, double& value, unsigned long position = 0);

// The element's own 16-bit values; empty when absent.
std::span<const std::uint16_t> GetUint16ArrayElement(DcmItem* item, const DcmTagKey& tag);

// Item `index`, from 0, of a sequence; null when there is none.
DcmItem* GetSequenceItem(DcmItem* item, const DcmTagKey& tag, unsigned long index = 0);

bool IsPrivateCreator(DcmItem* item, const DcmTagKey& tag, std::string_view text);

// These insert a new element in place of the old one. A value that the element cannot hold, and an
// empty text, leave it empty.
void PutStringElement(const DcmTag& tag, const char* text, DcmItem* item);
void PutUint16Element(const DcmTag& tag, DcmItem* item, std::uint16_t value);
void PutSint16Element(const DcmTag& tag, DcmItem* item, std::int16_t value);
void PutUint32Element(const DcmTag& tag, DcmItem* item, std::uint32_t value);
void PutSint32Element(const DcmTag& tag, DcmItem* item, std::int32_t value);
void PutFloat64Element(const DcmTag& tag, DcmItem* item, double value);
void PutUint16ArrayElement(const DcmTag& tag, std::span<const std::uint16_t> values, DcmItem* item);
void PutUint8ArrayElement(const DcmTag& tag, std::span<const std::uint8_t> bytes, DcmItem* item);

// A number in as few characters as tell it, at most the 16 of a decimal string.
std::string DecimalText(double value);

// A number as text: with six decimals, or as many digits as the 16 characters allow where those
// would change it.
void PutDecimalString(const DcmTag& tag, double value, DcmItem* item);

// Appends a new, empty item to the sequence, which is created where it is missing.
DcmItem* AppendSequenceItem(DcmItem* parent, const DcmTag& sequence);

// The item of a sequence that has only one: the first item when it has a value for `check`, else a
// new one that replaces the sequence.
DcmItem* GetOrCreateSequenceItem(DcmItem* parent, const DcmTag& sequence, const DcmTagKey& check);

}  // namespace quennic
