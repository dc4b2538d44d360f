// An image on which users draw lengths. What they draw is saved beside the image, as a presentation
// state.
//
//   example_picture IMAGE [PICTURE]
//
// PICTURE is a file that gets the image with a length as a PNG; the program then ends.

#include <QApplication>
#include <iostream>

#include "dicom/factory.h"
#include "image_view.h"

using namespace station;

namespace {

std::shared_ptr<TZRDicomImage> ReadImage(const std::string& path) {
  auto image = std::dynamic_pointer_cast<TZRDicomImage>(ReadDicomObject(path));
  if (!image) throw std::runtime_error(path + " is no image");
  return image;
}

// As a user would.
void DrawLength(QWidget& view, QPointF from, QPointF to) {
  for (const auto& [type, at] :
       {std::pair(QEvent::MouseButtonPress, from), {QEvent::MouseButtonRelease, to}}) {
    QMouseEvent event(type, at, at, Qt::LeftButton, Qt::LeftButton, Qt::NoModifier);
    QApplication::sendEvent(&view, &event);
  }
}
void Press(QWidget& view, Qt::Key key) {
  QKeyEvent event(QEvent::KeyPress, key, Qt::ControlModifier);
  QApplication::sendEvent(&view, &event);
}

}  // namespace

int main(int count, char** arguments) {
  const QApplication application(count, arguments);
  if (count < 2) {
    std::cerr << "Usage: example_picture IMAGE [PICTURE]\n";
    return 2;
  }
  try {
    const std::string path = arguments[1];
    const auto image = ReadImage(path);
    example::TImageView view;
    view.Open(image, TZRDicomPS::CreateFromImage(*image));
    view.OnSave = [&](const TZRDicomPS& state) { state.SaveToFile(path + ".state"); };
    view.resize(600, 600);
    view.show();
    if (count < 3) return QApplication::exec();
    view.grab();  // where the mouse goes is known once the image is drawn
    DrawLength(view, {150, 150}, {450, 300});
    DrawLength(view, {150, 450}, {450, 450});
    Press(view, Qt::Key_Z);
    Press(view, Qt::Key_S);
    return view.grab().save(arguments[2], "PNG") ? 0 : 1;
  } catch (const std::exception& e) {
    std::cerr << e.what() << '\n';
    return 1;
  }
}
