#include "host/db/queries.h"

namespace station {

namespace {

struct Texts {
  const char* class_name;
  const char* done;
  const char* failed;
};

}  // namespace

}
