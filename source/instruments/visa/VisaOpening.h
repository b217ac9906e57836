// Opening and closing instruments.
#pragma once
#include "instruments/visa/VisaSession.h"

constexpr size_t kVisaTextRoom = 257;  // for texts of the library, with a byte to spare for the final 0

extern "C" {

// Opens the session of a refnum. If it is open already, nothing happens, unless `duplicate` asks for a second session: that gets a
// refnum of its own, *out. Returns kArgErr if the refnum doesn't exist, and kVisaInvalidName if it has no name.
int32_t VisaOpen(RefObject* refnum, uint32_t accessMode, uint32_t timeoutMs, OrNull<const DSTM*> map, int32_t typeIndex,
                 RefObject** out, Bool32 duplicate);
int32_t VisaClose(RefObject* refnum);  // returns kVisaNullObject if there was no session

}

// Call without gRefObjMutex. Other threads that want to open the same refnum wait meanwhile.
int32_t VisaOpenCore(RefObject* refnum, uint32_t accessMode, uint32_t timeoutMs, const TDR& typeOrNone, RefObject** out, bool duplicate);
// Gets the facts about an open session, as far as the library knows them.
int32_t VisaDescribe(uint32_t session, VisaSessionFacts* facts, int32_t openStatus = kNoErr);
void VCloseWithProgram(RefObject* refnum);  // when the running program ends, if the site's settings ask for it
void VForgetCleanups(OrNull<RefObject*> refnum);  // the running program no longer has to close the refnum's session
// `object` is a session, a list or an event. After an error the value is unchanged.
int32_t VisaGetStringAttr(uint32_t object, uint32_t attribute, LStrHandle* value);

[[nodiscard]] MgErr VisaMgrInit();
// Call when the engine is about to stop: closes the sessions in which calls wait. Programs can still use instruments until they have ended.
void VisaMgrEndWaits();
void VisaMgrUninit();  // closes open sessions and releases IVI drivers. Call when no programs run any more
// Ends the library calls of clumps that are being stopped, since those can't end before the library returns. If such clumps still wait at
// the next call of this function, and no other clump uses their session, the session is closed. Other threads do the calls to the library.
// Returns true if a clump may end now that couldn't before. It needs a moment for that.
bool VisaEndCallsForResets();
