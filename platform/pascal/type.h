#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "platform/pascal/value.h"

namespace station::pascal {

struct Type;
struct Member;
using TypeRef = std::shared_ptr<const Type>;

struct Field {
  std::string name;
  TypeRef type = {};
};

// What a variable starts as, and which values it takes. Names are in small letters everywhere.
struct Type {
  enum class Kind { Any, Integer, Real, Boolean, Text, Array, Record, Object };

  Kind kind = Kind::Any;
  int bits = 32;  // of an integer
  bool is_signed = true;
  TypeRef element = {};     // of an array
  std::int64_t low = 0;     // its first index
  std::int64_t count = -1;  // -1: as many as SetLength says
  std::vector<Field> fields = {};
  const std::vector<Member>* members = nullptr;  // of an object
  bool takes_all = false;  // a parameter of the host's, which may be of any type
  int depth = 0;           // of the types within it

  Value Start() const;
  // The value as a variable of this type holds it: cut to its bits, a copy of a record.
  Value Fit(Value value) const;
  // Whether a value of another type may be assigned.
  bool Takes(const Type& other) const;
};

// Where a value lies, and what keeps the place alive while others change its array.
struct Place {
  Value* value = nullptr;
  std::shared_ptr<const void> owner = {};
};

struct Parameter {
  std::string name;
  TypeRef type = {};
  bool by_reference = false;
  bool is_optional = false;  // only at the end, and only of the host's functions
};
struct Signature {
  std::string name;
  std::vector<Parameter> parameters = {};
  TypeRef result = {};  // null: a procedure
};

// Parameters have the types of the signature. Those left out are missing at the end.
using Function = std::function<Value(std::span<const Place>)>;

// A method or property of an object, which is its first parameter.
struct Member {
  Signature signature = {};
  Function call;         // or reads the property
  Function assign = {};  // the value comes last
  bool is_property = false;
  bool is_default = false;  // object[index] means it
};

}  // namespace station::pascal
