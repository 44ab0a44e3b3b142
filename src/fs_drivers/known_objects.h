// The objects that a driver has for parts of its volume, by their numbers: one for each.
#pragma once

#include <algorithm>
#include <cstdint>
#include <list>
#include <map>
#include <memory>
#include <utility>

// Those that somebody uses.
template <typename Object>
class UsedObjects {
 public:
  // Null when nobody uses it.
  std::shared_ptr<Object> Find(uint64_t number) const {
    const auto known = objects_.find(number);
    return known == objects_.end() ? nullptr : known->second.lock();
  }
  void Add(uint64_t number, const std::shared_ptr<Object>& object) {
    std::erase_if(objects_, [](const auto& known) { return known.second.expired(); });
    objects_[number] = object;
  }
  template <typename Make>
  std::shared_ptr<Object> Get(uint64_t number, Make make) {
    std::shared_ptr<Object> object = Find(number);
    if (!object) Add(number, object = make());
    return object;
  }

 private:
  std::map<uint64_t, std::weak_ptr<Object>> objects_;
};

// Those that somebody uses, and as many of the last ones as there is room for.
template <typename Object>
class RecentObjects {
 public:
  explicit RecentObjects(size_t room) : room_(room) {}

  template <typename Make>
  std::shared_ptr<Object> Get(uint64_t number, Make make) {
    const auto known = std::ranges::find(objects_, number, &Known::first);
    if (known == objects_.end()) {
      objects_.emplace_back(number, make());
    } else {
      objects_.splice(objects_.end(), objects_, known);
    }
    const std::shared_ptr<Object> object = objects_.back().second;
    for (auto next = objects_.begin(); objects_.size() > room_ && next != objects_.end();) {
      next = IsIdle(*next) ? objects_.erase(next) : std::next(next);
    }
    return object;
  }
  bool Contains(uint64_t number) const {
    return std::ranges::find(objects_, number, &Known::first) != objects_.end();
  }
  void Forget(uint64_t number) {
    objects_.remove_if([&](const Known& known) { return known.first == number; });
  }
  void ForgetAll() { objects_.clear(); }
  void ForgetIdle() { objects_.remove_if(IsIdle); }

 private:
  using Known = std::pair<uint64_t, std::shared_ptr<Object>>;

  static bool IsIdle(const Known& known) { return known.second.use_count() == 1; }

  const size_t room_;
  std::list<Known> objects_;  // longest unused first
};
