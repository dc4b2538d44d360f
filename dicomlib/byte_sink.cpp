#include "dicomlib/byte_sink.h"

#include "dcmtk/dcmdata/dcerror.h"

namespace quennic {

OFCondition SinkStream::Consumer::status() const {
  return failed_ ? OFCondition(OFM_dcmdata, 0x7002, OF_error, "The output cannot be written")
                 : OFCondition(EC_Normal);
}

offile_off_t SinkStream::Consumer::write(const void* bytes, offile_off_t length) {
  if (failed_ || !bytes || length <= 0) return 0;
  const std::span all(static_cast<const std::uint8_t*>(bytes), static_cast<std::size_t>(length));
  failed_ = !sink_(all);
  return failed_ ? 0 : length;
}

}  // namespace quennic
