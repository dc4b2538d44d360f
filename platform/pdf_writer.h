#pragma once

#include <cstddef>
#include <memory>
#include <string>
#include <vector>

#include "platform/picture.h"

namespace station {

// A PDF document of pictures, a page each.
class PdfWriter {
 public:
  struct Information {
    std::string Title, Author, Subject, Creator;
  };

  explicit PdfWriter(const Information& information);
  ~PdfWriter();

  // Fills a page of this size, in points (1/72 inch), with the picture as a JPEG.
  void AddPage(const DecodedPicture& picture, double width, double height, int jpeg_quality);

  // Ends the document. Throws std::runtime_error when it could not be written.
  std::vector<std::byte> Finish();

 private:
  struct Document;
  std::unique_ptr<Document> document_;
};

}  // namespace station
