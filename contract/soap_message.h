#pragma once

#include <string>

#include "platform/rpc/message.h"

namespace station {

// Calls as SOAP 1.1 envelopes in document style, for web services that are not ours. Their
// definitions say "soap" behind the library's name.
class SoapMessage : public Message {
 public:
  // The names that the service gave its calls and the records in them.
  std::string TargetNamespace;
  std::string DataNamespace;

  HeaderList Headers(const Operation& operation) const override;
  void WriteRequest(const Operation& operation, std::span<const void* const> in,
                    LocalBuffer& request) override;
  // Throws EROException with the text of a fault, and for what is no answer to the operation.
  void ReadResponse(const Operation& operation, std::span<void* const> out,
                    std::span<const std::byte> response) override;
};

}  // namespace station
