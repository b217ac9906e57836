#include "headless/RectGeometry.h"
#include "core/SmallHelpers.h"
#include <algorithm>

static int16_t Pinned(int32_t value) { return int16_t(Pin(value, INT16_MIN, INT16_MAX)); }

void DSetRect(Rect* r, int32_t left, int32_t top, int32_t right, int32_t bottom)
{
    *r = {int16_t(top), int16_t(left), int16_t(bottom), int16_t(right)};
}

void DSetRectCtr(Rect* r, int32_t h, int32_t v, int32_t width, int32_t height)
{
    int32_t left = h - (width >> 1), top = v - (height >> 1);
    DSetRect(r, left, top, left + width, top + height);
}

int32_t RectWidth(const Rect* r) { return r->right - r->left; }
int32_t RectHeight(const Rect* r) { return r->bottom - r->top; }

void RectCentroid(const Rect* r, Point* centre)
{
    centre->h = int16_t((r->left + r->right) >> 1);
    centre->v = int16_t((r->top + r->bottom) >> 1);
}

void DAddPt(Point a, Point* pointInOut) { *pointInOut = {int16_t(pointInOut->v + a.v), int16_t(pointInOut->h + a.h)}; }
void DSubPt(Point a, Point* pointInOut) { *pointInOut = {int16_t(pointInOut->v - a.v), int16_t(pointInOut->h - a.h)}; }

static void MoveEdges(Rect* r, int32_t top, int32_t left, int32_t bottom, int32_t right)
{
    *r = {Pinned(r->top + top), Pinned(r->left + left), Pinned(r->bottom + bottom), Pinned(r->right + right)};
}

void DOffsetRect(Rect* rectInOut, int32_t dh, int32_t dv) { MoveEdges(rectInOut, dv, dh, dv, dh); }
void DInsetRect(Rect* rectInOut, int32_t dh, int32_t dv) { MoveEdges(rectInOut, dv, dh, -dv, -dh); }

void ScaleRect(const Rect* a, const Rect* b, Rect* rectInOut)
{
    MoveEdges(rectInOut, b->top - a->top, b->left - a->left, b->bottom - a->bottom, b->right - a->right);
}

int32_t DSectRect(const Rect* a, const Rect* b, OrNull<Rect*> section)
{
    Rect r = {std::max(a->top, b->top), std::max(a->left, b->left), std::min(a->bottom, b->bottom), std::min(a->right, b->right)};
    r.bottom = std::max(r.bottom, r.top);
    r.right = std::max(r.right, r.left);
    if (section)
        *section = r;
    return !DEmptyRect(&r);
}

void DUnionRect(const Rect* a, Rect* rectInOut)
{
    if (DEmptyRect(rectInOut))
        *rectInOut = *a;
    else if (!DEmptyRect(a))
        *rectInOut = {std::min(a->top, rectInOut->top), std::min(a->left, rectInOut->left), std::max(a->bottom, rectInOut->bottom), std::max(a->right, rectInOut->right)};
}

int32_t DEqualRect(const Rect* a, const Rect* b) { return *a == *b; }
int32_t DEmptyRect(const Rect* r) { return r->right <= r->left || r->bottom <= r->top; }
int32_t DPtInRect(Point p, const Rect* r) { return p.h >= r->left && p.h < r->right && p.v >= r->top && p.v < r->bottom; }

int32_t DRectInRect(const Rect* a, const Rect* b)
{
    return a->left >= b->left && a->right <= b->right && a->top >= b->top && a->bottom <= b->bottom;
}

void DPinRect(Point* pointInOut, const Rect* r, Point* out)
{
    *pointInOut = {int16_t(Pin(pointInOut->v, r->top, r->bottom - 1)), int16_t(Pin(pointInOut->h, r->left, r->right - 1))};
    *out = *pointInOut;
}

void DPt2Rect(Point a, Point b, Rect* r)
{
    *r = {std::min(a.v, b.v), std::min(a.h, b.h), std::max(a.v, b.v), std::max(a.h, b.h)};
}

void DPtAndRect(Point p, Rect* rectInOut)
{
    *rectInOut = {std::min(rectInOut->top, p.v), std::min(rectInOut->left, p.h), std::max(rectInOut->bottom, p.v), std::max(rectInOut->right, p.h)};
}

// Returns how far [low, high) must move to lie within the bounds. If it is too long, its low edge is moved to
// the low bound.
static int32_t MoveInside(int32_t low, int32_t high, int32_t lowBound, int32_t highBound)
{
    return low < lowBound ? lowBound - low : high > highBound ? highBound - high : 0;
}

void PinRectInRect(const Rect* bounds, Rect* rectInOut)
{
    DOffsetRect(rectInOut, MoveInside(rectInOut->left, rectInOut->right, bounds->left, bounds->right),
                MoveInside(rectInOut->top, rectInOut->bottom, bounds->top, bounds->bottom));
}

void CenterRect(Rect* rectInOut)
{
    int32_t dh = rectInOut->left + RectWidth(rectInOut) / 2, dv = rectInOut->top + RectHeight(rectInOut) / 2;
    *rectInOut = {int16_t(rectInOut->top - dv), int16_t(rectInOut->left - dh), int16_t(rectInOut->bottom - dv), int16_t(rectInOut->right - dh)};
}

static int16_t Map(int32_t value, int32_t from, int32_t fromExtent, int32_t to, int32_t toExtent)
{
    int64_t offset = fromExtent ? int64_t(value - from) * toExtent / fromExtent : 0;
    return int16_t(std::clamp<int64_t>(offset + to, -15000, 15000));
}

void DMapPt(Point* pointInOut, const Rect* source, OrNull<const Rect*> destination)
{
    if (!destination)
        return;
    *pointInOut = {Map(pointInOut->v, source->top, RectHeight(source), destination->top, RectHeight(destination)),
          Map(pointInOut->h, source->left, RectWidth(source), destination->left, RectWidth(destination))};
}

static int16_t KeepEmptiness(bool wasEmpty, int16_t low, int16_t high) { return wasEmpty ? low : high == low ? int16_t(low + 1) : high; }

void DMapRect(Rect* rectInOut, const Rect* source, OrNull<const Rect*> destination)
{
    bool noWidth = RectWidth(rectInOut) == 0, noHeight = RectHeight(rectInOut) == 0;
    Point topLeft = {rectInOut->top, rectInOut->left}, bottomRight = {rectInOut->bottom, rectInOut->right};
    DMapPt(&topLeft, source, destination);
    DMapPt(&bottomRight, source, destination);
    *rectInOut = {topLeft.v, topLeft.h, KeepEmptiness(noHeight, topLeft.v, bottomRight.v), KeepEmptiness(noWidth, topLeft.h, bottomRight.h)};
}
