#include "dicom/app_event_dispatcher.h"

namespace station {

TAppEventDispatcher& TAppEventDispatcher::GetInstance() {
  static TAppEventDispatcher instance;
  return instance;
}

}  // namespace station
