// Reading tags and single frames, each beside DCMTK and beside the limit of the machine.

#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <vector>

#include "dcmtk/config/osconfig.h"
#include "dcmtk/dcmdata/dctk.h"
#include "quennic.hpp"

namespace {

using quennic::ObjectOwner;

constexpr std::uint16_t kSide = 512;
constexpr std::uint32_t kFrames = 400;
constexpr std::uint32_t kFrameBytes = 2 * kSide * kSide;  // 200 MB in all

// The attributes of an ordinary image: 150 of them.
void fill(DcmItem* dataset) {
  for (std::uint16_t i = 0; i < 70; ++i) {
    DCMSetDICOMTagStr(dataset, 0x0009, static_cast<std::uint16_t>(0x1001 + i), "private");
    DCMSetDICOMTagStr(dataset, 0x0019, static_cast<std::uint16_t>(0x1001 + i), "private");
  }
  DCMSetDICOMTagStr(dataset, 0x0010, 0x0010, "Doe^Jane");
  DCMSetDICOMTagStr(dataset, 0x0020, 0x000D, "1.2.3.4");
  DCMSetDICOMTagStr(dataset, 0x0028, 0x0004, "MONOCHROME2");
  DCMSetDICOMTagStr(dataset, 0x0028, 0x0008, std::to_string(kFrames).c_str());
  DCMSetDICOMTagUint16(dataset, 0x0028, 0x0002, 1);
  for (std::uint16_t element : {0x0010, 0x0011})
    DCMSetDICOMTagUint16(dataset, 0x0028, element, kSide);
  for (std::uint16_t element : {0x0100, 0x0101}) DCMSetDICOMTagUint16(dataset, 0x0028, element, 16);
  DCMSetDICOMTagUint16(dataset, 0x0028, 0x0102, 15);
}

const DcmTagKey kTags[] = {{0x0010, 0x0010}, {0x0020, 0x000D}, {0x0028, 0x0004}, {0x0028, 0x0008}};

void tag_here(benchmark::State& state) {
  const ObjectOwner object(DCMNewDDO());
  DcmItem* dataset = DCMGetDICOMDataset(object.get());
  fill(dataset);
  for (auto _ : state)
    for (const DcmTagKey& tag : kTags)
      benchmark::DoNotOptimize(DCMGetDICOMTagStr(dataset, tag.getGroup(), tag.getElement()));
  state.SetItemsProcessed(state.iterations() * std::ssize(kTags));
}
BENCHMARK(tag_here);

void tag_in_dcmtk(benchmark::State& state) {
  DcmDataset dataset;
  fill(&dataset);
  for (auto _ : state) {
    for (const DcmTagKey& tag : kTags) {
      const char* value = nullptr;
      dataset.findAndGetString(tag, value);
      benchmark::DoNotOptimize(value);
    }
  }
  state.SetItemsProcessed(state.iterations() * std::ssize(kTags));
}
BENCHMARK(tag_in_dcmtk);

// A file of 200 MB, there as long as the program runs.
const std::string& large_file() {
  struct File {
    std::string path = std::filesystem::temp_directory_path() /
                       ("quennic_bench_" + std::to_string(::getpid()) + ".dcm");
    File() {
      const ObjectOwner object(DCMNewDDO());
      DcmItem* dataset = DCMGetDICOMDataset(object.get());
      fill(dataset);
      const std::vector<std::uint8_t> pixels(std::size_t{kFrames} * kFrameBytes, 7);
      DCMAddUint8Pixel(pixels.data(), static_cast<std::uint32_t>(pixels.size()), 0x7FE0, 0x0010,
                       dataset);
      if (!DCMSaveDDO(object.get(), path.c_str())) std::abort();
    }
    ~File() { std::filesystem::remove(path); }
  };
  static const File file;
  return file.path;
}

void open_and_read_frame_here(benchmark::State& state) {
  const char* path = large_file().c_str();
  std::vector<std::uint8_t> frame(kFrameBytes);
  for (auto _ : state) {
    const ObjectOwner object(DCMReadDDO(path, -1));
    if (!DCMReadImagePixels(object.get(), kFrames / 2, frame.data()))
      state.SkipWithError("no frame");
  }
}
BENCHMARK(open_and_read_frame_here)->Unit(benchmark::kMicrosecond);

void read_frame_here(benchmark::State& state) {
  const ObjectOwner object(DCMReadDDO(large_file().c_str(), -1));
  std::vector<std::uint8_t> frame(kFrameBytes);
  for (auto _ : state) DCMReadImagePixels(object.get(), kFrames / 2, frame.data());
}
BENCHMARK(read_frame_here)->Unit(benchmark::kMicrosecond);

// The limit: the bytes of the frame and nothing else.
void pread_frame(benchmark::State& state) {
  const int file = ::open(large_file().c_str(), O_RDONLY);
  std::vector<std::uint8_t> frame(kFrameBytes);
  for (auto _ : state)
    benchmark::DoNotOptimize(
        ::pread(file, frame.data(), frame.size(), std::size_t{kFrames / 2} * kFrameBytes));
  ::close(file);
}
BENCHMARK(pread_frame)->Unit(benchmark::kMicrosecond);

void open_and_read_frame_in_dcmtk(benchmark::State& state) {
  const char* path = large_file().c_str();
  std::vector<std::uint8_t> frame(kFrameBytes);
  for (auto _ : state) {
    DcmFileFormat file;
    DcmElement* pixels = nullptr;
    if (file.loadFile(path).bad() ||
        file.getDataset()->findAndGetElement(DCM_PixelData, pixels).bad() ||
        pixels->getPartialValue(frame.data(), kFrames / 2 * kFrameBytes, kFrameBytes).bad())
      state.SkipWithError("no frame");
  }
}
BENCHMARK(open_and_read_frame_in_dcmtk)->Unit(benchmark::kMicrosecond);

}  // namespace
