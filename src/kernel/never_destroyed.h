// For objects that serve the whole process: calls may still run on other threads while it ends,
// when usual static objects are destroyed.
//
//   static NeverDestroyed<Cache> cache;
//   return cache.object;
//
// Memory that the object then still holds is lost when a host unloads the library.
#pragma once

#include <utility>

template <typename T>
union NeverDestroyed {
  template <typename... Arguments>
  explicit NeverDestroyed(Arguments&&... arguments)
      : object(std::forward<Arguments>(arguments)...) {}
  ~NeverDestroyed() {}

  T object;
};
