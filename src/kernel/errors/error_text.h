// A whole error chain as text for people: every cause with its code, text, place and fields.
#pragma once

#include <string>

#include "kernel/errors/error.h"

std::u16string ErrorToText(const Common::Error& error);
