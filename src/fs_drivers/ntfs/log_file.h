// The log by which Windows repairs a volume that was not unmounted. Its restart pages, two copies,
// say from where on.
#pragma once

namespace ntfs {

class Stream;

// Makes the log forget all unfinished changes, in both pages. True when that changed anything.
// Throws "read-only" for a log whose pages cannot be understood: what it would do to the volume
// later is unknown.
bool ResetLogFile(Stream& log);

}  // namespace ntfs
