// A front end in a window: users log in, choose a study, and see four of its series, as they want
// pictures and with the texts that say whose they are. The wheel goes through a series; what is
// changed or drawn on an image is saved with the study. Once a session has ended, the user logs in
// again and goes on.
//
//   example_reader DATABASE USER [PICTURE]
//
// The password comes from STATION_PASSWORD, or else the user is asked for it. PICTURE is a file
// that gets the window with the first study as a PNG; the program then ends.

#include <QApplication>
#include <QGridLayout>
#include <QInputDialog>
#include <QListWidget>
#include <QMessageBox>
#include <QTimer>
#include <QWheelEvent>
#include <chrono>
#include <iostream>
#include <map>

#include "client/pictures.h"
#include "client/station.h"
#include "contract/imagesource.h"
#include "contract/login.h"
#include "contract/object_storage_service.h"
#include "contract/patient_study_tracker_service.h"
#include "contract/user_info_service.h"
#include "contract/wadolibrary.h"
#include "contract/worklist.h"
#include "dicom/factory.h"
#include "host/exceptions.h"
#include "image_view.h"
#include "imaging/picture/settings.h"

using namespace station;

namespace {

// The user's way to the station.
class TReading {
 public:
  TReading(const std::string& database, std::string user)
      : station_({.database = database, .authenticate = true}), user_(std::move(user)) {
    LogIn(qEnvironmentVariable("STATION_PASSWORD"));
    QObject::connect(&sign_of_life_, &QTimer::timeout, [this] { KeepAlive(); });
    sign_of_life_.start(std::chrono::seconds(30));
  }
  ~TReading() {
    ClosePictureSettings();
    try {
      Close();
    } catch (const std::exception&) {  // the station finds out by itself
    }
  }

  ServiceConnection Connect() const { return station_.Connect(session_); }
  const std::string& User() const { return user_; }
  const PictureTexts& Texts() const { return texts_; }

  // Has the audit name the user, and colleagues know who has the study open. It also counts as
  // looked at when old studies are deleted.
  void Open(const TStudySourceInfo& study) {
    Close();
    open_.InternalStudyID = study.InternalStudyID;
    open_.StudyVersion = study.StudyVersion;
    CoPatientStudyTrackerService(Connect()).AttachStudyTracker(open_);
  }

  // Runs what the user wants done. When the session has ended meanwhile, the user logs in first.
  void Do(const std::function<void()>& deed) {
    try {
      try {
        deed();
      } catch (const EZRSessionNotFound&) {
        LogIn({});
        deed();
      }
    } catch (const std::exception& failure) {
      QMessageBox::warning(nullptr, "Reading", failure.what());
    }
  }

 private:
  void LogIn(QString password) {
    const bool is_typed = password.isEmpty();
    if (is_typed) {
      password = QInputDialog::getText(nullptr, "Reading", "Password of " + QString(user_.c_str()),
                                       QLineEdit::Password);
    }
    bool has_expired;
    session_ = station::LogIn(station_, user_, password.toStdString(), has_expired);
    if (has_expired && is_typed) RenewPassword(password.toStdString());
    texts_.Templates = ReadAnnotationTemplates(Connect());
    OpenPictureSettings(PictureSettingsOf(Connect()), user_);
  }

  // Until the user has a password that the station takes, or gives up for now.
  void RenewPassword(const std::string& former) {
    QString text = "Your password has expired. Choose another one:";
    for (bool is_chosen;;) {
      const QString password = QInputDialog::getText(nullptr, "Reading", text, QLineEdit::Password,
                                                     /*text=*/"", &is_chosen);
      if (!is_chosen) return;
      const TErrorResult result = CoUserInfoService(Connect()).ChangeUserPassword(
          /*UserID=*/-1, former, password.toStdString());
      if (result.ErrorCode == 0) return;
      if (!result.ErrorMessage.empty()) text = QString::fromStdString(result.ErrorMessage);
    }
  }

  void Close() {
    if (open_.InternalStudyID > 0)
      CoPatientStudyTrackerService(Connect()).DetachStudyTracker(open_);
    open_ = {};
  }

  // Without it the session would end after a while, and the study count as closed, though the user
  // is at work.
  void KeepAlive() {
    try {
      CoLogin(Connect()).KeepAlive(session_.Text());
      TStudyTrackerInfoList open;
      open.Add() = open_;
      TPatientNotificationInfoList patients;
      TStudyNotificationInfoList studies;  // what colleagues have changed
      CoPatientStudyTrackerService(Connect()).UpdateTrackersAndGetNotifications({}, open, patients,
                                                                                studies);
    } catch (const std::exception&) {  // what the user does next tells of it
    }
  }

