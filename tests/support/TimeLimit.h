// Ends a test that would wait for ever, so that it fails in its own name. Far longer than any machine needs.
#pragma once
#include <unistd.h>

class TimeLimit {
public:
    explicit TimeLimit(unsigned seconds = 120) { alarm(seconds); }
    ~TimeLimit() { alarm(0); }
    TimeLimit(const TimeLimit&) = delete;
};
