// The addresses of data feeds: the options in them that the engine handles, and the conversion from
// names of shared variables.
#pragma once
#include "variables/feeds/FeedlinkBuffer.h"
#include <string>
#include <string_view>

struct FeedURL {
    std::string stripped;  // the URL with only the options that are for the module
    int32_t maxBytes = kMostFeedBytes, maxPackets = 1;
    bool isBuffered = false;  // whether the URL contains maxBytes or maxPackets
    bool diagnostics = false;
    bool noBlock = false;  // writes don't wait until the value was accepted
};
FeedURL ParseFeedlinkURLOptions(std::string_view url);

// Returns the variable's address on the network transport: "flow" on this engine becomes
// "\\localhost\Quormex\flow". A machine's alias is replaced by its name. A text that is no address
// is returned unchanged.
std::string NormalizeWSQName(const std::string& name);
