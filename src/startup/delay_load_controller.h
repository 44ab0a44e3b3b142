// Loads the library's siblings, such as the snapshot driver, when one of their functions is first
// needed.
//
//   auto* close = siblings.Find<uint32_t(uint64_t)>(u"libtovrel.so", "tvClose");
#pragma once

#include <map>
#include <string>
#include <string_view>

#include "kernel/sync/critical_section.h"
#include "platform/libraries.h"

namespace Windows {

class DelayLoadController {
 public:
  // Looks the library up under a registry key. When it is found there, remembers its path and adds
  // its folder to the process's PATH. Only while the library is being loaded.
  bool AddLibrary(const std::u16string& name, std::u16string_view registry_key);

  // Forgets all libraries, unless a thread is just looking for a function: at the end of a process,
  // which may be a forked one without that thread. Functions of those that were loaded stay valid.
  void Release();

  // A function of a sibling; valid from then on. The library comes from its remembered
  // path or, failing that, from where the system finds it. Throws a Common::Error when the library
  // or the function is missing. Safe on any thread.
  template <typename Function>
  Function* Find(const std::u16string& library, const char* function) {
    return reinterpret_cast<Function*>(FindAddress(library, function));
  }

 private:
  struct Library {
    std::u16string path;  // empty when it was not found in the registry
    platform::LibraryHandle handle;
  };

  void* FindAddress(const std::u16string& library, const char* function);

  CriticalSection lock_;
  std::map<std::u16string, Library> libraries_;
};

}  // namespace Windows
