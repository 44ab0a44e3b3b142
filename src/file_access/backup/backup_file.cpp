/*
 * Repeats the backup of one entry until it succeeds, is cancelled or may not be retried; one
 * backuper serves all attempts, because it has to remember what was delivered.
 */
#include "file_access/backup/backup_file.h"

#include "file_access/backup/repeating_backuper.h"

Common::Error BackupFile(const std::u16string& path, const BackupRequest& request,
                         platform::BackupCalls& calls) {
  BackupContext context(request.handler, path, BackupContext::Direction::kBackup);
  RepeatingBackuper backuper(request, context, calls);
  for (;;) {
    Common::Error error = backuper.Attempt();
    // Looked for first, so that the handler is not asked about a cancellation.
    if (Common::Error canceled = FindErrorCode(error, file_errors::kCanceled)) return canceled;
    if (!error || !backuper.may_retry() || !request.handler) return error;
    switch (context.Ask(error)) {
      case backup_handler::answer::retry:
        continue;
      case backup_handler::answer::skip:
        // To the caller, a skipped entry looks like success.
        return {};
      case backup_handler::answer::give_up:
        return Common::Error(Here(), file_errors::kCanceled);
    }
    return error;
  }
}

Common::Error BackupFile(const std::u16string& path, const BackupRequest& request) {
  platform::BackupCalls system;
  return BackupFile(path, request, system);
}
