// What runs when a host loads libzar_api.so. Unloading releases it through the usual exit handlers.
#include "startup/process_objects.h"

namespace {

[[gnu::constructor]] void OnLoad() noexcept {
  try {
    ProcessObjects::Instance();
  } catch (...) {
    // Memory ran out. Loading goes on: the objects are made when a call needs them.
  }
}

}  // namespace
