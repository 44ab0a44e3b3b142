#include "mount/driver_errors.h"

#include <utility>

namespace Kernel::Zar::Mount {

void ThrowIfFailed(ErrorSiteId site, const Common::Error& error) {
  if (!error) return;
  Common::Error failure(site, kImageFailed);
  failure.SetSuberror(error);
  throw failure;
}

void ThrowAboutPath(ErrorSiteId site, CodedMessage what, std::u16string_view path,
                    Common::Error cause) {
  Common::Error failure(site, what, {{"Path", path}});
  failure.SetSuberror(std::move(cause));
  throw failure;
}

}  // namespace Kernel::Zar::Mount
