// Points and rectangles in the layout that files, settings and the network use.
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
