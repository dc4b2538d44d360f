// Statements: what a script does.

#include <algorithm>
#include <optional>

#include "platform/pascal/compiler.h"

namespace station::pascal {
namespace {

// One turn of a loop. Returns whether it goes on.
bool Turn(const Do& body, Frame& frame, Flow& flow) {
  flow = body(frame);
  if (flow == Flow::Continue) flow = Flow::Next;
  if (flow != Flow::Break) return flow == Flow::Next;
  flow = Flow::Next;
  return false;
}

// The same, which looks at the clock before, and tells where it failed.
template <class Result>
std::function<Result(Frame&)> Placed(std::function<Result(Frame&)> run, int row, int column) {
  return [run = std::move(run), row, column](Frame& frame) {
    Budget::CheckTime();
    try {
      return run(frame);
    } catch (ScriptError& error) {
      if (error.row == 0) {
        error.row = row;
        error.column = column;
      }
      throw;
    }
  };
}

bool IsWithin(const Value& value, const std::vector<std::pair<Value, Value>>& ranges) {
  return std::ranges::any_of(ranges, [&](const auto& range) {
    return Compare(value, range.first) >= 0 && Compare(value, range.second) <= 0;
  });
}

}  // namespace

Do Compiler::ReadBlock() {
  lexer_.Need("begin");
  Do block = ReadStatements({"end"});
  lexer_.Need("end");
  return block;
}

Do Compiler::ReadStatements(std::initializer_list<const char*> ends) {
  const auto has_ended = [&] {
    return std::ranges::any_of(ends, [this](const char* word) { return lexer_.Is(word); });
  };
  std::vector<Do> all;
  while (!has_ended()) {
    if (lexer_.Take(";")) continue;
    all.push_back(ReadStatement());
    if (!has_ended()) lexer_.Need(";");
  }
  return [all = std::move(all)](Frame& frame) {
    for (const Do& each : all) {
      if (const Flow flow = each(frame); flow != Flow::Next) return flow;
    }
    return Flow::Next;
  };
}

// Each statement looks at the clock, and tells where it failed.
Do Compiler::ReadStatement() {
  const Level level(*this);
  operations_ = 0;
  const int row = lexer_.row, column = lexer_.column;
  return Placed(ReadPlainStatement(), row, column);
}

Do Compiler::ReadPlainStatement() {
  const auto leave = [](Flow how) { return [how](Frame&) { return how; }; };
  if (lexer_.Is("begin")) return ReadBlock();
  if (lexer_.Take("if")) return ReadIf();
  if (lexer_.Take("while")) return ReadWhile();
  if (lexer_.Take("repeat")) return ReadRepeat();
  if (lexer_.Take("for")) return ReadFor();
  if (lexer_.Take("case")) return ReadCase();
  if (lexer_.Take("try")) return ReadTry();
  if (lexer_.Take("with")) return ReadWith();
  if (lexer_.Take("raise") || lexer_.Take("raiselastexception")) return ReadRaise();
  if (lexer_.Take("exit")) return leave(Flow::Exit);
  if (lexer_.Take("break")) return leave(Flow::Break);
  if (lexer_.Take("continue")) return leave(Flow::Continue);
  if (lexer_.Is(";") || lexer_.Is("end") || lexer_.Is("else") || lexer_.Is("until")) {
    return leave(Flow::Next);
  }
  return ReadAssignment();
}

Get Compiler::ReadCondition() {
  operations_ = 0;
  const int row = lexer_.row, column = lexer_.column;
  return Placed(ReadBoolean(), row, column);
}

// "else if" may follow as often as a script has cases.
Do Compiler::ReadIf() {
  std::vector<std::pair<Get, Do>> arms;
  Do otherwise = [](Frame&) { return Flow::Next; };
  for (bool has_more = true; has_more;) {
    Get condition = ReadCondition();
    lexer_.Need("then");
    arms.emplace_back(std::move(condition), ReadStatement());
    if (!lexer_.Take("else")) break;
    has_more = lexer_.Take("if");
    if (!has_more) otherwise = ReadStatement();
  }
  return [arms = std::move(arms), otherwise](Frame& frame) {
    for (const auto& [condition, then] : arms) {
      if (AsBoolean(condition(frame))) return then(frame);
    }
    return otherwise(frame);
  };
}

Do Compiler::ReadWhile() {
  Get condition = ReadBoolean();
  lexer_.Need("do");
  return [condition, body = ReadStatement()](Frame& frame) {
    Flow flow = Flow::Next;
    while (AsBoolean(condition(frame)) && Turn(body, frame, flow)) {
    }
    return flow;
  };
}

Do Compiler::ReadRepeat() {
  Do body = ReadStatements({"until"});
  lexer_.Need("until");
  return [body, condition = ReadBoolean()](Frame& frame) {
    Flow flow = Flow::Next;
    do {
      Budget::CheckTime();  // the body may be empty
    } while (Turn(body, frame, flow) && !AsBoolean(condition(frame)));
    return flow;
  };
}

Do Compiler::ReadFor() {
  const Expression variable = ReadPrimary();
  if (!variable.place) lexer_.Fail("Variable expected");
  Check(integer_, variable);
  lexer_.Need(":=");
  Get first = Read(integer_);
  const bool is_down = lexer_.Take("downto");
  if (!is_down) lexer_.Need("to");
  Get last = Read(integer_);
  lexer_.Need("do");
  return [place = variable.place, type = variable.type, first, last, step = is_down ? -1 : 1,
          body = ReadStatement()](Frame& frame) {
    Flow flow = Flow::Next;
    std::int64_t i = AsInteger(first(frame));
    const std::int64_t end = AsInteger(last(frame));
    if (step > 0 ? i > end : i < end) return flow;
    for (;; i += step) {
      *place(frame).value = type->Fit(i);
      if (!Turn(body, frame, flow) || i == end) return flow;
    }
  };
}

Do Compiler::ReadCase() {
  struct Arm {
    std::vector<std::pair<Value, Value>> ranges;
    Do body;
  };
  std::vector<Arm> arms;
  Get value = ReadExpression().get;
  lexer_.Need("of");
  while (!lexer_.Is("end") && !lexer_.Is("else")) {
    Arm& arm = arms.emplace_back();
    do {
      const Value first = ReadConstant();
      arm.ranges.emplace_back(first, lexer_.Take("..") ? ReadConstant() : first);
    } while (lexer_.Take(","));
    lexer_.Need(":");
    arm.body = ReadStatement();
    if (!lexer_.Is("end") && !lexer_.Is("else")) lexer_.Need(";");
  }
  if (lexer_.Take("else")) arms.push_back({.ranges = {}, .body = ReadStatements({"end"})});
  lexer_.Need("end");
  return [value, arms = std::move(arms)](Frame& frame) {
    const Value chosen = value(frame);
    for (const Arm& arm : arms) {
      if (arm.ranges.empty() || IsWithin(chosen, arm.ranges)) return arm.body(frame);
    }
    return Flow::Next;
  };
}

Do Compiler::ReadTry() {
  Do body = ReadStatements({"except", "finally"});
  const bool is_finally = lexer_.Take("finally");
  if (!is_finally) lexer_.Need("except");
  Do handler = ReadStatements({"end"});
  lexer_.Need("end");
  if (!is_finally) {
    return [body, handler](Frame& frame) {
      std::optional<ScriptError> caught;
      try {
        return body(frame);
      } catch (const ScriptError& error) {
        caught = error;
      }
      Frame* const global = frame.global;
      const std::string outer = std::exchange(global->exception, caught->what());
      const Flow flow = handler(frame);
      global->exception = outer;
      return flow;
    };
  }
  return [body, handler](Frame& frame) {
    Flow flow;
    try {
      flow = body(frame);
    } catch (const ScriptError&) {
      handler(frame);
      throw;
    }
    const Flow last = handler(frame);
    return last == Flow::Next ? flow : last;
  };
}

Do Compiler::ReadWith() {
  const std::size_t outer = with_.size();
  do {
    const Expression subject = ReadExpression();
    const bool has_members = subject.type && (subject.type->kind == Type::Kind::Record ||
                                              subject.type->kind == Type::Kind::Object);
    if (!has_members) lexer_.Fail("Record or object expected");
    with_.push_back(subject);
  } while (lexer_.Take(","));
  lexer_.Need("do");
  Do body = ReadStatement();
  with_.resize(outer);
  return body;
}

// "raise" alone throws again what the handler around it has caught.
Do Compiler::ReadRaise() {
  if (lexer_.Is(";") || lexer_.Is("end")) {
    return [](Frame& frame) -> Flow { throw ScriptError(frame.global->exception); };
  }
  return [text = Read(text_)](Frame& frame) -> Flow {
    throw ScriptError(ToUtf8(AsText(text(frame))));
  };
}

Do Compiler::ReadAssignment() {
  const Expression target = ReadSuffixes(ReadPrimary());
  if (!lexer_.Take(":=")) {
    return [call = target.get](Frame& frame) {
      call(frame);
      return Flow::Next;
    };
  }
  if (!target.place && !target.set) lexer_.Fail("Variable expected");
  Get value = Read(target.type);
  if (target.set) {
    return [set = target.set, value](Frame& frame) {
      set(frame, value(frame));
      return Flow::Next;
    };
  }
  return [place = target.place, value, type = target.type](Frame& frame) {
    Value fitting = type->Fit(value(frame));
    *place(frame).value = std::move(fitting);
    return Flow::Next;
  };
}

}  // namespace station::pascal