  const Station station_;
  const std::string user_;
  Guid session_;
  PictureTexts texts_;
  TStudyTrackerInfo open_;  // the study in view
  QTimer sign_of_life_;
};

void Check(const TReturnError& error) {
  if (error.ErrorCode == 0) return;
  throw std::runtime_error(error.ErrorString + " (" + std::to_string(error.ErrorCode) + ")");
}

// How the images of a study are seen: by the UID of their stored state, and by that of the image
// where it has none. Pictures of one image share its state, or the one saved last would hide what
// was drawn in the others.
using TStates = std::map<std::string, std::shared_ptr<TZRDicomPS>>;

class TSeriesView : public example::TImageView {
 public:
  TSeriesView(TReading& reading, TStates& states) : reading_(reading), states_(states) {
    OnSave = [this](TZRDicomPS&) {
      reading_.Do([&] {
        for (const auto& [uid, state] : states_) {
          if (state->IsModified()) Save(*state);
        }
      });
    };
  }

  void OpenSeries(const std::string& study, const TImageSeriesInfoItem& series) {
    study_ = study;
    series_ = series;
    shown_ = 0;
    ShowImage();
  }

 private:
  void ShowImage() {
    const auto image = ReadImage();
    Open(image, StateOf(image), reading_.Texts());
  }

  void Save(TZRDicomPS& state) const {
    state.PSAttribute.PresentationCreatorsName = reading_.User();
    const std::vector<std::byte> object = state.ToBytes();
    const TStoreResult result = CoObjectStorageService(reading_.Connect())
                                    .StoreObject({object.begin(), object.end()}, reading_.User());
    if (result.StoreStatus != TStoreStatus::ssSuccess) throw std::runtime_error(result.Message);
    state.SetAsOld();  // what is drawn from now on makes another one
  }

  std::shared_ptr<TZRDicomPS> StateOf(const std::shared_ptr<TZRDicomImage>& image) {
    const TImageInfoItem& shown = series_.ImageInfoArray[shown_];
    const std::string& stored = shown.PSSOPInstanceUID;
    const std::string& uid = stored.empty() ? shown.ImageSOPInstanceUID : stored;
    if (const auto known = states_.find(uid); known != states_.end()) return known->second;
    auto state = ReadState(stored);
    if (!state) state = TZRDicomPS::CreateFromImage(*image);
    state->PSAttribute.AttachImage(image, 0);
    state->PSAttribute.ImageSelectedAll = true;
    // X-rays may have a shutter each, and a state has one for all.
    if (stored.empty() && image->ImageAttribute.ShutterShape().empty()) HoldForOthers(state);
    state->SetAsOld();  // the user hasn't changed anything
    return states_[uid] = state;
  }

  // What is changed at one slice then holds for all others of its size that have no state yet.
  void HoldForOthers(const std::shared_ptr<TZRDicomPS>& state) {
    const TImageInfoItem& shown = series_.ImageInfoArray[shown_];
    const auto has_same_spacing = [&](const TImageInfoItem& image) {  // or lengths would be wrong
      return image.PixelSpacing->PixelSpacing0 == shown.PixelSpacing->PixelSpacing0 &&
             image.PixelSpacing->PixelSpacing1 == shown.PixelSpacing->PixelSpacing1;
    };
    std::vector<TImageReferenceInfo> others;
    for (const TImageInfoItem& image : series_.ImageInfoArray) {
      if (image.ImageSOPInstanceUID == shown.ImageSOPInstanceUID || image.NumberOfFrames > 1 ||
          image.Rows != shown.Rows || image.Cols != shown.Cols || !has_same_spacing(image) ||
          !image.PSSOPInstanceUID.empty() || states_.contains(image.ImageSOPInstanceUID))
        continue;
      // The exam may have joined another one since it was opened.
      others.push_back({.StudyUID = state->StudyAttribute.StudyInstanceUID(),
                        .SeriesUID = image.RefSeriesInstanceUID.empty()
                                         ? series_.SeriesInstanceUID
                                         : image.RefSeriesInstanceUID,  // of a key image
                        .SOPClassUID = image.SOPClassUID,
                        .SOPInstanceUID = image.ImageSOPInstanceUID,
                        .Frames = {}});
    }
    state->PSAttribute.AddNewImageReferences(others);
    for (const TImageReferenceInfo& other : others) states_[other.SOPInstanceUID] = state;
  }

