/*
 * Reads, checks and continues a file made of a 32-byte header and 32-byte entries. The constructor
 * takes over the header, OpenJournal sets a limit only when the header names the image's archive,
 * ExportChunks moves valid_end_ past each entry it accepts, and Init cuts the file there or starts
 * it anew. ExportChunks therefore has to run before Init if old entries are to be kept.
 */
#include "image_engine/previous/local_journal.h"

#include <algorithm>
#include <array>
#include <utility>

#include "archive_media/archive_requests.h"
#include "fs_processors/errors.h"
#include "image_engine/image_io.h"
#include "kernel/bytes.h"

namespace resizer {

namespace {

constexpr uint32_t kMagic = 0x8764b4c1;
constexpr size_t kEntrySize = 32;
constexpr size_t kEntriesPerRead = 2048;

}  // namespace

LocalJournal::LocalJournal(std::unique_ptr<rio_file> file) : file_(std::move(file)) {
  std::array<uint8_t, kEntrySize> header;
  uint64_t done = 0;
  file_->rewind();
  file_->read(header.data(), header.size(), done);
  ThrowIfReadFailed(Here(), *file_);
  // On this return state_ stays empty, so GetEndPosition reports nothing and Init writes a new
  // header.
  if (done < header.size() || LoadLe<uint32_t>(header.data()) != kMagic) return;
  state_ = {LoadLe<uint64_t>(&header[4]), LoadLe<uint64_t>(&header[12])};
  valid_end_ = kEntrySize;
}

std::optional<uint64_t> LocalJournal::GetEndPosition(uint64_t archive) const {
  if (!state_ || state_->archive != archive) return std::nullopt;
  return state_->end;
}

void LocalJournal::ExportChunks(ChunkHashTables& tables) {
  if (limit_ == 0) return;
  if (!state_ || !generations_.empty()) {
    ThrowInternalError(Here(), "Internal error: impossible to export chunks from local journal");
  }
  std::vector<uint8_t> entries(kEntrySize * kEntriesPerRead);
  file_->seek_set(valid_end_);
  // `done` starts at the full buffer size just to enter the loop; the first short read ends it.
  for (uint64_t done = entries.size(); done == entries.size();) {
    file_->read(entries.data(), entries.size(), done);
    ThrowIfReadFailed(Here(), *file_);
    for (size_t at = 0; at + kEntrySize <= done; at += kEntrySize) {
      if (!ExportEntry(std::span(entries).subspan(at, kEntrySize), tables)) return;
      valid_end_ += kEntrySize;
    }
  }
}

// False for an entry that is not good.
bool LocalJournal::ExportEntry(std::span<const uint8_t> entry, ChunkHashTables& tables) {
  ByteReader reader(entry);
  const auto generation = reader.Read<uint32_t>();
  // Generations are numbered from 1 in the order they appear. With two known, 1 and 2 mark chunks,
  // 3 introduces a new table, and 0 or 4 ends the export.
  if (generation == 0 || generation > generations_.size() + 1) return false;
  if (generation > generations_.size()) {
    const auto block_size = reader.Read<uint32_t>();
    const auto blocks_per_chunk = reader.Read<uint32_t>();
    const bool in_the_clear = reader.Read<uint8_t>() != 0;
    generations_.push_back(&tables[{block_size, blocks_per_chunk, in_the_clear}]);
    return true;
  }
  KnownChunk chunk;
  chunk.place.position = reader.Read<uint64_t>();
  chunk.place.size = reader.Read<uint32_t>();
  std::ranges::copy(reader.ReadBytes(chunk.digest.size()), chunk.digest.begin());
  // The size is checked first so that the subtraction cannot wrap, and position + size is never
  // formed, as it could overflow. With a limit of 1000 and a size of 100, position 900 passes and
  // 901 fails.
  if (chunk.place.size > limit_ || chunk.place.position > limit_ - chunk.place.size) return false;
  generations_[generation - 1]->InsertOrUpdate(chunk);
  return true;
}

void LocalJournal::Init(const ImageState& state) {
  if (state_ == state) return Truncate(valid_end_);
  if (!generations_.empty()) {
    ThrowInternalError(Here(), "Internal error: impossible to reinitialize local journal");
  }
  // Forgotten before the file is emptied, so that a failure below does not leave a state whose
  // header is gone.
  state_.reset();
  Truncate(0);
  std::array<uint8_t, kEntrySize> header{};
  StoreLe(&header[0], kMagic);
  StoreLe(&header[4], state.archive);
  StoreLe(&header[12], state.end);
  WriteExact(*file_, header.data(), header.size());
  ThrowIfWriteFailed(Here(), *file_);
  state_ = state;
  valid_end_ = kEntrySize;
}

void LocalJournal::Truncate(uint64_t size) {
  file_->set_size(size);
  file_->flush();
  ThrowIfWriteFailed(Here(), *file_);
}

uint64_t ReadArchiveIdentity(file_object& image) {
  ArchiveIdentityRequest request;
  SendOptionalRequest(Here(), image, request, resizer_errors::kReadFailed);
  return request.identity;
}

std::unique_ptr<LocalJournal> OpenJournal(std::unique_ptr<rio_file> file, ri_file& image) {
  auto journal = std::make_unique<LocalJournal>(std::move(file));
  // Without SetLimit the limit stays 0, which makes ExportChunks return at once.
  if (!journal->GetEndPosition(ReadArchiveIdentity(image))) return journal;
  AvailableSizeRequest available;
  if (!SendOptionalRequest(Here(), image, available, resizer_errors::kReadFailed)) {
    available.size = image.size();
    ThrowIfReadFailed(Here(), image);
  }
  journal->SetLimit(available.size);
  return journal;
}

}  // namespace resizer
