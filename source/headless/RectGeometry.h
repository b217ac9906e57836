// Arithmetic on points and rectangles, which components need even without a screen. Results are limited to 16
// bits unless a function says otherwise. A rectangle without width or height is empty.
#pragma once
#include "core/Rect.h"
#include "core/Types.h"
#include "platform/OutsideApi.h"

extern "C" {

void DSetRect(Rect* r, int32_t left, int32_t top, int32_t right, int32_t bottom);
OUTSIDE_API void DSetRectCtr(Rect* r, int32_t h, int32_t v, int32_t width, int32_t height);
int32_t RectWidth(const Rect* r);
int32_t RectHeight(const Rect* r);
OUTSIDE_API void RectCentroid(const Rect* r, Point* centre);
OUTSIDE_API void DAddPt(Point a, Point* pointInOut);
OUTSIDE_API void DSubPt(Point a, Point* pointInOut);
void DOffsetRect(Rect* rectInOut, int32_t dh, int32_t dv);
OUTSIDE_API void DInsetRect(Rect* rectInOut, int32_t dh, int32_t dv);
// moves each edge of rectInOut by as much as that edge of b is away from a's
OUTSIDE_API void ScaleRect(const Rect* a, const Rect* b, Rect* rectInOut);
// returns 0 if they don't overlap; section may be null, a or b
OUTSIDE_API int32_t DSectRect(const Rect* a, const Rect* b, OrNull<Rect*> section);
OUTSIDE_API void DUnionRect(const Rect* a, Rect* rectInOut);
OUTSIDE_API int32_t DEqualRect(const Rect* a, const Rect* b);
int32_t DEmptyRect(const Rect* r);
OUTSIDE_API int32_t DPtInRect(Point p, const Rect* r);
OUTSIDE_API int32_t DRectInRect(const Rect* a, const Rect* b);               // true if a lies within b; edges may touch
OUTSIDE_API void DPinRect(Point* pointInOut, const Rect* r, Point* out);
OUTSIDE_API void DPt2Rect(Point a, Point b, Rect* r);
OUTSIDE_API void DPtAndRect(Point p, Rect* rectInOut);                               // extends the rectangle to include p
OUTSIDE_API void PinRectInRect(const Rect* bounds, Rect* rectInOut);                 // moves the rectangle into bounds
OUTSIDE_API void CenterRect(Rect* rectInOut);                                        // centres the rectangle on the origin

// Converts from the coordinates of the source rectangle to those of the destination. Results are limited to
// 15,000. If the source has no width or height, the result is the destination's left or top edge. An empty
// rectangle remains empty in DMapRect, and no other becomes empty.
void DMapPt(Point* pointInOut, const Rect* source, OrNull<const Rect*> destination);
OUTSIDE_API void DMapRect(Rect* rectInOut, const Rect* source, OrNull<const Rect*> destination);

}
