// A lock that its owner may enter again.
//
//   constinit CriticalSection registry_lock;   // usable before any initialiser has run
//   CriticalSectionGuard guard(registry_lock);
#pragma once

#include <mutex>

class CriticalSection {
 public:
  constexpr CriticalSection() = default;

  void Enter() { mutex_.lock(); }
  bool TryEnter() { return mutex_.try_lock(); }  // false: another thread is inside
  void Leave() { mutex_.unlock(); }              // once for each Enter, on the same thread

 private:
  std::recursive_mutex mutex_;
};

// Enters for the length of a scope.
class CriticalSectionGuard {
 public:
  explicit CriticalSectionGuard(CriticalSection& section) : section_(section) { section_.Enter(); }
  ~CriticalSectionGuard() { section_.Leave(); }
  CriticalSectionGuard(const CriticalSectionGuard&) = delete;
  CriticalSectionGuard& operator=(const CriticalSectionGuard&) = delete;

 private:
  CriticalSection& section_;
};
