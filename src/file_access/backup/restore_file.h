// Makes one file, folder or link of the operating system from its backup.
#pragma once

#include <string>

#include "file_access/control_requests.h"
#include "platform/backup_calls.h"

// Takes the records from the request's source. A file or link of that name is replaced; a folder is
// kept with what it holds. A file never takes the place of a folder, nor a folder that of a file.
//
// `path` is the entry's full path.
Common::Error RestoreFile(const std::u16string& path, const RestoreRequest& request,
                          platform::BackupCalls& calls);
Common::Error RestoreFile(const std::u16string& path, const RestoreRequest& request);
