// The addresses of data feeds: what their options mean to the engine, and how the names of shared variables become addresses.
#pragma once
#include "variables/feeds/FeedlinkBuffer.h"
#include <string>
#include <string_view>

struct FeedURL {
    std::string stripped;  // with the options that are the module's
    int32_t maxBytes = kMostFeedBytes, maxPackets = 1;
    bool isBuffered = false;  // one of these two is given
    bool diagnostics = false;
    bool noBlock = false;  // writes don't wait until the value has been taken
};
FeedURL ParseFeedlinkURLOptions(std::string_view url);

// On the transport: "flow" of this engine is "\\localhost\Quormex\flow". The name of a machine may be an alias. What is no address
// stays as it is.
std::string NormalizeWSQName(const std::string& name);
