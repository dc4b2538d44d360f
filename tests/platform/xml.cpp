#include "platform/xml.h"

#include <gmock/gmock.h>

#include "platform/xslt.h"

namespace station {
namespace {

TEST(Xml, ReadsAndSelects) {
  const XMLDocument document = XMLDocument::Parse(
      "\xEF\xBB\xBF<?xml version=\"1.0\" encoding=\"utf-8\"?><Results><Blobs>\n"
      "<Blob kind='a'><Name>x &amp; \u00fc</Name></Blob><Blob><Name/></Blob></Blobs></Results>");
  const XMLNode blobs = document.Root().Child("Blobs");
  ASSERT_EQ(blobs.Children().size(), 2u);
  EXPECT_EQ(blobs.Child("Blob").ChildText("Name"), "x & \u00fc");
  EXPECT_EQ(blobs.Child("Blob").Attribute("kind"), "a");
  EXPECT_EQ(blobs.Child("Blob").Attribute("none"), "");
  EXPECT_FALSE(blobs.Child("None"));

  EXPECT_EQ(SelectXMLNodes(document.Root(), "//Blob").size(), 2u);
  EXPECT_EQ(SelectXMLNodes(blobs, "Blob[@kind='a']/Name").size(), 1u);
  EXPECT_EQ(SelectXMLNodes(blobs, "Name").size(), 0u);
  EXPECT_THROW(SelectXMLNodes(blobs, "Blob["), EXMLError);
}

TEST(Xml, WritesWhatItCanReadAgain) {
  XMLDocument document("Email");
  XMLNode body = document.Root().AddChild("Body");
  const std::string text = "<b>\u00fc & \"x\"</b>\n";
  body.SetText(text + '\x01' + "\xFF");
  body.SetText(text + "\x01\uFFFE\uFFFF");
  body.SetAttribute("a", "<\x02\">");
  document.Root().AddChild("Gone").Remove();
  EXPECT_TRUE(document.Text().starts_with(
      "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<Email>\n      <Body"));

  const XMLDocument read = XMLDocument::Parse(document.Text());
  EXPECT_EQ(read.Root().ChildText("Body"), text);
  EXPECT_EQ(read.Root().Child("Body").Attribute("a"), "<\">");
  EXPECT_EQ(read.Root().Children().size(), 1u);

  const std::string picture(11'000'000, 'x');
  document.Root().Child("Body").SetText(picture);
  EXPECT_EQ(XMLDocument::Parse(document.Text()).Root().ChildText("Body"), picture);
}

TEST(Xml, RefusesFaultyAndHostileTexts) {
  std::string deep;
  for (int i = 0; i < 1'500'000; ++i) deep += "<a>";
  for (int i = 0; i < 1'500'000; ++i) deep += "</a>";
  EXPECT_THROW(XMLDocument::Parse(deep), EXMLError);
  for (const char* text : {
           "",
           "<a>",
           "<a><b></a></b>",
           "<!DOCTYPE a [<!ENTITY x SYSTEM 'file:///etc/passwd'>]><a>&x;</a>",
           "<!DOCTYPE a [<!ENTITY x 'lol'><!ENTITY y '&x;&x;&x;&x;'>]><a>&y;</a>",
       }) {
    EXPECT_THROW(XMLDocument::Parse(text), EXMLError) << text;
  }
}

TEST(Xml, KnowsXmlTexts) {
  EXPECT_FALSE(IsXMLText("<?xml"));
  EXPECT_TRUE(IsXMLText("<?xml "));
  EXPECT_TRUE(IsXMLText(" text <?xml"));
  EXPECT_FALSE(IsXMLText("<html></html>"));
}

// Style sheets of practices ask for the encodings of their time.
TEST(Xslt, ReturnsUtf8WhateverTheStyleSheetAsksFor) {
  const XMLDocument document = XMLDocument::Parse("<name>Müller</name>");
  const std::string page = TransformXML(document, {R"(<?xml version="1.0"?>
      <xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform">
        <xsl:output method="html" encoding="ISO-8859-1"/>
        <xsl:template match="/"><html><head/><body><xsl:value-of select="."/></body></html></xsl:template>
      </xsl:stylesheet>)"});
  EXPECT_THAT(page,
              testing::AllOf(testing::HasSubstr("Müller"), testing::HasSubstr("charset=UTF-8")));
}

TEST(Xslt, KnowsNodeSetAsOtherProcessorsCallIt) {
  const XMLDocument document = XMLDocument::Parse("<names><name>A</name><name>B</name></names>");
  for (const std::string space : {"http://exslt.org/common", "urn:schemas-microsoft-com:xslt"}) {
    const std::string page = TransformXML(document, {R"(<xsl:stylesheet version="1.0"
          xmlns:xsl="http://www.w3.org/1999/XSL/Transform" xmlns:other=")" +
                                                     space + R"(">
        <xsl:output method="text"/>
        <xsl:variable name="part"><xsl:copy-of select="//name"/></xsl:variable>
        <xsl:template match="/"><xsl:value-of select="other:node-set($part)/name[2]"/></xsl:template>
      </xsl:stylesheet>)"});
    EXPECT_EQ(page, "B") << space;
  }
}

}  // namespace
}  // namespace station
