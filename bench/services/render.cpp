// From a stored file to a JPEG: a CT slice and a mammogram, for the first time and again in another
// window, beside DCMTK's DicomImage with libjpeg.

#include <benchmark/benchmark.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <random>
#include <vector>

#include "dcmtk/config/osconfig.h"
#include "dcmtk/dcmdata/dctk.h"
#include "dcmtk/dcmimgle/dcmimage.h"
// After stdio.
#include <jpeglib.h>

#include "data/storage/dicom_file_system.h"
#include "dicom/factory.h"
#include "foundation/files.h"
#include "imaging/presentation_entity.h"
#include "imaging/read_frame.h"
#include "platform/jpeg_encoder.h"
#include "services/images/frame_store.h"
#include "services/images/render_image.h"

namespace {

// DCMTK's names of attributes don't work within namespace station.

struct Kind {
  const char* name;
  int columns, rows;
  bool is_signed;
  double center, width;
};
constexpr Kind kKinds[] = {{"CT 512 x 512", 512, 512, true, 40, 400},
                           {"mammogram 2560 x 3328", 2560, 3328, false, 2048, 4096}};

// A stored image of smooth shapes with noise, without compression.
std::string MakeFile(const Kind& kind) {
  const std::filesystem::path folder = station::TempBaseFolder() / "bench_render";
  std::filesystem::create_directories(folder);
  const std::string name = "\\" + std::to_string(kind.columns) + ".dcm";
  std::vector<Uint16> pixels(std::size_t(kind.columns) * kind.rows);
  std::minstd_rand random(1);
  for (int y = 0; y < kind.rows; ++y) {
    for (int x = 0; x < kind.columns; ++x) {
      const int value = (x * 7 + y * 3) / 4 % 2000 + random() % 16;
      pixels[std::size_t(y) * kind.columns + x] =
          static_cast<Uint16>(value - (kind.is_signed ? 1000 : 0));
    }
  }
  DcmFileFormat file;
  DcmDataset& d = *file.getDataset();
  d.putAndInsertString(
      DCM_SOPClassUID,
      kind.is_signed ? UID_CTImageStorage : UID_DigitalMammographyXRayImageStorageForPresentation);
  d.putAndInsertString(DCM_SOPInstanceUID, "1.2.3");
  d.putAndInsertString(DCM_PhotometricInterpretation, "MONOCHROME2");
  d.putAndInsertUint16(DCM_SamplesPerPixel, 1);
  d.putAndInsertUint16(DCM_Rows, kind.rows);
  d.putAndInsertUint16(DCM_Columns, kind.columns);
  d.putAndInsertUint16(DCM_BitsAllocated, 16);
  d.putAndInsertUint16(DCM_BitsStored, kind.is_signed ? 16 : 12);
  d.putAndInsertUint16(DCM_HighBit, kind.is_signed ? 15 : 11);
  d.putAndInsertUint16(DCM_PixelRepresentation, kind.is_signed);
  d.putAndInsertString(DCM_WindowCenter, std::to_string(kind.center).c_str());
  d.putAndInsertString(DCM_WindowWidth, std::to_string(kind.width).c_str());
  d.putAndInsertUint16Array(DCM_PixelData, pixels.data(), pixels.size());
  file.saveFile((folder.string() + "/" + name.substr(1)).c_str(), EXS_LittleEndianExplicit);
  station::GlobalDICOMFileSystem().Update({{"BENCH", folder.string()}});
  return name;
}

// A film whose frames tell their windows one by one.
std::string MakeFilm(int frames) {
  constexpr int kSide = 64;
  const std::filesystem::path folder = station::TempBaseFolder() / "bench_render";
  std::filesystem::create_directories(folder);
  DcmFileFormat file;
  DcmDataset& d = *file.getDataset();
  d.putAndInsertString(DCM_SOPClassUID, UID_EnhancedCTImageStorage);
  d.putAndInsertString(DCM_SOPInstanceUID, "1.2.3");
  d.putAndInsertString(DCM_PhotometricInterpretation, "MONOCHROME2");
  d.putAndInsertString(DCM_NumberOfFrames, std::to_string(frames).c_str());
  for (const auto& [tag, value] : {std::pair(DCM_SamplesPerPixel, 1),
                                   {DCM_Rows, kSide},
                                   {DCM_Columns, kSide},
                                   {DCM_BitsAllocated, 8},
                                   {DCM_BitsStored, 8},
                                   {DCM_HighBit, 7},
                                   {DCM_PixelRepresentation, 0}}) {
    d.putAndInsertUint16(tag, static_cast<Uint16>(value));
  }
  for (int i = 0; i < frames; ++i) {
    DcmItem *frame = nullptr, *window = nullptr;
    d.findOrCreateSequenceItem(DCM_PerFrameFunctionalGroupsSequence, frame, -2);
    frame->findOrCreateSequenceItem(DCM_FrameVOILUTSequence, window, -2);
    window->putAndInsertString(DCM_WindowCenter, "128");
    window->putAndInsertString(DCM_WindowWidth, std::to_string(100 + i % 100).c_str());
  }
  const std::vector<Uint8> pixels(std::size_t(kSide) * kSide * frames, 100);
  d.putAndInsertUint8Array(DCM_PixelData, pixels.data(), pixels.size());
  const std::string name = std::to_string(frames) + "frames.dcm";
  file.saveFile((folder / name).c_str(), EXS_LittleEndianExplicit);
  station::GlobalDICOMFileSystem().Update({{"BENCH", folder.string()}});
  return '\\' + name;
}

void PeerPicture(benchmark::State& state) {
  const Kind& kind = kKinds[state.range(0)];
  const std::string path =
      (station::TempBaseFolder() / "bench_render").string() + "/" + MakeFile(kind).substr(1);
  for (auto _ : state) {
    DicomImage image(path.c_str());
    image.setWindow(kind.center, kind.width);
    const auto* gray = static_cast<const Uint8*>(image.getOutputData(8));
    jpeg_compress_struct info;
    jpeg_error_mgr errors;
    info.err = jpeg_std_error(&errors);
    jpeg_create_compress(&info);
    unsigned char* bytes = nullptr;
    unsigned long length = 0;
    jpeg_mem_dest(&info, &bytes, &length);
    info.image_width = kind.columns;
    info.image_height = kind.rows;
    info.input_components = 1;
    info.in_color_space = JCS_GRAYSCALE;
    jpeg_set_defaults(&info);
    jpeg_start_compress(&info, TRUE);
    while (info.next_scanline < info.image_height) {
      JSAMPROW row = const_cast<JSAMPROW>(gray + std::size_t(info.next_scanline) * kind.columns);
      jpeg_write_scanlines(&info, &row, 1);
    }
    jpeg_finish_compress(&info);
    jpeg_destroy_compress(&info);
    std::free(bytes);
  }
  state.SetLabel(kind.name);
}

}  // namespace

