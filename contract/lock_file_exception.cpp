#include "contract/lock_file_exception.h"

namespace station {

[[maybe_unused]] static const bool registered = (RegisterException<ELockFileException>(), true);

}  // namespace station
