#include "fs_formats/number_array.h"

#include <bit>
#include <stdexcept>
#include <utility>

#include "kernel/errors/internal_error.h"

void NumberArray::Init(uint64_t count, uint64_t maximum) {
  const uint8_t bits = count > 0 ? std::bit_width(maximum) : 0;
  if (bits > 0 && count > (~uint64_t{0} - 63) / bits) throw std::length_error("NumberArray");
  // One word more, so that Get may always look at the word behind a value's first.
  words_.assign(bits ? (count * bits + 63) / 64 + 1 : 0, 0);
  count_ = count;
  maximum_ = maximum;
  bits_ = bits;
}

void NumberArray::Shrink(uint64_t count) {
  if (count > count_) {
    ThrowInternalError(Here(), "Internal error: NumberArray::Shrink only shrinks");
  }
  count_ = count;
}

void NumberArray::ThrowIndexError() const {
  ThrowInternalError(Here(), count_ == 0 ? "Internal error: attempt to get element from empty array"
                                         : "Internal error: invalid array index to get");
}

void NumberArray::Set(uint64_t position, uint64_t value) {
  if (count_ == 0)
    ThrowInternalError(Here(), "Internal error: attempt to set element in empty array");
  if (position >= count_) ThrowInternalError(Here(), "Internal error: invalid array index to set");
  if (value > maximum_) ThrowInternalError(Here(), "Internal error: invalid array value to set");
  if (bits_ == 0) return;
  const uint64_t word = position * bits_ / 64;
  const unsigned shift = position * bits_ % 64;
  const uint64_t mask = MaskOf(bits_);
  words_[word] = (words_[word] & ~(mask << shift)) | value << shift;
  if (shift + bits_ > 64) {
    uint64_t& next = words_[word + 1];
    next = (next & ~(mask >> (64 - shift))) | value >> (64 - shift);
  }
}

void ChunkedNumberArray::Init(uint64_t capacity, uint64_t maximum_first, uint64_t maximum_second) {
  count_ = 0;
  capacity_ = capacity;
  maximum_first_ = maximum_first;
  maximum_second_ = maximum_second;
  chunks_.clear();
}

void ChunkedNumberArray::Append(uint64_t first, uint64_t second) {
  if (count_ == capacity_) ThrowInternalError(Here(), "Internal error: size limit exceeded");
  if (count_ == chunks_.size() * kChunkLength) {
    Chunk chunk;
    chunk.first.Init(kChunkLength, maximum_first_);
    chunk.second.Init(kChunkLength, maximum_second_);
    chunks_.push_back(std::move(chunk));
  }
  ++count_;
  try {
    Set(count_ - 1, first, second);
  } catch (...) {
    --count_;
    throw;
  }
}

void ChunkedNumberArray::Set(uint64_t position, uint64_t first, uint64_t second) {
  CheckPosition(position);
  if (first > maximum_first_ || second > maximum_second_) {
    ThrowInternalError(Here(), "Internal error: value out of range");
  }
  Chunk& chunk = chunks_[position / kChunkLength];
  chunk.first.Set(position % kChunkLength, first);
  chunk.second.Set(position % kChunkLength, second);
}

uint64_t ChunkedNumberArray::GetFirst(uint64_t position) const {
  CheckPosition(position);
  return chunks_[position / kChunkLength].first.Get(position % kChunkLength);
}

uint64_t ChunkedNumberArray::GetSecond(uint64_t position) const {
  CheckPosition(position);
  return chunks_[position / kChunkLength].second.Get(position % kChunkLength);
}

void ChunkedNumberArray::CheckPosition(uint64_t position) const {
  if (position >= count_) ThrowInternalError(Here(), "Internal error: index out of bounds");
}
