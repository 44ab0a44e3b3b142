// Copies backup data (platform/backup_stream_id.h) into the consumer of a record.
//
// Data and metadata can each be left out. Object ids come last, so that they are restored once the
// rest is. A copy that failed goes on where it stopped: no byte is delivered twice or left out.
#pragma once

#include <cstdint>
#include <vector>

#include "file_access/backup/backup_context.h"
#include "platform/backup_stream_id.h"

class BackupStreamCopy {
 public:
  // A null consumer drops its streams; `callback` may be null. All of them outlive the copy.
  BackupStreamCopy(file_backup_stream* data, file_backup_stream* metadata,
                   ChunkNTBackupStreamCallback* callback)
      : data_(data), metadata_(metadata), callback_(callback) {}

  // `input` stands at the start of the sequence, also when an earlier run failed: then it gives the
  // same bytes again. It need only be able to read and, within the data of a stream, to seek on.
  Common::Error Run(ri_file& input);

 private:
  using Header = platform::BackupStreamId;

  Common::Error CopyStreams(ri_file& input);
  Common::Error DeliverStream(file_backup_stream& target, ri_file& input, const Header& header);
  // Passes over what earlier runs delivered of the stream that follows its header.
  Common::Error SkipStream(ri_file& input, const Header& header, uint64_t count);
  Common::Error DeliverPart(file_backup_stream& target, ri_file& input, uint64_t size, bool defer);
  Common::Error Deliver(file_backup_stream& target, std::unique_ptr<raw_data> part, bool defer);
  Common::Error PutDeferred();

  file_backup_stream* const data_;
  file_backup_stream* const metadata_;
  ChunkNTBackupStreamCallback* const callback_;

  uint64_t position_ = 0;   // in the input of this run
  uint64_t delivered_ = 0;  // no byte before this one is still to be delivered
  std::vector<uint8_t> deferred_;
  size_t deferred_put_ = 0;
};
