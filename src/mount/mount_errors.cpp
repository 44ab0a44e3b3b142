#include "mount/mount_errors.h"

#include <utility>

namespace Kernel::Zar::Mount {

void ThrowIfFailed(ErrorSiteId site, const Common::Error& error) {
  if (error) throw Common::Error(site, kImageFailed).CausedBy(error);
}

void ThrowAboutPath(ErrorSiteId site, CodedMessage what, std::u16string_view path,
                    Common::Error cause) {
  throw Common::Error(site, what, {{"Path", path}}).CausedBy(std::move(cause));
}

}  // namespace Kernel::Zar::Mount
