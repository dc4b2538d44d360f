#include "platform/xslt.h"

#include <libxml/parser.h>
#include <libxml/uri.h>
#include <libxslt/extensions.h>
#include <libxslt/extra.h>
#include <libxslt/security.h>
#include <libxslt/transform.h>
#include <libxslt/xsltInternals.h>
#include <libxslt/xsltutils.h>

#include <algorithm>
#include <memory>
#include <mutex>

namespace station {
namespace {

template <class T, void (*free)(T*)>
struct Free {
  void operator()(T* owned) const { free(owned); }
};
template <class T, void (*free)(T*)>
using Owned = std::unique_ptr<T, Free<T, free>>;

// The folder that the transformation of this thread may read.
thread_local const std::filesystem::path* allowed_folder = nullptr;

int MayRead(xsltSecurityPrefsPtr, xsltTransformContextPtr, const char* name) {
  if (!allowed_folder || allowed_folder->empty()) return 0;
  const Owned<xmlURI, xmlFreeURI> uri(xmlParseURI(name));
  std::error_code error;
  const auto file = std::filesystem::weakly_canonical(uri && uri->path ? uri->path : name, error);
  const auto folder = std::filesystem::weakly_canonical(*allowed_folder, error);
  return !error && std::ranges::mismatch(folder, file).in1 == folder.end();
}

// Messages would go to the front end's error output, with what they quote.
void Ignore(void*, const char*, ...) {}

}  // namespace

std::string TransformXML(const XMLDocument& document, const StyleSheet& style) {
  const Owned<xsltSecurityPrefs, xsltFreeSecurityPrefs> rules(xsltNewSecurityPrefs());
  for (const xsltSecurityOption option : {XSLT_SECPREF_WRITE_FILE, XSLT_SECPREF_CREATE_DIRECTORY,
                                          XSLT_SECPREF_READ_NETWORK, XSLT_SECPREF_WRITE_NETWORK}) {
    xsltSetSecurityPrefs(rules.get(), option, xsltSecurityForbid);
  }
  xsltSetSecurityPrefs(rules.get(), XSLT_SECPREF_READ_FILE, MayRead);
  static std::once_flag initialized;
  std::call_once(initialized, [] {
    xsltInit();
    xsltSetGenericErrorFunc(nullptr, Ignore);
    // Style sheets that were made for other processors call it so.
    for (const char* space : {"http://exslt.org/common", "urn:schemas-microsoft-com:xslt"}) {
      xsltRegisterExtModuleFunction(BAD_CAST "node-set", BAD_CAST space, xsltFunctionNodeSet);
    }
  });

  const std::string base =
      style.folder.empty() ? "style.xsl" : (style.folder / "style.xsl").string();
  xmlDoc* const parsed =
      xmlReadMemory(style.text.data(), static_cast<int>(style.text.size()), base.c_str(), nullptr,
                    XML_PARSE_NOENT | XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING);
  if (!parsed) throw EXMLError("The style sheet is faulty XML");
  const Owned<xsltStylesheet, xsltFreeStylesheet> sheet(xsltParseStylesheetDoc(parsed));
  if (!sheet) {
    xmlFreeDoc(parsed);
    throw EXMLError("The style sheet is faulty");
  }
  // Whatever it asks for, such as ISO-8859-1: its page is handed on as a text.
  xmlFree(sheet->encoding);
  sheet->encoding = xmlStrdup(reinterpret_cast<const xmlChar*>("UTF-8"));

  const Owned<xsltTransformContext, xsltFreeTransformContext> context(
      xsltNewTransformContext(sheet.get(), document.document_.get()));
  xsltSetCtxtSecurityPrefs(rules.get(), context.get());
  allowed_folder = &style.folder;
  const Owned<xmlDoc, xmlFreeDoc> page(xsltApplyStylesheetUser(
      sheet.get(), document.document_.get(), nullptr, nullptr, nullptr, context.get()));
  allowed_folder = nullptr;
  if (!page || context->state == XSLT_STATE_STOPPED) {
    throw EXMLError("The style sheet can't show the document");
  }
  xmlChar* text = nullptr;
  int size = 0;
  xsltSaveResultToString(&text, &size, page.get(), sheet.get());
  std::string result(reinterpret_cast<const char*>(text), text ? size : 0);
  xmlFree(text);
  return result;
}

}  // namespace station
