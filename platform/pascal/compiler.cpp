// Declarations: what a script consists of.

#include "platform/pascal/compiler.h"

#include <algorithm>

namespace station::pascal {

Compiler::Level::Level(Compiler& compiler) : compiler_(compiler) {
  constexpr int kDeepest = 100;
  if (++compiler.level_ > kDeepest) compiler.lexer_.Fail("This is nested too deeply");
}

Compiler::Compiler(const std::string& source, const Library& library,
                   const std::map<std::string, std::string>& variables)
    : lexer_(source),
      library_(library),
      names_(library.TypesAndConstants()),
      integer_(TypeNamed("int64")),
      real_(TypeNamed("double")),
      boolean_(TypeNamed("boolean")),
      text_(TypeNamed("string")),
      any_(TypeNamed("variant")) {
  names_.types.erase(kAnything);
  for (const auto& [name, type] : variables) {
    Declare(name, TypeNamed(type));
    global_slots.emplace(name, globals.size() - 1);
  }
  if (lexer_.Take("program")) {
    lexer_.TakeName();
    lexer_.Need(";");
  }
  ReadDeclarations();
  if (lexer_.kind == Lexer::Kind::End) {
    main = [](Frame&) { return Flow::Next; };
    return;
  }
  main = ReadBlock();
  if (!lexer_.Take(".")) lexer_.Take(";");
  for (const auto& [name, routine] : routines) {
    if (!routine.body) lexer_.Fail("'" + name + "' has no body");
  }
}

bool Compiler::BeginsSection() const {
  return std::ranges::any_of(
      std::initializer_list<const char*>{"begin", "var", "const", "type", "procedure", "function"},
      [this](const char* word) { return lexer_.Is(word); });
}

void Compiler::ReadDeclarations() {
  for (;;) {
    if (lexer_.Take("var")) {
      ReadVariables();
    } else if (lexer_.Take("const")) {
      ReadConstants();
    } else if (lexer_.Take("type")) {
      ReadTypes();
    } else if (!current_ && (lexer_.Is("procedure") || lexer_.Is("function"))) {
      ReadRoutine();
    } else {
      return;
    }
  }
}

void Compiler::Declare(const std::string& name, const TypeRef& type) {
  if (current_) {
    const std::size_t slot = current_->signature.parameters.size() + current_->variables.size();
    local_names_.insert_or_assign(name, Variable{slot, type});
    current_->variables.push_back(type);
  } else {
    global_names_.insert_or_assign(name, Variable{globals.size(), type});
    globals.push_back(type);
  }
}

void Compiler::ReadVariables() {
  do {
    std::vector<std::string> names;
    do {
      names.push_back(lexer_.TakeName());
    } while (lexer_.Take(","));
    lexer_.Need(":");
    const TypeRef type = names_.ReadType(lexer_);
    lexer_.Need(";");
    for (const std::string& name : names) Declare(name, type);
  } while (lexer_.kind == Lexer::Kind::Name && !BeginsSection());
}

void Compiler::ReadConstants() {
  do {
    const std::string name = lexer_.TakeName();
    lexer_.Need("=");
    names_.constants.insert_or_assign(name, ReadConstant());
    lexer_.Need(";");
  } while (lexer_.kind == Lexer::Kind::Name && !BeginsSection());
}

void Compiler::ReadTypes() {
  do {
    const std::string name = lexer_.TakeName();
    lexer_.Need("=");
    names_.types.insert_or_assign(name, names_.ReadType(lexer_));
    lexer_.Need(";");
  } while (lexer_.kind == Lexer::Kind::Name && !BeginsSection());
}

// A function's result is a variable by the names "Result" and its own.
void Compiler::ReadRoutine() {
  Signature signature = names_.ReadSignature(lexer_);
  lexer_.Need(";");
  const std::string name = signature.name;
  Routine& routine = routines[name];
  if (routine.body) lexer_.Fail("Duplicate identifier '" + name + "'");
  routine.signature = std::move(signature);
  if (lexer_.Take("forward")) return lexer_.Need(";");

  current_ = &routine;
  std::size_t slot = 0;
  for (const Parameter& parameter : routine.signature.parameters) {
    local_names_.insert_or_assign(parameter.name, Variable{slot++, parameter.type});
  }
  if (routine.signature.result) Declare("result", routine.signature.result);
  ReadDeclarations();
  routine.body = ReadBlock();
  lexer_.Need(";");
  local_names_.clear();
  current_ = nullptr;
}

Value Compiler::ReadConstant() {
  Budget budget({.time = std::chrono::seconds(1)});
  Frame none;
  none.global = &none;
  reads_constant_ = true;
  const Value value = ReadSum().get(none);
  reads_constant_ = false;
  return value;
}

}  // namespace station::pascal
