// What runs when a host loads and unloads libzar_api.so.
#include "startup/process_objects.h"

namespace {

[[gnu::constructor]] void OnLoad() noexcept {
  try {
    ProcessObjects::Instance();
  } catch (...) {
    // Memory ran out. Loading goes on: the objects are made when a call needs them.
  }
}

// Also at the end of the process, when calls may still run.
[[gnu::destructor]] void OnUnload() noexcept {
  try {
    ProcessObjects::Instance().siblings().Release();
  } catch (...) {
    // There never was memory for them.
  }
}

}  // namespace
