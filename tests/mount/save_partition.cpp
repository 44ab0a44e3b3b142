// save_partition ARCHIVE_FOLDER MOUNT_FOLDER ARCHIVE_NAME ITEM TARGET [KEY_FILE]
#include <iostream>

#include "prepared_partition.h"

// The try block spans the whole function, so an exception from opening, reading or writing ends in
// one message and exit code 1.
int main(int argc, char** argv) try {
  if (argc != 6 && argc != 7) throw std::runtime_error("needs five or six arguments");
  // Stays empty without a key file, and Save then tries no key.
  std::vector<uint8_t> key;
  if (argc == 7) {
    std::ifstream file(argv[6], std::ios::binary);
    key.assign(std::istreambuf_iterator<char>(file), {});
  }
  const auto item = static_cast<uint32_t>(std::stoul(argv[4]));
  prepared_partition::Save(prepared_partition::Open(argv[1], argv[2], argv[3]), key, item, argv[5]);
} catch (const std::exception& error) {
  std::cerr << "save_partition: " << error.what() << '\n';
  return 1;
}
