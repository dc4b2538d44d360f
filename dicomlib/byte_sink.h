#pragma once

#include <cstdint>
#include <functional>
#include <span>

#include "dcmtk/config/osconfig.h"
#include "dcmtk/dcmdata/dcostrma.h"

namespace quennic {

// Takes bytes in their order; false when they could not be written.
using ByteSink = std::function<bool(std::span<const std::uint8_t>)>;

// Lets DCMTK write into a sink.
class SinkStream final : public DcmOutputStream {
 public:
  explicit SinkStream(ByteSink sink) : DcmOutputStream(&consumer_), consumer_(std::move(sink)) {}

 private:
  class Consumer final : public DcmConsumer {
   public:
    explicit Consumer(ByteSink sink) : sink_(std::move(sink)) {}
    OFBool good() const override { return !failed_; }
    OFCondition status() const override;
    OFBool isFlushed() const override { return true; }
    offile_off_t avail() const override { return INT32_MAX; }  // there is no telling
    offile_off_t write(const void* bytes, offile_off_t length) override;
    void flush() override {}

   private:
    ByteSink sink_;
    bool failed_ = false;
  };

  Consumer consumer_;
};

}  // namespace quennic
