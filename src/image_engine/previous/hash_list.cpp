/*
 * Loads the whole range, then walks it once to count its groups and check its end.
 */
#include "image_engine/previous/hash_list.h"

#include <bit>

#include "encryption/md5.h"
#include "fs_processors/errors.h"

namespace resizer {

HashList ReadHashList(ri_file& image, ImageRange range) {
  HashList list{ReadBytes(image, range)};
  size_t position = 0;
  while (position < list.bytes.size()) {
    const int digests = std::popcount(list.bytes[position]);
    // A byte 0x05 announces two digests, so 1 + 2 * 16 = 33 bytes are passed.
    position += 1 + digests * std::tuple_size_v<Md5::Digest>;
    ++list.groups;
  }
  if (position != list.bytes.size()) throw CorruptImage(Here());
  return list;
}

}  // namespace resizer
