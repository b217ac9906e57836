// Opening and closing instruments.
#pragma once
#include "instruments/visa/VisaSession.h"

constexpr size_t kVisaTextRoom = 257;  // for a text of the library: whatever it writes, it ends

extern "C" {

// An open refnum stays as it is, unless duplicate asks for a second session: that gets a refnum of its own, *out. kArgErr: no
// such refnum. kVisaInvalidName: it has no name.
int32_t VisaOpen(RefObject* refnum, VisaValue32 accessMode, uint32_t timeoutMs, OrNull<const DSTM*> map, int32_t typeIndex,
                 RefObject** out, Bool32 duplicate);
int32_t VisaClose(RefObject* refnum);  // kVisaNullObject: there was no session

}

// The caller doesn't hold gRefObjMutex. Others who want to open the same refnum wait.
int32_t VisaOpenCore(RefObject* refnum, VisaValue32 accessMode, uint32_t timeoutMs, const TDR& typeOrNone, RefObject** out, bool duplicate);
// What the library says about an open session: as much as it knows.
int32_t VisaDescribe(uint32_t session, VisaSessionFacts* facts, VisaResult openStatus = kNoErr);
void VCloseWithProgram(RefObject* refnum);  // with the running one, if the site wants that
void VForgetCleanups(OrNull<RefObject*> refnum);  // the running program needn't end the refnum's session any more
int32_t VisaGetStringAttr(VisaObject object, VisaValue32 attribute, LStrHandle* value);  // a failure leaves the value

[[nodiscard]] MgErr VisaMgrInit();
// The engine is about to stop: calls that wait end, and no new ones begin. Sessions can still be closed.
void VisaMgrEndWaits();
void VisaMgrUninit();  // closes what is still open, and lets go of IVI drivers. Nobody runs programs any more
// Who is being stopped can't end before the library returns: ends the calls of sessions in which such clumps wait. If they still
// wait at the next call, and nobody else does, they lose their session. Other threads call the library.
void VisaEndCallsForResets();
