// A file that is kept may have names in folders that are left out. They go, and the file's links
// with them: whoever deletes or renames it one day looks for each.
#pragma once

#include "fs_processors/ntfs/file_attributes.h"

namespace resizer {

bool IsLostName(const ntfs::Attribute& attribute, const Bitmap& kept_files);
std::optional<ntfs::Attribute> FindLostName(const ntfs::FileRecord& record,
                                            const Bitmap& kept_files);
void TakeBackLinks(const ntfs::FileRecord& base, size_t count);

// Of a file with a single record. Answers whether it had any.
bool RemoveLostNames(const ntfs::FileRecord& record, const Bitmap& kept_files);
// Of a file with an attribute list, where it lies. A record that only held such names becomes free,
// in `used_records` too.
void RemoveLostNames(FileAttributes& file, const Bitmap& kept_files, Bitmap& used_records);

}  // namespace resizer
