// Paths that a host or a link gives, made absolute. Unlike JoinPath, they may climb past the root
// as Linux lets them: the root's parent is the root itself.
#pragma once

#include <string>
#include <string_view>

#include "kernel/errors/error.h"

// What a host names, from the current folder on when it is relative; for the root above all drives
// to open. Empty for an empty name, and, with `error` set, when the current folder cannot be told.
std::u16string HostPath(std::u16string_view host_name, Common::Error& error);

// An absolute path without every ".." that has nothing left to take off.
std::u16string StayBelowRoot(std::u16string_view path);
