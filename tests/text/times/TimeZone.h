// Sets the time zone for the tests in its scope. The rules are given in full, so that no zone files are needed.
#pragma once
#include <cstdlib>
#include <ctime>

constexpr const char* kUTC = "UTC0";
constexpr const char* kBerlin = "CET-1CEST,M3.5.0,M10.5.0/3";
constexpr const char* kNewYork = "EST5EDT,M3.2.0,M11.1.0";
constexpr const char* kSydney = "AEST-10AEDT,M10.1.0,M4.1.0/3";

class TimeZone {
public:
    explicit TimeZone(const char* rules)
    {
        setenv("TZ", rules, 1);
        tzset();
    }
    ~TimeZone()
    {
        unsetenv("TZ");
        tzset();
    }
};
