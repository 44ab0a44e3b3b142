// ReiserFS. Such a partition is recognised and presented as it was stored; none of its contents is
// looked at.
#pragma once

#include "fs_processors/fs_processor.h"

namespace resizer {

class ReiserFSProcessor : public FSProcessor {
 public:
  FileSystemKind GetKind() const override { return FileSystemKind::kReiserFs; }
  void Load() override;
};

}  // namespace resizer
