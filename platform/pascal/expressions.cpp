// Expressions: what a script computes.

#include <algorithm>
#include <cmath>
#include <map>

#include "platform/pascal/compiler.h"

namespace station::pascal {
namespace {

using Integer = std::int64_t;
using Binary = Value (*)(const Value&, const Value&);

// Numbers run over as a processor's do.
template <class Operation>
Integer Wrapped(const Value& a, const Value& b, Operation operation) {
  // The sum is done on unsigned numbers, which wrap modulo 2^64 by the rules of C++, while an
  // overflow of signed ones would be undefined. The largest Int64 plus 1 thus becomes the
  // smallest.
  return static_cast<Integer>(operation(static_cast<std::uint64_t>(AsInteger(a)),
                                        static_cast<std::uint64_t>(AsInteger(b))));
}

// `div` and `mod` both get their divisor here, since dividing an integer by zero is undefined in
// C++ and has to be stopped before it happens.
Integer Divisor(const Value& value) {
  const Integer divisor = AsInteger(value);
  if (divisor == 0) throw ScriptError("Division by zero");
  return divisor;
}

// Real results pass through here, so that an infinity or a NaN ends the script at once and doesn't
// spread into later values: 1e308 * 10 fails.
Value Finite(double value) {
  if (!std::isfinite(value)) throw ScriptError("Floating point overflow");
  return value;
}

// One row of the table below. `compute` doesn't check what it gets, so a row may only run after
// FindOperator has matched its operands.
struct Operator {
  Type::Kind operands;  // Any: of one kind, whatever it is
  Type::Kind result;
  Binary compute;
};
constexpr auto kInteger = Type::Kind::Integer, kReal = Type::Kind::Real,
               kBoolean = Type::Kind::Boolean, kText = Type::Kind::Text, kAny = Type::Kind::Any;

// By sign, the first one that takes both operands.
const std::multimap<std::string, Operator, std::less<>> kOperators{
    {"=", {kAny, kBoolean, [](auto& a, auto& b) -> Value { return Compare(a, b) == 0; }}},
    {"<>", {kAny, kBoolean, [](auto& a, auto& b) -> Value { return Compare(a, b) != 0; }}},
    {"<", {kAny, kBoolean, [](auto& a, auto& b) -> Value { return Compare(a, b) < 0; }}},
    {">", {kAny, kBoolean, [](auto& a, auto& b) -> Value { return Compare(a, b) > 0; }}},
    {"<=", {kAny, kBoolean, [](auto& a, auto& b) -> Value { return Compare(a, b) <= 0; }}},
    {">=", {kAny, kBoolean, [](auto& a, auto& b) -> Value { return Compare(a, b) >= 0; }}},
    {"+",
     {kInteger, kInteger, [](auto& a, auto& b) -> Value { return Wrapped(a, b, std::plus()); }}},
    {"+", {kReal, kReal, [](auto& a, auto& b) { return Finite(AsReal(a) + AsReal(b)); }}},
    {"+", {kText, kText, [](auto& a, auto& b) -> Value { return Text(AsText(a) + AsText(b)); }}},
    {"-",
     {kInteger, kInteger, [](auto& a, auto& b) -> Value { return Wrapped(a, b, std::minus()); }}},
    {"-", {kReal, kReal, [](auto& a, auto& b) { return Finite(AsReal(a) - AsReal(b)); }}},
    {"*",
     {kInteger, kInteger,
      [](auto& a, auto& b) -> Value { return Wrapped(a, b, std::multiplies()); }}},
    {"*", {kReal, kReal, [](auto& a, auto& b) { return Finite(AsReal(a) * AsReal(b)); }}},
    {"/",
     {kReal, kReal,
      [](auto& a, auto& b) -> Value {
        // Tested before the division, as 1 / 0 would otherwise become an infinity and be reported
        // as an overflow.
        if (AsReal(b) == 0) throw ScriptError("Division by zero");
        return Finite(AsReal(a) / AsReal(b));
      }}},
    {"div",
     {kInteger, kInteger,
      [](auto& a, auto& b) -> Value {
        // The smallest Int64 divided by -1 doesn't fit in an Int64, which is undefined in C++.
        // Taking it from 0 wraps instead and gives the same number back. Other results are cut
        // towards zero: -7 div 2 is -3.
        const Integer divisor = Divisor(b);
        return divisor == -1 ? Wrapped(Integer{0}, a, std::minus()) : AsInteger(a) / divisor;
      }}},
    {"mod",
     {kInteger, kInteger,
      [](auto& a, auto& b) -> Value {
        // The divisor -1 is kept from the processor here too; its remainder is 0 for any number.
        // Otherwise the sign is that of the left operand: -7 mod 2 is -1.
        const Integer divisor = Divisor(b);
        return divisor == -1 ? 0 : AsInteger(a) % divisor;
      }}},
    {"and",
     {kInteger, kInteger, [](auto& a, auto& b) -> Value { return AsInteger(a) & AsInteger(b); }}},
    {"or",
     {kInteger, kInteger, [](auto& a, auto& b) -> Value { return AsInteger(a) | AsInteger(b); }}},
    {"xor",
     {kInteger, kInteger, [](auto& a, auto& b) -> Value { return AsInteger(a) ^ AsInteger(b); }}},
    {"xor",
     {kBoolean, kBoolean, [](auto& a, auto& b) -> Value { return AsBoolean(a) != AsBoolean(b); }}},
    {"shl",
     {kInteger, kInteger,
      [](auto& a, auto& b) -> Value {
        // A shift by 64 or more is undefined in C++, so only the low six bits of the count are
        // used: by 65 is by 1.
        return Wrapped(a, b, [](auto x, auto y) { return x << (y & 63); });
      }}},
    {"shr", {kInteger, kInteger, [](auto& a, auto& b) -> Value {
               // Negative ones have 32 bits, unless they need more.
               const Integer shifted = AsInteger(a);
               const bool is_short = shifted < 0 && shifted >= INT32_MIN;
               // -1 shr 28 becomes $FFFFFFFF shr 28, which is 15. With all 64 bits it would be
               // 68719476735.
               return Wrapped(is_short ? shifted & UINT32_MAX : shifted, b,
                              [](auto x, auto y) { return x >> (y & 63); });
             }}}};

// A value of kind Any passes for every wanted kind, as its real one shows only when the script
// runs. An Integer may stand for a Real, but not the other way round.
bool IsOf(Type::Kind wanted, Type::Kind kind) {
  return kind == wanted || kind == kAny || (wanted == kReal && kind == kInteger);
}

// Takes is asked in both directions, because it is enough that one side accepts the other.
bool AreComparable(const Type& a, const Type& b) {
  return a.kind != Type::Kind::Array && a.kind != Type::Kind::Record && (a.Takes(b) || b.Takes(a));
}

// Serves twice: with the declared types while the script is read, and with the types of the actual
// values while it runs. Null means that no row fits; the caller decides how to fail.
const Operator* FindOperator(std::string_view sign, const Type& a, const Type& b) {
  // A multimap keeps equal keys in the order of insertion, so the order of the table counts. 1 + 2
  // meets the Integer row first and stays an Integer; 1 + 2.5 fails there and goes on to the Real
  // row.
  const auto [first, last] = kOperators.equal_range(sign);
  const auto found = std::find_if(first, last, [&](const auto& each) {
    const Type::Kind wanted = each.second.operands;
    return wanted == kAny ? AreComparable(a, b) : IsOf(wanted, a.kind) && IsOf(wanted, b.kind);
  });
  return found == last ? nullptr : &found->second;
}

// The type of a value that stands for itself.
const Type& TypeOf(const Value& value) {
  using Kind = Type::Kind;
  // The order must be that of the alternatives in Value, as index() picks the entry. The table is
  // static because ReadPrimary keeps pointers into it.
  static const Type types[] = {{.kind = Kind::Any},   {.kind = Kind::Integer, .bits = 64},
                               {.kind = Kind::Real},  {.kind = Kind::Boolean},
                               {.kind = Kind::Text},  {.kind = Kind::Array},
                               {.kind = Kind::Object}};
  return types[value.index()];
}

// Counts from 0, so the caller has already taken off the lower bound of the array. A null array is
// treated like an empty one: no index is in range.
Value& ItemAt(const ItemsRef& items, Integer index) {
  if (!items || index < 0 || index >= static_cast<Integer>(items->size())) {
    throw ScriptError("Out of range");
  }
  return (*items)[index];
}

// Scripts count characters from 1. In 'abc' 1 gives 0 and 3 gives 2, while 0 and 4 fail; an empty
// text has no valid index.
std::size_t CharacterAt(const Text& text, Integer index) {
  if (index < 1 || index > static_cast<Integer>(text.size())) throw ScriptError("Out of range");
  return index - 1;
}

}  // namespace

// A procedure has no type and so fits nowhere. The error points to the word at hand, which is the
// one behind the expression.
void Compiler::Check(const TypeRef& type, const Expression& value) const {
  if (!value.type || !type->Takes(*value.type)) lexer_.Fail("Type mismatch");
}

// Only the getter is handed on: the value stays as it was computed, without conversion to `type`,
// and where it lies is lost.
Get Compiler::Read(const TypeRef& type) {
  const Expression value = ReadExpression();
  Check(type, value);
  return value.get;
}

// Each one lies in the next, so that a long expression takes a piece of the stack for each.
void Compiler::CountOperation() {
  // Level doesn't catch this case: 1 + 1 + 1 is read in a loop and needs no deeper recursion, yet
  // its closures are nested when they run.
  constexpr int kMost = 2000;
  if (++operations_ > kMost) lexer_.Fail("This statement is too long");
}

// Builds the closure of an operator with two operands. If both types are known, the row of the
// table is chosen once, here; otherwise on each run. The result has neither place nor setter, so
// it can't be assigned to.
Expression Compiler::Combine(const std::string& sign, const Expression& a, const Expression& b) {
  CountOperation();
  if (!a.type || !b.type) lexer_.Fail("Type mismatch");
  const bool is_logical = a.type->kind == kBoolean && (sign == "and" || sign == "or");
  if (is_logical) {  // the second operand only where it matters
    Check(boolean_, b);
    // The value of the left operand that settles the result: true for "or", false for "and". Where
    // it turns up, the right operand doesn't run, so its calls and errors don't happen either.
    const bool decides = sign == "or";
    return {boolean_, [a = a.get, b = b.get, decides](Frame& frame) -> Value {
              return AsBoolean(a(frame)) == decides ? decides : AsBoolean(b(frame));
            }};
  }
  const Operator* found = FindOperator(sign, *a.type, *b.type);
  if (!found) lexer_.Fail("Type mismatch");
  const TypeRef& result = found->result == kInteger   ? integer_
                          : found->result == kReal    ? real_
                          : found->result == kBoolean ? boolean_
                                                      : text_;
  // Of what is only known when the script runs, the values decide.
  if (a.type->kind == kAny || b.type->kind == kAny) {
    // With an Any, the row found above proves little: for "+" it may be the Integer row although
    // both values turn out to be texts. Only a Boolean result is certain, as comparisons give
    // nothing else; the rest stays Any, and the search is repeated with the values.
    return {found->result == kBoolean ? boolean_ : any_,
            [a = a.get, b = b.get, sign](Frame& frame) -> Value {
              const Value left = a(frame), right = b(frame);
              const Operator* fitting = FindOperator(sign, TypeOf(left), TypeOf(right));
              if (!fitting) throw ScriptError("Type mismatch");
              return fitting->compute(left, right);
            }};
  }
  return {result, [a = a.get, b = b.get, compute = found->compute](Frame& frame) {
            // Computed in a statement of its own because C++ leaves the order of arguments open.
            // Within the call below, a function on the right could run before one on the left.
            const Value left = a(frame);
            return compute(left, b(frame));
          }};
}

Expression Compiler::ReadExpression() {
  // This is the loosest level of binding; ReadSum, ReadProduct and ReadFactor each bind tighter,
  // so 1 + 2 * 3 is 7. As "and" belongs to the products, a = 1 and b = 2 is read as (a = (1 and
  // b)) = 2.
  const Level level(*this);
  Expression left = ReadSum();
  for (;;) {
    if (lexer_.Take("in")) {
      left = {boolean_, [ranges = ReadRanges(left), value = left.get](Frame& frame) -> Value {
                // The value is computed once, the bounds on each run and only until a range holds
                // it. 4 in [1, 3..5] misses 1..1 and is found in 3..5. A range that runs
                // backwards, like 5..3, holds nothing, and neither does [].
                const Value sought = value(frame);
                return std::ranges::any_of(ranges, [&](const auto& range) {
                  return Compare(sought, range.first(frame)) >= 0 &&
                         Compare(sought, range.second(frame)) <= 0;
                });
              }};
      continue;
    }
    static constexpr const char* kSigns[] = {"=", "<>", "<", ">", "<=", ">="};
    const auto sign =
        std::ranges::find_if(kSigns, [this](const char* each) { return lexer_.Is(each); });
    if (sign == std::end(kSigns)) return left;
    lexer_.Next();
    left = Combine(*sign, left, ReadSum());
  }
}

// [1, 3..5]
std::vector<std::pair<Get, Get>> Compiler::ReadRanges(const Expression& value) {
  std::vector<std::pair<Get, Get>> ranges;
  lexer_.Need("[");
  if (lexer_.Take("]")) return ranges;
  const auto read = [&] {
    const Expression bound = ReadSum();
    if (!value.type || !bound.type || !AreComparable(*value.type, *bound.type)) {
      lexer_.Fail("Type mismatch");
    }
    return bound.get;
  };
  do {
    const Get first = read();
    // A single value becomes a range from itself to itself, so the test needs no second case. Its
    // getter may then run twice per test.
    ranges.emplace_back(first, lexer_.Take("..") ? read() : first);
  } while (lexer_.Take(","));
  lexer_.Need("]");
  return ranges;
}

Expression Compiler::ReadSum() {
  Expression left = ReadProduct();
  while (lexer_.Is("+") || lexer_.Is("-") || lexer_.Is("or") || lexer_.Is("xor")) {
    // A copy, because Next overwrites the word.
    const std::string sign = lexer_.word;
    lexer_.Next();
    left = Combine(sign, left, ReadProduct());
  }
  return left;
}

Expression Compiler::ReadProduct() {
  // Shifts bind as tightly as "*": 1 + 2 shl 3 is 1 + 16.
  static constexpr const char* kSigns[] = {"*", "/", "div", "mod", "and", "shl", "shr"};
  Expression left = ReadFactor();
  while (std::ranges::any_of(kSigns, [this](const char* each) { return lexer_.Is(each); })) {
    const std::string sign = lexer_.word;
    lexer_.Next();
    left = Combine(sign, left, ReadFactor());
  }
  return left;
}

Expression Compiler::ReadFactor() {
  // Counted here as well, because a row of signs such as "not not not" recurses without passing
  // through ReadExpression.
  const Level level(*this);
  if (lexer_.Take("+")) return ReadFactor();
  if (lexer_.Take("-")) {
    // Taken as 0 minus the operand, so that the table picks Integer or Real and the smallest Int64
    // wraps. Only a factor is read, so -2 * 3 is (-2) * 3.
    return Combine("-", {integer_, [](Frame&) -> Value { return Integer{0}; }}, ReadFactor());
  }
  if (lexer_.Take("not")) {
    // On an Integer it flips the bits, so not 5 is -6. Anything else has to pass as a Boolean.
    const Expression operand = ReadFactor();
    if (operand.type && operand.type->kind == kInteger) {
      return {integer_,
              [get = operand.get](Frame& frame) -> Value { return ~AsInteger(get(frame)); }};
    }
    Check(boolean_, operand);
    return {boolean_,
            [get = operand.get](Frame& frame) -> Value { return !AsBoolean(get(frame)); }};
  }
  return ReadSuffixes(ReadPrimary());
}

Expression Compiler::ReadPrimary() {
  if (lexer_.Take("(")) {
    const Expression inner = ReadExpression();
    lexer_.Need(")");
    // Place and setter are dropped on purpose: what stands in parentheses is a value, no longer a
    // variable.
    return {inner.type, inner.get};
  }
  const auto constant = [](const Value& value) -> Expression {
    // This shared pointer owns nothing and merely points to the static type, so no count is kept
    // and nothing is freed.
    return {TypeRef(TypeRef(), &TypeOf(value)), [value](Frame&) { return value; }};
  };
  if (lexer_.kind != Lexer::Kind::Name) {
    const bool is_value = lexer_.kind != Lexer::Kind::End && lexer_.kind != Lexer::Kind::Sign;
    if (!is_value) lexer_.Fail("Expression expected");
    const Value value = lexer_.value;
    lexer_.Next();
    return constant(value);
  }
  const ScriptError unknown("Unknown identifier '" + lexer_.word + "'", lexer_.row, lexer_.column);
  const std::string name = lexer_.TakeName();
  if (name == "true" || name == "false") return constant(name == "true");
  if (name == "nil") return constant(ObjectRef());
  // Constants are looked up before ReadNamed and so hide a variable or function of the same name.
  if (const auto found = names_.constants.find(name); found != names_.constants.end()) {
    return constant(found->second);
  }
  // Stops before anything that needs a running script, like a variable or a call.
  if (reads_constant_) lexer_.Fail("'" + name + "' is no constant");
  if (const std::optional<Expression> named = ReadNamed(name)) return *named;
  throw unknown;
}

std::optional<Expression> Compiler::ReadNamed(const std::string& name) {
  // The innermost "with" is asked first, and its members hide even local variables.
  for (auto subject = with_.rbegin(); subject != with_.rend(); ++subject) {
    if (HasMember(*subject->type, name)) return ReadMember(*subject, name);
  }
  // Assigning to the function's own name sets its result. Without ":=" the name goes through the
  // search below, where it can become a recursive call.
  if (current_ && name == current_->signature.name && lexer_.Is(":=")) {
    return VariableOf(local_names_.at("result"), false);
  }
  if (const auto local = local_names_.find(name); local != local_names_.end()) {
    return VariableOf(local->second, false);
  }
  if (const auto global = global_names_.find(name); global != global_names_.end()) {
    return VariableOf(global->second, true);
  }
  if (const auto routine = routines.find(name); routine != routines.end()) {
    return ReadRoutineCall(routine->second);
  }
  if (name == "setlength" || name == "setarraylength") return ReadSetLength();
  if (name == "getexceptionmessage" || name == "exceptionparam") {
    // The text is kept in the global frame, so a routine called from a handler can read it too.
    return Expression{text_,
                      [](Frame& frame) -> Value { return FromUtf8(frame.global->exception); }};
  }
  if (name == "low" || name == "high") return ReadArrayEnd(name == "high");
  if (const HostFunction* function = library_.FindFunction(name)) {
    return ReadHostCall(function->signature, function->call, nullptr);
  }
  // The dot is taken only if the name has a creator. The creator is copied into the closure, and
  // each run makes a new object.
  if (const auto* create = library_.FindCreator(name); create && lexer_.Take(".")) {
    lexer_.Need("create");
    return Expression{TypeNamed(name), [create = *create](Frame&) -> Value { return create(); }};
  }
  return std::nullopt;
}

Expression Compiler::VariableOf(const Variable& variable, bool is_global) const {
  const auto slots = [is_global](Frame& frame) -> std::vector<Place>& {
    // The slot is fixed while reading, the frame only when running, so each call of a recursive
    // routine sees its own variables. The frame of the main program needs `global` as well, since
    // its variables are reached through it.
    return is_global ? frame.global->slots : frame.slots;
  };
  const std::size_t slot = variable.slot;
  return {variable.type, [slots, slot](Frame& frame) { return *slots(frame)[slot].value; },
          [slots, slot](Frame& frame) { return slots(frame)[slot]; }};
}

Expression Compiler::ReadSuffixes(Expression expression) {
  for (;;) {
    if (lexer_.Take("[")) {
      do {  // [1, 2] is [1][2]
        expression = ReadIndex(expression);
      } while (lexer_.Take(","));
      lexer_.Need("]");
    } else if (lexer_.Take(".")) {
      expression = ReadMember(expression, lexer_.TakeName());
    } else {
      return expression;
    }
  }
}

Expression Compiler::ReadIndex(const Expression& base) {
  CountOperation();
  const Type::Kind kind = base.type ? base.type->kind : kAny;
  if (kind == Type::Kind::Object) {
    // An index on an object goes to its default property. Without one the object gets as far as
    // the test for an array and fails there.
    const auto& members = *base.type->members;
    const auto found = std::ranges::find_if(members, &Member::is_default);
    if (found != members.end()) return ReadProperty(base, *found);
  }
  const Get index = Read(integer_);
  if (kind == kText) {
    const auto pick = [](const Text& text, const Value& at) -> Value {
      return Text(1, text[CharacterAt(text, AsInteger(at))]);
    };
    // A computed text, such as a function's result, lies nowhere, so its characters can be read
    // but not assigned.
    if (!base.place) {
      return {text_, [get = base.get, index, pick](Frame& frame) {
                const Value whole = get(frame);
                return pick(AsText(whole), index(frame));
              }};
    }
    Expression character{text_, [place = base.place, index, pick](Frame& frame) {
                           // The index comes first, as it may call a routine that changes the
                           // variable; a place fetched before that could point to something gone.
                           const Value at = index(frame);
                           const Place held = place(frame);
                           return pick(AsText(*held.value), at);
                         }};
    // A character is part of a text and no Value of its own, so it gets a setter instead of a
    // place. Exactly one character is replaced, so the text keeps its length; 'ab' or an empty
    // text fails.
    character.set = [place = base.place, index](Frame& frame, const Value& value) {
      if (AsText(value).size() != 1) throw ScriptError("Type mismatch: this is no character");
      const Integer at = AsInteger(index(frame));
      const Place held = place(frame);
      Text& text = std::get<Text>(*held.value);
      text[CharacterAt(text, at)] = AsText(value)[0];
    };
    return character;
  }
  if (kind != Type::Kind::Array) lexer_.Fail("Array or string expected");
  // The lower bound is taken off: in array[5..9], index 5 is item 0. The place also carries the
  // items, which keeps them alive once `whole` is gone.
  const auto place = [get = base.get, index, low = base.type->low](Frame& frame) -> Place {
    const Value whole = get(frame);
    const ItemsRef& items = std::get<ItemsRef>(whole);
    return {&ItemAt(items, AsInteger(index(frame)) - low), items};
  };
  return {base.type->element, [place](Frame& frame) { return *place(frame).value; }, place};
}

}  // namespace station::pascal
