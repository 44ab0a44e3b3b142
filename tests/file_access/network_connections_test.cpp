#include "file_access/windows/network_connections.h"

#include <gtest/gtest.h>

#include <deque>

#include "kernel/errors/messages.h"

namespace {

using platform::Network;

// Answers attempts to connect in turn; each is noted as "local>remote".
class TestNetwork : public Network {
 public:
  uint32_t drive_answer = platform::ERROR_NOT_CONNECTED;
  std::deque<uint32_t> answers;
  std::vector<std::u16string> attempts;
  std::vector<std::u16string> connected;
  std::vector<std::u16string> cancelled;

  // The remote name is filled in whatever the answer, because a drive that is remembered but not
  // connected is reconnected from that name.
  uint32_t WNetGetUniversalNameW(std::u16string_view, std::u16string& remote) override {
    remote = u"\\\\old\\share";
    return drive_answer;
  }
  uint32_t WNetAddConnection3W(const Resource& resource, std::u16string_view,
                               std::u16string_view) override {
    attempts.push_back(resource.local_name + u">" + resource.remote_name);
    // Once the prepared answers are used up, each further attempt succeeds.
    const uint32_t answer = answers.empty() ? 0 : answers.front();
    if (!answers.empty()) answers.pop_front();
    return answer;
  }
  std::vector<std::u16string> ConnectedResources() override { return connected; }
  void WNetCancelConnection2W(std::u16string_view name, bool) override {
    cancelled.emplace_back(name);
  }
};

TEST(ConnectNetworkFolder, ConnectsThePlaceThatHoldsTheFolder) {
  constexpr uint32_t kConflict = platform::ERROR_SESSION_CREDENTIAL_CONFLICT;
  using Names = std::vector<std::u16string>;
  // The server is tried before the share. Answer 1312 leads on to the share, while 5 ends the
  // search after one attempt. Two conflicts give three attempts: server, share, then the server
  // again, which succeeds.
  const struct {
    std::u16string folder;
    uint32_t drive_answer;
    std::deque<uint32_t> answers;
    uint32_t error;
    Names attempts;
  } cases[] = {
      {u"\\\\srv\\share\\dir\\", 0, {}, 0, {u">\\\\srv"}},
      {u"\\\\srv\\", 0, {}, 0, {u">\\\\srv"}},
      {u"\\\\srv\\share\\", 0, {1312}, 0, {u">\\\\srv", u">\\\\srv\\share"}},
      {u"\\\\srv\\share\\", 0, {5}, file_errors::kAccessDenied.code, {u">\\\\srv"}},
      {u"\\\\srv\\share\\",
       0,
       {kConflict, kConflict},
       0,
       {u">\\\\srv", u">\\\\srv\\share", u">\\\\srv"}},
      {u"Z:\\dir\\", 0, {}, 0, {}},
      {u"Z:\\dir\\", platform::ERROR_NOT_CONNECTED, {}, file_errors::kNotSupported.code, {}},
      {u"Z:\\dir\\", platform::ERROR_CONNECTION_UNAVAIL, {}, 0, {u"Z:>\\\\old"}},
      {u"Z:\\dir\\", 1231, {}, file_errors::kNetworkDisconnected.code, {}},
      {u"", 0, {}, file_errors::kNotSupported.code, {}},
  };
  for (const auto& c : cases) {
    TestNetwork network;
    network.drive_answer = c.drive_answer;
    network.answers = c.answers;
    EXPECT_EQ(ConnectNetworkFolder(network, c.folder, u"user", u"password").Code(), c.error);
    EXPECT_EQ(network.attempts, c.attempts);
  }
}

// Server names are compared whole and without regard to case: "\\SRV\a" matches "\\Srv\share", but
// "\\srv2\a" and a share called "srv" on another server do not.
TEST(ConnectNetworkFolder, OnlyConnectionsToTheSameServerGiveWay) {
  TestNetwork network;
  network.connected = {u"\\\\SRV\\a", u"\\\\srv2\\a", u"\\\\srv\\b", u"\\\\other\\srv\\"};
  DisconnectServerConnections(network, u"\\\\Srv\\share");
  EXPECT_EQ(network.cancelled, (std::vector<std::u16string>{u"\\\\SRV\\a", u"\\\\srv\\b"}));
  network.cancelled.clear();
  // The connections are still listed here, so a path without a server name must not match any of
  // them.
  for (std::u16string_view no_server : {u"\\\\\\share", u"C:\\", u"", u"\\\\"}) {
    DisconnectServerConnections(network, no_server);
  }
  EXPECT_TRUE(network.cancelled.empty());
}

}  // namespace
