// How the records that hold an entry's content get into a file.
#pragma once

#include "file_access/backup/backup_context.h"
#include "platform/backup_calls.h"

// Backup data, for the open file at the context's path. What it cannot hold is asked about.
Common::Error BackupWriteFromStream(platform::BackupCalls& calls, platform::File& file,
                                    i_file& record, BackupContext& context);

// The plain content.
Common::Error WriteStreamToFile(platform::File& file, i_file& record, BackupContext& context);

// Whether the entry at the context's path has exactly the backup data that the record holds.
bool HoldsSameBackupData(platform::BackupCalls& calls, i_file& record,
                         const BackupContext& context);
