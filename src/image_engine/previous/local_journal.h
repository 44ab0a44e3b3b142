// A file beside an image that lists the chunks which a deduplicating backup stored there
// (docs/formats/local_journal.md). The next backup learns them from here, without a look at the
// image.
//
//   auto journal = OpenJournal(std::move(file), image);
//   journal->ExportChunks(tables);
//   journal->Init({archive, end});  // new entries follow the last one that was good
//
// Failures are thrown.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "file_access/streams.h"
#include "image_engine/consolidation/chunk_hash_table.h"

namespace resizer {

class LocalJournal {
 public:
  // The state of an image that a journal belongs to.
  struct ImageState {
    uint64_t archive = 0;  // its identity
    uint64_t end = 0;      // of the image

    bool operator==(const ImageState&) const = default;
  };

  // A file without a journal's header counts as empty.
  explicit LocalJournal(std::unique_ptr<rio_file> file);

  // Where the image ended; nothing when the journal belongs to another archive.
  std::optional<uint64_t> GetEndPosition(uint64_t archive) const;

  // Bytes of the image that are known to be good. 0, as at first: the journal is not to be used.
  void SetLimit(uint64_t limit) { limit_ = limit; }

  // Adds the journal's chunks to the tables that they are for. Stops at the first entry that is
  // torn or tells of a chunk behind the limit. Comes once.
  void ExportChunks(ChunkHashTables& tables);

  // Goes on with the journal of that state behind what ExportChunks took, or begins a new one.
  // After an export another state is an internal error.
  void Init(const ImageState& state);

 private:
  bool ExportEntry(std::span<const uint8_t> entry, ChunkHashTables& tables);
  void Truncate(uint64_t size);

  const std::unique_ptr<rio_file> file_;
  std::optional<ImageState> state_;  // none: no valid header
  uint64_t limit_ = 0;
  uint64_t valid_end_ = 0;                    // of the file: behind its last good entry
  std::vector<ChunkHashTable*> generations_;  // that were exported
};

// The identity of the archive that holds an image; 0 when it has none.
uint64_t ReadArchiveIdentity(file_object& image);

// The journal of `image`. One that belongs to another is not used before it is begun anew.
std::unique_ptr<LocalJournal> OpenJournal(std::unique_ptr<rio_file> file, ri_file& image);

}  // namespace resizer
