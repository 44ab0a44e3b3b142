#include "startup/process_objects.h"

#include "kernel/diagnostics/trace.h"
#include "kernel/never_destroyed.h"
#include "platform/environment.h"
#include "platform/folders.h"
#include "startup/data_files.h"
#include "startup/message_file.h"
#include "startup/settings.h"

ProcessObjects& ProcessObjects::Instance() {
  static NeverDestroyed<ProcessObjects> instance(platform::GetModuleFileNameW());
  return instance.object;
}

namespace {

// zar_api.h tells hosts of it.
void EnableTrace() {
  using Kernel::UserMode::Diagnostics::TraceRedirector;
  if (platform::GetTrustedVariable("ZAR_TRACE").empty()) return;
  TraceRedirector::Instance().Enable(1 << TraceRedirector::kErrorLevel,
                                     TraceRedirector::kStandardError);
}

}  // namespace

ProcessObjects::ProcessObjects(const std::u16string& library_path) {
  EnableTrace();
  DataFiles data_files(library_path);
  const Settings settings(data_files.Read(u"zar_api.xml"));
  // A library that is installed in both places is taken from the second.
  siblings_.AddLibrary(u"libtovrel.so", settings.Get(u"reg_global_components"));
  siblings_.AddLibrary(u"libtovrel.so", settings.Get(u"reg_common_components"));
  LoadMessageFile(data_files.Read(u"zar_api.msg"));
}
