// States for images of many makers, and states that are damaged.

#include <cstdlib>
#include <filesystem>
#include <random>

#include "dicomlib/sop_classes.h"
#include "tests/dicomlib/pstate/state_images.h"

namespace quennic {
namespace {

namespace fs = std::filesystem;

// What is created for an image keeps the rules, and DCMTK says so, too, of gray images.
TEST(StateSamples, FitEveryImage) {
  const char* folder = std::getenv("STATION_SAMPLES");
  if (!folder) GTEST_SKIP() << "STATION_SAMPLES names no folder";
  const station::TempFolder created;
  int states = 0, checked = 0;
  for (const auto& entry : fs::recursive_directory_iterator(folder)) {
    if (!entry.is_regular_file()) continue;
    SCOPED_TRACE(entry.path());
    const ObjectOwner image(DCMReadDDO(entry.path().c_str(), -1));
    // Calling this needs an image that was read; the condition below tests image first for that
    // reason.
    const auto text = [&](std::uint16_t group, std::uint16_t element) {
      return std::string(DCMGetDICOMTagStr(DCMGetDICOMDataset(image.get()), group, element));
    };
    // Passed over are files that weren't read or are no images, and images without a study, series
    // or instance UID or with 0 rows.
    if (!image || !is_image_class(text(0x0008, 0x0016)) || text(0x0020, 0x000D).empty() ||
        text(0x0020, 0x000E).empty() || text(0x0008, 0x0018).empty() ||
        DCMGetDICOMTagUint16(DCMGetDICOMDataset(image.get()), 0x0028, 0x0010) == 0)
      continue;
    delete dataset_of(image).remove(DCM_PatientBirthDate);  // some are from the year 1111
    const ObjectOwner object(DCMNewDDO());
    const PresentationStateOwner state = make_state(image, object);
    ASSERT_TRUE(state);
    EXPECT_TRUE(PresentationStateOwner(TPresentationState_open(object.get(), true)));
    ++states;
    // States are counted before this line, since images in color get a state too but aren't put to
    // dcmpschk.
    if (!text(0x0028, 0x0004).starts_with("MONOCHROME")) continue;
    const std::string path = created / "state", report = created / "report";
    ASSERT_TRUE(DCMSaveDDO(object.get(), path.c_str()));
    // The exit code is left aside and the verdict taken from the report, where 2>&1 also puts the
    // error output.
    std::system(("dcmpschk " + path + " >" + report + " 2>&1").c_str());
    const std::string found = station::ReadWholeFile(report);
    EXPECT_NE(found.find("Test passed."), found.npos) << found;
    ++checked;
  }
  // Without these two, a folder that holds no usable image would pass.
  EXPECT_GT(states, 0);
  EXPECT_GT(checked, 0);
}

// Asks a state for what it holds, changes it and writes it again.
void use(_TPresentationStateHnd* state, const ObjectOwner& image, const ObjectOwner& target) {
  // Results are ignored on purpose: a damaged state may refuse any of this, and what counts is
  // that each call returns.
  TPresentationState_attachImage(state, image.get(), 2);
  uint16_t entries = 0, first = 0, bits = 0;
  const uint16_t* data = nullptr;
  TPresentationState_getVOILUT(state, &entries, &first, &bits, &data);
  TPresentationState_getRotation(state, &first);
  TPresentationState_isInverse(state);
  TPresentationState_invertImage(state);
  TPresentationState_setRotation(state, 1, 0, QUENNIC_CURRENT_FRAME);
  TPresentationState_setVOIWindow(state, 1, 2, nullptr, nullptr, 0, false, QUENNIC_CURRENT_FRAME);
  TPresentationState_addNewImageReference(image.get(), state);
  TPresentationState_deleteImageReference(image.get(), state);
  TPresentationState_write(state, target.get(), true);
}

TEST(StateSamples, DamagedInAnyPlaceDoNoHarm) {
  const ObjectOwner image = make_image("1.2.3.1", 3);
  set_window(image, "40", "400");
  // Eight entries of 8 bits are packed in pairs, so four 16-bit words hold them.
  LookupTable{{8, 0, 8}, "table", {1, 2, 3, 4}}.write(
      new_item(dataset_of(image), DCM_VOILUTSequence));
  const ObjectOwner object(DCMNewDDO());
  const PresentationStateOwner state = make_state(image, object);
  // Shutter and lookup table give the damage more kinds of attributes to hit.
  TPresentationState_setRectShutter(state.get(), 1, 2, 3, 4);
  const uint16_t table[] = {1, 2, 3};
  TPresentationState_setPresentationLookupTable_1(state.get(), 3, 0, 16, table, nullptr);
  ASSERT_TRUE(TPresentationState_write(state.get(), object.get(), false));

  const station::TempFolder folder;
  const std::string path = folder / "file";
  // The seed is fixed and mt19937 yields the same numbers on every platform, so a failure comes
  // back in the next run.
  std::mt19937 random(4711);
  for (const ObjectOwner* whole : {&object, &image}) {
    ASSERT_TRUE(DCMSaveDDO(whole->get(), path.c_str()));
    const std::string bytes = station::ReadWholeFile(path);
    for (int i = 0; i < 1500; ++i) {
      std::string damaged = bytes;
      // At most three bytes change, as a place can be drawn twice or be given the value it had.
      for (int k = 0; k < 3; ++k) damaged[random() % damaged.size()] = static_cast<char>(random());
      const ObjectOwner read(DCMGetBuffer(damaged.data(), damaged.size()));
      if (!read) continue;
      const ObjectOwner target(DCMNewDDO());
      // Opened without the check, which could turn a damaged state away before it is used.
      if (const PresentationStateOwner opened{TPresentationState_open(read.get(), false)})
        use(opened.get(), image, target);
      _TPresentationStateHnd* created = nullptr;
      // The same damaged bytes also serve as an image. created stays null when no state comes of
      // them, and then there is nothing to use.
      TPresentationState_copyFromImage(read.get(), target.get(), &created);
      const PresentationStateOwner owner(created);
      if (owner) use(created, read, target);
    }
  }
}

}  // namespace
}  // namespace quennic
