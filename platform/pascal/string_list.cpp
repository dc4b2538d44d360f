// TStringList: lines of text that scripts collect, search and sort.

#include <algorithm>

#include "platform/pascal/library.h"

namespace station::pascal {
namespace {

using Integer = std::int64_t;

struct StringList : Object {
  std::vector<Text, Counted<Text>> lines;

  Text& At(Integer index) {
    if (index < 0 || index >= static_cast<Integer>(lines.size())) {
      throw ScriptError("List index out of bounds (" + std::to_string(index) + ")");
    }
    return lines[index];
  }

  // By name in "name=value"; the end when there is none.
  auto Find(const Text& name) {
    const Text beginning = Text(name + u'=');
    return std::ranges::find_if(lines,
                                [&](const Text& line) { return line.starts_with(beginning); });
  }
};

Text Joined(const StringList& list, const Text& separator, bool at_end) {
  Text text;
  for (const Text& line : list.lines) {
    if (!at_end && &line != &list.lines.front()) text += separator;
    text += line;
    if (at_end) text += separator;
  }
  return text;
}

void Split(StringList& list, const Text& text, char16_t separator) {
  list.lines.clear();
  for (std::size_t from = 0; from < text.size();) {
    const std::size_t end = std::min(text.find(separator, from), text.size());
    list.lines.push_back(Text(text, from, end - from));
    if (separator == u'\n' && list.lines.back().ends_with(u'\r')) list.lines.back().pop_back();
    from = end + 1;
  }
}

}  // namespace

std::span<const Library::Line> StringListMembers() {
  using List = StringList;
  static const Library::Line lines[] = {
      {"procedure Free", Native([](List& list) { list.lines.clear(); })},
      {"procedure Clear", Native([](List& list) { list.lines.clear(); })},
      {"function Add(S: string): Integer", Native([](List& list, const Text& text) -> Integer {
         list.lines.push_back(text);
         return static_cast<Integer>(list.lines.size()) - 1;
       })},
      {"procedure Insert(Index: Integer; S: string)",
       Native([](List& list, Integer index, const Text& text) {
         if (index != static_cast<Integer>(list.lines.size())) list.At(index);
         list.lines.insert(list.lines.begin() + index, text);
       })},
      {"procedure Delete(Index: Integer)", Native([](List& list, Integer index) {
         list.At(index);
         list.lines.erase(list.lines.begin() + index);
       })},
      {"function IndexOf(S: string): Integer",
       Native([](const List& list, const Text& text) -> Integer {
         const auto found = std::ranges::find(list.lines, text);
         return found == list.lines.end() ? -1 : found - list.lines.begin();
       })},
      {"procedure Sort", Native([](List& list) { std::ranges::sort(list.lines); })},
      {"property Count: Integer",
       Native([](const List& list) -> Integer { return list.lines.size(); })},
      {"property Strings[Index: Integer]: string; default",
       Native([](List& list, Integer index) { return list.At(index); }),
       Native([](List& list, Integer index, const Text& text) { list.At(index) = text; })},
      {"property Text: string",
       Native([](const List& list) { return Joined(list, u"\r\n", true); }),
       Native([](List& list, const Text& text) { Split(list, text, u'\n'); })},
      {"property CommaText: string",
       Native([](const List& list) { return Joined(list, u",", false); }),
       Native([](List& list, const Text& text) { Split(list, text, u','); })},
      {"property Values[Name: string]: string", Native([](List& list, const Text& name) {
         const auto found = list.Find(name);
         return found == list.lines.end() ? Text() : Text(*found, name.size() + 1);
       }),
       Native([](List& list, const Text& name, const Text& value) {
         const auto found = list.Find(name);
         Text line(name + u'=' + value);
         found == list.lines.end() ? list.lines.push_back(line) : void(*found = std::move(line));
       })},
  };
  return lines;
}

ObjectRef MakeStringList() {
  return std::allocate_shared<StringList>(Counted<StringList>());
}

}  // namespace station::pascal
