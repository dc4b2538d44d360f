// An image on which users draw lengths, as a front end shows it. Control+Z undoes, Control+S saves
// what was drawn beside the image, as a presentation state.
//
//   example_picture IMAGE [PICTURE]
//
// PICTURE is a file that gets the image with a length as a PNG; the program then ends.

#include "imaging/picture/picture.h"

#include <QApplication>
#include <QMouseEvent>
#include <QPainter>
#include <QWidget>
#include <iostream>

#include "dicom/factory.h"

using namespace station;

namespace {

std::shared_ptr<TZRDicomImage> ReadImage(const std::string& path) {
  auto image = std::dynamic_pointer_cast<TZRDicomImage>(ReadDicomObject(path));
  if (!image) throw std::runtime_error(path + " is no image");
  return image;
}

class TImageView : public QWidget, private IZRPictureOwner {
 public:
  explicit TImageView(const std::string& path)
      : path_(path),
        image_(ReadImage(path)),
        state_(TZRDicomPS::CreateFromImage(*image_)),
        picture_(this, image_, /*frame=*/0, state_) {
    setMouseTracking(true);
    resize(600, 600);
  }

  void Save() { state_->SaveToFile(path_ + ".state"); }

 private:
  void Invalidate() override { update(); }

  void paintEvent(QPaintEvent*) override {
    const ConstImageView pixels = picture_.Draw({width(), height()}).View();
    const auto* bytes = reinterpret_cast<const uchar*>(pixels.data);
    QPainter(this).drawImage(
        0, 0, QImage(bytes, pixels.width, pixels.height, pixels.step, QImage::Format_RGB32));
  }

  // Where something lies already, the mouse moves it; elsewhere it draws.
  void mousePressEvent(QMouseEvent* event) override {
    const TFloat64Point at = Place(*event);
    if (event->button() == Qt::LeftButton && picture_.MouseMove({at}) == Cursor::Default) {
      picture_.DeselectAll();
      begin_ = picture_.PointToPixel(at);
    } else {
      picture_.MouseDown(Pointer(*event, event->button()));
    }
  }
  void mouseMoveEvent(QMouseEvent* event) override {
    if (begin_) return;
    const Qt::MouseButtons held = event->buttons();
    picture_.MouseMove(Pointer(*event, held & Qt::LeftButton     ? Qt::LeftButton
                                       : held & Qt::MiddleButton ? Qt::MiddleButton
                                                                 : Qt::NoButton));
  }
  void mouseReleaseEvent(QMouseEvent* event) override {
    if (!begin_) return picture_.MouseUp(Pointer(*event, event->button()));
    const TFloat64Point begin = *std::exchange(begin_, std::nullopt);
    const TFloat64Point end = picture_.PointToPixel(Place(*event));
    if (begin == end) return;
    picture_.Add("Length", [&](TZRPSAttribute& state) {
      state.AddFigure(/*layer=*/0, {.Points = {begin, end}});
    });
  }
  void keyPressEvent(QKeyEvent* event) override {
    const bool control = event->modifiers() & Qt::ControlModifier;
    if (control && event->key() == Qt::Key_S) return Save();
    picture_.KeyDown(event->key() == Qt::Key_Z        ? Key::Z
                     : event->key() == Qt::Key_Y      ? Key::Y
                     : event->key() == Qt::Key_Delete ? Key::Delete
                                                      : Key::Other,
                     control);
  }

  static TFloat64Point Place(const QMouseEvent& event) {
    return {event.position().x(), event.position().y()};
  }
  static PointerEvent Pointer(const QMouseEvent& event, Qt::MouseButton button) {
    return {.At = Place(event),
            .Button = button == Qt::LeftButton     ? MouseButton::Left
                      : button == Qt::MiddleButton ? MouseButton::Middle
                      : button == Qt::RightButton  ? MouseButton::Right
                                                   : MouseButton::None,
            .Shift = bool(event.modifiers() & Qt::ShiftModifier),
            .Control = bool(event.modifiers() & Qt::ControlModifier)};
  }

  const std::string path_;
  const std::shared_ptr<TZRDicomImage> image_;
  const std::shared_ptr<TZRDicomPS> state_;
  TZRPicture picture_;
  std::optional<TFloat64Point> begin_;  // of a length that is being drawn, in the image
};

// As a user would.
void DrawLength(TImageView& view, QPointF from, QPointF to) {
  for (const auto& [type, at] :
       {std::pair(QEvent::MouseButtonPress, from), {QEvent::MouseButtonRelease, to}}) {
    QMouseEvent event(type, at, at, Qt::LeftButton, Qt::LeftButton, Qt::NoModifier);
    QApplication::sendEvent(&view, &event);
  }
}

}  // namespace

int main(int count, char** arguments) {
  const QApplication application(count, arguments);
  if (count < 2) {
    std::cerr << "Usage: example_picture IMAGE [PICTURE]\n";
    return 2;
  }
  try {
    TImageView view(arguments[1]);
    view.show();
    if (count < 3) return QApplication::exec();
    view.grab();  // where the mouse goes is known once the image is drawn
    DrawLength(view, {150, 150}, {450, 300});
    DrawLength(view, {150, 450}, {450, 450});
    QKeyEvent undo(QEvent::KeyPress, Qt::Key_Z, Qt::ControlModifier);
    QApplication::sendEvent(&view, &undo);
    view.Save();
    return view.grab().save(arguments[2], "PNG") ? 0 : 1;
  } catch (const std::exception& e) {
    std::cerr << e.what() << '\n';
    return 1;
  }
}
