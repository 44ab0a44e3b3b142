/*
 * Opens a volume for attribute access and hands back a callable that sends it control codes; the
 * captured shared pointer keeps the file open while the callable lives.
 */
#include "platform/volume_control.h"

#include "platform/files.h"

namespace platform {

VolumeControl OpenVolume(std::u16string_view path) {
  const std::shared_ptr<File> volume =
      CreateFileW(path, FILE_READ_ATTRIBUTES, FILE_SHARE_ALL, Disposition::kOpenExisting,
                  FILE_FLAG_BACKUP_SEMANTICS);
  if (!volume) return {};
  return [volume](uint32_t code, std::span<const uint8_t> input, std::span<uint8_t> output,
                  uint32_t& bytes_returned) {
    return DeviceIoControl(*volume, code, input, output, bytes_returned);
  };
}

}  // namespace platform
