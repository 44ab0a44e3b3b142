// The border between the drivers, which throw, and the objects of the file layer, which record
// their errors.
#pragma once

#include <new>
#include <stdexcept>
#include <type_traits>
#include <utility>

#include "file_access/file_object.h"
#include "fs_drivers/file_system_driver.h"
#include "platform/last_error.h"

// Runs `steps` under the driver's object lock. What they throw becomes the object's recorded error,
// and the answer is null, 0 or empty. Success leaves the recorded error as it was.
template <typename Steps>
auto CallDriver(file_object& object, FileSystemDriver& driver, Steps&& steps) -> decltype(steps()) {
  Common::Error failure;
  try {
    CriticalSectionGuard guard(driver.ObjectLock());
    return steps();
  } catch (const Common::Error& error) {
    failure = error;
    // Folders of the system tell a missing file by its status, too.
    if (failure.Is(file_errors::kNotFound) && !failure.Suberror()) {
      failure.AddWin32Status(platform::ERROR_FILE_NOT_FOUND);
    }
  } catch (const std::bad_alloc&) {
    failure = Common::Error(Here(), file_errors::kNoMemory);
  } catch (const std::length_error&) {  // more than could ever be allocated
    failure = Common::Error(Here(), file_errors::kNoMemory);
  }
  object.set_error(std::move(failure));
  if constexpr (!std::is_void_v<decltype(steps())>) return {};
}
