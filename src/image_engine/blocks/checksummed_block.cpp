/*
 * Loads and stores blocks whose last four bytes are a checksum of the rest, tested by Read and
 * renewed by Write.
 */
#include "image_engine/blocks/checksummed_block.h"

#include "fs_processors/errors.h"
#include "image_engine/compressor.h"

namespace resizer {

void ChecksummedBlock::Clear() {
  for (uint32_t i = 0; i < count(); ++i) Set(i, kNoBlock);
  // Set has marked the block changed; an empty one counts as unchanged until it is marked again.
  changed_ = false;
}

void ChecksummedBlock::Read(BlockStorage& storage, uint32_t block) {
  storage.ReadBlock(block, bytes_);
  if (LoadLe<uint32_t>(checksum()) != Adler32Large(numbers())) throw CorruptImage(Here());
  changed_ = false;
}

void ChecksummedBlock::Write(BlockStorage& storage, uint32_t block) {
  StoreLe(checksum(), Adler32Large(numbers()));
  storage.WriteBlock(block, bytes_);
  changed_ = false;
}

}  // namespace resizer
