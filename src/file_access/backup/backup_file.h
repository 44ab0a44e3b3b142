// Backs up one file, folder or link of the operating system.
#pragma once

#include <string>

#include "file_access/control_requests.h"
#include "platform/backup_calls.h"

// Writes the entry's records into the request's sink: attributes, owner and mode, backup data, and
// times. When something fails the handler may let it try again; what was delivered is not sent
// twice, and a file that changed meanwhile ends the backup.
//
// `path` is the entry's full path.
Common::Error BackupFile(const std::u16string& path, const BackupRequest& request,
                         platform::BackupCalls& calls);
Common::Error BackupFile(const std::u16string& path, const BackupRequest& request);
