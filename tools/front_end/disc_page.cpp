/*
 * Makes a web page of a disc in a folder, with a picture for each image, the reports and the
 * videos that browsers can play. ShowDisc logs in, reads the studies and names all pictures, then
 * writes the page twice: first as a waiting page, and again when everything has been tried.
 * Between the two, WriteReports, WritePictures and WriteVideos fill the folder and record in Page
 * what came of it. The names of the pictures tie all this together, so they are given before
 * anything else is written.
 */
#include "tools/front_end/disc_page.h"

#include <fstream>
#include <iostream>
#include <map>
#include <regex>
#include <utility>

#include <fmt/format.h>

#include "contract/dicom_import_service.h"
#include "contract/login.h"
#include "contract/object_storage_service.h"
#include "contract/wadolibrary.h"
#include "foundation/dates.h"
#include "foundation/encoding.h"
#include "tools/front_end/kept_session.h"
#include "tools/front_end/pictures.h"
#include "tools/front_end/show.h"
#include "tools/read_password.h"

namespace station {
namespace {

namespace fs = std::filesystem;

constexpr const char* kUser = "admin";
constexpr const char* kPDFStorage = "1.2.840.10008.5.1.4.1.1.104.1";

constexpr const char* kHead = R"(<!DOCTYPE html>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>Tessarondel CD Viewer</title>
<style>
body { background: #111; color: #ddd; font-family: sans-serif; margin: 1.5em }
h1, h2, h3 { font-weight: normal }
h3 { color: #999 }
a { color: #8cf }
div { display: flex; flex-wrap: wrap; gap: 4px; align-items: flex-start }
img, video { max-width: 100%; min-width: 4em; min-height: 4em }
</style>
)";

// Asks for missing pictures again, and for the finished page once it is there. TessViewer.exe takes
// these lines out of the page when the drawing breaks off.
constexpr const char* kWaiting = R"(<p>The images appear as they are drawn.</p>
<script>
addEventListener("error", event => {
  const image = event.target;
  if (image.localName == "img")
    setTimeout(() => image.src = image.src.split("?")[0] + "?" + Date.now(), 1000);
}, true);
setInterval(() => {
  const end = document.createElement("script");
  end.src = "drawn.js?" + Date.now();
  end.onload = () => location.reload();
  end.onerror = () => end.remove();
  document.head.append(end);
}, 2000);
</script>
)";

// With a file name it becomes a link on the page, without one a line that gives the refusal.
struct Report {
  std::string title;
  std::string file_name;  // empty if it can't be shown
  std::string refusal = {};
};

// What Write needs to know. Two of the maps go by ShownImage::FileName, so the pictures must have
// their final names before anything is entered there.
struct Page {
  std::vector<ShownStudy> studies;
  std::map<std::string, std::vector<Report>> reports;  // by study
  std::map<std::string, std::string> videos;           // by the file name of a picture of them
  std::map<std::string, std::string> refusals;         // likewise: why there is no picture
};

// "Doe, Jane", of "Doe^Jane^^".
std::string NameOf(const TStudySourceInfo& study) {
  std::string name;
  // Only the first ^ becomes a comma, the others spaces: "Doe^Jane^^" gives "Doe, Jane" and two
  // spaces, which the last line cuts off. An empty name stays empty.
  std::string_view between = ", ";
  for (const char c : study.PatientName) {
    if (c != '^') {
      name += c;
    } else {
      name += std::exchange(between, " ");
    }
  }
  return name.substr(0, name.find_last_not_of(", ") + 1);
}

std::string DateOf(const TStudySourceInfo& study) {
  return study.StudyDateTime > 0 ? FormatDateTime("yyyy-mm-dd", study.StudyDateTime) : "";
}

// Replaces the page as a whole, since somebody may have it open.
void Write(const Page& page, const fs::path& folder, bool is_complete) {
  const fs::path next = folder / "index.html.part";
  std::ofstream out(next);
  out << kHead;
  if (!is_complete) out << kWaiting;
  // A heading is written when name or ID differ from those of the study before. A patient's
  // studies have to follow one another to stand under one heading.
  std::string patient;
  for (const auto& [study, sets] : page.studies) {
    const std::string name = NameOf(study) + " (" + study.PatientID + ")";
    if (name != patient) out << "<h1>" << EncodeHtml(name) << "</h1>\n";
    patient = name;
    out << "<h2>" << EncodeHtml(DateOf(study) + " " + study.StudyDescription) << "</h2>\n";
    bool is_empty = sets.empty();
    if (const auto reports = page.reports.find(study.StudyInstanceUID);
        reports != page.reports.end()) {
      // A report that was refused counts as well, as it has a line of its own on the page.
      is_empty = is_empty && reports->second.empty();
      for (const auto& [title, file_name, refusal] : reports->second) {
        if (file_name.empty()) {
          out << "<p>" << EncodeHtml(title + " can't be shown: " + refusal) << "</p>\n";
        } else {
          out << "<p><a href=\"" << file_name << "\">" << EncodeHtml(title) << "</a></p>\n";
        }
      }
    }
    // On the waiting page this could be premature, since the reports are not in yet.
    if (is_complete && is_empty) {  // but for an ECG, say
      out << "<p>Only other programs can show what the disc has of this study.</p>\n";
    }
    for (const auto& [title, images] : sets) {
      out << "<h3>" << EncodeHtml(title) << "</h3>\n<div>\n";
      for (const ShownImage& image : images) {
        const auto refusal = page.refusals.find(image.FileName);
        // The video is looked up before the refusal: it can be played even if no picture could be
        // drawn for its poster.
        if (const auto video = page.videos.find(image.FileName); video != page.videos.end()) {
          out << "<video controls preload=\"none\" poster=\"" << image.FileName << "\" src=\""
              << video->second << "\"></video>\n";
        } else if (refusal == page.refusals.end()) {
          // On the waiting page this may name a file that isn't there yet. The error that follows
          // makes the script ask again after a second.
          out << "<img loading=\"lazy\" alt=\"\" src=\"" << image.FileName << "\">\n";
        } else {
          out << "<p>This image can't be shown: " << EncodeHtml(refusal->second) << "</p>\n";
        }
      }
      out << "</div>\n";
    }
  }
  if (page.studies.empty()) out << "<p>There are no studies on this disc.</p>\n";
  // Closing writes out what is still buffered, so a full disk shows here, before the rename gives
  // up the page that was there.
  out.close();
  if (!out) throw std::runtime_error(next.string() + " can't be written");
  fs::rename(next, folder / "index.html");
}

// The whole name has to match: "image-000001.jpg" and "index.html.part" go, "my-image-1.jpg"
// stays. An old drawn.js must not survive, or the new waiting page would find it at once and
// reload again and again.
void RemoveEarlierDisc(const fs::path& folder) {
  static const std::regex ours(
      R"((image-\d+\.jpg|video-\d+\.mp4|report-\d+\.(pdf|jpg)|index\.html)(\.part)?|drawn\.js)");
  for (const auto& entry : fs::directory_iterator(folder)) {
    if (std::regex_match(entry.path().filename().string(), ours)) fs::remove(entry.path());
  }
}

// The reports that are pages already, and those that can be made into pages here.
std::vector<Report> WriteReports(const ServiceConnection& connection, const std::string& study_uid,
                                 const fs::path& folder) {
  // Counts on from call to call. Each study has a call of its own but all share one folder, and
  // starting at 1 again would overwrite the reports of the study before.
  static int number = 0;
  std::vector<Report> reports;
  const TStudyDescriptor study =
      CoObjectStorageService(connection).GetStudyDescription(study_uid, kUser, 0);
  for (const TSeriesDescriptor& series : study.SeriesList) {
    for (const TSubSeriesDescriptor& part : series.SubSeriesList) {
      for (const auto& object : part.SeriesObjectList) {
        // Takes PDF documents from any series, and every object of a series of structured reports.
        if (object.SOPClassUID != kPDFStorage && series.Modality != "SR") continue;
        std::string kind;
        Binary content;
        bool may_be_kept;
        const TReturnError error =
            CoReportRenderService(connection)
                .GetReportData(study_uid, series.SeriesInstanceUID, object.SOPInstanceUID, kind,
                               content, may_be_kept);
        const std::string title =
            series.SeriesDescription.empty() ? "Report" : series.SeriesDescription;
        const bool is_picture = kind == "image/jpeg";
        if (error.ErrorCode != 0 || content.empty() || (!is_picture && kind != "application/pdf")) {
          std::cout << "  No page of " << object.SOPInstanceUID << ": " << error.ErrorString
                    << '\n';
          // Only an error gets a line on the page. Empty content, or a kind other than JPEG and
          // PDF, is told on the console alone.
          if (error.ErrorCode != 0) reports.push_back({title, "", error.ErrorString});
          continue;
        }
        const std::string name =
            fmt::format("report-{:06}.{}", ++number, is_picture ? "jpg" : "pdf");
        std::ofstream file(folder / name, std::ios::binary);
        file.write(reinterpret_cast<const char*>(content.data()), content.size());
        // Flushing brings a failed write to light here, before the page gets a link to half a
        // report.
        if (!file.flush()) throw std::runtime_error(name + " can't be written");
        reports.push_back({title, name});
      }
    }
  }
  return reports;
}

// Browsers play MP4, and nothing else that a video may be stored as.
bool IsMP4(const std::string& file) {
  // An MP4 file begins with the four bytes of a length and then "ftyp". If the file is shorter or
  // can't be opened, zeros remain at the end and the answer is no.
  std::string beginning(8, '\0');
  std::ifstream(file, std::ios::binary).read(beginning.data(), std::ssize(beginning));
  return beginning.ends_with("ftyp");
}

void WriteVideos(const ServiceConnection& connection, const fs::path& folder, Page& page) {
  for (const ShownStudy& study : page.studies) {
    // The study only tells how many videos it has, not which images they are, so each image of
    // such a study is asked for its file.
    if (study.study.NumVideos == 0) continue;
    for (const ShownSet& set : study.sets) {
      for (const ShownImage& image : set.images) {
        const std::string file =
            CoDICOMImportService(connection).GetMediaFile(image.SOPInstanceUID);
        if (file.empty()) continue;
        if (IsMP4(file)) {
          // Only videos that are copied count, so the numbers have no gaps. copy_file throws if
          // the name is taken, which relies on RemoveEarlierDisc having cleared the folder.
          const std::string name = fmt::format("video-{:06}.mp4", page.videos.size() + 1);
          fs::copy_file(file, folder / name);
          page.videos[image.FileName] = name;
        }
        // The file that GetMediaFile names is removed whether it was copied or not.
        fs::remove(file);
      }
    }
  }
}

}  // namespace

void ShowDisc(const StartOptions& options, const fs::path& images, const fs::path& folder) {
  // Comes before the password and before anything is deleted, so a mistyped folder costs nothing.
  if (!fs::is_directory(images)) throw std::runtime_error(images.string() + " is no folder");
  const std::string password = ReadPassword("Password: ");
  fs::create_directories(folder);
  RemoveEarlierDisc(folder);

  const Station station(options);
  const Guid session = LogIn(station, kUser, password);
  // Declared after the station, so its thread has ended before the station goes away, to which it
  // holds a reference.
  const KeptSession kept(station, session);
  const ServiceConnection connection = station.Connect(session);
  KeepImagesIn(connection, images);
  Page page{.studies = ReadStudies(connection, kUser, Frames::All)};
  // Numbers run through all studies, as the pictures share one folder. Image 12 is
  // "image-000012.jpg" from here on, in the page and in the maps.
  int count = 0;
  for (ShownStudy& study : page.studies) {
    for (ShownSet& set : study.sets) {
      for (ShownImage& image : set.images) image.FileName = fmt::format("image-{:06}.jpg", ++count);
    }
  }
  Write(page, folder, /*is_complete=*/false);
  for (const ShownStudy& study : page.studies) {
    const std::string& uid = study.study.StudyInstanceUID;
    // These come into sight only with the second Write, as the waiting page isn't written again in
    // between.
    page.reports[uid] = WriteReports(connection, uid, folder);
  }
  WritePictures(station, session, page.studies, folder,
                [&](const ShownImage& image, const std::string& refusal) {
                  // A refusal is noted and doesn't end the work: the other images are still drawn.
                  page.refusals[image.FileName] = refusal;
                  std::cout << "  No picture of " << image.SOPInstanceUID << ": " << refusal
                            << '\n';
                });
  WriteVideos(connection, folder, page);
  Write(page, folder, /*is_complete=*/true);
  // Must come after the finished page. Once this file loads, an open waiting page reloads, and it
  // would only get itself again if index.html weren't replaced yet. It can be empty, since loading
  // it is the whole signal.
  std::ofstream(folder / "drawn.js");
  // With 3 refusals among 120 images this says 117 of 120.
  std::cout << fmt::format("Wrote {} of {} images to {}\n", count - page.refusals.size(), count,
                           folder.string());
  CoLogin(connection).Logout(session.Text());
}

}  // namespace station
