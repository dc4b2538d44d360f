#include "platform/pdf_writer.h"

#include <cairo-pdf.h>

#include <cstring>
#include <stdexcept>

#include "platform/jpeg_encoder.h"

namespace station {
namespace {

Bitmap ToBitmap(const DecodedPicture& picture) {
  const bool is_gray = picture.Samples == 1;
  Bitmap bitmap(picture.Width, picture.Height,
                is_gray ? Bitmap::Format::Gray : Bitmap::Format::Color);
  const std::byte* from = picture.Pixels.data();
  for (int y = 0; y < picture.Height; ++y) {
    auto* to = bitmap.View().Row<std::byte>(y);
    if (is_gray) {
      std::memcpy(to, from, picture.Width);
      from += picture.Width;
      continue;
    }
    for (int x = 0; x < picture.Width; ++x, from += 3, to += 4) {
      std::memcpy(to, from, 3);
      to[3] = std::byte{0xFF};
    }
  }
  return bitmap;
}

cairo_status_t Append(void* bytes, const unsigned char* data, unsigned int length) {
  const auto* const begin = reinterpret_cast<const std::byte*>(data);
  auto* const target = static_cast<std::vector<std::byte>*>(bytes);
  target->insert(target->end(), begin, begin + length);
  return CAIRO_STATUS_SUCCESS;
}

}  // namespace

struct PdfWriter::Document {
  std::vector<std::byte> bytes;
  cairo_surface_t* surface = cairo_pdf_surface_create_for_stream(Append, &bytes, 72, 72);
  cairo_t* context = cairo_create(surface);

  ~Document() {
    cairo_destroy(context);
    cairo_surface_destroy(surface);
  }
};

PdfWriter::PdfWriter(const Information& information) : document_(std::make_unique<Document>()) {
  const std::pair<cairo_pdf_metadata_t, const std::string&> entries[] = {
      {CAIRO_PDF_METADATA_TITLE, information.Title},
      {CAIRO_PDF_METADATA_AUTHOR, information.Author},
      {CAIRO_PDF_METADATA_SUBJECT, information.Subject},
      {CAIRO_PDF_METADATA_CREATOR, information.Creator}};
  for (const auto& [key, text] : entries) {
    cairo_pdf_surface_set_metadata(document_->surface, key, text.c_str());
  }
}

PdfWriter::~PdfWriter() = default;

void PdfWriter::AddPage(const DecodedPicture& picture, double width, double height,
                        int jpeg_quality) {
  // The document takes the JPEG as it is, and its size from an image without pixels of its own.
  auto* const jpeg = new std::vector(CompressJpeg(ToBitmap(picture), jpeg_quality));
  cairo_surface_t* const image =
      cairo_image_surface_create(CAIRO_FORMAT_A1, picture.Width, picture.Height);
  const auto release = [](void* bytes) { delete static_cast<std::vector<std::byte>*>(bytes); };
  const cairo_status_t attached = cairo_surface_set_mime_data(
      image, CAIRO_MIME_TYPE_JPEG, reinterpret_cast<const unsigned char*>(jpeg->data()),
      jpeg->size(), release, jpeg);
  if (attached != CAIRO_STATUS_SUCCESS) release(jpeg);

  cairo_pdf_surface_set_size(document_->surface, width, height);
  cairo_save(document_->context);
  cairo_scale(document_->context, width / picture.Width, height / picture.Height);
  cairo_set_source_surface(document_->context, image, 0, 0);
  cairo_paint(document_->context);
  cairo_restore(document_->context);
  cairo_show_page(document_->context);
  cairo_surface_destroy(image);
}

std::vector<std::byte> PdfWriter::Finish() {
  cairo_surface_finish(document_->surface);
  if (cairo_surface_status(document_->surface) != CAIRO_STATUS_SUCCESS ||
      cairo_status(document_->context) != CAIRO_STATUS_SUCCESS) {
    throw std::runtime_error("The pictures make no PDF document");
  }
  return std::move(document_->bytes);
}

}  // namespace station
