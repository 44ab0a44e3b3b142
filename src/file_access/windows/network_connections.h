// Connecting the network place of a folder.
#pragma once

#include <string_view>

#include "kernel/errors/error.h"
#include "platform/network.h"

// `folder` is the path of a folder. One user may be known to a server under one name only, so older
// connections to the same server give way.
Common::Error ConnectNetworkFolder(platform::Network& network, std::u16string_view folder,
                                   std::u16string_view user, std::u16string_view password);

// Ends the connections to the shares of the server that this share lies on.
void DisconnectServerConnections(platform::Network& network, std::u16string_view remote_name);
