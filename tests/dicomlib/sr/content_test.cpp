/*
 * Builds structured reports through the C interface, writes them into a DICOM object and opens
 * that object again to see what survived. A report owns a tree with a cursor; items are added,
 * found and removed relative to that cursor, and a handle gives access to the values of the
 * current item. Most tests use the fixture's object and report, and those about stored values read
 * them back through a second report. Some edit the dataset between writing and reading, to stand
 * for content that the setters can't express.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <string>
#include <vector>

#include "tests/dicomlib/images.h"
#include "tests/dicomlib/sr/reports.h"
#include "tests/support/temp_folder.h"

namespace quennic {
namespace {

// The order of the members matters: each of report and tree is initialized from the one before.
// The tree is a plain pointer into the report, so a test that replaces the report must fetch the
// tree again.
class Content : public testing::Test {
 protected:
  ObjectOwner object = new_report(QUENNIC_REPORT_COMPREHENSIVE);
  ReportOwner report = open(object);
  TSRDocumentTree* tree = TSRDocument_getDocumentTree(report.get());
  Buffers b;
};

TEST_F(Content, IsATreeWithACursor) {
  const uint64_t root = TSRDocumentTree_goToRoot(tree);
  const auto add = [&](int32_t mode) {
    return TSRDocumentTree_addContentItem(tree, QUENNIC_RELATIONSHIP_CONTAINS, QUENNIC_CONTENT_TEXT,
                                          mode);
  };
  // Adding moves the cursor to the new item, so each call counts from the previous one. Below the
  // root comes second, before it first, and below first comes child, on level 3.
  const uint64_t second = add(QUENNIC_ADD_BELOW);
  const uint64_t first = add(QUENNIC_ADD_BEFORE);
  const uint64_t child = add(QUENNIC_ADD_BELOW);
  EXPECT_EQ(TSRDocumentTree_getCurrentLevel(tree), 3u);
  // A move that isn't possible returns 0 and leaves the cursor where it was, as the next line
  // shows.
  EXPECT_EQ(TSRDocumentTree_goDown(tree), 0u);
  EXPECT_EQ(TSRDocumentTree_getNodeID(tree), child);
  EXPECT_EQ(TSRDocumentTree_goUp(tree), first);
  EXPECT_EQ(TSRDocumentTree_goToPrevious(tree), 0u);
  EXPECT_EQ(TSRDocumentTree_goToNext(tree), second);

  // Iteration goes depth first, so child comes before its parent's sibling. After the last item it
  // returns 0 and the cursor points nowhere, which the next two checks rely on.
  std::vector<uint64_t> order{TSRDocumentTree_goToRoot(tree)};
  while (const uint64_t id = TSRDocumentTree_iterate(tree)) order.push_back(id);
  EXPECT_EQ(order, (std::vector{root, first, child, second}));
  EXPECT_FALSE(TSRDocumentTree_isValidNode(tree));
  EXPECT_EQ(add(QUENNIC_ADD_BELOW), 0u) << "it would take the place of all others";

  // With true the search covers the whole tree, even when the cursor is invalid. With false, first
  // isn't found from second, which comes after it.
  EXPECT_EQ(TSRDocumentTree_goToNode(tree, second, true), second);
  EXPECT_EQ(TSRDocumentTree_goToNode(tree, first, false), 0u);
  EXPECT_EQ(TSRDocumentTree_goToNode(tree, first, true), first);
  // Removal takes the children along and returns the item that is current afterwards, here the
  // next sibling.
  EXPECT_EQ(TSRDocumentTree_removeCurrentContentItem(tree), second);
  EXPECT_EQ(TSRDocumentTree_goToNode(tree, child, true), 0u);

  // These numbers name no kind of item that can be added.
  for (int32_t type : {0, 16, 17, -1})
    EXPECT_EQ(TSRDocumentTree_addContentItem(tree, QUENNIC_RELATIONSHIP_CONTAINS, type, 0), 0u);
  TSRDocumentTree_goToRoot(tree);
  EXPECT_EQ(add(QUENNIC_ADD_AFTER), 0u) << "a report with two root items can't be written";
  EXPECT_EQ(add(QUENNIC_ADD_BEFORE), 0u);
  TSRDocumentTree_removeCurrentContentItem(tree);
  EXPECT_TRUE(TSRDocumentTree_isEmpty(tree));
  EXPECT_TRUE(add(QUENNIC_ADD_AFTER)) << "the first becomes the root";
}

// The tree hands out one handle again and again. Moving the cursor doesn't change what it shows;
// asking for the current item does, also for callers who kept the earlier pointer.
TEST_F(Content, HandleShowsTheItemThatWasCurrentWhenAskedFor) {
  TZRContentItem* item = add_item(tree, QUENNIC_CONTENT_TEXT, "Text");
  TSRDocumentTree_goToRoot(tree);
  EXPECT_EQ(TZRContentItem_getValueType(item), QUENNIC_CONTENT_TEXT);
  EXPECT_EQ(TSRDocumentTree_getCurrentContentItem(tree), item);
  EXPECT_EQ(TZRContentItem_getValueType(item), QUENNIC_CONTENT_CONTAINER);
  EXPECT_EQ(TZRContentItem_getRelationshipType(item), QUENNIC_RELATIONSHIP_ROOT);
  EXPECT_TRUE(TZRContentItem_getConceptName(item, b[0], b[1], b[2]));
  EXPECT_EQ(b.text(0) + b.text(1) + b.text(2), "DT.0199TOLVANENew");

  // It must not lead into what has gone.
  TSRDocumentTree_removeCurrentContentItem(tree);
  EXPECT_EQ(TZRContentItem_getValueType(item), QUENNIC_CONTENT_NONE);
  EXPECT_FALSE(TZRContentItem_setStringValue(item, "x"));
  TSRDocument_read(report.get(), object.get(), 0, true);
  // The handle is pointed at an item again first; otherwise it would show nothing even before the
  // next read replaces the tree.
  TSRDocumentTree_getCurrentContentItem(tree);
  TSRDocument_read(report.get(), Image{}.holding(Image{}.counting()).get(), 0, false);
  EXPECT_EQ(TZRContentItem_getValueType(item), QUENNIC_CONTENT_NONE);
}

// Setters accept only what suits the kind of item and reject malformed values, and a rejected call
// leaves the earlier value in place. That is why each wrong call follows a good one, and the good
// values are expected after reading.
TEST_F(Content, KeepsValuesThroughTheObject) {
  TZRContentItem* item = add_item(tree, QUENNIC_CONTENT_PNAME, "Reader");
  EXPECT_TRUE(TZRContentItem_setStringValue(item, "Doe^Jane"));
  EXPECT_TRUE(TZRContentItem_setObservationDateTime(item, "20240105"));
  EXPECT_FALSE(TZRContentItem_setCodeValue(item, "1", "2", "3"));
  // A backslash separates values in DICOM, so a meaning that contains one would be read as two.
  EXPECT_FALSE(TZRContentItem_setConceptName(item, "1", "2", "two\\values"));
  item = add_item(tree, QUENNIC_CONTENT_CODE, "Side");
  EXPECT_TRUE(TZRContentItem_setCodeValue(item, "L", "99TEST", "links"));
  EXPECT_FALSE(TZRContentItem_setCodeValue(item, "L", "", "links"));
  EXPECT_FALSE(TZRContentItem_setStringValue(item, "links"));
  item = add_item(tree, QUENNIC_CONTENT_NUM, "Length");
  EXPECT_TRUE(TZRContentItem_setNumericValue(item, "1.5", "mm", "UCUM", "millimetre"));
  // DICOM decimal strings take a point, not a comma.
  EXPECT_FALSE(TZRContentItem_setNumericValue(item, "1,5", "mm", "UCUM", "millimetre"));
  item = add_item(tree, QUENNIC_CONTENT_COMPOSITE, "Report");
  EXPECT_TRUE(TZRContentItem_setCompositeReferenceValue(item, "1.2.3", "1.02"));
  EXPECT_FALSE(TZRContentItem_setCompositeReferenceValue(item, "1.2.3", ""));
  item = add_item(tree, QUENNIC_CONTENT_WAVEFORM, "ECG");
  EXPECT_TRUE(TZRContentItem_setWaveformReferenceValue(item, "1.2.3", "1.3"));
  EXPECT_TRUE(TSRDocument_write(report.get(), object.get()));

  const ReportOwner read = open(object);
  TSRDocumentTree* found = TSRDocument_getDocumentTree(read.get());
  const auto next = [&] {
    TSRDocumentTree_iterate(found);
    // Fresh buffers keep text of the previous item from passing for that of the next.
    b = Buffers();
    return TSRDocumentTree_getCurrentContentItem(found);
  };
  item = next();
  EXPECT_TRUE(TZRContentItem_getStringValue(item, b[0]));
  EXPECT_TRUE(TZRContentItem_getObservationDateTime(item, b[1]));
  EXPECT_EQ(b.text(0) + b.text(1), "Doe^Jane20240105");
  // The length leaves out the terminating zero: Doe^Jane has 8 characters.
  EXPECT_EQ(TZRContentItem_getStringLength(item), 8u);
  item = next();
  EXPECT_TRUE(TZRContentItem_getCodeValue(item, b[0], b[1], b[2]));
  EXPECT_EQ(b.text(0) + b.text(1) + b.text(2), "L99TESTlinks");
  // A code item has no string value, yet the call succeeds and gives empty text. The numeric
  // getter, in contrast, fails and leaves the buffers alone, so 99TEST from the code is still
  // there.
  EXPECT_TRUE(TZRContentItem_getStringValue(item, b[0]));
  EXPECT_EQ(b.text(0), "");
  EXPECT_FALSE(TZRContentItem_getNumericValue(item, b[0], b[1], b[2], b[3]));
  EXPECT_EQ(b.text(1), "99TEST");
  item = next();
  EXPECT_TRUE(TZRContentItem_getNumericValue(item, b[0], b[1], b[2], b[3]));
  EXPECT_EQ(b.text(0) + b.text(1) + b.text(2) + b.text(3), "1.5mmUCUMmillimetre");
  item = next();
  EXPECT_TRUE(TZRContentItem_getCompositeReferenceValue(item, b[0], b[1]));
  EXPECT_EQ(b.text(0) + "," + b.text(1), "1.2.3,1.02");
  item = next();
  EXPECT_TRUE(TZRContentItem_getWaveformReferenceValue(item, b[0], b[1]));
  EXPECT_EQ(b.text(0) + "," + b.text(1), "1.2.3,1.3");
}

// Other makers tell more of values than callers see.
TEST_F(Content, StaysWholeWhenItIsSavedAsItWasRead) {
  // Gives the four items their names and values in tree order and writes the report. It captures
  // by reference, so after report and tree are replaced further down it works on the new ones.
  const auto name_and_value = [&] {
    const auto next = [&] {
      TSRDocumentTree_iterate(tree);
      TZRContentItem* item = TSRDocumentTree_getCurrentContentItem(tree);
      EXPECT_TRUE(TZRContentItem_setConceptName(item, "T.1", "99TEST", "Finding"));
      return item;
    };
    TSRDocumentTree_goToRoot(tree);
    EXPECT_TRUE(TZRContentItem_setNumericValue(next(), "1.5", "mm", "UCUM", "millimetre"));
    EXPECT_TRUE(TZRContentItem_setCodeValue(next(), "L", "99TEST", "left"));
    EXPECT_TRUE(TZRContentItem_setImageReferenceValue(next(), "1.2", "1.3"));
    EXPECT_TRUE(TZRContentItem_setWaveformReferenceValue(next(), "1.2", "1.4"));
    EXPECT_TRUE(TSRDocument_write(report.get(), object.get()));
  };
  for (const int32_t type :
       {QUENNIC_CONTENT_NUM, QUENNIC_CONTENT_CODE, QUENNIC_CONTENT_IMAGE, QUENNIC_CONTENT_WAVEFORM})
    add_item(tree, type, "New");
  name_and_value();

  // Finds the nth item of the content sequence in the written dataset, then the first item of a
  // sequence inside it.
  const auto value = [&](uint32_t item, uint16_t group, uint16_t element) {
    DcmItem* found = DCMGetDICOMTagSQ(DCMGetDICOMDataset(object.get()), 0x0040, 0xA730, item);
    return DCMGetDICOMTagSQ(found, group, element, 0);
  };
  // These details have no setter here, so they are put straight into the dataset. This has to come
  // after the first write and before the report is opened again, which then takes them in.
  DcmItem* number = value(0, 0x0040, 0xA300);
  DCMSetDICOMTagStr(number, 0x0040, 0xA161, "1.5000001");                                 // exactly
  DCMSetDICOMTagStr(DCMGetDICOMTagSQ(number, 0x0040, 0x08EA, 0), 0x0008, 0x0103, "1.4");  // version
  DCMSetDICOMTagStr(value(1, 0x0040, 0xA043), 0x0008, 0x0103, "2");
  DCMSetDICOMTagStr(value(1, 0x0040, 0xA168), 0x0008, 0x0103, "3");
  DCMSetDICOMTagStr(value(2, 0x0008, 0x1199), 0x0062, 0x000B, "7");     // segment
  DCMSetDICOMTagStr(value(3, 0x0008, 0x1199), 0x0040, 0xA0B0, "1\\2");  // channel

  const station::TempFolder folder;
  const std::string path = folder / "dump";
  const auto dump = [&] {
    EXPECT_TRUE(DCMDumpDDOMem(object.get(), path.c_str()));
    return station::ReadWholeFile(path);
  };
  const std::string before = dump();
  // Setting the values that are already there must not drop the details: the dump has to match to
  // the letter.
  report = open(object);
  tree = TSRDocument_getDocumentTree(report.get());
  name_and_value();
  EXPECT_EQ(dump(), before);

  TSRDocumentTree_goToRoot(tree);
  TSRDocumentTree_iterate(tree);
  // The exact 1.5000001 belongs to 1.5. Kept beside 2 it would contradict the value, so a changed
  // number must remove it.
  TZRContentItem_setNumericValue(TSRDocumentTree_getCurrentContentItem(tree), "2", "mm", "UCUM",
                                 "millimetre");
  EXPECT_TRUE(TSRDocument_write(report.get(), object.get()));
  EXPECT_FALSE(DCMTagItemPresent(value(0, 0x0040, 0xA300), 0x0040, 0xA161)) << "another number";
}

TEST_F(Content, IsReadElsewhereWhateverUsersType) {
  const station::TempFolder folder;
  const std::string path = (folder / "report").string();
  // A vertical tab, a control character and a lone blank are things that users can type or paste.
  // The escape \x1F ends before the p, which is no hexadecimal digit.
  for (const char* text : {"Clear\vlungs", "Broncho\x1Fpneumonia", " "}) {
    SCOPED_TRACE(text);
    add_text(report, "Findings", text);
    ASSERT_TRUE(TSRDocument_write(report.get(), object.get()));
    ASSERT_TRUE(DCMSaveDDO(object.get(), path.c_str()));
    // The dsrdump tool has to be in the PATH. Its output goes to a file, so a failure can show
    // what it complained about.
    EXPECT_EQ(std::system(("dsrdump " + path + " >" + path + ".txt 2>&1").c_str()), 0)
        << station::ReadWholeFile(path + ".txt");
  }
}

TEST_F(Content, CutsLongNamesBetweenCharactersButNoValue) {
  // The name has 254 letters of one byte and three of two bytes, 260 in all. As a concept name it
  // comes back with 254 bytes and not with half an ä; as a value it comes back whole.
  std::string name(254, 'x');
  name += "äöü";
  const ReportOwner other(TSRDocument_new());
  TZRContentItem* item = add_item(tree, QUENNIC_CONTENT_TEXT, name.c_str());
  EXPECT_TRUE(TZRContentItem_setStringValue(item, name.c_str()));
  // Values have no upper limit, so a caller asks for the length first and adds one for the
  // terminating zero.
  std::vector<char> whole(TZRContentItem_getStringLength(item) + 1);
  EXPECT_TRUE(TZRContentItem_getStringValue(item, whole.data()));
  EXPECT_EQ(whole.data(), name);
  EXPECT_TRUE(TZRContentItem_getConceptName(item, b[0], b[1], b[2]));
  EXPECT_EQ(b.text(2), std::string(254, 'x'));
}

TEST_F(Content, RefersToImagesFramesAndPresentationStates) {
  const int32_t frames[] = {3, 1, 3, 2}, more[] = {2, 5};
  TZRContentItem* item = add_item(tree, QUENNIC_CONTENT_IMAGE, "Image");
  const auto get = [&] {
    // The getter isn't told how much room there is, so the count must be asked for right before
    // it.
    std::vector<int32_t> found(TZRContentItem_getNumberOfItems(item));
    EXPECT_TRUE(
        TZRContentItem_getImagePSFrameReferenceValue(item, b[0], b[1], b[2], b[3], found.data()));
    return found;
  };
  EXPECT_TRUE(TZRContentItem_setImagePSFrameReferenceValue(
      item, "1.2.840.10008.5.1.4.1.1.2", "1.5", "1.2.840.10008.5.1.4.1.1.11.1", "1.6", frames, 4));
  // A frame named twice is kept once, at its first place. Adding 2 and 5 to 3, 1, 2 then appends
  // just the 5.
  EXPECT_EQ(get(), (std::vector{3, 1, 2}));
  EXPECT_EQ(b.text(1) + "," + b.text(3), "1.5,1.6");
  EXPECT_TRUE(TZRContentItem_setFrameReferenceValue(item, more, 2));
  EXPECT_EQ(get(), (std::vector{3, 1, 2, 5}));
  EXPECT_TRUE(TZRContentItem_setPSReferenceValue(item, "1.2.840.10008.5.1.4.1.1.11.1", "1.7"));
  // Replacing the presentation state keeps the frames: 4 frames plus the 7 of 1.7 make 11.
  EXPECT_EQ(get().size() + std::stoi(b.text(3).substr(2)), 11u);

  // A new image drops the frames and the presentation state of the old one. With no state to
  // report, its buffer isn't written and the question mark stays.
  EXPECT_TRUE(TZRContentItem_setImageReferenceValue(item, "1.2.3.4", "1.8"));
  b = Buffers();
  b[3][0] = '?';
  EXPECT_TRUE(get().empty());
  EXPECT_EQ(b.text(1) + b.text(3), "1.8?");

  item = add_item(tree, QUENNIC_CONTENT_TEXT, "Text");
  EXPECT_FALSE(TZRContentItem_setFrameReferenceValue(item, more, 2));
  EXPECT_FALSE(TZRContentItem_getFrameReferenceValue(item, nullptr));
  EXPECT_EQ(TZRContentItem_getNumberOfItems(item), 0u);
}

TEST_F(Content, GivesPointsByColumnAndRow) {
  // There is no setter: shapes come from other makers' reports.
  TZRContentItem* item = add_item(tree, QUENNIC_CONTENT_SCOORD, "Outline");
  EXPECT_EQ(TZRContentItem_getSpatialCoordinateGraphicDataCount(item), 0u);
  // Writing creates the item in the dataset, where the shape is then filled in by hand.
  EXPECT_TRUE(TSRDocument_write(report.get(), object.get()));
  DcmItem* shape = DCMGetDICOMTagSQ(DCMGetDICOMDataset(object.get()), 0x0040, 0xA730, 0);
  ASSERT_TRUE(shape);
  DCMSetDICOMTagStr(shape, 0x0070, 0x0023, "POLYLINE");
  DCMSetDICOMTagStr(shape, 0x0070, 0x0022, "1\\2\\3\\4\\5\\6\\1\\2");

  const ReportOwner read = open(object);
  tree = TSRDocument_getDocumentTree(read.get());
  TSRDocumentTree_goDown(tree);
  item = TSRDocumentTree_getCurrentContentItem(tree);
  // Eight numbers make four points, column before row; the outline is closed, so the last point
  // repeats the first. The array needs two floats per point.
  ASSERT_EQ(TZRContentItem_getSpatialCoordinateGraphicDataCount(item), 4u);
  std::vector<float> points(8);
  int32_t type = 0;
  EXPECT_TRUE(TZRContentItem_getSpatialCoordinateValue(item, &type, points.data()));
  EXPECT_EQ(type, QUENNIC_GRAPHIC_POLYLINE);
  EXPECT_EQ(points, (std::vector<float>{1, 2, 3, 4, 5, 6, 1, 2}));
}

TEST_F(Content, RefersToOtherItemsButNotToThoseAbove) {
  const uint64_t root = TSRDocumentTree_goToRoot(tree);
  add_item(tree, QUENNIC_CONTENT_NUM, "Length");
  const uint64_t target = TSRDocumentTree_getNodeID(tree);
  add_item(tree, QUENNIC_CONTENT_NUM, "Area");
  const uint64_t source = TSRDocumentTree_getNodeID(tree);
  const auto refer = [&](uint64_t id) {
    return TSRDocumentTree_addByReferenceRelationship(tree, QUENNIC_RELATIONSHIP_INFERRED_FROM, id);
  };
  // Refused are no item at all, an item above the source, the source itself and an ID that doesn't
  // exist. A reference upwards would make a loop.
  for (uint64_t id : {uint64_t{0}, root, source, uint64_t{1} << 40}) EXPECT_EQ(refer(id), 0u) << id;
  const uint64_t reference = refer(target);
  EXPECT_TRUE(reference);
  // Unlike adding an item, adding a reference leaves the cursor on the source; the reference
  // becomes its child.
  EXPECT_EQ(TSRDocumentTree_getNodeID(tree), source);

  TZRContentItem* item = TSRDocumentTree_getCurrentContentItem(tree);
  EXPECT_EQ(TZRContentItem_getReferencedNodeID(item), 0u);
  EXPECT_TRUE(TZRContentItem_getReferencedContentItem(item, b[0]));
  EXPECT_EQ(b.text(0), "");
  TSRDocumentTree_goDown(tree);
  item = TSRDocumentTree_getCurrentContentItem(tree);
  EXPECT_EQ(TZRContentItem_getValueType(item), QUENNIC_CONTENT_BY_REFERENCE);
  EXPECT_EQ(TZRContentItem_getReferencedNodeID(item), target);
  EXPECT_TRUE(TZRContentItem_getReferencedContentItem(item, b[0]));
  // The position counts from 1 on each level: the first child of the root is 1.1.
  EXPECT_EQ(b.text(0), "1.1");
  EXPECT_EQ(TSRDocumentTree_addContentItem(tree, QUENNIC_RELATIONSHIP_CONTAINS,
                                           QUENNIC_CONTENT_TEXT, QUENNIC_ADD_BELOW),
            0u)
      << "nobody would find it in the file";

  TSRDocumentTree_goToNode(tree, target, true);
  // The cursor moves on to source, the next sibling. The report can still be written afterwards,
  // since nothing points to the removed item any more.
  EXPECT_EQ(TSRDocumentTree_removeCurrentContentItem(tree), source);
  EXPECT_EQ(TSRDocumentTree_getNodeID(tree), source);
  EXPECT_EQ(TSRDocumentTree_goDown(tree), 0u) << "the reference has gone with its target";
  EXPECT_TRUE(TSRDocument_write(report.get(), object.get()));
}

TEST_F(Content, ListsInstancesOnce) {
  TSRSOPInstanceReferenceList* list =
      TSRDocument_getCurrentRequestedProcedureEvidence(report.get());
  b[0][0] = '?';
  // With no current entry the getter doesn't touch the buffer.
  TSRSOPInstanceReferenceList_getStudyInstanceUID(list, b[0]);
  EXPECT_EQ(b.text(0), "?");
  EXPECT_FALSE(TSRSOPInstanceReferenceList_gotoFirstItem(list));
  EXPECT_FALSE(TSRSOPInstanceReferenceList_addItem(list, "1.1", "", "1.3", "1.4"));
  EXPECT_TRUE(TSRSOPInstanceReferenceList_empty(list));
  // Adding the same instance again succeeds but makes no second entry, as the list read back
  // shows.
  for (const char* uid : {"1.04", "1.5", "1.04"})
    EXPECT_TRUE(TSRSOPInstanceReferenceList_addItem(list, "1.1", "1.2", "1.3", uid));
  EXPECT_TRUE(TSRSOPInstanceReferenceList_addItem(list, "2.1", "2.2", "1.3", "2.4"));
  // An instance that is already listed can't be given another class.
  EXPECT_FALSE(TSRSOPInstanceReferenceList_addItem(list, "2.1", "2.2", "1.9", "2.4"));
  EXPECT_TRUE(TSRDocument_write(report.get(), object.get()));

  const ReportOwner read = open(object);
  list = TSRDocument_getCurrentRequestedProcedureEvidence(read.get());
  std::string found;
  for (bool more = TSRSOPInstanceReferenceList_gotoFirstItem(list); more;
       more = TSRSOPInstanceReferenceList_gotoNextItem(list)) {
    TSRSOPInstanceReferenceList_getStudyInstanceUID(list, b[0]);
    TSRSOPInstanceReferenceList_getSeriesInstanceUID(list, b[1]);
    TSRSOPInstanceReferenceList_getSOPClassUID(list, b[2]);
    TSRSOPInstanceReferenceList_getSOPInstanceUID(list, b[3]);
    found += b.text(0) + "/" + b.text(1) + "/" + b.text(2) + "/" + b.text(3) + " ";
  }
  EXPECT_EQ(found, "1.1/1.2/1.3/1.5 1.1/1.2/1.3/1.04 2.1/2.2/1.3/2.4 ");
}

}  // namespace
}  // namespace quennic
