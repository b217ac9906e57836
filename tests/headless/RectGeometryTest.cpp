#include "headless/RectGeometry.h"
#include <gtest/gtest.h>
#include <ostream>

static void PrintTo(const Rect& r, std::ostream* out)
{
    *out << "top " << r.top << " left " << r.left << " bottom " << r.bottom << " right " << r.right;
}

TEST(RectGeometry, MovesAndPinsEdges)
{
    Rect r = {0, 0, 100, 32767};
    DOffsetRect(&r, 1, -32768);
    EXPECT_EQ(r, (Rect{-32768, 1, -32668, 32767}));

    DSetRectCtr(&r, 10, 20, 5, 7);
    EXPECT_EQ(r, (Rect{17, 8, 24, 13}));
    DInsetRect(&r, 1, 2);
    EXPECT_EQ(r, (Rect{19, 9, 22, 12}));

    Rect odd = {0, 0, 3, 5};
    CenterRect(&odd);
    EXPECT_EQ(odd, (Rect{-1, -2, 2, 3}));

    Rect bounds = {0, 0, 50, 50}, outside = {45, -10, 55, 20};
    PinRectInRect(&bounds, &outside);
    EXPECT_EQ(outside, (Rect{40, 0, 50, 30}));
}

TEST(RectGeometry, IntersectsAndUnites)
{
    struct { Rect a, b, section; bool meet; Rect united; } cases[] = {
        {{0, 0, 10, 10}, {5, 5, 20, 20}, {5, 5, 10, 10}, true, {0, 0, 20, 20}},
        {{0, 0, 10, 10}, {20, 20, 30, 30}, {20, 20, 20, 20}, false, {0, 0, 30, 30}},
        {{0, 0, 10, 10}, {0, 10, 10, 20}, {0, 10, 10, 10}, false, {0, 0, 10, 20}},
        {{0, 0, 10, 10}, {5, 5, 5, 9}, {5, 5, 5, 9}, false, {0, 0, 10, 10}},
    };
    for (auto& c : cases) {
        Rect united = c.b;
        DUnionRect(&c.a, &united);
        EXPECT_EQ(united, c.united);
        EXPECT_EQ(DSectRect(&c.a, &c.b, nullptr), c.meet);
        EXPECT_EQ(DSectRect(&c.a, &c.b, &c.b), c.meet);
        EXPECT_EQ(c.b, c.section);
    }
}

TEST(RectGeometry, KnowsWhatLiesInside)
{
    Rect r = {0, 0, 10, 20};
    EXPECT_TRUE(DPtInRect({0, 0}, &r));
    EXPECT_FALSE(DPtInRect({10, 0}, &r));
    EXPECT_FALSE(DPtInRect({0, 20}, &r));
    EXPECT_TRUE(DRectInRect(&r, &r));

    Point p = {50, -3}, copy;
    DPinRect(&p, &r, &copy);
    EXPECT_EQ(p, (Point{9, 0}));
    EXPECT_EQ(copy, p);
    DPtAndRect({10, 25}, &r);
    EXPECT_EQ(r, (Rect{0, 0, 10, 25}));
}

TEST(RectGeometry, MapsBetweenRectangles)
{
    Rect small = {0, 0, 100, 100}, large = {10, 20, 210, 220}, flat = {5, 5, 5, 105}, huge = {-32768, -32768, 32767, 32767};
    Point p = {50, -10};
    DMapPt(&p, &small, &large);
    EXPECT_EQ(p, (Point{110, 0}));
    p = {50, 50};
    DMapPt(&p, &flat, &large);  // the source has no height
    EXPECT_EQ(p, (Point{10, 110}));
    p = {32767, 32767};
    DMapPt(&p, &small, &huge);  // the product 32767 * 65535 needs more than 31 bits
    EXPECT_EQ(p, (Point{15000, 15000}));

    Rect thin = {0, 10, 50, 11}, none = {0, 10, 50, 10}, tiny = {0, 0, 10, 10};
    DMapRect(&thin, &small, &tiny);
    EXPECT_EQ(thin, (Rect{0, 1, 5, 2}));
    DMapRect(&none, &tiny, &small);
    EXPECT_EQ(none, (Rect{0, 100, 500, 100}));
}
