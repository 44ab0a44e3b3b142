#include "kernel/random.h"

#include <atomic>
#include <chrono>
#include <thread>

#include "platform/random.h"

namespace {

// Spreads every bit of `value` over the whole result.
uint64_t Mix(uint64_t value) {
  value = (value ^ value >> 30) * 0xbf58476d1ce4e5b9;
  value = (value ^ value >> 27) * 0x94d049bb133111eb;
  return value ^ value >> 31;
}

// Differs between processes, threads and calls.
uint64_t WeakSeed() {
  static std::atomic<uint64_t> calls = 0;
  const auto now = std::chrono::system_clock::now().time_since_epoch().count();
  const auto thread = std::hash<std::thread::id>()(std::this_thread::get_id());
  return Mix(Mix(Mix(now) + thread) + ++calls);
}

void GenerateWeak(std::span<uint8_t> buffer) {
  uint64_t state = WeakSeed();
  for (uint8_t& byte : buffer) {
    state += 0x9e3779b97f4a7c15;
    byte = static_cast<uint8_t>(Mix(state));
  }
}

}  // namespace

bool GenerateRandom(std::span<uint8_t> buffer, bool strong) {
  if (platform::CryptGenRandom(buffer)) return true;
  if (strong) return false;
  GenerateWeak(buffer);
  return true;
}
