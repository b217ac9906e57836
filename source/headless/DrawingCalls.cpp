// The drawing, text, image, scroll-bar and window calls of the editions with a screen. Compiled programs and
// external code may still call them by name. Each call returns the fixed result listed here, whatever its
// arguments are.
#include "core/Rect.h"
#include "headless/Answers.h"

#define EMPTY_RECT(name) Rect name() { return {}; }

extern "C" {

NO_ANSWER(DFrameRect) NO_ANSWER(DFrameOval) NO_ANSWER(DFrameArc) NO_ANSWER(DFrameRgn) NO_ANSWER(DFrameRoundRect)
NO_ANSWER(DPaintRect) NO_ANSWER(DPaintOval) NO_ANSWER(DPaintArc) NO_ANSWER(DPaintPoly) NO_ANSWER(DPaintRgn)
NO_ANSWER(DPaintRoundRect) NO_ANSWER(DPolyLine) NO_ANSWER(DLine) NO_ANSWER(DLineTo) NO_ANSWER(DMHLine)
NO_ANSWER(DMHLineTo) NO_ANSWER(DMove) NO_ANSWER(DMoveTo) NO_ANSWER(DInvertRect) NO_ANSWER(DGrayOutRect)
NO_ANSWER(DHiliteRect) NO_ANSWER(DScrollRect) NO_ANSWER(DSetPixel) NO_ANSWER(DFlush) NO_ANSWER(DSelectPen)
NO_ANSWER(DSelectNormPen) NO_ANSWER(DDestroyPen) NO_ANSWER(DDestroyRgn) NO_ANSWER(DSetEmptyRgn) NO_ANSWER(DSetRectRgn)
NO_ANSWER(DCombineRgn) NO_ANSWER(DInsetRgn) NO_ANSWER(DOffsetRgn) NO_ANSWER(DStartColorAlloc) NO_ANSWER(DCalcHiliteColor)
NO_ANSWER(DGetHilites) NO_ANSWER(hls2rgb) NO_ANSWER(rgb2hls)
ZERO(DRectRgn) ZERO(DOvalRgn) ZERO(DRoundRectRgn) ZERO(DNewPen) ZERO(DPtInRgn) ZERO(DRectInRgn) ZERO(DIsBW)
ZERO(DMapPtToOS) ZERO(DMapPtToJQ) ZERO(DMapPtCoordsToOS) ZERO(DMapPtCoordsToJQ) ZERO(DMapRegionToOS) ZERO(DMapRegionToJQ)
ZERO(DColorToIndex) ZERO(DColorToMIndex) ZERO(DIndexToColor) ZERO(MIndexToDColor) ZERO(DEndColorAlloc)
EMPTY_RECT(DMapRectToOS) EMPTY_RECT(DMapRectToJQ)
ONE(DEmptyRgn)
NOT_SUPPORTED(DAllocAppColor) NOT_SUPPORTED(DSetAppColors) NOT_SUPPORTED(DResolveColor) NOT_SUPPORTED(DGetPenState)
NOT_SUPPORTED(DSetPenState) NOT_SUPPORTED(PictToPix)

NO_ANSWER(TActivate) NO_ANSWER(TDeactivate) NO_ANSWER(TBox) NO_ANSWER(TCopy) NO_ANSWER(TCut) NO_ANSWER(TPaste)
NO_ANSWER(TInsert) NO_ANSWER(TDraw) NO_ANSWER(TDispose) NO_ANSWER(TDisposeFont) NO_ANSWER(TGetColors) NO_ANSWER(TSetColors)
NO_ANSWER(TGetFontInfo) NO_ANSWER(TSetFont) NO_ANSWER(TSetMode) NO_ANSWER(TGetRect) NO_ANSWER(TSetRect)
NO_ANSWER(TOffsetRect) NO_ANSWER(TRecalc) NO_ANSWER(TResume) NO_ANSWER(TSuspend) NO_ANSWER(TScroll) NO_ANSWER(TSelectLine)
NO_ANSWER(TSelectText) NO_ANSWER(TTextSize)
ZERO(TNew) ZERO(TNewFont) ZERO(TDuplicate) ZERO(TFontCompare) ZERO(TGetFont) ZERO(TGetSelection) ZERO(TGetText)
ZERO(TIsBlank) ZERO(TKey) ZERO(TModifyFont) ZERO(TNLines) ZERO(TScaleText)
NOT_SUPPORTED(TGetClipboard) NOT_SUPPORTED(TSetClipboard) NOT_SUPPORTED(TGetMode) NOT_SUPPORTED(TIdle)
NOT_SUPPORTED(TReplaceText) NOT_SUPPORTED(TTrack) NOT_SUPPORTED(GetTextRect)

NO_ANSWER(IClose) NO_ANSWER(ICopyOffscreen) NO_ANSWER(IDraw) NO_ANSWER(IGetJQPictBits) NO_ANSWER(ISetCursor)
ZERO(IGetRect) ZERO(IPtInImage)
ONE(IRelease)
NOT_SUPPORTED(ICreatePict) NOT_SUPPORTED(ICreatePixmap) NOT_SUPPORTED(ICreateSubImage) NOT_SUPPORTED(IDrawOffscreen)
NOT_SUPPORTED(IGet) NOT_SUPPORTED(IGetNamed) NOT_SUPPORTED(IGetFile) NOT_SUPPORTED(IGetClipboard)
NOT_SUPPORTED(ISetClipboard) NOT_SUPPORTED(IGetHostBits) NOT_SUPPORTED(IPutHostBits)

NO_ANSWER(UpdateSBar) NO_ANSWER(DrawSBar) ZERO(TrackSBar) ZERO(TrackSBarEvent)

NO_ANSWER(WSetup) NO_ANSWER(WRestore) NO_ANSWER(WHide) NO_ANSWER(WShow) NO_ANSWER(WUpdate) NO_ANSWER(WSetClipRect)
NO_ANSWER(WRestoreClip) NO_ANSWER(WInvalRect) NO_ANSWER(WLimitClip) NO_ANSWER(WNativeDialogSetup)
NO_ANSWER(WNativeDialogRestore) NO_ANSWER(WNativeNonUIDialogSetup) NO_ANSWER(WNativeNonUIDialogRestore)
NO_ANSWER(WRegisterHook) NO_ANSWER(WUnregisterHook) NO_ANSWER(WDrawGrowIcon) NO_ANSWER(WBringToFront) NO_ANSWER(WGetRect)
NO_ANSWER(WGetScreenRect) NO_ANSWER(WGetShellRect) NO_ANSWER(WGetTitle) NO_ANSWER(WGlobalToLocal) NO_ANSWER(WLocalToGlobal)
NO_ANSWER(WMove) NO_ANSWER(WSize) NO_ANSWER(WSetCloseable) NO_ANSWER(WSetIdleRgn) NO_ANSWER(WSetOrigin) NO_ANSWER(WSetRefCon)
NO_ANSWER(WSetTitle) NO_ANSWER(WStartTrack) NO_ANSWER(WGetTrackEvent) NO_ANSWER(WEndTrack)
ZERO(WIsVisible) ZERO(WIsActive) ZERO(WGetDepth) ZERO(WGetExternalClipboard) ZERO(WGetRefCon) ZERO(WNeedsDraw)
ZERO(WActiveDocWind)
NOT_SUPPORTED(WSetDocIcon) NOT_SUPPORTED(GetManagerLong) NOT_SUPPORTED(WWWOpenURLInBrowser)
NOT_SUPPORTED(InstallFDFilter)

// Statecharts have no folders of their own in this system.
ANSWERS(kNotInThisSystemErr, SCNewStateTunCompanion) ANSWERS(kNotInThisSystemErr, SCDelStateTunCompanion)
ANSWERS(kNotInThisSystemErr, SCFindStateTunCompanion) ANSWERS(kNotInThisSystemErr, SCNodeGetRealTunDir)

}
