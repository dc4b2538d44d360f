/*
 * Checks how a data handler keeps objects that are stored in an XML document. A Note adds one text
 * to what its base class stores; one handler writes its children as elements, and another builds
 * them again from a parsed copy, by name and id, once their class is registered. Handlers know
 * their objects without keeping them alive, so the tests hold the shared pointers.
 */
#include "dicom/documents/business_object.h"

#include <gtest/gtest.h>

namespace station {
namespace {

class Note : public TZRBusinessObject {
 public:
  static constexpr const char* kName = "Note object";

  Note(const std::string& id, const std::string& text, TZRDataHandler* parent = nullptr)
      : TZRBusinessObject(kName, id, "Note", parent), text(text) {}
  Note(XMLNode element, TZRDataHandler& parent) : TZRBusinessObject(kName, element, parent) {}

  void DocumentRead(XMLNode element) override {
    TZRBusinessObject::DocumentRead(element);
    text = DataHandler.Document.ChildText("Element");
  }
  // The base call has to come first: Note never sets Document itself, yet hangs its text below it.
  void DocumentWrite(XMLNode parent) override {
    TZRBusinessObject::DocumentWrite(parent);
    DataHandler.Document.AddChild("Element").SetText(text);
  }

  std::string text;
};

std::string TextOf(const std::shared_ptr<TZRBusinessObject>& object) {
  return object ? dynamic_cast<Note&>(*object).text : "none";
}

TEST(BusinessObject, IsReadBackFromItsDocument) {
  XMLDocument document("Notes");
  {
    TZRDataHandler written;
    written.Document = document.Root();
    const auto one = std::make_shared<Note>("1", "eins", &written);
    const auto two = std::make_shared<Note>("2", "zwei", &written);
    written.WriteChildBODocument();
  }
  document.Root().AddChild("Other");
  document.Root().AddChild("BusinessObject").SetAttribute("BOName", "Unknown");
  const XMLDocument copy = XMLDocument::Parse(document.Text());

  TZRDataHandler read;
  read.Document = copy.Root();
  // Two notes and the unknown object count; the element called Other does not.
  EXPECT_EQ(read.BODocuments().size(), 3u);
  EXPECT_EQ(read.GetBO(Note::kName, "2"), nullptr);
  // The name differs from kName in case only, and must match all the same.
  read.RegisterBOClass<Note>("NOTE OBJECT");
  const auto two = read.GetBO(Note::kName, "2");
  EXPECT_EQ(TextOf(two), "zwei");
  EXPECT_EQ(two->Description(), "Note");
  EXPECT_EQ(read.GetBO(Note::kName, "3"), nullptr);
  // The third element names a class that nobody registered, so it yields null.
  EXPECT_EQ(read.GetBOFromDocument(read.BODocuments()[2]), nullptr);

  // An object that is there takes over what the element says now.
  dynamic_cast<Note&>(*two).text = "changed";
  EXPECT_EQ(read.GetBO(Note::kName, "2"), two);
  EXPECT_EQ(TextOf(two), "zwei");
}

TEST(BusinessObject, IsKnownToItsParentWhileItLives) {
  auto parent = std::make_unique<TZRDataHandler>();
  auto first = std::make_shared<Note>("1", "first", parent.get());
  {
    const auto second = std::make_shared<Note>("1", "second", parent.get());
    // The second note has the same name and id and doesn't displace the first. Its end must not
    // remove the first one's entry either.
    EXPECT_EQ(parent->BOCount(), 1u);
  }
  EXPECT_EQ(TextOf(parent->GetRegisteredBO("note OBJECT", "1")), "first");
  first.reset();
  EXPECT_EQ(parent->GetRegisteredBO(Note::kName, "1"), nullptr);

  const auto survivor = std::make_shared<Note>("2", "survivor", parent.get());
  // The note now outlives its parent, and its destructor must not reach for it.
  parent.reset();
}

}  // namespace
}  // namespace station
