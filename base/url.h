#pragma once

#include <string>

#include "tivora/strutf8.h"

// The host of "scheme://host:port/path", without the port. "", and a log line, for other texts.
vumo::strutf8 GetBaseUrl(const vumo::strutf8& url);

// The port text of such a URL, "" when it names none.
std::string GetUrlPort(const std::string& url);
