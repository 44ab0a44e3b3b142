// One pass over the data, one earlier place to look at for each position, and the fixed codes of
// deflate (RFC 1951), so that nothing has to be counted beforehand.
#pragma once

#include <cstdint>
#include <span>

namespace resizer {

// Writes `source` as one deflate block and answers its end; null when it would reach `limit`, and
// then what lies at `out` means nothing. Up to 7 bytes behind `limit` may be overwritten.
uint8_t* FastDeflateEncode(std::span<const uint8_t> source, uint8_t* out, const uint8_t* limit);

}  // namespace resizer
