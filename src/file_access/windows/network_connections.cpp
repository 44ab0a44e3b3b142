/*
 * Connects a user to the network place behind a folder path. The path is cut down to its drive,
 * share or server, and a drive letter is turned into its remote name, which also shows whether
 * anything needs connecting. Then the server or the share is connected, with one more attempt
 * after a clash of credentials.
 */
#include "file_access/windows/network_connections.h"

#include "file_access/join_path.h"
#include "file_access/windows/win32_errors.h"
#include "kernel/text/letter_case.h"
#include "platform/last_error.h"

namespace {

using platform::Network;

constexpr std::u16string_view kNetworkPrefix = u"\\\\";

// "\\server" of "\\server\share"; empty when there is none.
std::u16string_view ServerOf(std::u16string_view remote_name) {
  if (!remote_name.starts_with(kNetworkPrefix)) return {};
  // For "\\server\share" this is 8. A bare "\\server" gives npos, and substr() then takes it
  // whole; 2 means that the server's name is empty.
  const size_t end = remote_name.find(u'\\', kNetworkPrefix.size());
  return end == kNetworkPrefix.size() ? std::u16string_view() : remote_name.substr(0, end);
}

// The drive or share that holds the folder, or the server that the folder stands for.
std::u16string PlaceOf(std::u16string_view folder) {
  // True for "\\server\", where the first backslash after the prefix is also the last character.
  // Four characters are the least: the prefix, one letter and that backslash.
  const bool is_server = folder.size() >= 4 && folder.starts_with(kNetworkPrefix) &&
                         folder.find(u'\\', kNetworkPrefix.size()) == folder.size() - 1;
  std::u16string place = is_server ? std::u16string(folder) : JoinPath(folder, u"\\").value_or(u"");
  if (!place.empty()) place.pop_back();
  return place;
}

// The server as a whole first: its other shares are then open, too.
uint32_t ConnectNetworkResource(Network& network, const Network::Resource& resource,
                                std::u16string_view user, std::u16string_view password) {
  const std::u16string_view server = ServerOf(resource.remote_name);
  // A shorter server name means that a share follows. For a bare server this step would be the
  // same call as the one at the end.
  if (!server.empty() && server.size() < resource.remote_name.size()) {
    const uint32_t result =
        network.WNetAddConnection3W({resource.local_name, std::u16string(server)}, user, password);
    // Just these two results lead on to the share itself; success and other failures are final.
    if (result != platform::ERROR_NO_SUCH_LOGON_SESSION &&
        result != platform::ERROR_SESSION_CREDENTIAL_CONFLICT) {
      return result;
    }
  }
  return network.WNetAddConnection3W(resource, user, password);
}

}  // namespace

Common::Error ConnectNetworkFolder(Network& network, std::u16string_view folder,
                                   std::u16string_view user, std::u16string_view password) {
  if (folder.empty()) return Common::Error(Here(), file_errors::kNotSupported);
  const std::u16string place = PlaceOf(folder);
  if (place.empty()) return Common::Error(Here(), file_errors::kOpenFailed);

  Network::Resource resource{.local_name = {}, .remote_name = place};
  if (place[0] != u'\\') {
    const uint32_t result = network.WNetGetUniversalNameW(place, resource.remote_name);
    // The letter already leads to a connected share, so nothing is left to do.
    if (result == 0) return {};
    // The letter has no network place behind it, as with a local disk.
    if (result == platform::ERROR_NOT_CONNECTED) {
      return Common::Error(Here(), file_errors::kNotSupported);
    }
    // What remains is a remembered connection that is not open at present. It is connected anew
    // under its letter, with the remote name that the call above filled in.
    if (result != platform::ERROR_CONNECTION_UNAVAIL) {
      // The network functions return their error, while Win32ErrorToErrorV() reads the thread's
      // last error.
      platform::SetLastError(result);
      return Win32ErrorToErrorV(Here(), "WNetGetUniversalNameW", place, file_errors::kOpenFailed);
    }
    resource.local_name = place;
  }

  uint32_t result = ConnectNetworkResource(network, resource, user, password);
  // Tried again once only, so a conflict that outlasts the disconnecting is reported.
  if (result == platform::ERROR_SESSION_CREDENTIAL_CONFLICT) {
    DisconnectServerConnections(network, resource.remote_name);
    result = ConnectNetworkResource(network, resource, user, password);
  }
  if (result == 0) return {};
  platform::SetLastError(result);
  return Win32ErrorToErrorV(Here(), "WNetAddConnection3W", place, file_errors::kAccessDenied);
}

void DisconnectServerConnections(Network& network, std::u16string_view remote_name) {
  std::u16string prefix(ServerOf(remote_name));
  if (prefix.empty()) return;
  // The backslash keeps "\\srv" from matching "\\srv2\share". Upper case on both sides, since
  // server names are the same in either case.
  prefix = ToUpper(prefix + u'\\');
  for (const std::u16string& connected : network.ConnectedResources()) {
    if (ToUpper(connected).starts_with(prefix)) network.WNetCancelConnection2W(connected, true);
  }
}
