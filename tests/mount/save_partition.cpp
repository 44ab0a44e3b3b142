// save_partition ARCHIVE_FOLDER MOUNT_FOLDER ARCHIVE_NAME ITEM TARGET
#include <iostream>

#include "prepared_partition.h"

int main(int argc, char** argv) try {
  if (argc != 6) throw std::runtime_error("needs five arguments");
  const auto item = static_cast<uint32_t>(std::stoul(argv[4]));
  prepared_partition::Save(prepared_partition::Open(argv[1], argv[2], argv[3]), {}, item, argv[5]);
} catch (const std::exception& error) {
  std::cerr << "save_partition: " << error.what() << '\n';
  return 1;
}
