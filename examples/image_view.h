// A picture in a widget of Qt. The left button draws lengths, and moves what is drawn; the right
// one changes the window, the middle one moves the image. Control+Z undoes, Control+S saves.

#pragma once

#include <QMouseEvent>
#include <QPainter>
#include <QWidget>
#include <functional>

#include "imaging/picture/picture.h"

namespace example {

using namespace station;

class TImageView : public QWidget, private IZRPictureOwner {
 public:
  TImageView() {
    setMouseTracking(true);
    setFocusPolicy(Qt::ClickFocus);
    setMinimumSize(300, 300);
    setEnabled(false);  // without an image
  }

  // Shows an image through a presentation state, which takes what the user changes.
  void Open(std::shared_ptr<TZRDicomImage> image, std::shared_ptr<TZRDicomPS> state,
            const PictureTexts& texts = {}) {
    IZRPictureOwner* const owner = this;
    picture_ = std::make_unique<TZRPicture>(owner, std::move(image), /*frame=*/0, std::move(state));
    picture_->Show.Texts = texts;
    setEnabled(true);
    update();
  }

  std::function<void(TZRDicomPS&)> OnSave;

 private:
  void Invalidate() override { update(); }

  void paintEvent(QPaintEvent*) override {
    if (!picture_) return;
    const ConstImageView pixels = picture_->Draw({width(), height()}).View();
    const auto* bytes = reinterpret_cast<const uchar*>(pixels.data);
    QPainter(this).drawImage(
        0, 0, QImage(bytes, pixels.width, pixels.height, pixels.step, QImage::Format_RGB32));
  }

  // Where something lies already, the mouse moves it; elsewhere it draws.
  void mousePressEvent(QMouseEvent* event) override {
    const TFloat64Point at = Place(*event);
    if (event->button() == Qt::LeftButton && picture_->MouseMove({at}) == Cursor::Default) {
      picture_->DeselectAll();
      begin_ = picture_->PointToPixel(at);
    } else {
      picture_->MouseDown(Pointer(*event, event->button()));
    }
  }
  void mouseMoveEvent(QMouseEvent* event) override {
    if (!begin_) picture_->MouseMove(Pointer(*event, event->buttons()));
  }
  void mouseReleaseEvent(QMouseEvent* event) override {
    if (!begin_) return picture_->MouseUp(Pointer(*event, event->button()));
    const TFloat64Point begin = *std::exchange(begin_, std::nullopt);
    const TFloat64Point end = picture_->PointToPixel(Place(*event));
    if (begin == end) return;
    picture_->Add("Length", [&](TZRPSAttribute& state) {
      state.AddFigure(/*layer=*/0, {.Points = {begin, end}});
    });
  }
  void keyPressEvent(QKeyEvent* event) override {
    const bool control = event->modifiers() & Qt::ControlModifier;
    if (control && event->key() == Qt::Key_S && OnSave) return OnSave(*picture_->DicomPS());
    picture_->KeyDown(event->key() == Qt::Key_Z        ? Key::Z
                      : event->key() == Qt::Key_Y      ? Key::Y
                      : event->key() == Qt::Key_Delete ? Key::Delete
                                                       : Key::Other,
                      control);
  }

  static TFloat64Point Place(const QMouseEvent& event) {
    return {event.position().x(), event.position().y()};
  }
  static PointerEvent Pointer(const QMouseEvent& event, Qt::MouseButtons held) {
    return {.At = Place(event),
            .Button = held & Qt::MiddleButton ? MouseButton::Middle
                      : held                  ? MouseButton::Left
                                              : MouseButton::None,
            .Shift = bool(event.modifiers() & Qt::ShiftModifier),
            .Control = bool(event.modifiers() & Qt::ControlModifier)};
  }

  std::unique_ptr<TZRPicture> picture_;
  std::optional<TFloat64Point> begin_;  // of a length that is being drawn, in the image
};

}  // namespace example