namespace station {
namespace {

TImageRequestInfo NativeSizeRequest() {
  TImageRequestInfo request;
  request.ImageWidth = request.ImageHeight = -1;
  request.ImageQuality = 75;
  request.DoCacheImageOutput = true;
  return request;
}

RenderedImage Render(const std::string& file, const TImageRequestInfo& request) {
  RenderedImage image;
  RenderImage(LoadImage({"BENCH", file, 0}, {}), request, image);
  return image;
}

void FirstPicture(benchmark::State& state) {
  const Kind& kind = kKinds[state.range(0)];
  const std::string file = MakeFile(kind);
  TImageRequestInfo request = NativeSizeRequest();
  request.UseDefaultWindowLevelValues = true;
  for (auto _ : state) {
    GlobalFrameStore().Clear();
    benchmark::DoNotOptimize(Render(file, request));
  }
  state.SetLabel(kind.name);
}

void AnotherWindow(benchmark::State& state) {
  const Kind& kind = kKinds[state.range(0)];
  const std::string file = MakeFile(kind);
  TImageRequestInfo request = NativeSizeRequest();
  request.WindowWidth = kind.width;
  for (auto _ : state) {
    request.WindowCenter = kind.center + state.iterations() % 7;
    benchmark::DoNotOptimize(Render(file, request));
  }
  state.SetLabel(kind.name);
}

// A mammogram as it lies on the volume: decoded, and as a thumbnail.
void Jpeg2000(benchmark::State& state) {
  const std::string file = MakeFile(kKinds[1]);
  const auto image = std::dynamic_pointer_cast<TZRDicomImage>(ReadStoredDicomObject("BENCH", file));
  image->Compress({.TransferSyntaxUID = "1.2.840.10008.1.2.4.90"});
  image->SaveToFile((TempBaseFolder() / "bench_render" / "jpeg2000.dcm").string());
  TImageRequestInfo request = NativeSizeRequest();
  request.IsThumbnail = state.range(0);
  if (request.IsThumbnail) {
    request.ImageWidth = request.ImageHeight = 128;
    request.DoCacheImageOutput = false;
  }
  for (auto _ : state) {
    GlobalFrameStore().Clear();
    benchmark::DoNotOptimize(Render("\\jpeg2000.dcm", request));
  }
  state.SetLabel(request.IsThumbnail ? "thumbnail" : "whole");
}

// One after the other, as somebody plays it.
void FrameOfFilm(benchmark::State& state) {
  const int frames = static_cast<int>(state.range(0));
  const std::string file = MakeFilm(frames);
  TImageRequestInfo request = NativeSizeRequest();
  request.UseDefaultWindowLevelValues = true;
  GlobalFrameStore().Clear();
  for (auto _ : state) {
    request.ImageFrameNumber = (request.ImageFrameNumber + 1) % frames;
    benchmark::DoNotOptimize(Render(file, request));
  }
}
BENCHMARK(FrameOfFilm)->Arg(100)->Arg(10'000)->Unit(benchmark::kMicrosecond)->UseRealTime();

// The part of it that nobody can save.
void JpegAlone(benchmark::State& state) {
  const Kind& kind = kKinds[state.range(0)];
  const std::string file = MakeFile(kind);
  const auto image = std::dynamic_pointer_cast<TZRDicomImage>(ReadStoredDicomObject("BENCH", file));
  Presentation presentation = DefaultPresentation(*image, 0);
  const Bitmap bitmap = TZRPresentationEntity(ReadImageFrame(*image, 0))
                            .RenderBitmap(presentation, {kind.columns, kind.rows});
  for (auto _ : state) benchmark::DoNotOptimize(CompressJpeg(bitmap, 75));
  state.SetLabel(kind.name);
}

// CPU: of all threads, which says more than time where others work, too.
#define BOTH_KINDS \
  Arg(0)->Arg(1)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime()
BENCHMARK(FirstPicture)->BOTH_KINDS;
BENCHMARK(PeerPicture)->BOTH_KINDS;
BENCHMARK(AnotherWindow)->BOTH_KINDS;
BENCHMARK(JpegAlone)->BOTH_KINDS;
BENCHMARK(Jpeg2000)->BOTH_KINDS;

}  // namespace
}  // namespace station
