<?xml version="1.0" encoding="UTF-8"?>
<!-- Shows a continuity of care record (CCR): whose it is, and each of its lists with all that it says. -->
<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform" xmlns:c="urn:astm-org:CCR"
                exclude-result-prefixes="c">
<xsl:output method="html" encoding="UTF-8"/>

<xsl:template match="/">
  <xsl:variable name="record" select="*"/>
  <xsl:variable name="patient"
    select="$record/*[local-name() = 'Actors']/*[*[local-name() = 'ActorObjectID'] =
            $record/*[local-name() = 'Patient'][1]/*[local-name() = 'ActorID']]"/>
  <html>
    <head>
      <title>Continuity of Care Record</title>
      <style>body { font-family: sans-serif } td { vertical-align: top; padding: 2px 8px }</style>
    </head>
    <body>
      <h1>Continuity of Care Record</h1>
      <p><b><xsl:for-each select="$patient//*[local-name() = 'CurrentName']/*">
        <xsl:value-of select="."/><xsl:text> </xsl:text></xsl:for-each></b>
        <xsl:value-of select="$patient//*[local-name() = 'DateOfBirth']"/></p>
      <xsl:for-each select="$record/*[local-name() = 'Body']/*">
        <h2><xsl:value-of select="local-name()"/></h2>
        <table border="1">
          <xsl:for-each select="*">
            <tr>
              <xsl:for-each select="*[not(contains(local-name(), 'ObjectID')) and local-name() != 'Source']">
                <td><xsl:for-each select=".//text()[normalize-space() and not(ancestor::*[local-name() = 'ActorID'])]">
                  <xsl:value-of select="normalize-space(.)"/><xsl:text> </xsl:text></xsl:for-each></td>
              </xsl:for-each>
            </tr>
          </xsl:for-each>
        </table>
      </xsl:for-each>
    </body>
  </html>
</xsl:template>
</xsl:stylesheet>
