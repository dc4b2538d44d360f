// TStringList: lines of text that scripts collect, search and sort.

#include <algorithm>

#include "platform/pascal/library.h"

namespace station::pascal {
namespace {

using Integer = std::int64_t;

constexpr bool IsBlank(char16_t c) {
  return c <= u' ';
}

// How all lines are written as one: One,"two words","a ""quoted"" one"
struct Marks {
  char16_t delimiter = u',';
  char16_t quote = u'"';
  bool is_strict = false;  // otherwise blanks part the lines, too

  bool Parts(char16_t c) const { return c == delimiter || (!is_strict && IsBlank(c)); }
};

struct StringList : Object {
  std::vector<Text, Counted<Text>> lines;
  Marks marks;  // of DelimitedText

  Text& At(Integer index) {
    if (index < 0 || index >= static_cast<Integer>(lines.size())) {
      throw ScriptError("List index out of bounds (" + std::to_string(index) + ")");
    }
    return lines[index];
  }

  // Small and capital letters are the same here.
  Integer IndexOf(const Text& text) const {
    const Text sought = Capitals(text);
    const auto found = std::ranges::find(lines, sought, Capitals);
    return found == lines.end() ? -1 : found - lines.begin();
  }
  // Of "name=value".
  Integer IndexOfName(const Text& name) const {
    const Text sought = Capitals(Text(name + u'='));
    const auto found = std::ranges::find_if(lines, [&](const Text& line) {
      return line.size() >= sought.size() && Capitals(Text(line, 0, sought.size())) == sought;
    });
    return found == lines.end() ? -1 : found - lines.begin();
  }
  static Text Name(const Text& line) {
    const std::size_t end = line.find(u'=');
    return end == Text::npos ? Text() : Text(line, 0, end);
  }

  void Move(Integer from, Integer to) {
    At(to);
    Text line = std::move(At(from));
    lines.erase(lines.begin() + from);
    lines.insert(lines.begin() + to, std::move(line));
  }
};

Text Lines(const StringList& list) {
  Text text;
  for (const Text& line : list.lines) text.append(line).append(u"\r\n");
  return text;
}

// Each of the three ends of lines that there are.
void SetLines(StringList& list, const Text& text) {
  list.lines.clear();
  for (std::size_t from = 0; from < text.size();) {
    const std::size_t end = std::min(text.find_first_of(u"\r\n", from), text.size());
    list.lines.push_back(Text(text, from, end - from));
    from = end + (text.compare(end, 2, u"\r\n") == 0 ? 2 : 1);
  }
}

Text Joined(const StringList& list, const Marks& marks) {
  Text text;
  for (const Text& line : list.lines) {
    if (&line != &list.lines.front()) text += marks.delimiter;
    const bool is_plain =
        std::ranges::none_of(line, [&](char16_t c) { return marks.Parts(c) || c == marks.quote; });
    if (is_plain && (!line.empty() || list.lines.size() > 1)) {
      text += line;
      continue;
    }
    text += marks.quote;
    for (const char16_t c : line) text.append(c == marks.quote ? 2 : 1, c);
    text += marks.quote;
  }
  return text;
}

void Split(StringList& list, const Text& text, const Marks& marks) {
  list.lines.clear();
  std::size_t at = 0;
  const auto skip_blanks = [&] {
    while (!marks.is_strict && at < text.size() && IsBlank(text[at])) ++at;
  };
  skip_blanks();
  bool expects_line = false;  // behind a delimiter
  while (at < text.size() || expects_line) {
    Text line;
    if (at < text.size() && text[at] == marks.quote) {
      for (++at; at < text.size(); ++at) {
        if (text[at] == marks.quote && (++at == text.size() || text[at] != marks.quote)) break;
        line += text[at];
      }
    } else {
      while (at < text.size() && !marks.Parts(text[at])) line += text[at++];
    }
    list.lines.push_back(std::move(line));
    skip_blanks();
    expects_line = at < text.size() && text[at] == marks.delimiter;
    if (expects_line) ++at;
    skip_blanks();
  }
}

Function Mark(char16_t Marks::*mark) {
  return Native([mark](const StringList& list) { return Text(1, list.marks.*mark); });
}
Function SetMark(char16_t Marks::*mark) {
  return Native([mark](StringList& list, const Text& character) {
    list.marks.*mark = character.empty() ? u'\0' : character[0];
  });
}

void SetValue(StringList& list, const Text& name, const Text& value) {
  const Integer index = list.IndexOfName(name);
  if (value.empty()) {
    if (index >= 0) list.lines.erase(list.lines.begin() + index);
    return;
  }
  Text line(name + u'=' + value);
  index < 0 ? list.lines.push_back(std::move(line)) : void(list.lines[index] = std::move(line));
}

void Sort(StringList& list) {
  std::ranges::sort(list.lines, [](const Text& a, const Text& b) {
    const int order = Compare(Capitals(a), Capitals(b));
    return order < 0 || (order == 0 && a < b);
  });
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
      {"procedure Append(S: string)",
       Native([](List& list, const Text& text) { list.lines.push_back(text); })},
      {"procedure AddStrings(Strings: TStringList)", Native([](List& list, const List& others) {
         const auto added = others.lines;  // which may be the same
         list.lines.insert(list.lines.end(), added.begin(), added.end());
       })},
      {"procedure Exchange(Index1, Index2: Integer)",
       Native([](List& list, Integer a, Integer b) { std::swap(list.At(a), list.At(b)); })},
      {"procedure Move(CurIndex, NewIndex: Integer)",
       Native([](List& list, Integer from, Integer to) { list.Move(from, to); })},
      {"function IndexOf(S: string): Integer",
       Native([](const List& list, const Text& text) { return list.IndexOf(text); })},
      {"function IndexOfName(Name: string): Integer",
       Native([](const List& list, const Text& name) { return list.IndexOfName(name); })},
      {"procedure Sort", Native(Sort)},
      {"property Count: Integer",
       Native([](const List& list) -> Integer { return list.lines.size(); })},
      {"property Strings[Index: Integer]: string; default",
       Native([](List& list, Integer index) { return list.At(index); }),
       Native([](List& list, Integer index, const Text& text) { list.At(index) = text; })},
      {"property Text: string", Native(Lines), Native(SetLines)},
      {"property CommaText: string", Native([](const List& list) { return Joined(list, {}); }),
       Native([](List& list, const Text& text) { Split(list, text, {}); })},
      {"property DelimitedText: string",
       Native([](const List& list) { return Joined(list, list.marks); }),
       Native([](List& list, const Text& text) { Split(list, text, list.marks); })},
      {"property Delimiter: Char", Mark(&Marks::delimiter), SetMark(&Marks::delimiter)},
      {"property QuoteChar: Char", Mark(&Marks::quote), SetMark(&Marks::quote)},
      {"property StrictDelimiter: Boolean",
       Native([](const List& list) { return list.marks.is_strict; }),
       Native([](List& list, bool is_strict) { list.marks.is_strict = is_strict; })},
      {"property Names[Index: Integer]: string",
       Native([](List& list, Integer index) { return List::Name(list.At(index)); })},
      {"property Values[Name: string]: string", Native([](List& list, const Text& name) {
         const Integer index = list.IndexOfName(name);
         return index < 0 ? Text() : Text(list.lines[index], name.size() + 1);
       }),
       Native(SetValue)},
  };
  return lines;
}

ObjectRef MakeStringList() {
  return std::allocate_shared<StringList>(Counted<StringList>());
}

}  // namespace station::pascal
