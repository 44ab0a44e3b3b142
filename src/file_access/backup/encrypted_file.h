// The raw form of files that the system itself encrypted: out of a file into a record and back,
// without a key. The bytes are the system's own.
#pragma once

#include "file_access/backup/backup_context.h"
#include "platform/backup_calls.h"

// An import creates the entry; a failed one leaves behind what the system made of it.
Common::Error ExportEncryptedFile(platform::BackupCalls& calls, BackupContext& context,
                                  bool is_folder, file_backup_stream& record);
Common::Error ImportEncryptedFile(platform::BackupCalls& calls, BackupContext& context,
                                  bool is_folder, i_file& record);
