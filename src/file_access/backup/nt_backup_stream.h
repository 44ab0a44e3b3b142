// The backup data of an open file as an input stream. It can only go forward.
#pragma once

#include "file_access/backup/backup_context.h"
#include "file_access/streams.h"
#include "platform/backup_calls.h"

class NTBackupStream : public ri_file {
 public:
  // Both outlive the stream; the reader stands at its start.
  NTBackupStream(platform::BackupReader& reader, const BackupContext& context)
      : reader_(reader), context_(context) {}

  void read(void* buffer, uint64_t count, uint64_t& done) override;
  uint64_t seek_cur(int64_t delta) override;  // forward, within the data of one stream
  uint64_t seek_set(uint64_t) override { return Refuse(); }
  uint64_t seek_end(int64_t) override { return Refuse(); }
  uint64_t size() override { return Refuse(); }

 private:
  uint64_t Refuse();

  platform::BackupReader& reader_;
  const BackupContext& context_;
  uint64_t position_ = 0;
};
