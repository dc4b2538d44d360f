<?xml version="1.0" encoding="UTF-8"?>
<!-- Shows a clinical document (CDA): whose it is, when it was written, and the text of its sections. -->
<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform" xmlns:c="urn:hl7-org:v3"
                exclude-result-prefixes="c">
<xsl:output method="html" encoding="UTF-8"/>

<xsl:template name="date">
  <xsl:param name="time"/>
  <xsl:value-of select="substring($time, 1, 4)"/>
  <xsl:if test="string-length($time) &gt;= 6">-<xsl:value-of select="substring($time, 5, 2)"/></xsl:if>
  <xsl:if test="string-length($time) &gt;= 8">-<xsl:value-of select="substring($time, 7, 2)"/></xsl:if>
</xsl:template>

<xsl:template match="c:name">
  <xsl:for-each select="c:prefix | c:given | c:family | c:suffix | text()[normalize-space()]">
    <xsl:value-of select="normalize-space(.)"/><xsl:text> </xsl:text>
  </xsl:for-each>
</xsl:template>

<xsl:template match="/">
  <xsl:variable name="document" select="c:ClinicalDocument"/>
  <xsl:variable name="patient" select="$document/c:recordTarget/c:patientRole"/>
  <html>
    <head>
      <title><xsl:value-of select="$document/c:title"/></title>
      <style>body { font-family: sans-serif } td, th { text-align: left; vertical-align: top; padding: 2px 8px }</style>
    </head>
    <body>
      <h1><xsl:value-of select="$document/c:title"/></h1>
      <table>
        <tr><th>Patient</th><td><xsl:apply-templates select="$patient/c:patient/c:name[1]"/></td></tr>
        <tr><th>Date of birth</th><td><xsl:call-template name="date">
          <xsl:with-param name="time" select="$patient/c:patient/c:birthTime/@value"/></xsl:call-template></td></tr>
        <tr><th>Sex</th><td><xsl:for-each select="$patient/c:patient/c:administrativeGenderCode">
          <xsl:value-of select="concat(@displayName, @code[not(../@displayName)])"/></xsl:for-each></td></tr>
        <tr><th>Patient ID</th><td><xsl:value-of select="$patient/c:id[1]/@extension"/></td></tr>
        <tr><th>Written</th><td><xsl:call-template name="date">
          <xsl:with-param name="time" select="$document/c:effectiveTime/@value"/></xsl:call-template></td></tr>
        <tr><th>By</th><td><xsl:for-each select="$document/c:author/c:assignedAuthor">
          <xsl:apply-templates select="c:assignedPerson/c:name[1]"/>
          <xsl:value-of select="c:representedOrganization/c:name"/><br/></xsl:for-each></td></tr>
      </table>
      <xsl:apply-templates select="$document/c:component//c:section[not(ancestor::c:section)]"/>
      <xsl:apply-templates select="$document/c:component/c:nonXMLBody/c:text[not(@mediaType) or starts-with(@mediaType, 'text/')]"/>
    </body>
  </html>
</xsl:template>

<xsl:template match="c:section">
  <h2><xsl:value-of select="c:title"/></h2>
  <xsl:apply-templates select="c:text"/>
  <xsl:apply-templates select="c:component/c:section"/>
</xsl:template>

<xsl:template match="c:text"><div><xsl:apply-templates/></div></xsl:template>
<xsl:template match="c:paragraph"><p><xsl:apply-templates/></p></xsl:template>
<xsl:template match="c:list"><ul><xsl:apply-templates/></ul></xsl:template>
<xsl:template match="c:list[@listType = 'ordered']"><ol><xsl:apply-templates/></ol></xsl:template>
<xsl:template match="c:item"><li><xsl:apply-templates/></li></xsl:template>
<xsl:template match="c:caption"><b><xsl:apply-templates/></b></xsl:template>
<xsl:template match="c:br"><br/></xsl:template>
<xsl:template match="c:content[contains(@styleCode, 'Bold')]"><b><xsl:apply-templates/></b></xsl:template>
<xsl:template match="c:content[contains(@styleCode, 'Italics')]"><i><xsl:apply-templates/></i></xsl:template>
<xsl:template match="c:content[contains(@styleCode, 'Underline')]"><u><xsl:apply-templates/></u></xsl:template>
<xsl:template match="c:content[@revised = 'delete']"/>
<xsl:template match="c:table/c:caption"><caption><xsl:apply-templates/></caption></xsl:template>
<xsl:template match="c:table"><table border="1"><xsl:apply-templates/></table></xsl:template>
<xsl:template match="c:thead | c:tbody | c:tfoot | c:tr | c:th | c:td | c:sub | c:sup">
  <xsl:element name="{local-name()}">
    <xsl:copy-of select="@colspan | @rowspan"/>
    <xsl:apply-templates/>
  </xsl:element>
</xsl:template>
</xsl:stylesheet>
