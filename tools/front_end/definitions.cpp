/*
 * Finds definitions in the embedded contract by the indentation of their lines, without parsing
 * the language. FindDefinition has Find look through each file for a type at the left margin. For
 * "Service.Operation" it runs Find again on the text of that service, two spaces deeper.
 * SecondWord and Operation tell Find where the name stands in a line of either kind.
 */
#include "tools/front_end/definitions.h"

#include <algorithm>
#include <span>

#include "platform/embedded_text.h"

namespace station {

std::span<const EmbeddedText> DefinitionFiles();  // generated from contract/idl

namespace {

// The definition that stands at this indentation: its comment, its line and all that is indented
// deeper.
std::optional<std::string> Find(std::string_view text, std::string_view name,
                                const std::string& indent,
                                std::string_view (*name_of)(std::string_view line)) {
  std::string comment, found;
  while (!text.empty()) {
    const std::string_view line = text.substr(0, text.find('\n'));
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    const auto add_to = [&](std::string& part) { part.append(line).append("\n"); };
    // Such lines belong to the definition that is open, if there is one. An empty line also cuts a
    // comment off from what comes below it.
    if (line.empty() || line.starts_with(indent + " ") || line == indent + "}") {
      if (!found.empty()) add_to(found);
      if (line.empty()) comment.clear();
      continue;
    }
    // The next line at the same depth, or one further out, ends the definition.
    if (!found.empty()) break;
    if (line.starts_with(indent + "#")) {
      add_to(comment);
      continue;
    }
    if (line.starts_with(indent) && name_of(line.substr(indent.size())) == name) {
      found = comment;
      add_to(found);
    }
    comment.clear();
  }
  if (found.empty()) return std::nullopt;
  // The empty lines up to the next definition were gathered, too, and go here.
  return found.substr(0, found.find_last_not_of('\n') + 1);
}

// "record TName : TBase {"
std::string_view SecondWord(std::string_view line) {
  // Without a space npos + 1 wraps to 0, and the whole line stays.
  line.remove_prefix(std::min(line.find(' ') + 1, line.size()));
  return line.substr(0, line.find(' '));
}

// "Login(UserName: text"
std::string_view Operation(std::string_view line) {
  return line.substr(0, line.find('('));
}

}  // namespace

std::optional<std::string> FindDefinition(std::string_view name) {
  const std::size_t dot = std::min(name.find('.'), name.size());
  for (const EmbeddedText& file : DefinitionFiles()) {
    const auto found = Find(file.text, name.substr(0, dot), "", SecondWord);
    // The first type of that name decides: if it lacks the operation, no other file is searched.
    if (found && dot < name.size()) return Find(*found, name.substr(dot + 1), "  ", Operation);
    if (found) return found;
  }
  return std::nullopt;
}

}  // namespace station
