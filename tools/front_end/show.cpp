// Does what a radiologist's front end does on the first day: takes in a disc, lists who is on it,
// and shows every image.

#include "tools/front_end/show.h"

#include <unistd.h>

#include <chrono>
#include <iostream>
#include <map>
#include <ranges>
#include <string_view>
#include <thread>
#include <utility>
#include <vector>

#include <fmt/format.h>

#include "contract/db_regeneration_service.h"
#include "contract/login.h"
#include "contract/volume_provider_service.h"
#include "tools/front_end/kept_session.h"
#include "tools/front_end/pictures.h"
#include "tools/read_password.h"

namespace station {
namespace {

namespace fs = std::filesystem;
using Clock = std::chrono::steady_clock;

double SecondsSince(Clock::time_point start) {
  return std::chrono::duration<double>(Clock::now() - start).count();
}

std::size_t CountImages(const ShownStudy& study) {
  std::size_t count = 0;
  for (const ShownSet& set : study.sets) count += set.images.size();
  return count;
}

std::string Number(std::size_t count, std::string_view thing) {
  return fmt::format("{} {}{}", count, thing, count == 1 ? "" : "s");
}

void PrintStudies(const std::vector<ShownStudy>& studies) {
  std::cout << "\nPatients and studies:\n";
  for (const ShownStudy& shown : studies) {
    const TStudySourceInfo& study = shown.study;
    std::cout << fmt::format("  {:<24} {:<20} {:<10} {:>11} in {:<8} {}\n", study.PatientName,
                             study.PatientID, study.Modalities, Number(CountImages(shown), "image"),
                             Number(shown.sets.size(), "set"), study.StudyDescription);
  }
  std::cout << '\n';
}

void WriteAll(const Station& station, const Guid& session, const std::vector<ShownStudy>& studies,
              const fs::path& pictures) {
  const auto start = Clock::now();
  std::size_t count = 0, refusals = 0;
  for (const ShownStudy& study : studies) count += CountImages(study);
  WritePictures(station, session, studies, pictures,
                [&](const ShownImage& image, const std::string& refusal) {
                  ++refusals;
                  std::cout << "  No picture of " << image.SOPInstanceUID << ": " << refusal
                            << '\n';
                });
  std::cout << fmt::format("Wrote {} of {} images to {} in {:.1f} s\n", count - refusals, count,
                           pictures.string(), SecondsSince(start));
}

void CheckFolder(const fs::path& folder) {
  if (!fs::is_directory(folder)) throw std::runtime_error(folder.string() + " is no folder");
  if (access(folder.c_str(), R_OK | X_OK) != 0)
    throw std::runtime_error(folder.string() + " can't be read");
}

// Of "TIME: Failed processing file 'FILE' - error was 'REASON'".
std::pair<std::string, std::string> FileAndReason(const std::string& error) {
  constexpr std::string_view kBefore = " file '", kBetween = "' - error was '";
  const std::size_t file = error.find(kBefore) + kBefore.size(), end = error.find(kBetween, file);
  if (file < kBefore.size() || end == std::string::npos) return {"", error};
  const std::size_t reason = end + kBetween.size();
  return {error.substr(file, end - file), error.substr(reason, error.size() - reason - 1)};
}

// A folder can hold thousands of files with the same fault. Discs also bring programs and texts of
// their own.
void PrintRefusals(const StringArray& errors) {
  constexpr std::size_t kNamed = 5;
  std::map<std::string, std::vector<std::string>> refused;
  std::size_t others = 0;
  for (const std::string& error : errors) {
    const auto [file, reason] = FileAndReason(error);
    const std::string unreadable = "Cannot read Dicom File " + file;
    if (reason == unreadable) {
      ++others;
    } else {
      const bool says_why = reason.starts_with(unreadable + ": ");
      refused[says_why ? reason.substr(unreadable.size() + 2) : reason].push_back(file);
    }
  }
  if (others > 0) std::cout << "  No DICOM files: " << others << ", which the log names\n";
  for (const auto& [reason, files] : refused) {
    std::cout << "  " << reason << ": " << files.size() << '\n';
    for (const std::string& file : files | std::views::take(kNamed)) {
      std::cout << "    " << file << '\n';
    }
    if (files.size() > kNamed) std::cout << "    and others, which the log names\n";
  }
}

}  // namespace

void KeepImagesIn(const ServiceConnection& connection, const fs::path& folder) {
  constexpr const char* kID = "IMAGES";
  VolumeArray volumes = CoVolumeProviderService(connection).GetVolumes();
  if (volumes.empty()) volumes.Add().ID = kID;
  for (TVolumeInfo& volume : volumes) {
    if (volume.ID == kID) volume.BasePath = fs::absolute(folder);  // others were set up by a user
  }
  CoVolumeProviderService(connection).Update(volumes);
}

void ImportFolder(const ServiceConnection& connection, const fs::path& folder) {
  CheckFolder(folder);
  const auto start = Clock::now();
  const std::string path = (fs::absolute(folder) / ".").lexically_normal().parent_path();
  CoDBRegenerationService import(connection);
  import.ImportFolder(path);
  std::int64_t taken = 0, passed = 0;
  std::string file_name;
  StringArray errors;
  while (!import.CheckImportComplete()) std::this_thread::sleep_for(std::chrono::milliseconds(20));
  import.GetImportStatus(taken, passed, file_name, errors);
  std::cout << fmt::format("Imported {} in {:.1f} s: {} taken in, {} passed over\n",
                           folder.string(), SecondsSince(start), Number(taken, "file"), passed);
  PrintRefusals(errors);
  // What is said of the folder itself kept the station from going through all of it.
  const std::string of_folder = "'" + path + "' - ";
  for (const std::string& error : errors) {
    if (error.find(of_folder) != std::string::npos)
      throw std::runtime_error("Not all files of " + path +
                               " were imported. The disks of the database and of the volumes need "
                               "room, and each volume a folder that is there");
  }
}

void Regenerate(const ServiceConnection& connection) {
  const auto start = Clock::now();
  StringArray volumes;
  for (const TVolumeInfo& volume : CoVolumeProviderService(connection).GetVolumes()) {
    volumes.push_back(volume.ID);
  }
  CoDBRegenerationService regeneration(connection);
  regeneration.RegenerateDB(/*AddAll=*/true, /*ExcludeBefore=*/0, volumes);
  while (!regeneration.CheckRegenerateComplete()) {
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
  }
  bool was_read = true;
  for (const std::string& volume : volumes) {
    std::int64_t taken = 0, passed = 0;
    std::string file_name;
    StringArray errors;
    regeneration.GetRegenerationStatus(volume, taken, passed, file_name, errors);
    std::cout << fmt::format("{}: {} objects are recorded, {} files were passed over\n", volume,
                             taken, passed);
    for (const std::string& error : errors) {
      std::cout << "  " << error << '\n';
      was_read = was_read && !FileAndReason(error).first.empty();
    }
  }
  std::cout << fmt::format("Took {:.1f} s\n", SecondsSince(start));
  if (!was_read) throw std::runtime_error("Not all volumes could be read");
}

void Show(const StartOptions& options, const fs::path& folder, const fs::path& pictures) {
  CheckFolder(folder);  // before anybody types a password
  const std::string user = "admin";
  const std::string password = ReadPassword("Password: ");

  const Station station(options);
  const Guid session = LogIn(station, user, password);
  const KeptSession kept(station, session);
  const ServiceConnection connection = station.Connect(session);
  const fs::path images = fs::absolute(options.database).parent_path() / "images";
  // Images stay on volumes that an administrator has set up.
  if (fs::exists(options.database) && CoVolumeProviderService(connection).GetVolumes().empty()) {
    fs::create_directories(images);
    KeepImagesIn(connection, images);
  }
  ImportFolder(connection, folder);
  const std::vector<ShownStudy> studies = ReadStudies(connection, user, Frames::Middle);
  PrintStudies(studies);
  fs::create_directories(pictures);
  WriteAll(station, session, studies, pictures);
  CoLogin(connection).Logout(session.Text());
}

}  // namespace station
