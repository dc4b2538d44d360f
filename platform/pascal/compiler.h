#pragma once

// Turns a script into closures, for script.cpp only.

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "platform/pascal/library.h"

namespace station::pascal {

// The variables of a routine that runs: those of its own, and where each lies. Parameters with
// "var" lie with the caller.
struct Frame {
  std::vector<Value> own;
  std::vector<Place> slots;
  Frame* global = nullptr;
  std::string exception = {};  // of the script: what the innermost handler that runs has caught
};

enum class Flow { Next, Break, Continue, Exit };

using Do = std::function<Flow(Frame&)>;
using Get = std::function<Value(Frame&)>;

struct Expression {
  TypeRef type;  // null: a procedure was called
  Get get;
  std::function<Place(Frame&)> place = {};      // of what lies somewhere
  std::function<void(Frame&, Value)> set = {};  // of what can only be assigned, like a character
};

struct Routine {
  Signature signature;
  std::vector<TypeRef> variables;  // behind the parameters
  Do body;                         // empty until it is known
};

class Compiler {
 public:
  Compiler(const std::string& source, const Library& library,
           const std::map<std::string, std::string>& variables);

  // What remains of the script. `main` needs the routines at their places.
  std::vector<TypeRef> globals;
  std::map<std::string, std::size_t> global_slots;
  std::map<std::string, Routine> routines;
  Do main;

 private:
  struct Variable {
    std::size_t slot;
    TypeRef type;
  };

  // Deeper than any sensible script. Each level takes a piece of the stack.
  class Level {
   public:
    explicit Level(Compiler& compiler);
    ~Level() { --compiler_.level_; }

   private:
    Compiler& compiler_;
  };

  void ReadDeclarations();
  void ReadVariables();
  void ReadConstants();
  void ReadTypes();
  void ReadRoutine();
  bool BeginsSection() const;
  void Declare(const std::string& name, const TypeRef& type);

  Do ReadBlock();
  Do ReadStatements(std::initializer_list<const char*> ends);
  Do ReadStatement();
  Do ReadPlainStatement();
  Do ReadIf();
  Get ReadCondition();
  Do ReadWhile();
  Do ReadRepeat();
  Do ReadFor();
  Do ReadCase();
  Do ReadTry();
  Do ReadWith();
  Do ReadRaise();
  Do ReadAssignment();

  Expression ReadExpression();
  Expression ReadSum();
  Expression ReadProduct();
  Expression ReadFactor();
  Expression ReadPrimary();
  std::optional<Expression> ReadNamed(const std::string& name);
  void CountOperation();
  Expression Combine(const std::string& sign, const Expression& a, const Expression& b);
  Expression ReadSuffixes(Expression expression);
  Expression ReadIndex(const Expression& base);
  Expression ReadMember(const Expression& base, const std::string& name);
  Expression ReadProperty(const Expression& object, const Member& property);
  static bool HasMember(const Type& type, const std::string& name);
  Expression ReadHostCall(const Signature& signature, const Function& call,
                          const Expression* object);
  Expression ReadRoutineCall(const Routine& routine);
  Expression ReadSetLength();
  Expression ReadArrayEnd(bool is_last);
  std::vector<Expression> ReadArguments(const Signature& signature);
  std::vector<std::pair<Get, Get>> ReadRanges(const Expression& value);

  // As an expression of that type; fails where it can't be one.
  Get Read(const TypeRef& type);
  Get ReadBoolean() { return Read(boolean_); }
  void Check(const TypeRef& type, const Expression& value) const;
  Value ReadConstant();

  Expression VariableOf(const Variable& variable, bool is_global) const;
  TypeRef TypeNamed(const std::string& name) const { return names_.types.at(name); }

  Lexer lexer_;
  const Library& library_;
  Names names_;
  const TypeRef integer_, real_, boolean_, text_, any_;
  std::map<std::string, Variable> global_names_, local_names_;
  Routine* current_ = nullptr;  // null: the main program
  bool reads_constant_ = false;
  std::vector<Expression> with_;
  int level_ = 0;
  int operations_ = 0;  // of the statement at hand
};

}  // namespace station::pascal
