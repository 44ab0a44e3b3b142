// Rewrites attributes for a target: their clusters lie elsewhere there, may have another size, and
// some of the system's own files are new.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "fs_formats/ntfs/attribute.h"
#include "fs_processors/ntfs/ntfs_volume.h"
#include "fs_processors/ntfs/resize/cluster_demand.h"
#include "fs_processors/ntfs/resize/cluster_map.h"

namespace resizer {

// Files that a copy makes anew, and where it puts them.
struct RemadeFiles {
  uint64_t record_count = 0;  // of the target; it may have more than the source
  ntfs::RunList record_bitmap;
  ntfs::RunList log_file;
  ntfs::RunList cluster_bitmap;
};

class AttributeConverter {
 public:
  // `target` has the figures of the target's boot sector. `kept_files` leaves the others out. All
  // outlive the converter.
  AttributeConverter(const NtfsVolume& source, const ntfs::BootSector& target,
                     const ClusterMap& map, const ClusterDemand& demand, const RemadeFiles& remade,
                     const Bitmap& kept_files)
      : source_(source),
        target_(target),
        map_(map),
        ratio_(map.ratio()),
        demand_(demand),
        remade_(remade),
        kept_files_(kept_files) {}

  struct Converted {
    std::vector<uint8_t> record;  // also when it stays as it is
    bool is_changed = true;
  };
  // `runs` are those of `attribute`, or of all its pieces; always the latter with larger clusters,
  // and where it IsExpanded. Of a resident one they do not matter.
  Converted Convert(uint64_t file, const ntfs::Attribute& attribute,
                    const ntfs::RunList& runs) const;

  // Compressed data does not stay so when the size of clusters changes.
  bool IsExpanded(const ntfs::Attribute& attribute) const {
    return changes_cluster_size() && !attribute.resident() &&
           (attribute.flags() & ntfs::attribute::kCompressionMask) != 0;
  }
  bool changes_cluster_size() const { return ratio_.source != ratio_.target; }
  const ClusterRatio& ratio() const { return ratio_; }
  const Bitmap& kept_files() const { return kept_files_; }

 private:
  using Bytes = std::vector<uint8_t>;

  std::optional<Bytes> ConvertFileName(uint64_t file, const ntfs::Attribute& attribute) const;
  std::optional<Bytes> ConvertIndexRoot(const ntfs::Attribute& attribute) const;
  Bytes Remake(uint64_t file, const ntfs::Attribute& attribute) const;
  void ConvertSizes(Bytes& record, const ntfs::RunList& runs) const;

  const NtfsVolume& source_;
  const ntfs::BootSector& target_;
  const ClusterMap& map_;
  const ClusterRatio ratio_;
  const ClusterDemand& demand_;
  const RemadeFiles& remade_;
  const Bitmap& kept_files_;
};

// A file tells in its standard information whether its main data is compressed. Lets `information`
// follow when `data` no longer is.
void FollowCompression(const ntfs::Attribute& information, const ntfs::Attribute& data);
// The entries of a folder tell it too. Lets those of a node follow for the files `expanded`, and
// answers whether any changed.
bool FollowExpansion(uint8_t* node, const Bitmap& expanded);

}  // namespace resizer
