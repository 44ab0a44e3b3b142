// The user's connections to shares of the network. Linux mounts shares for everybody and knows no
// such connections: nothing is connected, and nothing can be. Tests put a network in its place.
//
// The functions answer 0 or a Windows error.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

inline constexpr uint32_t ERROR_CONNECTION_UNAVAIL = 1201;  // remembered, but not connected
inline constexpr uint32_t ERROR_NO_NET_OR_BAD_PATH = 1203;
inline constexpr uint32_t ERROR_SESSION_CREDENTIAL_CONFLICT = 1219;
inline constexpr uint32_t ERROR_NO_SUCH_LOGON_SESSION = 1312;
inline constexpr uint32_t ERROR_NOT_CONNECTED = 2250;

class Network {
 public:
  struct Resource {
    std::u16string local_name;   // a drive, or empty
    std::u16string remote_name;  // "\\server\share"
  };

  virtual ~Network() = default;

  // The share behind a drive such as "C:".
  virtual uint32_t WNetGetUniversalNameW(std::u16string_view, std::u16string&) {
    return ERROR_NOT_CONNECTED;
  }
  virtual uint32_t WNetAddConnection3W(const Resource&, std::u16string_view /*user*/,
                                       std::u16string_view /*password*/) {
    return ERROR_NO_NET_OR_BAD_PATH;
  }
  virtual std::vector<std::u16string> ConnectedResources() { return {}; }  // remote names
  virtual void WNetCancelConnection2W(std::u16string_view /*remote_name*/, bool /*force*/) {}
};

}  // namespace platform
