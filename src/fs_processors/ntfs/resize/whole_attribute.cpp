/*
 * Finds an attribute by type and name and joins the runs of its pieces into one list, in the order
 * in which the file's walk gives them.
 */
#include "fs_processors/ntfs/resize/whole_attribute.h"

#include "fs_processors/errors.h"

namespace resizer {

std::optional<WholeAttribute> LoadWhole(FileAttributes& file, ntfs::AttributeType type,
                                        std::u16string_view name) {
  const std::optional<FileAttributes::Found> found = file.Find(type, name);
  if (!found) return std::nullopt;
  WholeAttribute whole;
  whole.first.assign(found->record().begin(), found->record().end());
  // A resident attribute has its value in the record itself, so the run list stays empty.
  if (found->resident()) return whole;
  file.ForEachPiece(type, name, [&](const ntfs::Attribute& piece) {
    const std::optional<ntfs::RunList> runs = piece.ReadRuns(file.volume().cluster_count());
    if (!runs) throw CorruptRunList(Here());
    for (const ntfs::Run& run : runs->runs()) whole.runs.Append(run.lcn, run.length);
  });
  return whole;
}

}  // namespace resizer
