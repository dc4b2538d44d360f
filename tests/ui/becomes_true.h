#pragma once

#include <QCoreApplication>
#include <functional>

#include "tests/support/eventually.h"

// Forms do some things later: one that is being moved waits for the end of that before it takes on
// another density.
inline bool BecomesTrue(const std::function<bool()>& condition) {
  return station::Eventually([&] {
    QCoreApplication::processEvents();
    return condition();
  });
}
