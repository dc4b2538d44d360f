#include "platform/pascal/script.h"

#include "platform/pascal/compiler.h"

namespace station::pascal {

struct Script::Program : Compiler {
  using Compiler::Compiler;
};

Script::Script(const std::string& source, const Library& library,
               const std::map<std::string, std::string>& variables)
    : program_(std::make_unique<const Program>(source, library, variables)) {}

Script::~Script() = default;

void Script::Run(const Variables& variables, const Limits& limits) const {
  const Budget budget(limits);
  Frame frame;
  frame.global = &frame;
  for (const TypeRef& type : program_->globals) frame.own.push_back(type->Start());
  for (Value& value : frame.own) frame.slots.push_back({&value});
  for (const auto& [name, object] : variables) {
    frame.own[program_->global_slots.at(name)] = object;
  }
  program_->main(frame);
}

}  // namespace station::pascal
