/*
 * Builds the list in memory as if it stood at the archive's rounded-up end, then hands the bytes
 * over in a control request.
 */
#include "image_engine/mounter/shadow_list.h"

#include "archive_media/archive_requests.h"
#include "encryption/crypt_engine.h"
#include "image_engine/image_io.h"
#include "image_engine/list/image_list_writer.h"
#include "kernel/rounding.h"

namespace resizer {

void ShadowList::Store(rio_file& archive, const ImageStreamInfo& info) {
  constexpr uint32_t kAlignment = Crypto::CryptEngine::kMaxBlockSize;
  const uint64_t end = archive.size();
  ThrowIfReadFailed(Here(), archive);
  // MemoryStream only appends, so without this the former list's bytes would stay in front of the
  // new ones.
  memory_.bytes.clear();
  writer_.BeginAt(RoundUp(end, kAlignment));
  WriteImageList(writer_, info);

  ReservedDataRequest request;
  request.data = memory_.bytes;
  request.alignment = kAlignment;
  archive.control(request);
  ThrowIfWriteFailed(Here(), archive);
}

void ShadowList::MemoryStream::write(const void* buffer, uint64_t count, uint64_t& done) {
  const auto* data = static_cast<const uint8_t*>(buffer);
  bytes.insert(bytes.end(), data, data + count);
  done = count;
}

}  // namespace resizer
