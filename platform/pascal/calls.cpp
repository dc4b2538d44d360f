// Calls of routines, functions and methods, and what else belongs to a record or an object.

#include <algorithm>

#include "platform/pascal/compiler.h"

namespace station::pascal {
namespace {

constexpr auto kRecord = Type::Kind::Record;

auto FindField(const Type& record, const std::string& name) {
  return std::ranges::find(record.fields, name, &Field::name);
}
const Member* FindMember(const Type& object, const std::string& name) {
  if (!object.members) return nullptr;
  const auto found = std::ranges::find(*object.members, name,
                                       [](const Member& each) { return each.signature.name; });
  return found == object.members->end() ? nullptr : &*found;
}

// The values of a call: a place for each, either the caller's or one that lasts as long as it.
struct Passed {
  explicit Passed(std::size_t count) : own(count) { places.reserve(count); }

  void AddValue(Value value) {
    Value& kept = own[places.size()] = std::move(value);
    places.push_back({&kept});
  }

  std::vector<Value> own;
  std::vector<Place> places;
};

}  // namespace

bool Compiler::HasMember(const Type& type, const std::string& name) {
  return type.kind == kRecord ? FindField(type, name) != type.fields.end()
                              : FindMember(type, name) != nullptr;
}

std::vector<Expression> Compiler::ReadArguments(const Signature& signature) {
  std::vector<Expression> arguments;
  if (lexer_.Take("(") && !lexer_.Take(")")) {
    do {
      if (arguments.size() == signature.parameters.size()) break;
      const Parameter& parameter = signature.parameters[arguments.size()];
      const Expression argument = ReadExpression();
      Check(parameter.type, argument);
      if (parameter.by_reference) {
        if (!argument.place) lexer_.Fail("Variable expected");
        const bool is_same =
            argument.type->kind == parameter.type->kind && argument.type->Takes(*parameter.type);
        if (!is_same && !parameter.type->takes_all) lexer_.Fail("Type mismatch");
      }
      // Only what the call needs: each of the others has all that it was made of in it once more.
      arguments.push_back(parameter.by_reference ? Expression{argument.type, {}, argument.place}
                                                 : Expression{argument.type, argument.get});
    } while (lexer_.Take(","));
    lexer_.Need(")");
  }
  const bool is_complete = arguments.size() == signature.parameters.size() ||
                           (arguments.size() < signature.parameters.size() &&
                            signature.parameters[arguments.size()].is_optional);
  if (!is_complete) lexer_.Fail("Invalid number of parameters for '" + signature.name + "'");
  return arguments;
}

Expression Compiler::ReadHostCall(const Signature& signature, const Function& call,
                                  const Expression* object) {
  struct Argument {
    Expression value;
    TypeRef type;
    bool by_reference;
  };
  std::vector<Argument> arguments;
  for (const Expression& value : ReadArguments(signature)) {
    const Parameter& parameter = signature.parameters[arguments.size()];
    arguments.push_back({value, parameter.type, parameter.by_reference});
  }
  const Get self = object ? object->get : Get();
  return {signature.result, [self, call, arguments](Frame& frame) {
            Passed passed(arguments.size() + 1);
            if (self) passed.AddValue(self(frame));
            for (const Argument& each : arguments) {
              if (each.by_reference) {
                passed.places.push_back(each.value.place(frame));
              } else {
                passed.AddValue(each.type->Fit(each.value.get(frame)));
              }
            }
            Value result = call(passed.places);
            // A variable may hold less than the parameter.
            auto place = passed.places.begin() + (self ? 1 : 0);
            for (const Argument& each : arguments) {
              if (each.by_reference) *place->value = each.value.type->Fit(*place->value);
              ++place;
            }
            return result;
          }};
}

Expression Compiler::ReadRoutineCall(const Routine& routine) {
  const std::vector<Expression> arguments = ReadArguments(routine.signature);
  return {routine.signature.result, [&routine, arguments](Frame& caller) -> Value {
            Budget::CheckStack();
            const auto& parameters = routine.signature.parameters;
            Passed passed(parameters.size() + routine.variables.size());
            for (std::size_t i = 0; i < parameters.size(); ++i) {
              if (parameters[i].by_reference) {
                passed.places.push_back(arguments[i].place(caller));
              } else {
                passed.AddValue(parameters[i].type->Fit(arguments[i].get(caller)));
              }
            }
            for (const TypeRef& type : routine.variables) passed.AddValue(type->Start());
            Frame frame{std::move(passed.own), std::move(passed.places), caller.global};
            routine.body(frame);
            if (!routine.signature.result) return {};
            return *frame.slots[parameters.size()].value;
          }};
}

// These two need to know of what the array is.
Expression Compiler::ReadSetLength() {
  lexer_.Need("(");
  const Expression target = ReadExpression();
  lexer_.Need(",");
  const Get size = Read(integer_);
  lexer_.Need(")");
  const bool is_text = target.type && target.type->kind == Type::Kind::Text;
  const bool is_array =
      target.type && target.type->kind == Type::Kind::Array && target.type->count < 0;
  if (!target.place || (!is_text && !is_array)) lexer_.Fail("String or array variable expected");
  return {nullptr, [place = target.place, size, type = target.type](Frame& frame) -> Value {
            const std::int64_t count = AsInteger(size(frame));
            if (count < 0 || count > INT32_MAX) throw ScriptError("Out of range");
            const Place held = place(frame);
            if (auto* text = std::get_if<Text>(held.value)) {
              text->resize(count);
              return {};
            }
            const ItemsRef shared = std::get<ItemsRef>(*held.value);
            if (static_cast<std::int64_t>(shared->size()) == count) return {};
            // Others who have the array keep it as it is: they only share one of unchanged length.
            ItemsRef items = MakeItems();
            items->reserve(count);
            for (const Value& item : *shared) {
              if (static_cast<std::int64_t>(items->size()) == count) break;
              items->push_back(type->element->Fit(item));
            }
            while (static_cast<std::int64_t>(items->size()) < count) {
              items->push_back(type->element->Start());
            }
            *held.value = std::move(items);
            return {};
          }};
}

Expression Compiler::ReadArrayEnd(bool is_last) {
  lexer_.Need("(");
  const Expression array = ReadExpression();
  lexer_.Need(")");
  if (!array.type || array.type->kind != Type::Kind::Array) lexer_.Fail("Array expected");
  return {integer_, [get = array.get, low = array.type->low, is_last](Frame& frame) -> Value {
            if (!is_last) return low;
            const Value whole = get(frame);
            const auto size = static_cast<std::int64_t>(std::get<ItemsRef>(whole)->size());
            return low + size - 1;
          }};
}

Expression Compiler::ReadMember(const Expression& base, const std::string& name) {
  CountOperation();
  const Type::Kind kind = base.type ? base.type->kind : Type::Kind::Any;
  if (kind == kRecord) {
    const auto field = FindField(*base.type, name);
    if (field == base.type->fields.end()) lexer_.Fail("Unknown identifier '" + name + "'");
    const auto index = field - base.type->fields.begin();
    const auto place = [get = base.get, index](Frame& frame) -> Place {
      const Value whole = get(frame);
      const ItemsRef& items = std::get<ItemsRef>(whole);
      return {&(*items)[index], items};
    };
    return {field->type, [place](Frame& frame) { return *place(frame).value; }, place};
  }
  if (kind != Type::Kind::Object) lexer_.Fail("Record or object expected");
  const Member* member = FindMember(*base.type, name);
  if (!member) lexer_.Fail("Unknown identifier '" + name + "'");
  if (!member->is_property) return ReadHostCall(member->signature, member->call, &base);
  if (member->signature.parameters.empty()) return ReadProperty(base, *member);
  lexer_.Need("[");
  Expression property = ReadProperty(base, *member);
  lexer_.Need("]");
  return property;
}

// At its index, where it has one.
Expression Compiler::ReadProperty(const Expression& object, const Member& property) {
  const auto& parameters = property.signature.parameters;
  const Get index = parameters.empty() ? Get() : Read(parameters[0].type);
  const auto pass = [self = object.get, index](Frame& frame) {
    Passed passed(3);
    passed.AddValue(self(frame));
    if (index) passed.AddValue(index(frame));
    return passed;
  };
  Expression expression{property.signature.result, [pass, call = property.call](Frame& frame) {
                          const Passed passed = pass(frame);
                          return call(passed.places);
                        }};
  if (property.assign) {
    expression.set = [pass, call = property.assign](Frame& frame, Value value) {
      Passed passed = pass(frame);
      passed.AddValue(std::move(value));
      call(passed.places);
    };
  }
  return expression;
}

}  // namespace station::pascal
