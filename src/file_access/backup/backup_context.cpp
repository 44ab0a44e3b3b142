/*
 * Passes a copy's progress and failures to the handler, and wraps failures with the path and
 * direction.
 */
#include "file_access/backup/backup_context.h"

bool BackupContext::chunk(uint64_t bytes) {
  if (!handler_) return true;
  // Asked before counting, so a refused piece never shows up in the progress.
  if (handler_->cancelled()) return false;
  total_ += bytes;
  handler_->progress(total_);
  return true;
}

Common::Error BackupContext::MakeError(ErrorSiteId site, Common::Error cause, Hints hints) const {
  const CodedMessage message =
      direction_ == Direction::kBackup ? file_errors::kBackupFailed : file_errors::kRecoverFailed;
  return Common::Error(site, message, {{"Path", path_}, {"Hints", uint64_t{hints}}})
      .CausedBy(std::move(cause));
}

backup_handler::answer BackupContext::Ask(const Common::Error& error) const {
  return handler_ ? handler_->on_error(error, path_) : backup_handler::answer::give_up;
}

// An empty chain ends the loop at once and is returned as it is.
Common::Error FindErrorCode(Common::Error chain, CodedMessage message) {
  while (chain && !chain.Is(message)) chain = chain.Suberror();
  return chain;
}
