// The arithmetic of points and rectangles, which components need without a screen too. Coordinates are pinned
// to 16 bits where nothing else is said. A rectangle without width or height is empty.
#pragma once
#include "core/Rect.h"
#include "core/Types.h"
#include "platform/OutsideApi.h"

// Places and sizes of rectangles, which keep 16 bits of them.
using RectPixels = int32_t;

extern "C" {

void DSetRect(Rect* r, RectPixels left, RectPixels top, RectPixels right, RectPixels bottom);
OUTSIDE_API void DSetRectCtr(Rect* r, RectPixels h, RectPixels v, RectPixels width, RectPixels height);
int32_t RectWidth(const Rect* r);
int32_t RectHeight(const Rect* r);
OUTSIDE_API void RectCentroid(const Rect* r, Point* centre);
OUTSIDE_API void DAddPt(Point a, Point* pointInOut);
OUTSIDE_API void DSubPt(Point a, Point* pointInOut);
void DOffsetRect(Rect* rectInOut, int32_t dh, int32_t dv);
OUTSIDE_API void DInsetRect(Rect* rectInOut, int32_t dh, int32_t dv);
OUTSIDE_API void ScaleRect(const Rect* a, const Rect* b, Rect* rectInOut);           // moves each of its edges by what b's differs from a's
OUTSIDE_API int32_t DSectRect(const Rect* a, const Rect* b, OrNull<Rect*> section);  // false: they don't meet; section may be null, a or b
OUTSIDE_API void DUnionRect(const Rect* a, Rect* rectInOut);
OUTSIDE_API int32_t DEqualRect(const Rect* a, const Rect* b);
int32_t DEmptyRect(const Rect* r);
OUTSIDE_API int32_t DPtInRect(Point p, const Rect* r);
OUTSIDE_API int32_t DRectInRect(const Rect* a, const Rect* b);               // a lies within b; edges may touch
OUTSIDE_API void DPinRect(Point* pointInOut, const Rect* r, Point* out);
OUTSIDE_API void DPt2Rect(Point a, Point b, Rect* r);
OUTSIDE_API void DPtAndRect(Point p, Rect* rectInOut);                               // grows to hold p
OUTSIDE_API void PinRectInRect(const Rect* bounds, Rect* rectInOut);                 // moves inside
OUTSIDE_API void CenterRect(Rect* rectInOut);                                        // around the origin

// From one rectangle's coordinates to another's, pinned to 15,000. A source without extent maps to the
// destination's top or left. DMapRect keeps empty what was empty, and only that.
void DMapPt(Point* pointInOut, const Rect* source, OrNull<const Rect*> destination);
OUTSIDE_API void DMapRect(Rect* rectInOut, const Rect* source, OrNull<const Rect*> destination);

}
