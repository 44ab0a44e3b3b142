// How archive media asks an archive's owner what to do about a file that failed.
//
// A question is asked only after a failure. The owner cancels, or lets the operation be tried
// again, for a volume perhaps under another name.
#pragma once

#include <cstdint>
#include <string>

#include "kernel/errors/error.h"

class ArchiveCallback {
 public:
  enum class Reason : uint32_t {
    kWriteFailed = 1,  // to a new volume
    kFileNeeded = 2,
  };

  struct Request {
    bool writing = false;
    Reason reason = Reason::kWriteFailed;
    Common::Error error{};       // the failure; after a cancel, what the owner wants reported
    uint32_t volume_number = 0;  // from 1
    uint32_t tag = 0;            // of that volume's header; 0 when it is not known
    uint64_t archive_id = 0;
    uint32_t read_count = 0;  // transfers so far, for owners that watch the progress
    uint32_t write_count = 0;

    // The answer.
    bool cancelled = false;
    std::u16string file_name{};  // holds the expected name; may name another file, also by a path
    std::u16string user{};       // for a network place that the new name leads to
    std::u16string password{};
  };

  virtual ~ArchiveCallback() = default;

  // Answers the question in `request`.
  virtual void GetNextVolumeName() = 0;

  // Puts a question. Empty: try again as `request` says; otherwise the operation ends with the
  // error.
  Common::Error Ask(Request question);

  Request request;
};
