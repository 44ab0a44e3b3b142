#include "fs_processors/block_remap_disk.h"

#include <algorithm>
#include <cstring>

#include "fs_processors/block_runs.h"
#include "fs_processors/errors.h"
#include "kernel/aligned_buffer.h"

namespace resizer {

namespace {

constexpr size_t kBufferSize = 4 << 20;

}  // namespace

BlockRemapDisk::BlockRemapDisk(Fdisk::SimpleDisk& disk, uint64_t start, uint32_t block_size,
                               RemapTable table)
    : disk_(disk), start_(start), block_size_(block_size), table_(std::move(table)) {
  SetSize(disk.GetSectorSize(), SectorCount(disk));
}

void BlockRemapDisk::Io(Common::Error& status, Fdisk::IoOperation operation, uint64_t position,
                        void* buffer, uint64_t count) {
  status = CatchErrors([&] {
    if (operation != Fdisk::IoOperation::kRead) {
      ThrowInternalError(Here(), "Internal error: unsupported operation");
    }
    if (position < start_) {
      ThrowInternalError(Here(), "Internal error: read outside of partition");
    }
    Read(position - start_, count, static_cast<uint8_t*>(buffer));
  });
}

void BlockRemapDisk::Read(uint64_t position, uint64_t count, uint8_t* buffer) {
  while (count > 0) {
    const uint64_t block = position / block_size_;
    const uint64_t offset = position % block_size_;
    const auto next = table_.entries().lower_bound(block);
    uint64_t now = count;
    if (next != table_.entries().end() && next->first == block) {
      now = std::min(count, block_size_ - offset);
      ReadCopy(next->second, offset, now, buffer);
    } else {
      if (next != table_.entries().end()) {
        now = std::min(count, (next->first - block) * block_size_ - offset);
      }
      ReadSectors(position, now, buffer);
    }
    position += now;
    count -= now;
    buffer += now * GetSectorSize();
  }
}

void BlockRemapDisk::ReadCopy(const JournalCopy& copy, uint64_t offset, uint64_t count,
                              uint8_t* buffer) {
  const uint64_t position = copy.block * block_size_;
  if (!copy.escaped) return ReadSectors(position + offset, count, buffer);
  AlignedBuffer block(uint64_t{block_size_} * GetSectorSize());
  ReadSectors(position, block_size_, block.data());
  UnescapeBlock(block.data());
  std::memcpy(buffer, block.data() + offset * GetSectorSize(), count * GetSectorSize());
}

Common::Error BlockRemapDisk::CommitReplay() {
  return CatchErrors([&] {
    if (finished_) return;
    WriteCopies();
    Flush();
    FinishReplay();
    Flush();
    table_.Clear();
    finished_ = true;
  });
}

void BlockRemapDisk::WriteCopies() {
  const size_t block_bytes = size_t{block_size_} * GetSectorSize();
  const size_t at_once = std::max<size_t>(1, kBufferSize / block_bytes);
  AlignedBuffer buffer(std::min(at_once, table_.entries().size()) * block_bytes);

  for (auto entry = table_.entries().begin(); entry != table_.entries().end();) {
    std::vector<uint64_t> homes;
    std::vector<uint64_t> copies;
    std::vector<size_t> escaped;
    for (; entry != table_.entries().end() && homes.size() < at_once; ++entry) {
      if (entry->second.escaped) escaped.push_back(homes.size());
      homes.push_back(entry->first);
      copies.push_back(entry->second.block);
    }
    ForEachRun(copies, [&](uint64_t first, uint64_t length, size_t index) {
      ReadSectors(first * block_size_, length * block_size_, buffer.data() + index * block_bytes);
    });
    for (const size_t index : escaped) UnescapeBlock(buffer.data() + index * block_bytes);
    ForEachRun(homes, [&](uint64_t first, uint64_t length, size_t index) {
      WriteSectors(first * block_size_, length * block_size_, buffer.data() + index * block_bytes);
    });
  }
}

void BlockRemapDisk::ReadSectors(uint64_t position, uint64_t count, void* buffer) {
  Common::Error status;
  disk_.Io(status, Fdisk::IoOperation::kRead, start_ + position, buffer, count);
  if (status) throw ReadError(Here(), std::move(status));
}

void BlockRemapDisk::WriteSectors(uint64_t position, uint64_t count, const void* buffer) {
  Common::Error status;
  disk_.Io(status, Fdisk::IoOperation::kWrite, start_ + position, const_cast<void*>(buffer), count);
  if (status) throw WriteError(Here(), std::move(status));
}

void BlockRemapDisk::Flush() {
  if (Common::Error status = CommitDisk(disk_)) throw WriteError(Here(), std::move(status));
}

void BlockRemapDisk::UnescapeBlock(uint8_t*) {
  ThrowInternalError(Here(), "Internal error: escaped journal blocks are not supported");
}

}  // namespace resizer
