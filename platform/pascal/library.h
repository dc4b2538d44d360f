#pragma once

#include <functional>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "platform/pascal/lexer.h"
#include "platform/pascal/type.h"

namespace station::pascal {

// Types and constants that a script or its host have declared.
struct Names {
  std::map<std::string, TypeRef, std::less<>> types;
  std::map<std::string, Value, std::less<>> constants;

  TypeRef ReadType(Lexer& lexer);
  // "procedure Name(var A, B: Integer; const C: string)" or "function …: Type".
  Signature ReadSignature(Lexer& lexer);

 private:
  TypeRef ReadPart(Lexer& lexer, Type& whole);
  TypeRef ReadArray(Lexer& lexer);
  TypeRef ReadRecord(Lexer& lexer);
  TypeRef ReadEnumeration(Lexer& lexer);
  std::int64_t ReadBound(Lexer& lexer);

  int level_ = 0;  // of the type that is read
};

// Makes a function of plain C++ into one for scripts:
//   Native([](const Text& part, const Text& whole) -> std::int64_t { … })
// Parameters are std::int64_t, double, bool, Text, ItemsRef, Value, a class derived from Object, or
// an optional one of the first four. A reference that isn't const is a parameter with "var".
template <class F>
Function Native(F function);

struct HostFunction {
  Signature signature;
  Function call;
};

// A type for parameters of the host's functions only: a variable of it could hold itself.
inline constexpr const char* kAnything = "anything";

// What scripts can use beside the language. The host adds its own once, and may then compile any
// number of scripts with it, from any threads.
class Library {
 public:
  // With the functions for texts and numbers, and the class TStringList.
  Library();
  Library(const Library&) = delete;
  Library& operator=(const Library&) = delete;

  // One line each, declared as in a script. Where [brackets] would be needed, parameters of "?Type"
  // may be left out. Members of objects may also be
  //   "property Count: Integer", "property Strings[Index: Integer]: string; default"
  struct Line {
    std::string_view declaration;
    Function call;
    Function assign = {};  // of a property that may be written
  };

  void AddType(std::string_view name, std::string_view definition);
  void AddConstant(std::string_view name, Value value);
  void AddFunctions(std::span<const Line> lines);
  // `create` makes those that scripts may make themselves, by "Name.Create".
  void AddObject(std::string_view name, std::span<const Line> members,
                 std::function<ObjectRef()> create = {});

  const Names& TypesAndConstants() const { return names_; }
  const HostFunction* FindFunction(std::string_view name) const;
  const std::function<ObjectRef()>* FindCreator(std::string_view name) const;

 private:
  Names names_;
  std::map<std::string, HostFunction, std::less<>> functions_;
  std::map<std::string, std::vector<Member>, std::less<>> members_;
  std::map<std::string, std::function<ObjectRef()>, std::less<>> creators_;
};

// Parts of every library.
std::span<const Library::Line> TextFunctions();
std::span<const Library::Line> NumberFunctions();
std::span<const Library::Line> StringListMembers();
ObjectRef MakeStringList();
Text Capitals(Text text);

namespace native {

template <class T>
struct Argument {
  static T& Of(std::span<const Place> all, std::size_t i) {
    if constexpr (std::is_same_v<T, Value>) {
      return *all[i].value;
    } else if constexpr (std::is_base_of_v<Object, T>) {
      const ObjectRef& object = std::get<ObjectRef>(*all[i].value);
      if (!object) throw ScriptError("There is no object");
      return dynamic_cast<T&>(*object);
    } else {
      return std::get<T>(*all[i].value);
    }
  }
};
template <class T>
struct Argument<std::optional<T>> {
  static std::optional<T> Of(std::span<const Place> all, std::size_t i) {
    if (i >= all.size()) return std::nullopt;
    return std::get<T>(*all[i].value);
  }
};

template <class R, class... P, std::size_t... i>
Function Bind(std::function<R(P...)> function, std::index_sequence<i...>) {
  return [function = std::move(function)]([[maybe_unused]] std::span<const Place> all) -> Value {
    if constexpr (std::is_void_v<R>) {
      function(Argument<std::remove_cvref_t<P>>::Of(all, i)...);
      return {};
    } else {
      return function(Argument<std::remove_cvref_t<P>>::Of(all, i)...);
    }
  };
}
template <class R, class... P>
Function Bind(std::function<R(P...)> function) {
  return Bind(std::move(function), std::index_sequence_for<P...>());
}

}  // namespace native

template <class F>
Function Native(F function) {
  return native::Bind(std::function(std::move(function)));
}

}  // namespace station::pascal
