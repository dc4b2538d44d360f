/*
 * Runs small Pascal programs and compares what they write, or how they fail, with an expected
 * text. A test library gives scripts one object, whose Write collects text and whose Read hands
 * back a number. Try compiles and runs a source and folds output, errors and enforced stops into a
 * single string, so that tables of cases can drive most tests. The remaining sources are
 * generated, to reach depths and lengths that nobody would write by hand.
 */
#include "platform/pascal/script.h"

#include <chrono>
#include <string>
#include <vector>

#include "gmock/gmock.h"

namespace station::pascal {
namespace {

using ::testing::HasSubstr;
using ::testing::StartsWith;

// What scripts can tell the test.
struct Output : Object {
  // Grows by one text and a semicolon with each call of Write, so the number and order of calls
  // can be read from it.
  std::string text;
};

const Library& TestLibrary() {
  // Each entry pairs a Pascal declaration with the C++ function behind it. The object arrives as
  // the first argument and a var parameter as a reference, here to 64 bits whatever the width of
  // the script's variable. Read answers 65535, the largest Word, to show what happens in narrower
  // variables.
  static const Library::Line members[] = {
      {"procedure Write(S: string)",
       Native([](Output& output, const Text& text) { output.text += ToUtf8(text) + ";"; })},
      {"function Read(var Value: Word): Boolean", Native([](Output&, std::int64_t& value) {
         value = 65535;
         return true;
       })}};
  static Library library;
  // The comma expression runs AddObject once, when the first caller initializes this static, and
  // later calls find the library filled.
  static const bool is_filled = (library.AddObject("TOutput", members), true);
  (void)is_filled;
  return library;
}

// The output, or why the script ended.
std::string Try(const std::string& source, const Limits& limits = {}) {
  // Created outside the try block so that both handlers can still reach what was written before
  // the script ended.
  const auto output = std::make_shared<Output>();
  try {
    // The name out is declared with its type for compiling and bound to the object for running;
    // the two lists must agree on it.
    Script(source, TestLibrary(), {{"out", "toutput"}}).Run({{"out", output}}, limits);
    return output->text;
  } catch (const ScriptError& error) {
    // A failure is appended as row, colon, column and message, as in '2:3 Unknown identifier'. A
    // Stopped carries no place, so only its reason is appended below.
    return output->text + std::to_string(error.row) + ":" + std::to_string(error.column) + " " +
           error.what();
  } catch (const Stopped& stop) {
    return output->text + stop.what();
  }
}

TEST(Pascal, DoesWhatTheLanguageSays) {
  const struct {
    // In the case with 'Jürgen', S becomes 'JürgenAB', 8 characters although ü takes two bytes in
    // UTF-8. After S[1] := 'j', Delete(S, 2, 5) removes 'ürgen' and leaves 'jAB', and Insert puts
    // 'xy' before it. In the numbers case 65537 wraps to 1 in a Word and 255 + 1 to 0 in a Byte.
    // The operators and and shl rank equally and go from left to right, so $FF and 15 shl 1 is 15
    // shl 1 = 30.
    const char* source;
    const char* output;
  } cases[] = {
      {"", ""},
      {"program Nothing; begin end.", ""},
      // Texts count in characters from 1; names know no capitals.
      {"var S: string; begin s := 'Jürgen' + #$41#66; OUT.Write(Copy(S, 1, 2) + IntToStr(Length(S))"
       "); S[1] := 'j'; Out.Write(S); Delete(S, 2, 5); Insert('xy', S, 1); Out.Write(S) end.",
       "Jü8;jürgenAB;xyjAB;"},
      {"begin Out.Write(StringReplace('a^b^c', '^', ' ')); Out.Write(IntToStr(Pos('b', 'ab')));"
       " Out.Write('It''s' + Trim('  x ')) end.",
       "a b c;2;It'sx;"},
      // Numbers are as wide as their variables.
      {"var W: Word; B: Byte; I: Integer; begin W := 65537; B := 255; Inc(B); I := -7;"
       " Out.Write(IntToStr(W) + ' ' + IntToStr(B) + ' ' + IntToStr(I div 2) + ' ' +"
       " IntToStr(I mod 2) + ' ' + FloatToStr(1 / 4) + ' ' + IntToStr($FF and 15 shl 1)) end.",
       "1 0 -3 -1 0.25 30;"},
      {"var I: Integer; S: SmallInt; begin if Out.Read(I) then Out.Write(IntToStr(I)); Out.Read(S);"
       " Out.Write(IntToStr(S)) end.",
       "65535;-1;"},
      {"const N = 3; type TDay = (Mon, Tue, Wed); var A: array[1..N] of Integer; D: TDay; I: "
       "Integer;"
       " begin for I := High(A) downto Low(A) do A[I] := I * I; for D := Mon to Wed do A[D + 1] :="
       " A[D + 1] + D; for I := 1 to N do Out.Write(IntToStr(A[I])) end.",
       "1;5;11;"},
      // Records are copied, arrays without a size are shared until their length is set.
      {"type TWho = record Name: string; Age: Integer end; var A, B: TWho; X, Y: array of TWho;"
       " begin A.Name := 'a'; B := A; with B do Name := 'b'; Out.Write(A.Name + B.Name);"
       " SetLength(X, 2); Y := X; Y[1] := B; Out.Write(X[1].Name); SetLength(Y, 1); X[0].Name := "
       "'x';"
       " Out.Write(Y[0].Name + IntToStr(Length(X))) end.",
       "ab;b;2;"},
      {"function Fact(N: Integer): Integer; begin if N < 2 then begin Result := 1; exit end;"
       " Fact := N * Fact(N - 1) end; procedure Swap(var A, B: string); var C: string;"
       " begin C := A; A := B; B := C end; var P, Q: string; begin P := 'p'; Q := 'q'; Swap(P, Q);"
       " Out.Write(P + Q + IntToStr(Fact(10))) end.",
       "qp3628800;"},
      {"procedure B(N: Integer); forward; procedure A(N: Integer); begin if N > 0 then B(N - 1)"
       " else Out.Write('end') end; procedure B(N: Integer); begin A(N) end; begin A(5) end.",
       "end;"},
      {"var I: Integer; C: string; begin for I := 0 to 9 do begin if I = 1 then continue;"
       " if I in [7..8] then break; case I of 0: C := 'zero'; 2, 4..5: C := 'some' else C := "
       "'other'"
       " end; Out.Write(C) end; repeat Dec(I) until I <= 5; while I > 3 do I := I - 1;"
       " Out.Write(IntToStr(I)) end.",
       "zero;some;other;some;some;other;3;"},
      {"begin case 'b' of 'a'..'c': Out.Write('letter') end; if ('x' in ['a', 'b']) or not (1 <> 1)"
       " then Out.Write('yes') end.",
       "letter;yes;"},
      {"procedure P; begin try Out.Write('body'); exit finally Out.Write('end') end end;"
       " begin P; try StrToInt('x') except Out.Write(GetExceptionMessage) end;"
       " try try raise 'mine' except raise end except Out.Write(GetExceptionMessage) end end.",
       "body;end;'x' is not a valid integer value;mine;"},
      {"var L: TStringList; begin L := TStringList.Create; try L.CommaText := 'b,a'; L.Add('c=1');"
       " L.Sort; L.Values['c'] := '2'; L[0] := 'A'; Out.Write(L.CommaText + IntToStr(L.Count) +"
       " L.Values['c'] + L.Strings[1]) finally L.Free end end.",
       "A,b,c=232b;"},
      {"var L: TStringList; begin L := TStringList.Create; L.Delimiter := '^';"
       " L.DelimitedText := 'DOE^JANE ANN^'; Out.Write(IntToStr(L.Count) + L[2]);"
       " L.StrictDelimiter := True; L.DelimitedText := 'DOE^JANE ANN^';"
       " Out.Write(IntToStr(L.Count) + L[1]); L.QuoteChar := '|'; L[0] := 'D^E';"
       " Out.Write(L.DelimitedText + L.Delimiter + L.CommaText) end.",
       "4ANN;3JANE ANN;|D^E|^JANE ANN^^D^E,\"JANE ANN\",;"},
      {"{ a comment } (* and\n another *) begin // and this\n Out.Write('x') end.", "x;"},
      // The second operand is read only where it matters.
      {"var A: TStringList; begin if Assigned(A) and (A.Count > 0) then Out.Write('never') end.",
       ""},
  };
  // For 'DOE^JANE ANN^' the count is 4 at first, because a blank also separates entries and the
  // final delimiter opens an empty one. With StrictDelimiter only '^' separates, which makes 3.
  for (const auto& [source, output] : cases) EXPECT_EQ(Try(source), output) << source;
}

TEST(Pascal, StandardFunctionsAreRightAtTheirEdges) {
  const struct {
    // Each is wrapped into a single Out.Write, so it must yield a string, and calls are joined
    // with + to test several edges at once.
    const char* text;  // an expression
    // In the first case a start of 0 counts as 1 and gives 'ab', a length beyond the end gives
    // 'c', and the other two calls give nothing. StringReplace does not search its own replacement
    // again: 'aaa' becomes 'aa'. Halves round to the even neighbor, so 2.5 gives 2 and 3.5 gives
    // 4. StrToInt lets the hexadecimal $FFFFFFFF wrap to -1, whereas the decimal 3000000000 is out
    // of range and makes StrToIntDef return its default.
    const char* result;
  } cases[] = {
      {"Copy('abc', 0, 2) + Copy('abc', 3, 9) + Copy('abc', 4, 1) + Copy('abc', 2, -1)", "abc"},
      {"IntToStr(Pos('', 'a')) + IntToStr(Pos('b', '')) + IntToStr(Pos('aab', 'aaab'))", "002"},
      {"StringReplace('aaa', 'aa', 'a') + StringReplace('ab', '', 'x')", "aaab"},
      {"UpperCase('aü') + AnsiUpperCase('aü') + LowerCase('AÜ') + AnsiLowerCase('AÜ')", "AüAÜaÜaü"},
      {"PadL('ab', 4) + PadR('ab', 3) + PadZ('7', 3) + PadZ('1234', 3) + Replicate('x', -1)",
       "  abab 0071234"},
      {"IntToStr(StrToInt(' -7 ') + StrToInt('+7') + StrToInt('$FFFFFFFF'))", "-1"},
      {"IntToStr(StrToIntDef('3000000000', 1) + StrToIntDef('', 2) + StrToIntDef('+-5', 3))", "6"},
      {"Int64ToStr(StrToInt64('3000000000')) + Int64ToStr(StrToInt64Def('x', -1))", "3000000000-1"},
      {"IntToHex(-1, 2) + IntToHex(255, 4) + IntToHex(0, 0)", "FFFFFFFF00FF0"},
      {"IntToStr(-1 shr 28) + ' ' + IntToStr($F0 shr 4)", "15 15"},
      {"FloatToStr(1e20) + ' ' + FloatToStr(0.00001) + ' ' + FloatToStr(0.1 + 0.2) + ' ' +"
       " FloatToStr(-0.0)",
       "1E20 1E-5 0.3 0"},
      {"FloatToStr(StrToFloatDef('nan', 1)) + FloatToStr(StrToFloatDef('1e999', 2))", "12"},
      {"IntToStr(Round(2.5)) + IntToStr(Round(3.5)) + IntToStr(Round(-2.5)) +"
       " IntToStr(Trunc(-2.9))",
       "24-2-2"},
      {"IntToStr(-7 div 2) + IntToStr(-7 mod 2) + FloatToStr(Frac(-1.5)) + FloatToStr(Int(-1.5))",
       "-3-1-0.5-1"},
      {"Chr(252) + IntToStr(Ord('ü')) + IntToStr(Ord(True))", "ü2521"},
      {"ExceptionToString(ExceptionType, 'x')", "x"},
  };
  for (const auto& [text, result] : cases) {
    EXPECT_EQ(Try(std::string("begin Out.Write(") + text + ") end."), std::string(result) + ";")
        << text;
  }

  const struct {
    // In the first program Delete at 0 does nothing, Delete(S, 3, 9) leaves 'ab', Insert at 9
    // appends and Insert at -1 prepends, which makes 'yabx' before StrSet turns the y into z. In
    // the third, SetLength(B, 2) asks for the length B already has, so the array stays shared and
    // 'y' shows up in A.
    const char* statements;  // with S, I, L and A
    // Sorting puts 'A' before 'a', while IndexOf ignores case and finds 'B' at 2 for 'b'.
    // Assigning through Values replaces the whole line, including the case of its name, and an
    // empty value removes the line. In CommaText a doubled quote inside quotes stands for one.
    // AddStrings(L) on L itself adds the three entries once and ends.
    const char* output;
  } programs[] = {
      {"S := 'abc'; Delete(S, 0, 1); Delete(S, 3, 9); Insert('x', S, 9); Insert('y', S, -1);"
       " StrSet('z', 1, S); Out.Write(S + StrGet(S, 2))",
       "zabxa;"},
      {"I := MaxInt; Inc(I); Out.Write(IntToStr(I)); Dec(I); Out.Write(IntToStr(I))",
       "-2147483648;2147483647;"},
      {"SetArrayLength(A, 2); A[1] := 'x'; B := A; SetLength(B, 2); B[1] := 'y';"
       " Out.Write(A[1] + IntToStr(GetArrayLength(A)))",
       "y2;"},
      {"L.CommaText := 'a, \"b c\",\"d\"\"\" e,'; Out.Write(IntToStr(L.Count) + L[1] + L[2] + "
       "L[3]);"
       " Out.Write(L.CommaText)",
       "5b cd\"e;a,\"b c\",\"d\"\"\",e,;"},
      {"L.Text := 'a'#13'b'#10#13#10'c'; Out.Write(IntToStr(L.Count) + L[3])", "4c;"},
      {"L.CommaText := 'b,A,a,B'; L.Sort; Out.Write(L.CommaText + IntToStr(L.IndexOf('b')))",
       "A,a,B,b2;"},
      {"L.Values['Ab'] := '1'; L.Add('x'); L.Values['aB'] := '2'; Out.Write(L.Text + L.Names[0]);"
       " L.Values['ab'] := ''; Out.Write(L.CommaText + L.Values['x'])",
       "aB=2\r\nx\r\naB;x;"},
      {"L.CommaText := 'a,b,c'; L.Move(0, 2); L.Exchange(0, 1); L.AddStrings(L);"
       " Out.Write(L.CommaText)",
       "c,b,a,c,b,a;"},
      {"try RaiseException(erCustomError, 'mine') except Out.Write(ExceptionParam) end", "mine;"},
      {"try try StrToFloat('1,5') except RaiseLastException end except"
       " Out.Write(GetExceptionMessage) end",
       "'1,5' is not a valid floating point value;"},
  };
  for (const auto& [statements, output] : programs) {
    // The variables and the list come from this shared opening, so each program starts with empty
    // strings, an empty list and I = 0.
    EXPECT_EQ(Try(std::string("var S: string; I: Integer; L: TStringList; A, B: array of string;"
                              " begin L := TStringList.Create; ") +
                  statements + " end."),
              output)
        << statements;
  }
}

TEST(Pascal, MistakesAreToldWithTheirPlace) {
  const struct {
    const char* source;
    // Only part of the message, with its place where that matters. In the LoadLibrary case the
    // name starts after a line break and two blanks, so row 2, column 3. The later case with '2:4'
    // checks that an error met while running inside an else if names the row of its own condition,
    // not that of the first if.
    const char* failure;
  } cases[] = {
      {"begin\n  LoadLibrary('x') end.", "2:3 Unknown identifier 'loadlibrary'"},
      {"begin Out.Nothing end.", "Unknown identifier 'nothing'"},
      {"var I: Integer; begin I := 'x' end.", "Type mismatch"},
      {"begin Out.Write(1) end.", "Type mismatch"},
      {"begin Out.Write('a', 'b') end.", "')' expected"},
      {"begin Out.Write end.", "Invalid number of parameters for 'write'"},
      {"begin Out.Read(5) end.", "Variable expected"},
      {"var V: Variant; begin Out.Read(V) end.", "Type mismatch"},
      {"var X: TNowhere; begin end.", "Unknown type 'tnowhere'"},
      {"var X: anything; begin end.", "Unknown type 'anything'"},
      {"procedure P; forward; begin P end.", "'p' has no body"},
      {"var I: Integer; const C = I; begin end.", "'i' is no constant"},
      {"begin Out.Write('x) end.", "Text without end"},
      {"begin { end.", "Comment without end"},
      {"begin if 1 then end.", "Type mismatch"},
      {"begin if True then else begin end if True then end.", "';' expected"},
      {"var A: array of string;\nbegin\n  A[3] := 'x' end.", "3:3 Out of range"},
      {"var S: string; begin S[1] := 'x' end.", "Out of range"},
      {"var I: Integer; begin I := 1 div I end.", "Division by zero"},
      {"var L: TStringList; begin L.Add('x') end.", "There is no object"},
      {"var I: Integer; begin I := 99999999999999999999 end.", "This is no number"},
      {"var I: Integer; begin I := 18446744073709551615 end.", "This is no number"},
      {"begin StrToInt('3000000000') end.", "is not a valid integer value"},
      {"begin if False then else\nif StrToInt('x') = 1 then end.", "2:4 'x' is not a valid"},
      {"begin Out.Write(FloatToStr(1e300 * 1e300)) end.", "Floating point overflow"},
  };
  for (const auto& [source, failure] : cases)
    EXPECT_THAT(Try(source), HasSubstr(failure)) << source;
  // A parser that calls itself for each parenthesis could use up the native stack here. The depth
  // must be refused with an ordinary script error instead, which Try can report.
  const std::string nested(100'000, '(');
  EXPECT_THAT(Try("begin Out.Write(" + nested), HasSubstr("nested too deeply"));
  // Neither text nests anything: one is a flat chain of additions, the other a flat chain of
  // indexes. They therefore have a different limit from the parentheses, 'too long' instead of
  // 'nested too deeply'.
  std::string sum = "1", index = "'x'";
  for (int i = 0; i < 100'000; ++i) {
    sum += "+1";
    index += "[1]";
  }
  EXPECT_THAT(Try("begin Out.Write(IntToStr(" + sum + ")) end."), HasSubstr("too long"));
  EXPECT_THAT(Try("begin Out.Write(" + index + ") end."), HasSubstr("too long"));
  std::string blocks;
  for (int i = 0; i < 100'000; ++i) blocks += "begin ";
  EXPECT_THAT(Try(blocks), HasSubstr("nested too deeply"));
  // Each record holds only one field of the type before it, so no declaration is deep in itself.
  // The depth of T99999 builds up through the names, and has to be limited just like the array
  // type that is nested in the text.
  std::string arrays, records = "type T0 = Integer; ";
  for (int i = 1; i < 100'000; ++i) {
    arrays += "array of ";
    records += "T" + std::to_string(i) + " = record X: T" + std::to_string(i - 1) + " end; ";
  }
  EXPECT_THAT(Try("var A: " + arrays + "Integer; begin end."), HasSubstr("nested too deeply"));
  EXPECT_THAT(Try(records + "var R: T99999; begin end."), HasSubstr("nested too deeply"));
}

TEST(Pascal, ManyCasesMayFollowEachOther) {
  std::string source = "var I: Integer; begin I := 499; ";
  for (int i = 0; i < 500; ++i) {
    const std::string number = std::to_string(i);
    source += "if I = " + number + " then Out.Write('" + number + "') else ";
  }
  EXPECT_EQ(
      Try(source + "Out.Write('none'); if I = 1 then else if I = 499 then Out.Write('x') end."),
      "499;x;");
}

// What lies in one another is compiled once.
TEST(Pascal, NestedCallsTakeNoTimeToCompile) {
  // Were an argument compiled twice at every level, 22 levels would mean about four million
  // compilations of the innermost one. The value stays 1 throughout, since S[1] is 'x' and has
  // length 1.
  std::string index = "1";
  for (int i = 0; i < 22; ++i) index = "Length(S[" + index + "])";
  EXPECT_EQ(Try("var S: string; begin S := 'x'; Out.Write(IntToStr(" + index + ")) end."), "1;");
}

TEST(Pascal, NothingLastsForEverOrTakesAllMemory) {
  const struct {
    // Several scripts wrap the offending statement in try and except: neither the time limit nor
    // the memory limit may be caught there, or the loop would go on. A stack overflow, however,
    // can be caught, so the procedure that calls itself again in its except part keeps branching
    // until time runs out.
    const char* source;
    // In the case with Pos, a simple search could compare 400,000 characters at each of 500,000
    // starts, all within one statement. A long call into the library must therefore heed the
    // deadline too, as must sorting and replacing.
    const char* reason;
  } cases[] = {
      {"begin while True do end.", "timeout"},
      {"begin repeat until False end.", "timeout"},
      {"var I: Integer; begin while True do try I := 1 div 0 except end end.", "timeout"},
      {"var S: string; begin S := 'abc'; while True do try S := S + S except end end.", "memory"},
      {"var A: array of Integer; begin SetLength(A, 2000000000) end.", "memory"},
      {"var A: array[1..2000000000] of Integer; begin end.", "memory"},
      {"var L: TStringList; begin L := TStringList.Create; while True do L.Add('x') end.",
       "memory"},
      {"var S: string; begin S := StringOfChar('x', 2000000000) end.", "memory"},
      {"procedure P; begin P end; begin P end.", "Stack overflow"},
      {"procedure P; begin try P except P end end; begin P end.", "timeout"},
      {"var S, T: string; begin S := StringOfChar('a', 900000); T := Copy(S, 1, 400000) + 'b';"
       " Out.Write(IntToStr(Pos(T, S))) end.",
       "timeout"},
      {"var L: TStringList; begin L := TStringList.Create; L.Text := StringOfChar(#10, 50000);"
       " while True do L.Sort end.",
       "timeout"},
      {"var S: string; begin S := StringOfChar('a', 900000); while True do S := StringReplace(S,"
       " 'a', 'b') end.",
       "timeout"},
  };
  for (const auto& [source, reason] : cases) {
    const auto start = std::chrono::steady_clock::now();
    const bool ends_by_time = std::string_view(reason) == "timeout";
    // Cases that should end by time get 100 ms. The others get a minute, so that the limit on
    // memory, 8 MiB, or on the stack is reached first.
    const Limits limits{.time = std::chrono::milliseconds(ends_by_time ? 100 : 60'000),
                        .memory = 8 << 20};
    EXPECT_THAT(Try(source, limits), HasSubstr(reason)) << source;
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::minutes(1)) << source;
  }
}

// A routine that holds on to what its caller has given up.
TEST(Pascal, VariablesOutliveTheArraysThatTheyWereIn) {
  // P receives A[4] by reference and then empties A. The variable must live on until P returns, so
  // S can still take 40 characters while Length(A) is already 0.
  EXPECT_EQ(Try("var A: array of string; procedure P(var S: string); begin SetLength(A, 0);"
                " S := StringOfChar('x', 40); Out.Write(S + IntToStr(Length(A))) end;"
                " begin SetLength(A, 5); P(A[4]) end."),
            std::string(40, 'x') + "0;");
}

}  // namespace
}  // namespace station::pascal
