/*
 * Keeps the text of the last failure for each thread separately, so that threads don't overwrite
 * each other's.
 */
#include "ostravellin/media_error.h"

#include "ostravellin.h"

namespace ostravellin {

std::string& MediaError() {
  thread_local std::string error;
  return error;
}

}  // namespace ostravellin

// The pointer holds until the next failure on this thread; a success leaves the old text.
const char* DCMGetMediaError(void) {
  return ostravellin::MediaError().c_str();
}
