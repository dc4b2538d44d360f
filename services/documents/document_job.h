#pragma once

#include <string>
#include <utility>
#include <vector>

#include "platform/exceptions.h"
#include "platform/rpc/record.h"

namespace station {

// A document that can't be converted, or an office that can't do it.
class EDocumentConversion : public EStationError {
 public:
  using EStationError::EStationError;
};

// The office didn't start, ended or took too long, which may not be the document's fault.
class EOfficeLost : public EDocumentConversion {
 public:
  using EDocumentConversion::EDocumentConversion;
};

// How a document becomes plain text. As it is, each cell of a table has lines of its own.
struct TextLayout {
  bool table_rows = false;   // the cells of a row stand side by side
  bool plain_lists = false;  // every bullet is a "-"
  bool headers_and_footers = false;

  bool operator==(const TextLayout&) const = default;
};

// What is to be made of a document: an office opens `document`, whose format it tells by the bytes,
// does what the members say in their order, and saves the result. Placeholders that nothing was
// written to go. A job is whole, so that it can be done again when the office dies over it.
struct DocumentJob {
  int user_id = 0;  // for whom: users wait for their turn, whatever others have given to do
  Binary document = {};
  Binary letterhead = {};  // the document goes to its bookmark "Body", and both are filled
  // Each text goes to the first of its bookmarks that exists. For an empty one, what they say goes:
  // the document may have been a letter about somebody else before it became a template.
  std::vector<std::pair<std::vector<std::string>, std::string>> texts = {};
  std::vector<std::pair<std::string, Binary>> images = {};
  // What a bookmark's text says once, in other words.
  struct Replacement {
    std::string bookmark, old_text, text;
  };
  std::vector<Replacement> replacements = {};
  Binary body = {};  // another document, to "Body" as it is
  double width = 0;  // of the page, in inches; 0: as it is
  double height = 0;
  bool body_only = false;         // without headers and footers
  std::string extension = "pdf";  // of the wanted format: doc, docx, docm, rtf, html, txt, odt
  TextLayout text_layout = {};    // of txt
};

// One office serves the station, a document at a time. It sees neither files nor networks, whatever
// a document asks for. Throws EDocumentConversion, also for a document that takes the office more
// than 20 seconds.
Binary RunDocumentJob(const DocumentJob& job);

// The names of the bookmarks that a document has when the job is done.
std::vector<std::string> Bookmarks(DocumentJob job);

}  // namespace station
