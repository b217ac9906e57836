// From names and session numbers to the refnums of VISA and IVI sessions, and back. All take gRefObjMutex themselves.
#pragma once
#include "objects/RefObject.h"
#include "platform/OutsideApi.h"

extern "C" {

// Puts an open session behind the refnum of that name and type. A second session under one name, of IVI, gets a refnum of its
// own. kArgErr: no session, or neither a type nor a refnum. kMemErr: nothing has changed.
MgErr VNewSesn(OrNull<LStrHandle> name, uint32_t session, RefObject** refnumInOut, OrNull<const DSTM*> map, int32_t typeIndex);
int32_t VDisposeSesn(RefObject* refnum);  // the session is somebody else's from now on. kVisaInvalidObject: there was none

// The session; 0, and no error, for a refnum that has none. kArgErr: no place for it
MgErr VCookieToSesn(OrNull<RefObject*> refnum, uint32_t* session);
// The refnum of a session; one that nobody knows gets a refnum without a name, and is forgotten when the program ends.
MgErr SesnToCookieDSTM(uint32_t session, const DSTM* map, int32_t typeIndex, RefObject** refnum);
OUTSIDE_API MgErr SesnToCookie(uint32_t session, const int16_t* flatType, RefObject** refnum);

// list: how many sessions there are, then the sessions.
OUTSIDE_API MgErr VGetAllOpenSessions(int32_t*** list);  // of VISA: their number, then the refnums

}

// With a null type *refnumInOut is the object to use, and name may be null.
[[nodiscard]] MgErr VNewSesnCore(OrNull<LStrHandle> name, uint32_t session, RefObject** refnumInOut, const TDR& typeOrNone);
[[nodiscard]] MgErr SesnToCookieTDR(uint32_t session, const TDR& refnumType, RefObject** refnum);
[[nodiscard]] MgErr SesnToCookieCore(uint32_t session, const TDR& refnumType, RefObject** refnum, bool endsWithProgram);

// For outside code that has types. Refnums may also be of user-defined types.
[[nodiscard]] MgErr CookieToSesn(OrNull<RefObject*> refnum, uint32_t* session, const TDR& refnumType);  // kArgErr: of another type
[[nodiscard]] MgErr VNameToCookie(OrNull<LStrHandle> name, const TDR& refnumType, RefObject** refnum);  // a null name gives 0
[[nodiscard]] MgErr VCookieToName(OrNull<const RefObject*> refnum, LStrHandle* name);
int32_t VCleanCookieByType(const TDR& refnumType, OrNull<RefObject**> refnumInOut);

int32_t IsVisaOrIVIReqRefNum(OrNull<JQContext*> context, int32_t refnum, int32_t unused);  // 1: a refnum that has a session
bool HasInstrumentSession(const RefObject& object);  // the caller holds the mutex
void VDisposeWithProgram(void* refnum);  // the cleanup of sessions that outside code opened and a program made known
