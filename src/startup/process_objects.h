// Everything that the library makes when a host loads it and releases when the host unloads it.
#pragma once

#include <string>

#include "startup/delay_load_controller.h"

class ProcessObjects {
 public:
  // Those of this library; made when it is loaded.
  static ProcessObjects& Instance();

  // Reads the settings, registers the sibling libraries and loads the message texts, from the data
  // files of the library at this path. A missing or damaged data file is no failure: the library
  // works on without what it holds.
  explicit ProcessObjects(const std::u16string& library_path);
  ProcessObjects(const ProcessObjects&) = delete;
  ProcessObjects& operator=(const ProcessObjects&) = delete;

  Windows::DelayLoadController& siblings() { return siblings_; }

 private:
  Windows::DelayLoadController siblings_;
};