  TReturnError GetObject(const std::string& uid, Binary& object) const {
    TImageRequestInfo request;
    request.StudyInstanceUID = study_;
    request.ImageSOPInstanceUID = uid;
    return CoImageRenderService(reading_.Connect()).GetDICOMObject(request, object);
  }

  std::shared_ptr<TZRDicomImage> ReadImage() const {
    const std::string& uid = series_.ImageInfoArray[shown_].ImageSOPInstanceUID;
    Binary object;
    Check(GetObject(uid, object));
    auto image = std::dynamic_pointer_cast<TZRDicomImage>(ReadDicomObject(object));
    if (!image) throw std::runtime_error("The station has no image " + uid);
    return image;
  }

  // What was changed and drawn before; null where nothing was.
  std::shared_ptr<TZRDicomPS> ReadState(const std::string& uid) const {
    Binary object;
    if (uid.empty() || GetObject(uid, object).ErrorCode != 0) return nullptr;
    return std::dynamic_pointer_cast<TZRDicomPS>(ReadDicomObject(object));
  }

  void wheelEvent(QWheelEvent* event) override {
    const int last = static_cast<int>(series_.ImageInfoArray.size()) - 1;
    shown_ = std::clamp(shown_ + (event->angleDelta().y() < 0 ? 1 : -1), 0, last);
    reading_.Do([&] { ShowImage(); });
  }

  TReading& reading_;
  TStates& states_;
  std::string study_;
  TImageSeriesInfoItem series_;
  int shown_ = 0;
};

class TReaderWindow : public QWidget {
 public:
  explicit TReaderWindow(TReading& reading) : reading_(reading) {
    auto* layout = new QGridLayout(this);
    layout->addWidget(&list_, 0, 0, 2, 1);
    layout->setColumnStretch(1, 1);
    layout->setColumnStretch(2, 1);
    for (int i = 0; i < 4; ++i) {
      views_.push_back(new TSeriesView(reading, states_));
      layout->addWidget(views_.back(), i / 2, 1 + i % 2);
    }
    connect(&list_, &QListWidget::currentRowChanged, this,
            [this](int row) { reading_.Do([&] { OpenStudy(studies_[row]); }); });
    reading_.Do([&] { ListStudies(); });
  }

 private:
  void ListStudies() {
    TStudySearchRequest request;
    request.NumberOfRecords = 50;
    studies_ = CoPatientAndStudyQueryService(reading_.Connect())
                   .GetStudiesForUserMatchingCriteria(request)
                   .StudySourceInfoList;
    for (const TStudySourceInfo& study : studies_) {
      list_.addItem(QString::fromStdString(study.PatientName + ": " + study.StudyDescription));
    }
    list_.setCurrentRow(0);
  }

  void OpenStudy(const TStudySourceInfo& study) {
    // Whatever happens next, nothing of the patient before may stand beside this one's images.
    for (TSeriesView* view : views_) view->hide();
    states_.clear();
    TFramesetInfoArray sets;
    reading_.Open(study);
    Check(CoImageQueryService(reading_.Connect())
              .GetFrameSetsForExam(study.PatientID, study.StudyInstanceUID, false, sets));
    std::vector<const TImageSeriesInfoItem*> series;
    for (const TFramesetInfoItem& set : sets) {
      // Those without a thumbnail have nothing to see.
      if (set.ThumbnailInfo && series.size() < views_.size()) series.push_back(&*set.SeriesInfo);
    }
    // Key images come last, to be seen as in their series.
    for (const bool are_key_images : {false, true}) {
      for (std::size_t i = 0; i < series.size(); ++i) {
        if (series[i]->KeyImages != are_key_images) continue;
        views_[i]->OpenSeries(study.StudyInstanceUID, *series[i]);
        views_[i]->show();
      }
    }
  }

  TReading& reading_;
  TStates states_;  // of the study in view
  QListWidget list_;
  std::vector<TSeriesView*> views_;
  List<TStudySourceInfo> studies_;
};

}  // namespace

int main(int count, char** arguments) {
  const QApplication application(count, arguments);
  if (count < 3) {
    std::cerr << "Usage: example_reader DATABASE USER [PICTURE]\n";
    return 2;
  }
  try {
    TReading reading(arguments[1], arguments[2]);
    TReaderWindow window(reading);
    window.resize(1000, 700);
    window.show();
    if (count < 4) return QApplication::exec();
    return window.grab().save(arguments[3], "PNG") ? 0 : 1;
  } catch (const std::exception& e) {
    std::cerr << e.what() << '\n';
    return 1;
  }
}
