/*
 * Keeps the types, constants, functions and objects that a script can name, and reads their
 * declarations from Pascal text with the same Lexer that reads scripts. Names turns words into
 * types and signatures; Library fills its Names through the Add methods, beginning in its
 * constructor. Order matters: a declaration can only use types and constants that were added
 * before it. Keys are in small letters because the Lexer delivers names that way, and the compiler
 * later looks them up with FindFunction and FindCreator.
 */
#include "platform/pascal/library.h"

#include <algorithm>

namespace station::pascal {
namespace {

// For names that come from C++ and not through a Lexer. Only A to Z change, just as in the Lexer,
// or the keys wouldn't match.
std::string SmallLetters(std::string_view name) {
  std::string small(name);
  for (char& c : small) {
    if (c >= 'A' && c <= 'Z') c = static_cast<char>(c - 'A' + 'a');
  }
  return small;
}

TypeRef Plain(Type::Kind kind) {
  return std::make_shared<Type>(Type{.kind = kind});
}
TypeRef Integer(int bits, bool is_signed) {
  return std::make_shared<Type>(
      Type{.kind = Type::Kind::Integer, .bits = bits, .is_signed = is_signed});
}

// "property Strings[Index: Integer]: string; default" is read as the function that gives it.
Member ReadMember(Names& names, const Library::Line& line) {
  Lexer lexer{std::string(line.declaration)};
  Member member{.call = line.call, .assign = line.assign};
  if (!lexer.Take("property")) {
    // Whatever doesn't begin with "property" has to be a function or procedure, and ReadSignature
    // fails otherwise.
    member.signature = names.ReadSignature(lexer);
    return member;
  }
  member.signature.name = lexer.TakeName();
  if (lexer.Take("[")) {
    // The index becomes the only parameter. Its type is still unknown at this point and is filled
    // in behind the colon.
    member.signature.parameters.push_back({.name = lexer.TakeName()});
    lexer.Need(":");
    member.signature.parameters.back().type = names.ReadType(lexer);
    lexer.Need("]");
  }
  lexer.Need(":");
  member.signature.result = names.ReadType(lexer);
  member.is_property = true;
  // "default" is looked for only behind a semicolon; without one the property is an ordinary one.
  member.is_default = lexer.Take(";") && lexer.Take("default");
  return member;
}

}  // namespace

TypeRef Names::ReadType(Lexer& lexer) {
  if (lexer.Take("array")) return ReadArray(lexer);
  if (lexer.Take("record")) return ReadRecord(lexer);
  if (lexer.Take("(")) return ReadEnumeration(lexer);
  // A name must be known already, so a record can't contain itself. The type found is shared with
  // its other users, not copied.
  const auto found = types.find(lexer.word);
  if (lexer.kind != Lexer::Kind::Name || found == types.end()) {
    lexer.Fail("Unknown type '" + lexer.word + "'");
  }
  lexer.Next();
  return found->second;
}

// All that works with a value goes down to its last part.
TypeRef Names::ReadPart(Lexer& lexer, Type& whole) {
  constexpr int kDeepest = 50;
  // Two limits are needed. This one stops the recursion while a single nested definition is read;
  // the one on `depth` stops types that grow through names, each an array of the one before, where
  // every definition is short.
  if (++level_ > kDeepest) lexer.Fail("This type is nested too deeply");
  const TypeRef part = ReadType(lexer);
  --level_;
  whole.depth = std::max(whole.depth, part->depth + 1);
  if (whole.depth > kDeepest) lexer.Fail("This type is nested too deeply");
  return part;
}

TypeRef Names::ReadArray(Lexer& lexer) {
  Type array{.kind = Type::Kind::Array};
  if (lexer.Take("[")) {
    array.low = ReadBound(lexer);
    lexer.Need("..");
    // array[5..9] has the lower bound 5 and 5 items. [1..0] is allowed and has none, while [1..-1]
    // comes to -1 and fails.
    array.count = ReadBound(lexer) - array.low + 1;
    if (array.count < 0) lexer.Fail("The array ends before it begins");
    lexer.Need("]");
  }
  lexer.Need("of");
  array.element = ReadPart(lexer, array);
  return std::make_shared<Type>(std::move(array));
}

TypeRef Names::ReadRecord(Lexer& lexer) {
  Type record{.kind = Type::Kind::Record};
  while (!lexer.Take("end")) {
    // Marks where the names of this line begin: in "a, b: Integer" the type is known only after
    // both were added, and then goes to each from here on.
    const std::size_t first = record.fields.size();
    do {
      record.fields.push_back({.name = lexer.TakeName()});
    } while (lexer.Take(","));
    lexer.Need(":");
    const TypeRef type = ReadPart(lexer, record);
    for (std::size_t i = first; i < record.fields.size(); ++i) record.fields[i].type = type;
    // The semicolon may be left out before "end".
    if (!lexer.Is("end")) lexer.Need(";");
  }
  return std::make_shared<Type>(std::move(record));
}

TypeRef Names::ReadEnumeration(Lexer& lexer) {
  std::int64_t number = 0;
  do {
    // The names become plain integer constants, counted from 0; a later one of the same name
    // replaces the earlier.
    constants.insert_or_assign(lexer.TakeName(), number++);
  } while (lexer.Take(","));
  lexer.Need(")");
  // An enumeration has no type of its own, so "integer" must be registered before one is read.
  return types.find("integer")->second;
}

std::int64_t Names::ReadBound(Lexer& lexer) {
  // The Lexer gives a minus as a sign of its own, so it is taken separately.
  const bool is_negative = lexer.Take("-");
  const auto named = constants.find(lexer.word);
  const bool is_named = lexer.kind == Lexer::Kind::Name && named != constants.end();
  const Value& bound = is_named ? named->second : lexer.value;
  if ((!is_named && lexer.kind != Lexer::Kind::Integer) ||
      !std::holds_alternative<std::int64_t>(bound)) {
    lexer.Fail("Number expected");
  }
  // Copied before Next, since `bound` may refer to the Lexer's value, which the next word can
  // replace.
  const std::int64_t value = AsInteger(bound);
  constexpr std::int64_t kFarthest = INT32_MAX;
  // Keeps the count in ReadArray far from overflow: from -2147483647 to 2147483647 it is
  // 4294967295.
  if (value < -kFarthest || value > kFarthest) lexer.Fail("The array is too large");
  lexer.Next();
  return is_negative ? -value : value;
}

Signature Names::ReadSignature(Lexer& lexer) {
  const bool is_function = lexer.Take("function");
  if (!is_function) lexer.Need("procedure");
  Signature signature{.name = lexer.TakeName()};
  auto& parameters = signature.parameters;
  // Covers a missing list and an empty "()" alike; both leave the parameters empty.
  if (lexer.Take("(") && !lexer.Take(")")) {
    do {
      const bool by_reference = lexer.Take("var") || lexer.Take("out");
      // "const" is accepted but not recorded: such a parameter is treated like one without a word
      // in front.
      if (!by_reference) lexer.Take("const");
      const std::size_t first = parameters.size();
      do {
        parameters.push_back({.name = lexer.TakeName(), .by_reference = by_reference});
      } while (lexer.Take(","));
      lexer.Need(":");
      // A question mark before the type makes all names of this group optional, not just the last.
      const bool is_optional = lexer.Take("?");
      const TypeRef type = ReadType(lexer);
      for (std::size_t i = first; i < parameters.size(); ++i) {
        parameters[i].type = type;
        parameters[i].is_optional = is_optional;
      }
    } while (lexer.Take(";"));
    lexer.Need(")");
  }
  if (is_function) {
    lexer.Need(":");
    // A procedure leaves the result null, which is how callers tell the two apart.
    signature.result = ReadType(lexer);
  }
  return signature;
}

Library::Library() {
  const std::pair<const char*, TypeRef> types[] = {{"integer", Integer(32, true)},
                                                   {"longint", Integer(32, true)},
                                                   {"cardinal", Integer(32, false)},
                                                   {"longword", Integer(32, false)},
                                                   {"word", Integer(16, false)},
                                                   {"smallint", Integer(16, true)},
                                                   {"byte", Integer(8, false)},
                                                   {"shortint", Integer(8, true)},
                                                   {"int64", Integer(64, true)},
                                                   {"double", Plain(Type::Kind::Real)},
                                                   {"single", Plain(Type::Kind::Real)},
                                                   {"extended", Plain(Type::Kind::Real)},
                                                   {"real", Plain(Type::Kind::Real)},
                                                   {"currency", Plain(Type::Kind::Real)},
                                                   {"boolean", Plain(Type::Kind::Boolean)},
                                                   {"string", Plain(Type::Kind::Text)},
                                                   {"ansistring", Plain(Type::Kind::Text)},
                                                   {"widestring", Plain(Type::Kind::Text)},
                                                   {"unicodestring", Plain(Type::Kind::Text)},
                                                   {"char", Plain(Type::Kind::Text)},
                                                   {"variant", Plain(Type::Kind::Any)}};
  for (const auto& [name, type] : types) names_.types.emplace(name, type);
  names_.types.emplace(kAnything, std::make_shared<Type>(Type{.takes_all = true}));
  AddConstant("MaxInt", std::int64_t{INT32_MAX});
  AddConstant("Pi", 3.14159265358979323846);
  // What scripts raise, and what they catch.
  AddType("TIFException", "(erNoError, erException, erCustomError)");
  // Needs the enumeration above, which has made erCustomError the constant 2; before it, `at`
  // would throw.
  AddConstant("ExceptionType", names_.constants.at("ercustomerror"));
  AddFunctions(TextFunctions());
  AddFunctions(NumberFunctions());
  AddObject("TStringList", StringListMembers(), MakeStringList);
  // Both names share one type, but only "tstringlist" has a creator.
  names_.types.emplace("tstrings", names_.types.at("tstringlist"));
}

void Library::AddType(std::string_view name, std::string_view definition) {
  Lexer lexer{std::string(definition)};
  names_.types.insert_or_assign(SmallLetters(name), names_.ReadType(lexer));
}

void Library::AddConstant(std::string_view name, Value value) {
  names_.constants.insert_or_assign(SmallLetters(name), std::move(value));
}

void Library::AddFunctions(std::span<const Line> lines) {
  for (const Line& line : lines) {
    Lexer lexer{std::string(line.declaration)};
    Signature signature = names_.ReadSignature(lexer);
    // Taken out beforehand, as the signature is moved in the same call that needs the name as its
    // key.
    const std::string name = signature.name;
    functions_.insert_or_assign(name, HostFunction{std::move(signature), line.call});
  }
}

// The members may name the type that they belong to.
void Library::AddObject(std::string_view name, std::span<const Line> members,
                        std::function<ObjectRef()> create) {
  const std::string small = SmallLetters(name);
  // The type keeps the address of this list, not a copy. So it can be registered while the list is
  // still empty, and members read later show up in it; the list must stay where it is as long as
  // the type is used.
  std::vector<Member>& own = members_[small];
  names_.types.insert_or_assign(
      small, std::make_shared<Type>(Type{.kind = Type::Kind::Object, .members = &own}));
  for (const Line& line : members) own.push_back(ReadMember(names_, line));
  // Without `create` scripts can use such objects but not make them.
  if (create) creators_.emplace(small, std::move(create));
}

// The name is compared as it is, so it has to come in small letters. Null means that there is no
// such function, which lets the compiler go on searching.
const HostFunction* Library::FindFunction(std::string_view name) const {
  const auto found = functions_.find(name);
  return found == functions_.end() ? nullptr : &found->second;
}

const std::function<ObjectRef()>* Library::FindCreator(std::string_view name) const {
  const auto found = creators_.find(name);
  return found == creators_.end() ? nullptr : &found->second;
}

}  // namespace station::pascal
