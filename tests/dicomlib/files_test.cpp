/*
 * Exercises reading, writing and converting whole DICOM objects through files, a pipe and memory
 * buffers. The tests of Files take an image that the fixture saved, alter the object or the bytes
 * on the disc, open it again and compare its frames with the pixels it was made from. Since long
 * values stay in the file until they are asked for, some of them replace or remove the file while
 * an object still depends on it. The tests of buffers and objects feed in bytes put together by
 * hand or pass objects through memory. The rest covers new UIDs, dumps and the making of folders.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstring>
#include <filesystem>
#include <set>
#include <string>

#include "dcmtk/dcmdata/dctk.h"
#include "tests/dicomlib/images.h"
#include "tests/support/temp_folder.h"

namespace quennic {
namespace {

using station::ReadWholeFile;
using station::TempFolder;
using station::WriteWholeFile;

// Hides the open() of fcntl.h inside this namespace, which is why the pipe test writes ::open. The
// owner is empty when the file cannot be read.
ObjectOwner open(const std::filesystem::path& path) {
  return ObjectOwner(DCMReadDDO(path.c_str(), -1));
}

// Large enough that its pixels stay in the file.
const Image kLarge{.rows = 100, .columns = 100, .frames = 3};

// Saves the large image anew for each test. The members are made in the order of their declaration
// and before the constructor's body, so path can build on folder, and the body on all three.
class Files : public testing::Test {
 protected:
  // The folders a and b do not exist yet; saving has to make them.
  Files() { EXPECT_TRUE(DCMSaveDDO(kLarge.holding(pixels).get(), path.c_str())); }

  // Frames count from 1, so frame 3 starts two frame lengths into the pixels.
  Bytes frame(int number) {
    return slice(pixels, (number - 1) * kLarge.frame_bytes(), kLarge.frame_bytes());
  }

  const Bytes pixels = kLarge.counting();
  const TempFolder folder;
  const std::filesystem::path path = folder / "a/b/image.dcm";
};

TEST_F(Files, CanBeSavedWhereTheyWereReadFrom) {
  const ObjectOwner object = open(path);
  DCMSetDICOMTagStr(DCMGetDICOMDataset(object.get()), 0x0010, 0x0010, "Roe^Richard");
  EXPECT_TRUE(DCMSaveDDO(object.get(), path.c_str()));
  // Nothing has asked for the pixels before the save, so the object must still reach them after
  // its own file was replaced.
  EXPECT_EQ(read_frame(object, 3, kLarge.frame_bytes()), frame(3)) << "the old file is gone";
  const ObjectOwner saved = open(path);
  EXPECT_STREQ(text(saved, 0x0010, 0x0010), "Roe^Richard");
  EXPECT_EQ(read_frame(saved, 3, kLarge.frame_bytes()), frame(3));
  // The folder holds one entry, so no temporary file stayed beside the image.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(path.parent_path()), {}), 1)
      << "nothing else is left behind";
}

TEST_F(Files, KeepTheirLinksAndWhoMayReadThem) {
  const std::filesystem::path link = folder / "link.dcm";
  std::filesystem::create_symlink(path, link);
  ASSERT_EQ(chmod(path.c_str(), 0640), 0);
  // Saving through the link has to change the file behind it. Putting a new file in place of the
  // path would turn the link into a file, and a new file would not have the mode 0640 by itself.
  EXPECT_TRUE(DCMSaveDDO(open(link).get(), link.c_str()));
  EXPECT_TRUE(std::filesystem::is_symlink(link));
  EXPECT_EQ(std::filesystem::status(path).permissions(), std::filesystem::perms{0640});
}

// As archives of other systems are unpacked by some programs.
TEST_F(Files, MayHaveABackslashInTheirName) {
  // No such name exists; the backslashes have to be taken as separators to find a/b/image.dcm.
  EXPECT_EQ(read_frame(open(folder / "a\\b\\image.dcm"), 2, kLarge.frame_bytes()), frame(2));
  // Now the backslash is part of the name itself, and the same call has to find that as well.
  std::filesystem::rename(path, folder / "DICOM\\image.dcm");
  EXPECT_EQ(read_frame(open(folder / "DICOM\\image.dcm"), 2, kLarge.frame_bytes()), frame(2));
}

TEST_F(Files, StayReadableForAllThatWasCopiedFromThem) {
  const ObjectOwner other(DCMNewDDO());
  {
    const ObjectOwner object = open(path);
    std::filesystem::remove(path);
    // Other content now lies under the same path. Whoever opened the path again would read x
    // instead of pixels.
    WriteWholeFile(path, std::string(100000, 'x'));
    EXPECT_TRUE(DCMMergeDatasetToDataset(object.get(), other.get()));
  }
  // The object that was read is gone by now too, so the copy has to keep hold of the pixels on its
  // own.
  EXPECT_EQ(read_frame(other, 2, kLarge.frame_bytes()), frame(2));
}

TEST_F(Files, ThatCannotBeWrittenLeaveTheOldOne) {
  const std::string before = ReadWholeFile(path);
  const ObjectOwner object = open(path);
  DCMSetDICOMXferEnum(object.get(), QUENNIC_SYNTAX_JPEG_BASELINE);  // which the pixels are not
  EXPECT_FALSE(DCMSaveDDO(object.get(), path.c_str()));
  // A folder is no file that could be written.
  EXPECT_FALSE(DCMSaveDDO(object.get(), folder.Path().c_str()));
  EXPECT_EQ(ReadWholeFile(path), before);
  char buffer[1000];
  // Zero means failure here and not lack of room: a buffer that is merely too small is filled as
  // far as it goes.
  EXPECT_EQ(DCMPutBuffer(object.get(), buffer, sizeof buffer), 0u);
}

TEST_F(Files, AreWrittenIntoAPipeThatStays) {
  const std::string pipe = (folder / "pipe").string();
  ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
  // Opened for reading and writing, so neither this call nor the one that saves waits for another
  // end. Without O_NONBLOCK the read below would hang if nothing had been written.
  const int reader = ::open(pipe.c_str(), O_RDWR | O_NONBLOCK);  // and has room for a small object
  const ObjectOwner object(DCMNewDDO());
  DCMSetDICOMTagStr(DCMGetDICOMDataset(object.get()), 0x0010, 0x0020, "4711");
  EXPECT_TRUE(DCMSaveDDO(object.get(), pipe.c_str()));
  // The bytes have to go into the pipe; a new file moved to its place would leave the reader with
  // nothing.
  EXPECT_TRUE(std::filesystem::is_fifo(pipe));
  // 128 bytes of preamble and the four letters DICM.
  char beginning[132] = {};
  EXPECT_EQ(read(reader, beginning, sizeof beginning), 132);
  EXPECT_EQ(std::string(beginning + 128, 4), "DICM");
  close(reader);
}

TEST_F(Files, CarryTheIdentityOfTheLibrary) {
  const ObjectOwner saved = open(path);
  // The implementation's class UID and version name, then the instance UID and the transfer
  // syntax, here explicit little endian.
  EXPECT_STREQ(text(saved, 0x0002, 0x0012), "1.2.999.424242.1.6.4");
  EXPECT_STREQ(text(saved, 0x0002, 0x0013), "TOLVANE 6.04");
  EXPECT_STREQ(text(saved, 0x0002, 0x0003), "1.2.3.4");
  EXPECT_STREQ(text(saved, 0x0002, 0x0010), "1.2.840.10008.1.2.1");

  const ObjectOwner bare(DCMNewDDO());
  EXPECT_TRUE(DCMSaveDDO(bare.get(), path.c_str()));
  // An object without a SOP class still gets one in its meta header, below the library's own root.
  EXPECT_STREQ(text(open(path), 0x0002, 0x0002), "1.2.999.424242.1.0.1");
}

TEST_F(Files, CutShortGiveWhatLiesBeforeTheCut) {
  EXPECT_FALSE(DCMIsTruncated(open(path).get()));
  const std::string whole = ReadWholeFile(path);
  // The cut takes the third frame and the last 10 bytes of the second.
  WriteWholeFile(path, whole.substr(0, whole.size() - kLarge.frame_bytes() - 10));
  const ObjectOwner object = open(path);
  ASSERT_TRUE(object);
  EXPECT_TRUE(DCMIsTruncated(object.get()));
  EXPECT_STREQ(text(object, 0x0010, 0x0010), "Doe^Jane");
  EXPECT_EQ(read_frame(object, 1, kLarge.frame_bytes()), frame(1));
  Bytes second = frame(2);
  // What is missing of a frame that has begun is filled with zeros; a frame that has not begun
  // gives no bytes.
  std::fill(second.end() - 10, second.end(), 0);
  EXPECT_EQ(read_frame(object, 2, kLarge.frame_bytes()), second);
  EXPECT_EQ(read_frame(object, 3, kLarge.frame_bytes()), Bytes());
  // Saved to the path that its pixels are still read from.
  EXPECT_TRUE(DCMSaveDDO(object.get(), path.c_str()));

  // Also when it ends in the middle of its meta header.
  WriteWholeFile(path, whole.substr(0, whole.find("1.2.999")));
  EXPECT_STREQ(text(open(path), 0x0002, 0x0012), "");

  const std::size_t name = whole.find("Doe^Jane");
  // Three letters of the name are left. The elements before it are complete and keep their values.
  WriteWholeFile(path, whole.substr(0, name + 3));
  EXPECT_TRUE(DCMIsTruncated(open(path).get()));
  EXPECT_STREQ(text(open(path), 0x0010, 0x0010), "") << "half a name is none";
  EXPECT_STREQ(text(open(path), 0x0008, 0x0018), "1.2.3.4");
}

TEST_F(Files, AreWholeWhenOnlyTheirEndIsOdd) {
  const std::string native = ReadWholeFile(path);
  const ObjectOwner object = open(path);
  ASSERT_TRUE(DCMCompressDDO(object.get(), QUENNIC_SYNTAX_RLE, 90, 1, true, false));
  ASSERT_TRUE(DCMSaveDDO(object.get(), path.c_str()));
  const std::string frames = ReadWholeFile(path);
  // The tag of an item (FFFE,E000) in little endian; its last place is where the third frame
  // begins. The delimiter at the end has another tag and does not match.
  const std::size_t third = frames.rfind(std::string("\xFE\xFF\x00\xE0", 4));
  // Everything before Pixel Data (7FE0,0010). The fourth byte of the tag is a zero, which would
  // end this literal.
  const std::string document = native.substr(0, native.rfind("\xE0\x7F\x10"));
  const struct {
    const char* what;
    std::string file;
    bool truncated;
  } cases[] = {
      {"without the delimiter behind the frames", frames.substr(0, frames.size() - 8), false},
      {"with half of it", frames.substr(0, frames.size() - 4), false},
      {"without the last frame", frames.substr(0, third), true},
      {"without the last frame's last byte", frames.substr(0, frames.size() - 9), true},
      {"with a stray byte", frames + '\0', false},
      {"native, with a stray byte", native + 'x', false},
      {"without pixels, with a line end", document + "\r\n", false},
      {"cut within a tag", native.substr(0, document.size() + 3), true},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    WriteWholeFile(path, c.file);
    const ObjectOwner read = open(path);
    ASSERT_TRUE(read);
    EXPECT_EQ(DCMIsTruncated(read.get()), c.truncated);
    // Leaves out the case with a line end, which is exactly two bytes longer than the document and
    // has no frames to compare.
    if (!c.truncated && c.file.size() > document.size() + 2) {
      EXPECT_EQ(read_frame(read, 3, kLarge.frame_bytes()), frame(3));
    }
  }
}

TEST_F(Files, DeflatedFromVeryLongOnesDoNotFillTheMemory) {
  // 8000 x 8000 pixels of two bytes are 128 MB. Nearly all of them are zero, so the deflated file
  // is small.
  const Image image{.rows = 8000, .columns = 8000};
  {
    // The block frees the pixels and the object before memory is measured.
    Bytes pixels(image.frame_bytes());
    // The very last byte; finding it again below shows that the data was inflated to its end.
    pixels.back() = 7;
    const ObjectOwner object = image.holding(pixels);
    DCMSetDICOMXferEnum(object.get(), QUENNIC_SYNTAX_DEFLATED);
    ASSERT_TRUE(DCMSaveDDO(object.get(), path.c_str()));
  }
  const auto kilobytes = [] {
    const std::string status = ReadWholeFile("/proc/self/status");
    // The resident memory of this process in kilobytes; stol skips the blanks and stops at the
    // unit.
    return std::stol(status.substr(status.find("VmRSS:") + 6));
  };
  const long before = kilobytes();
  const ObjectOwner object = open(path);
  // Keeping all inflated pixels in memory would add about 125,000 kilobytes.
  EXPECT_LT(kilobytes() - before, 80'000) << "of 128 MB";
  EXPECT_EQ(read_frame(object, 1, image.frame_bytes()).back(), 7);
}

TEST_F(Files, MayBeEncodedInAnotherWayThanTheyDeclare) {
  // The meta header of one file before the dataset of another.
  constexpr std::size_t kGroupLength = 140, kBehindIt = 144;
  const auto dataset_at = [](const std::string& file) {
    // Only the lowest byte of the length is used, which is enough for headers below 256 bytes. The
    // cast keeps values above 127 from becoming negative.
    return kBehindIt + static_cast<uint8_t>(file[kGroupLength]);
  };
  const int32_t syntaxes[] = {QUENNIC_SYNTAX_IMPLICIT, QUENNIC_SYNTAX_EXPLICIT,
                              QUENNIC_SYNTAX_BIG_ENDIAN};
  std::string files[3];
  for (int i = 0; i < 3; ++i) {
    const ObjectOwner object = kLarge.holding(pixels);
    DCMSetDICOMXferEnum(object.get(), syntaxes[i]);
    ASSERT_TRUE(DCMSaveDDO(object.get(), path.c_str()));
    files[i] = ReadWholeFile(path);
  }
  for (const std::string& declared : files) {
    for (int i = 0; i < 3; ++i) {
      SCOPED_TRACE(i);
      // All nine pairs of a declared and a real encoding, three of which agree.
      WriteWholeFile(
          path, declared.substr(0, dataset_at(declared)) + files[i].substr(dataset_at(files[i])));
      const ObjectOwner object = open(path);
      // What the dataset is really encoded in has to win over what the meta header says.
      EXPECT_EQ(DCMGetDICOMXferEnum(object.get()), syntaxes[i]);
      EXPECT_EQ(read_frame(object, 2, kLarge.frame_bytes()), frame(2));
    }
  }

  // Implicit representations around compressed frames, which no syntax allows.
  const ObjectOwner compressed = kLarge.holding(pixels);
  ASSERT_TRUE(DCMCompressDDO(compressed.get(), QUENNIC_SYNTAX_RLE, 100, 0, false, false));
  ASSERT_TRUE(DCMSaveDDO(compressed.get(), path.c_str()));
  const std::string rle = ReadWholeFile(path);
  const std::string pixel_data("\xE0\x7F\x10\0", 4);
  const std::size_t attributes = dataset_at(files[0]);
  // The header of the RLE file, the attributes of the implicit one, and the compressed frames. The
  // 8 bytes left out are the tag, the representation and two reserved bytes, so that the length
  // follows the tag directly, as implicit encoding has it.
  WriteWholeFile(path, rle.substr(0, dataset_at(rle)) +
                           files[0].substr(attributes, files[0].find(pixel_data) - attributes) +
                           pixel_data + rle.substr(rle.find(pixel_data) + 8));
  // Saving has to put this in order: the result is plain RLE that can be read again.
  ASSERT_TRUE(DCMSaveDDO(open(path).get(), path.c_str()));
  EXPECT_EQ(DCMGetDICOMXferEnum(open(path).get()), QUENNIC_SYNTAX_RLE);
  EXPECT_EQ(read_frame(open(path), 2, kLarge.frame_bytes()), frame(2));

  // Frames that were uncompressed, but still declare their compression.
  WriteWholeFile(path, rle.substr(0, dataset_at(rle)) + files[1].substr(dataset_at(files[1])));
  ASSERT_TRUE(open(path));
  EXPECT_EQ(DCMGetDICOMXferEnum(open(path).get()), QUENNIC_SYNTAX_EXPLICIT);
  EXPECT_EQ(read_frame(open(path), 2, kLarge.frame_bytes()), frame(2));
}

TEST_F(Files, LoseMetaHeadersThatAreLongerThanTheySay) {
  // Saved once more by the library from what it read, so that later saves can be compared with it
  // byte by byte.
  ASSERT_TRUE(DCMSaveDDO(open(path).get(), path.c_str()));
  const std::string good = ReadWholeFile(path);
  for (const char length : {'\0', '\x1A'}) {  // nothing, and up to the middle of an element
    std::string file = good;
    // The lowest byte of the header's length, as in the test above.
    file[140] = length;
    WriteWholeFile(path, file);
    ASSERT_TRUE(DCMSaveDDO(open(path).get(), path.c_str()));
    // The header is written anew on saving, so the wrong length leaves no trace. Comparing inside
    // EXPECT_TRUE keeps a failure from printing both files.
    EXPECT_TRUE(ReadWholeFile(path) == good) << int{length};
  }
}

TEST_F(Files, OfOtherKindsAreRefused) {
  WriteWholeFile(path, "This is a text, and a somewhat longer one than a few words.");
  EXPECT_FALSE(open(path));
  for (const char* begin : {"", "DICM"}) {
    // Nothing but zeros, once with and once without the letters that mark a DICOM file.
    WriteWholeFile(path, std::string(128, '\0') + begin + std::string(5000, '\0'));
    EXPECT_FALSE(open(path)) << "a crash leaves such files";
  }
  // errno tells the causes apart: 0 when the file could be read but is no DICOM, otherwise the
  // system's own error.
  EXPECT_EQ(errno, 0);
  EXPECT_FALSE(open(folder / "missing.dcm"));
  EXPECT_EQ(errno, ENOENT);
  EXPECT_FALSE(open(folder.Path()));
  EXPECT_FALSE(open("/proc/self/mem"));  // fails like a scratched disc
  EXPECT_EQ(errno, EIO);
  const ObjectOwner target(DCMNewDDO());
  EXPECT_FALSE(DCMMergeFileToDataset(path.c_str(), target.get()));
  // Unlike a file of another kind, a missing one does not count as a failure when merging.
  EXPECT_TRUE(DCMMergeFileToDataset((folder / "missing.dcm").c_str(), target.get()));
}

TEST_F(Files, AreWrittenInTheSyntaxThatIsDeclared) {
  for (int32_t syntax :
       {QUENNIC_SYNTAX_IMPLICIT, QUENNIC_SYNTAX_BIG_ENDIAN, QUENNIC_SYNTAX_DEFLATED}) {
    SCOPED_TRACE(syntax);
    const ObjectOwner object = open(path);
    // This changes only the declaration; the conversion has to happen on saving, with pixels that
    // still lie in the file being replaced.
    DCMSetDICOMXferEnum(object.get(), syntax);
    EXPECT_TRUE(DCMSaveDDO(object.get(), path.c_str()));
    const ObjectOwner saved = open(path);
    EXPECT_EQ(DCMGetDICOMXferEnum(saved.get()), syntax);
    EXPECT_EQ(read_frame(saved, 3, kLarge.frame_bytes()), frame(3));
  }
}

TEST_F(Files, CanBeMergedInPlace) {
  const ObjectOwner source(DCMNewDDO());
  // An empty source has nothing to merge and is refused.
  EXPECT_FALSE(DCMMergeDatasetToFile(source.get(), path.c_str()));
  DCMSetDICOMTagStr(DCMGetDICOMDataset(source.get()), 0x0010, 0x0010, "Łukasz^Jan");
  EXPECT_TRUE(DCMMergeDatasetToFile(source.get(), path.c_str()));
  const ObjectOwner merged = open(path);
  EXPECT_STREQ(text(merged, 0x0010, 0x0010), "Łukasz^Jan");
  // The test sets no character set. The merge has to declare UTF-8, or the first letter of the
  // name would be misread.
  EXPECT_STREQ(text(merged, 0x0008, 0x0005), "ISO_IR 192") << "for other readers";
  EXPECT_EQ(read_frame(merged, 2, kLarge.frame_bytes()), frame(2));
}

TEST(Buffers, CanBeReadAgainIfAWriterLeftAnOddLengthInAnItem) {
  // Builds an element in implicit little endian: group, number, 32-bit length, value. Copying the
  // integers as they are in memory presumes a little-endian machine.
  const auto element = [](std::uint16_t group, std::uint16_t number, const std::string& value) {
    const auto length = static_cast<std::uint32_t>(value.size());
    std::string bytes(8, '\0');
    std::memcpy(&bytes[0], &group, 2);
    std::memcpy(&bytes[2], &number, 2);
    std::memcpy(&bytes[4], &length, 4);
    return bytes + value;
  };
  const std::string document = element(0x0042, 0x0011, std::string(5001, 'a'));  // stays outside
  // A sequence with one item around the document of 5001 bytes, and an ID behind it. Values are
  // written with an even length, so one byte is added; unless the lengths of item and sequence
  // count it, a reader loses its place and misses the ID.
  const std::string written = element(0x0008, 0x0018, "1.2.3.45") +
                              element(0x0008, 0x1140, element(0xFFFE, 0xE000, document)) +
                              element(0x0010, 0x0020, "ID");
  const ObjectOwner object(DCMGetBuffer(written.data(), written.size()));
  Bytes buffer(DCMPutBufferPrepare(object.get()));
  const ObjectOwner read(
      DCMGetBuffer(buffer.data(), DCMPutBuffer(object.get(), buffer.data(), buffer.size())));
  EXPECT_STREQ(text(read, 0x0010, 0x0020), "ID");
}

TEST(Buffers, HoldAWholeFile) {
  const Bytes pixels = kLarge.counting();
  const ObjectOwner object = kLarge.holding(pixels);
  Bytes buffer(DCMPutBufferPrepare(object.get()));
  const uint64_t length = DCMPutBuffer(object.get(), buffer.data(), buffer.size());
  EXPECT_GT(length, pixels.size());
  // 1024 bytes and a tenth, at least 10240, are kept in reserve.
  EXPECT_NEAR(static_cast<double>(buffer.size() - length), 1024 + 10240, 500);
  const ObjectOwner read(DCMGetBuffer(buffer.data(), length));
  std::fill(buffer.begin(), buffer.end(), 0);  // the object keeps what it needs
  EXPECT_EQ(read_frame(read, 1, kLarge.frame_bytes()), slice(pixels, 0, kLarge.frame_bytes()));

  // A buffer that is too small gets the beginning of the file, and that much can be read like a
  // file that was cut short.
  EXPECT_EQ(DCMPutBuffer(object.get(), buffer.data(), 700), 700u);
  const ObjectOwner start(DCMGetBuffer(buffer.data(), 700));
  EXPECT_STREQ(text(start, 0x0008, 0x0018), "1.2.3.4");
}

TEST(Buffers, OfAnythingGiveAnObject) {
  // No bytes give no object. Any bytes, even plain text, give one in which the name is simply not
  // present.
  EXPECT_FALSE(DCMGetBuffer(nullptr, 10));
  EXPECT_FALSE(DCMGetBuffer("", 0));
  const ObjectOwner object(DCMGetBuffer("some text.", 10));
  ASSERT_TRUE(object);
  EXPECT_FALSE(DCMTagItemPresent(DCMGetDICOMDataset(object.get()), 0x0010, 0x0010));
}

// Takes int, since values above 0x7F in braces would not compile as char where char is signed.
void append(std::string& bytes, std::initializer_list<int> values) {
  for (int value : values) bytes += static_cast<char>(value);
}

TEST(Buffers, NestedWithoutEndAreRefusedAndNotFollowed) {
  std::string bytes;
  // Each round opens a sequence and an item of undefined length and closes neither: 200,000 levels
  // in 4 MB. A reader that calls itself for each level would run out of stack.
  for (int i = 0; i < 200000; ++i) {
    append(bytes, {0x08, 0, 0x40, 0x11, 'S', 'Q', 0, 0, 0xff, 0xff, 0xff, 0xff});
    append(bytes, {0xfe, 0xff, 0x00, 0xe0, 0xff, 0xff, 0xff, 0xff});
  }
  const ObjectOwner object(DCMGetBuffer(bytes.data(), bytes.size()));
  EXPECT_STREQ(text(object, 0x0010, 0x0010), "");
}

TEST(Buffers, ThatClaimMoreThanTheyHoldGiveWhatThereIs) {
  std::string bytes;
  // The length says 0xFFFFFFF0 while ten bytes follow. Reserving memory by the length would ask
  // for the whole 4 GB.
  append(bytes, {0x10, 0, 0x00, 0x40, 'U', 'T', 0, 0, 0xf0, 0xff, 0xff, 0xff});  // 4 GB of comments
  bytes += "only a few";
  const ObjectOwner object(DCMGetBuffer(bytes.data(), bytes.size()));
  EXPECT_STREQ(text(object, 0x0010, 0x4000), "only a few");
}

TEST(Objects, ThatLostTheRepresentationOfTheirElementsGetItBack) {
  std::string bytes;
  // A sequence whose item has explicit representations, which makes it unreadable as what it is.
  append(bytes, {8, 0, 0x32, 0x10, 'U', 'N', 0, 0, 20, 0, 0, 0, 0xfe, 0xff, 0, 0xe0, 12, 0, 0, 0});
  // 12 bytes, the length of the item; with the item's own header of 8 they make the 20 of the
  // sequence.
  append(bytes, {8, 0, 2, 1, 'S', 'H', 4, 0, 'D', 'C', 'M', ' '});
  // Patient's Name and, further down, Rows are marked UN for unknown. The reader has to know from
  // the tag that one is text and the other a number, 0x1234 from the bytes 34 12.
  append(bytes, {0x10, 0, 0x10, 0, 'U', 'N', 0, 0, 8, 0, 0, 0});
  bytes += "Doe^Jane";
  append(bytes, {0x28, 0, 0x10, 0, 'U', 'N', 0, 0, 2, 0, 0, 0, 0x34, 0x12});
  // A sequence with one item, that one with a comment of 70,000 letters.
  append(bytes, {0x40, 0, 0x75, 0x02, 'U', 'N', 0, 0, 0x80, 0x11, 1, 0});
  // The lengths nest: 0x11170 is 70,000 for the comment, 8 more for its tag and length make the
  // item, and another 8 for the item's header make the sequence. Inside, the element has no
  // representation.
  append(bytes, {0xfe, 0xff, 0, 0xe0, 0x78, 0x11, 1, 0, 0x20, 0, 0, 0x40, 0x70, 0x11, 1, 0});
  bytes += std::string(70000, 'x');
  const ObjectOwner object(DCMGetBuffer(bytes.data(), bytes.size()));
  EXPECT_STREQ(text(object, 0x0010, 0x0010), "Doe^Jane");
  EXPECT_EQ(DCMGetDICOMTagUint16(DCMGetDICOMDataset(object.get()), 0x0028, 0x0010), 0x1234);
  DcmItem* item = DCMGetDICOMTagSQ(DCMGetDICOMDataset(object.get()), 0x0040, 0x0275, 0);
  EXPECT_EQ(DCMGetDICOMTagStr(item, 0x0020, 0x4000), std::string(70000, 'x'));
  DcmElement* unreadable = nullptr;
  DCMGetDICOMDataset(object.get())->findAndGetElement({0x0008, 0x1032}, unreadable);
  ASSERT_TRUE(unreadable);
  EXPECT_EQ(unreadable->getLengthField(), 20u) << "stays as it came";

  // Where lengths have 16 bits, longer values can only be written without their representation.
  std::string outline = "0.5";
  while (outline.size() < 100000) outline += "\\0.5";
  // The contour is longer than the 65,535 bytes that a 16-bit length can tell.
  const ObjectOwner contours(DCMNewDDO());
  DCMSetDICOMTagStr(DCMGetDICOMDataset(contours.get()), 0x3006, 0x0050, outline.c_str());
  Bytes file(DCMPutBufferPrepare(contours.get()));
  const ObjectOwner read(
      DCMGetBuffer(file.data(), DCMPutBuffer(contours.get(), file.data(), file.size())));
  // Written as UN, it has to come back as the same text.
  EXPECT_EQ(text(read, 0x3006, 0x0050), outline);
}

TEST(Objects, CanLeaveTheSyntaxThatTheirIconIsIn) {
  const Image kIcon{.bits_allocated = 8, .bits_stored = 8};
  const ObjectOwner object = kIcon.holding(kIcon.counting());
  const ObjectOwner icon = kIcon.holding(kIcon.counting());
  // The image and its icon are both compressed, as each has frames of its own.
  for (const ObjectOwner* image : {&object, &icon})
    EXPECT_TRUE(DCMCompressDDO(image->get(), QUENNIC_SYNTAX_RLE, 90, 0, false, false));
  DcmItem* item = DCMNewDICOMTagSQ(DCMGetDICOMDataset(object.get()), 0x0088, 0x0200, true);
  DcmItem* elements = DCMGetDICOMDataset(icon.get());
  // The item takes ownership of what is inserted, hence the clones; icon keeps its own elements.
  for (unsigned long i = 0; i < elements->card(); ++i)
    item->insert(static_cast<DcmElement*>(elements->getElement(i)->clone()));

  // A DICOMDIR, which has a syntax of its own, takes the icon of a dose along.
  for (const auto& [group, element, value] :
       {std::tuple{0x0008, 0x0016, "1.2.840.10008.5.1.4.1.1.481.2"},
        {0x0010, 0x0020, "4711"},
        {0x0020, 0x000D, "1.1"},
        {0x0020, 0x000E, "1.2"}})
    DCMSetDICOMTagStr(DCMGetDICOMDataset(object.get()), group, element, value);
  const station::TempFolder folder;
  EXPECT_TRUE(DCMSaveDDO(object.get(), (folder / "DOSE").c_str()));
  const DicomDirOwner directory(DCMNewDicomDir(folder.Path().c_str(), nullptr));
  EXPECT_TRUE(DCMAddDicomDir(directory.get(), (folder / "DOSE").c_str(), "DOSE"));
  EXPECT_TRUE(DCMWriteDicomDir(directory.get()));

  // Uncompressing the image has to take the icon along: explicit little endian has no place for
  // RLE frames, not even inside a sequence.
  EXPECT_TRUE(DCMCompressDDO(object.get(), QUENNIC_SYNTAX_EXPLICIT, 90, 0, false, false));
  Bytes file(DCMPutBufferPrepare(object.get()));
  const ObjectOwner read(
      DCMGetBuffer(file.data(), DCMPutBuffer(object.get(), file.data(), file.size())));
  uint32_t length = 0;
  const uint8_t* pixels = DCMGetUint8Pixel(
      0x7FE0, 0x0010, &length, DCMGetDICOMTagSQ(DCMGetDICOMDataset(read.get()), 0x0088, 0x0200, 0));
  // The icon's pixels have to be the native ones again, not RLE data.
  EXPECT_EQ(Bytes(pixels, pixels + length), kIcon.counting());
}

TEST(Objects, WithPixelsOfOneBitGetAClassThatAllowsThem) {
  const TempFolder folder;
  // 64 pixels of one bit fill 8 bytes.
  const Image image{.rows = 8, .columns = 8, .bits_allocated = 1, .bits_stored = 1};
  const ObjectOwner object = image.holding(Bytes(8));
  // Secondary Capture and a missing class become the Secondary Capture class for single-bit
  // frames. A segmentation allows one bit anyway and keeps its class.
  for (const auto& [stored, expected] :
       {std::pair{"1.2.840.10008.5.1.4.1.1.7", "1.2.840.10008.5.1.4.1.1.7.1"},
        {"", "1.2.840.10008.5.1.4.1.1.7.1"},
        {"1.2.840.10008.5.1.4.1.1.66.4", "1.2.840.10008.5.1.4.1.1.66.4"}}) {
    DCMSetDICOMTagStr(DCMGetDICOMDataset(object.get()), 0x0008, 0x0016, stored);
    ASSERT_TRUE(DCMSaveDDO(object.get(), (folder / "x.dcm").c_str()));
    EXPECT_STREQ(text(open(folder / "x.dcm"), 0x0008, 0x0016), expected);
  }
}

TEST(Objects, OfTheFirstEncoderKeepTheirMarkUntilTheyAreEncodedAnew) {
  const char* kLegacy = "1.2.999.424242.1.3";
  const TempFolder folder;
  const Bytes pixels = kLarge.counting();
  const ObjectOwner object = kLarge.holding(pixels);
  ASSERT_TRUE(
      DCMCompressDDO(object.get(), QUENNIC_SYNTAX_JPEG_LOSSLESS_FIRST_ORDER, 100, 0, false, false));
  // Set by hand after compressing, so that the object looks as if another implementation had
  // encoded it.
  DCMSetDicomHeaderTagStr(object.get(), 0x0002, 0x0012, kLegacy);

  const ObjectOwner copy(DCMCopyFileFormat(object.get()));
  EXPECT_STREQ(text(copy, 0x0002, 0x0012), kLegacy);
  Bytes buffer(pixels.size() + 10000);
  // The mark has to survive both a copy and the way through a buffer.
  const ObjectOwner sent(
      DCMGetBuffer(buffer.data(), DCMPutBuffer(copy.get(), buffer.data(), buffer.size())));
  EXPECT_STREQ(text(sent, 0x0002, 0x0012), kLegacy);

  EXPECT_TRUE(DCMSaveDDO(sent.get(), (folder / "new.dcm").c_str()));
  const ObjectOwner saved = open(folder / "new.dcm");
  // Saving to a file puts the current UID in its place, and the frame must still decode to the
  // same pixels.
  EXPECT_STREQ(text(saved, 0x0002, 0x0012), "1.2.999.424242.1.6.4");
  EXPECT_EQ(read_frame(saved, 2, kLarge.frame_bytes()),
            slice(pixels, kLarge.frame_bytes(), kLarge.frame_bytes()));
}

TEST(Uids, AreNewAndBelowTheirRoots) {
  std::set<std::string> uids;
  const std::pair<char* (*)(char*), const char*> generators[] = {
      {DCMGenerateStudyUID, "1.2.999.424242.1.2."},
      {DCMGenerateSeriesUID, "1.2.999.424242.1.3."},
      {DCMGenerateSOPUID, "1.2.999.424242.1.4."}};
  for (const auto& [generate, prefix] : generators) {
    for (int i = 0; i < 100; ++i) {
      // A UID has 64 characters at most, and one byte more ends the string. The generators write
      // into this buffer and return it.
      char uid[65];
      EXPECT_EQ(generate(uid), uid);
      EXPECT_TRUE(std::string(uid).starts_with(prefix)) << uid;
      uids.insert(uid);
    }
  }
  // The set drops duplicates, so 300 means that no UID came twice, across all three generators.
  EXPECT_EQ(uids.size(), 300u);
}

TEST(Dumps, ShowTheElements) {
  const TempFolder folder;
  const ObjectOwner object = Image{}.holding(Image{}.counting());
  ASSERT_TRUE(DCMSaveDDO(object.get(), (folder / "x.dcm").c_str()));
  EXPECT_TRUE(DCMDumpDDO((folder / "x.dcm").c_str(), (folder / "file.txt").c_str()));
  // Dumps the object in memory; the call before it reads the file by its path. Both have to show
  // the same line.
  EXPECT_TRUE(DCMDumpDDOMem(object.get(), (folder / "object.txt").c_str()));
  for (const char* name : {"file.txt", "object.txt"})
    EXPECT_NE(ReadWholeFile(folder / name).find("(0010,0010) PN [Doe^Jane]"), std::string::npos);
  EXPECT_FALSE(DCMDumpDDO((folder / "missing").c_str(), (folder / "file.txt").c_str()));
  // The folder of the target is not made for a dump, unlike for a saved object.
  EXPECT_FALSE(DCMDumpDDOMem(object.get(), (folder / "no folder/x").c_str()));
}

TEST(Folders, AreMadeForAFile) {
  const TempFolder folder;
  // Both kinds of slash separate folders, and the last part is the file, which is not made.
  DCMMakeDirectories((folder / "a\\b/c\\file.dcm").c_str());
  EXPECT_TRUE(std::filesystem::is_directory(folder / "a/b/c"));
  EXPECT_FALSE(std::filesystem::exists(folder / "a/b/c/file.dcm"));
  // With a slash at the end there is no file name, and the last part becomes a folder as well.
  DCMMakeDirectories((folder / "d/e/").c_str());
  EXPECT_TRUE(std::filesystem::is_directory(folder / "d/e"));
}

}  // namespace
}  // namespace quennic
