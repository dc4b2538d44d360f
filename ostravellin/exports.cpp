/*
 * Offers decoding a single frame and copying an embedded video into a file as plain functions,
 * which run their work inside Try and return its result.
 */
#include <fstream>
#include <stdexcept>
#include <vector>

#include "ostravellin.h"
#include "ostravellin/media_error.h"
#include "ostravellin/packets.h"
#include "ostravellin/video_decoder.h"
#include "ostravellin/video_source.h"
#include "quennic.hpp"

bool DCMReadVideoFrame(_DcmFileFormatHnd* object, int32_t frame, void* buffer) {
  using namespace ostravellin;
  return Try([&] { DecodeVideoFrame(object, frame, static_cast<std::uint8_t*>(buffer)); });
}

bool DCMExtractMediaFile(const char* file_name, const char* media_file) {
  using namespace ostravellin;
  return Try([&] {
    const quennic::ObjectOwner object(DCMReadDDO(file_name, -1));
    VideoSource source(object.get());
    std::ofstream file(media_file, std::ios::binary);
    std::vector<std::uint8_t> buffer(1 << 20);
    int length = 0;
    while ((length = VideoSource::Read(&source, buffer.data(), std::ssize(buffer))) > 0) {
      file.write(reinterpret_cast<const char*>(buffer.data()), length);
    }
    // A negative length other than the end of the file is an error.
    if (length != AVERROR_EOF) Check(length, "The video can't be read to its end");
    // Writes only note a failure in the stream's state; flushing brings out what is still
    // buffered, so a full disk shows here.
    if (!file.flush()) throw std::runtime_error(std::string(media_file) + " can't be written");
  });
}
