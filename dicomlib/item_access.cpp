#include "dicomlib/item_access.h"

namespace quennic {

std::atomic<bool> verify_texts_on_set{false};

}  // namespace quennic
