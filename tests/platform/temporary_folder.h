// A folder of its own for each test, removed with everything in it.
#pragma once

#include <gtest/gtest.h>
#include <stdlib.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

#include "platform/paths.h"

class TemporaryFolder : public testing::Test {
 protected:
  ~TemporaryFolder() override { std::filesystem::remove_all(folder_); }

  static std::string MakeFolder(std::string pattern) { return mkdtemp(pattern.data()); }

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

  const std::string folder_ = MakeFolder(testing::TempDir() + "zar-platform-XXXXXX");
};
