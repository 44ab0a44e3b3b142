// The one function that hosts see.
#include <new>
#include <optional>

#include "kernel/diagnostics/trace.h"
#include "kernel/errors/error_text.h"
#include "kernel/errors/status.h"
#include "kernel/text/utf.h"
#include "mount/mount_context.h"
#include "mount/named_volume.h"
#include "mount/preparation.h"
#include "platform/last_error.h"

namespace {

using Kernel::Zar::Mount::MountContext;

// A null pointer becomes an empty string, so the code behind this needs no null checks.
std::u16string CopyText(const char16_t* text) { return text ? text : std::u16string(); }

// The context gets its own list of items. The host's array stays as it is until the preparation
// has succeeded.
MountContext MakeContext(const PrepareForMountingParams& params, uint32_t item_count,
                         const MountItem* items) {
  MountContext context;
  for (uint32_t i = 0; i < params.archive_name_count; ++i) {
    context.archive_names.push_back(CopyText(params.archive_names[i]));
  }
  context.mount_folder = CopyText(params.mount_folder);
  context.mounter_option = params.mounter_option;
  // Without a key the length is not looked at, and the context's key stays empty.
  if (params.key) context.key.assign(params.key, params.key + params.key_length);
  context.items.assign(items, items + item_count);
  return context;
}

// For developers, who learn from the host's number alone too little.
void Trace(const Common::Error& error) noexcept {
  using Kernel::UserMode::Diagnostics::TraceRedirector;
  TraceRedirector& trace = TraceRedirector::Instance();
  // Asked first, so that no text is built when nobody reads it.
  if (!trace.IsEnabled(TraceRedirector::kErrorLevel)) return;
  try {
    trace.Write({"Error:", __FILE__, "ZarPrepareForMounting", __LINE__},
                WideToUtf8(ErrorToText(error)) + '\n');
  } catch (const std::bad_alloc&) {
    // The host still gets its number.
  }
}

}  // namespace

extern "C" __attribute__((visibility("default"))) uint32_t ZarPrepareForMounting(
    const PrepareForMountingParams* params, uint32_t item_count, MountItem* items) {
  try {
    // Declared before the context, which points to it, and so destroyed after it.
    std::optional<Kernel::Zar::Dll::Volume> volume;
    if (params->volume) volume.emplace(params->volume);
    MountContext context = MakeContext(*params, item_count, items);
    context.volume = volume ? &*volume : nullptr;
    RunMountPreparation(context);
    // Reached only when nothing was thrown: after a failure the host's values are unchanged.
    for (uint32_t i = 0; i < item_count; ++i) items[i].value = context.items[i].value;
    return 0;
  } catch (const Common::Error& error) {
    Trace(error);
    // A lack of memory gets the same number whether it comes as a Common::Error or as
    // std::bad_alloc.
    return IsOutOfMemory(error) ? platform::ERROR_NOT_ENOUGH_MEMORY : HostResult(error);
  } catch (const std::bad_alloc&) {
    return platform::ERROR_NOT_ENOUGH_MEMORY;
  } catch (...) {
    // No exception may leave a function with C linkage that a host calls.
    return platform::ERROR_GEN_FAILURE;
  }
}
