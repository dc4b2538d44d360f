#include "contract/soap_message.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <cmath>

#include "foundation/dates.h"
#include "foundation/encoding.h"
#include "foundation/text.h"
#include "platform/rpc/exceptions.h"
#include "platform/rpc/operation.h"
#include "platform/xml.h"

namespace station {
namespace {

// A document takes many times its text in memory.
constexpr std::size_t kLargestResponse = 16 << 20;

template <class T>
const T& As(const void* value) {
  return *static_cast<const T*>(value);
}
template <class T>
T& As(void* value) {
  return *static_cast<T*>(value);
}

// Calls use(list, element) with what describes one of the list's elements. False when the member is
// no list.
template <class Pointer, class F>
bool WithList(const Member& member, Pointer value, F use) {
  const auto with = [&](auto& list, ValueKind kind) {
    Member element = member;
    element.kind = kind;
    use(list, element);
    return true;
  };
  switch (member.kind) {
    case ValueKind::RecordList:
      return with(As<RecordList>(value).Elements(), ValueKind::Record);
    case ValueKind::IntegerList:
      return with(As<Values<std::int32_t>>(value), ValueKind::Integer);
    case ValueKind::EnumerationList:
      return with(As<Values<std::int32_t>>(value), ValueKind::Enumeration);
    case ValueKind::DoubleList:
      return with(As<Values<double>>(value), ValueKind::Double);
    case ValueKind::DateTimeList:
      return with(As<Values<TDateTime>>(value), ValueKind::DateTime);
    case ValueKind::TextList:
      return with(As<Values<std::string>>(value), ValueKind::Text);
    case ValueKind::BinaryList:
      return with(As<Values<Binary>>(value), ValueKind::Binary);
    default:
      return false;
  }
}

[[noreturn]] void ThrowInvalid(const Member& member, std::string_view type) {
  throw EROException(fmt::format("The value \"-1\" for parameter \"{}\" of \"{}\" type is invalid",
                                 member.name, type));
}

// --- writing

std::string EnumerationToText(const Member& member, std::int32_t ordinal) {
  const EnumerationType& type = *member.enumeration;
  if (ordinal < 0 || ordinal >= std::ssize(type.values)) ThrowInvalid(member, type.name);
  return std::string(type.values[ordinal]);
}

std::string ToText(const Member& member, const void* value) {
  switch (member.kind) {
    case ValueKind::Integer:
      return fmt::to_string(As<std::int32_t>(value));
    case ValueKind::Int64:
      return fmt::to_string(As<std::int64_t>(value));
    case ValueKind::Boolean:
      return As<bool>(value) ? "true" : "false";
    case ValueKind::Enumeration:
      return EnumerationToText(member, As<std::int32_t>(value));
    case ValueKind::Double:
      return fmt::to_string(As<double>(value));
    case ValueKind::DateTime:
      return DateTimeToISO8601(As<TDateTime>(value));
    case ValueKind::Currency:
      return fmt::to_string(As<Currency>(value).TenThousandths / 10000.0);
    case ValueKind::Text:
    case ValueKind::AnsiText:
      return As<std::string>(value);
    case ValueKind::Binary:
      return EncodeBase64(As<Binary>(value));
    default:
      throw EROException(fmt::format("{} has no form in SOAP", member.name));
  }
}

void Write(XMLNode parent, const std::string& name, const Member& member, const void* value);

void WriteRecord(XMLNode node, const RecordType& type, const Record& record) {
  for (const Member& member : type.members) {
    Write(node, fmt::format("d:{}", member.name), member, member.In(&record));
  }
}

bool IsAbsent(const Member& member, const void* value) {
  if (member.kind == ValueKind::Record) return !As<RecordPointer>(value).Get();
  return member.kind == ValueKind::Binary && !As<Binary>(value).IsPresent();
}

// Only a list says which of its elements are absent; elsewhere they are left out. Of a record that
// descends from the declared one, the declared members travel.
void Write(XMLNode parent, const std::string& name, const Member& member, const void* value) {
  if (IsAbsent(member, value)) return;
  if (member.kind == ValueKind::Record) {
    return WriteRecord(parent.AddChild(name), *member.record, *As<RecordPointer>(value).Get());
  }
  const bool is_list = WithList(member, value, [&](const auto& list, const Member& element) {
    if (!list.IsPresent()) return;
    XMLNode node = parent.AddChild(name);
    const std::string element_name =
        fmt::format("d:{}", member.record ? member.record->name : "item");
    for (const auto& item : list) {
      if (IsAbsent(element, &item)) {
        node.AddChild(element_name).SetAttribute("i:nil", "true");
      } else {
        Write(node, element_name, element, &item);
      }
    }
  });
  if (!is_list) parent.AddChild(name).SetText(ToText(member, value));
}

// --- reading

template <class T>
void ReadNumber(std::string_view text, T& number) {
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (error != std::errc() || end != text.data() + text.size()) {
    throw EROException("This is no number");
  }
}

std::int32_t EnumerationFromText(const Member& member, std::string_view text) {
  const EnumerationType& type = *member.enumeration;
  if (type.prefixed && text.starts_with(type.name) && text.substr(type.name.size(), 1) == "_") {
    text.remove_prefix(type.name.size() + 1);
  }
  const auto found = std::ranges::find(type.values, text);
  if (found == type.values.end()) ThrowInvalid(member, type.name);
  return static_cast<std::int32_t>(found - type.values.begin());
}

bool BooleanFromText(const Member& member, std::string_view text) {
  const bool is_true = text == "true" || text == "1";
  if (!is_true && text != "false" && text != "0") ThrowInvalid(member, "Boolean");
  return is_true;
}

void FromText(const Member& member, const std::string& text, void* value) {
  const std::string word = Trim(text);
  switch (member.kind) {
    case ValueKind::Integer:
      return ReadNumber(word, As<std::int32_t>(value));
    case ValueKind::Int64:
      return ReadNumber(word, As<std::int64_t>(value));
    case ValueKind::Boolean:
      As<bool>(value) = BooleanFromText(member, word);
      return;
    case ValueKind::Enumeration:
      As<std::int32_t>(value) = EnumerationFromText(member, word);
      return;
    case ValueKind::Double:
      return ReadNumber(word, As<double>(value));
    case ValueKind::DateTime: {
      const auto date = TryISO8601ToDateTime(word);
      if (!date) throw EROException("This is no date");
      As<TDateTime>(value) = *date;
      return;
    }
    case ValueKind::Currency: {
      double amount = 0;
      ReadNumber(word, amount);
      As<Currency>(value).TenThousandths = std::llround(amount * 10000);
      return;
    }
    case ValueKind::Text:
    case ValueKind::AnsiText:
      As<std::string>(value) = text;
      return;
    case ValueKind::Binary:
      As<Binary>(value) = DecodeBase64(text);
      return;
    default:
      throw EROException(fmt::format("{} has no form in SOAP", member.name));
  }
}

void Read(XMLNode node, const Member& member, void* value);

RecordPointer ReadRecord(XMLNode node, const RecordType& type) {
  RecordPointer record(type.make());
  for (const Member& member : type.members) {
    try {
      Read(node.Child(member.name), member, member.In(record.Get()));
    } catch (const std::exception& failure) {
      ThrowMemberFailure(member.name, failure);
    }
  }
  return record;
}

// No node when it only says that there is nothing.
XMLNode Present(XMLNode node) {
  const std::string nil = node ? node.Attribute("nil") : "";
  return nil == "true" || nil == "1" ? XMLNode() : node;
}

// What a value is when nothing was sent. Numbers stay as they are; enumerations must be sent, since
// the first value of most is "SUCCESS".
void ReadNothing(const Member& member, void* value) {
  switch (member.kind) {
    case ValueKind::Text:
    case ValueKind::AnsiText:
      As<std::string>(value).clear();
      return;
    case ValueKind::Binary:
      As<Binary>(value) = {};
      return;
    case ValueKind::Enumeration:
      ThrowInvalid(member, member.enumeration->name);
    default:
      return;
  }
}

void Read(XMLNode node, const Member& member, void* value) {
  node = Present(node);
  if (member.kind == ValueKind::Record) {
    As<RecordPointer>(value) = node ? ReadRecord(node, *member.record) : RecordPointer();
    return;
  }
  const bool is_list = WithList(member, value, [&](auto& list, const Member& element) {
    list = {};
    if (!node) return;
    list.MakePresent();
    for (const XMLNode child : node.Children()) Read(child, element, &list.emplace_back());
  });
  if (is_list) return;
  node ? FromText(member, node.Text(), value) : ReadNothing(member, value);
}

// Results are named after their operation.
void ReadParameter(XMLNode answer, const Operation& operation, const Member& parameter,
                   void* value) {
  const bool is_result = parameter.name == "Result";
  const std::string name =
      is_result ? fmt::format("{}Result", operation.name) : std::string(parameter.name);
  const XMLNode node = Present(answer.Child(name));
  // Numbers, dates and the like are never left out, nor is the record that tells how it went.
  const bool needed =
      parameter.kind < ValueKind::Text || (is_result && parameter.kind == ValueKind::Record);
  try {
    if (!node && needed) throw EROException("It is missing");
    Read(node, parameter, value);
  } catch (const std::exception& failure) {
    ThrowParameterFailure(name, failure);
  }
}

XMLDocument ParseResponse(std::span<const std::byte> response) {
  if (response.size() > kLargestResponse) throw EROException("The SOAP message is too large");
  try {
    return XMLDocument::Parse({reinterpret_cast<const char*>(response.data()), response.size()});
  } catch (const EXMLError& failure) {
    throw EROException(fmt::format("This is no SOAP message: {}", failure.what()));
  }
}

}  // namespace

HeaderList SoapMessage::Headers(const Operation& operation) const {
  return {
      {"Content-Type", "text/xml; charset=utf-8"},
      {"SOAPAction", fmt::format("\"{}I{}/{}\"", TargetNamespace, InterfaceName, operation.name)}};
}

void SoapMessage::WriteRequest(const Operation& operation, std::span<const void* const> in,
                               LocalBuffer& request) {
  XMLDocument document("soap:Envelope");
  XMLNode envelope = document.Root();
  envelope.SetAttribute("xmlns:soap", "http://schemas.xmlsoap.org/soap/envelope/");
  envelope.SetAttribute("xmlns:i", "http://www.w3.org/2001/XMLSchema-instance");
  XMLNode client = envelope.AddChild("soap:Header").AddChild("ROClientIDHeader");
  client.SetAttribute("xmlns", TargetNamespace);
  client.AddChild("ID").SetText(ClientID.Text());
  XMLNode call = envelope.AddChild("soap:Body").AddChild(std::string(operation.name));
  call.SetAttribute("xmlns", TargetNamespace);
  call.SetAttribute("xmlns:d", DataNamespace);
  for (std::size_t i = 0; i < in.size(); ++i) {
    Write(call, std::string(operation.in[i].name), operation.in[i], in[i]);
  }
  request.Append(AsBytes(document.Text()));
}

void SoapMessage::ReadResponse(const Operation& operation, std::span<void* const> out,
                               std::span<const std::byte> response) {
  const XMLDocument document = ParseResponse(response);
  const XMLNode body = document.Root().Child("Body");
  if (!body) throw EROException("This is no SOAP message");
  if (const XMLNode fault = body.Child("Fault")) {
    const std::string reason = fault.ChildText("faultstring");
    throw EROException(reason.empty() ? "The server answered with a fault" : reason);
  }
  const XMLNode answer = body.Child(fmt::format("{}Response", operation.name));
  if (!answer) {
    throw EROException(
        fmt::format("The server did not answer {} but something else", operation.name));
  }
  for (std::size_t i = 0; i < out.size(); ++i) {
    ReadParameter(answer, operation, operation.out[i], out[i]);
  }
}

}  // namespace station
