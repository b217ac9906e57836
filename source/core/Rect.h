// Points and rectangles as they lie in files, settings and on the network.
#pragma once
#include <cstdint>

struct Point {
    int16_t v, h;
    bool operator==(const Point&) const = default;
};

struct Rect {
    int16_t top, left, bottom, right;
    bool operator==(const Rect&) const = default;
};
static_assert(sizeof(Rect) == 8);
