// Gives each test a folder of its own, whose files have a Linux and a Windows path.
#pragma once

#include <gtest/gtest.h>

#include <fstream>
#include <iterator>
#include <string>

#include "platform/paths.h"
#include "tests/fixtures/temp_folder.h"

class TemporaryFolder : public testing::Test {
 protected:
  std::string Linux(const std::string& name) const { return folder_ + "/" + name; }
  std::u16string Windows(const std::string& name) const {
    return platform::PathFromLinux(Linux(name));
  }

  void Write(const std::string& name, const std::string& text) const {
    std::ofstream(Linux(name), std::ios::binary) << text;
  }
  std::string Read(const std::string& name) const {
    std::ifstream file(Linux(name), std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }

  const fixtures::TempFolder temp_folder_;
  const std::string folder_ = temp_folder_.path();
};
