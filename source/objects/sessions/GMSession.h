// Sessions behind refnums whose types are defined by outside libraries. Compiled code and libraries open sessions,
// register those that they opened themselves, look them up and close them. A session is a number that the library
// has chosen.
//
// Libraries are called without any lock held. While a library opens a session, the session's object is marked as
// busy, and other threads wait for it.
#pragma once
#include "objects/OMIds.h"
#include "objects/OMRCProps.h"
#include "objects/RefObject.h"
#include "objects/sessions/SessionCleanup.h"
#include "platform/OutsideApi.h"
#include "types/core/variants/JQDataWriter.h"

class DSTM;
class JQDataReader;
class JQDataWriter;
struct DSHeader;
struct GMEventParam;
struct GMRCClassDefinition;

struct GMSesnInfo {
    const char* className;  // null if unknown; valid as long as the engine runs
    uint32_t index;
    uint32_t lastIndex;
    uint8_t isProxied;
};

extern "C" {

// -- Classes of sessions, with the library's procedures. Registering a class again doesn't change it.
OUTSIDE_API MgErr GMRegisterRCGenSessionInfo(OrNull<const char*> kindName, OrNull<const char*> className, OrNull<const char*> library, OrNull<const char*> open,
                                             OrNull<const char*> close, int32_t cleanupMode, LibraryRefnumKind kind,
                                             int32_t callingConvention, OrNull<const char*> registerEvent, OrNull<const char*> unregisterEvent,
                                             OrNull<const char*> openWithContext);
MgErr GMRegisterRCGenSessionInfoViaClassDef(const GMRCClassDefinition* definition);
// Also registers the classes that descend from it, and its ancestors.
MgErr GMRegisterRCGenSessionInfoWithParent(GMRCClassDefinition* definition);

// -- Session of a refnum. *session is 0, without an error, if the number isn't an object or the object has no
// session. *hasId becomes 1 if the session's class is known. Returns kArgErr if session is null.
MgErr GMCookieToSesn(OrNull<const RefObject*> refnum, uint32_t* session, OrNull<Bool32*> hasId);
// Returns kArgErr if refnum is null.
OUTSIDE_API MgErr GMHandleToSesn(const RefObject* const* refnum, uint32_t* session, OrNull<Bool32*> hasId);
OUTSIDE_API MgErr UDCookieToSesn(OrNull<const RefObject* const*> refnum, uint32_t* session);
OUTSIDE_API MgErr UDCookieToName(LStrHandle* name, OrNull<const RefObject* const*> refnum);
// For a refnum with several sessions: finds the session of the given class, or of one of that class's ancestors.
MgErr GMCookieAndClassToSesn(OrNull<const RefObject*> refnum, OrNull<const GMRCClassDefinition*> definition, uint32_t* session,
                             OrNull<Bool32*> hasId);
MgErr GMCookieAndClassToSesnExt(OrNull<const RefObject*> refnum, OrNull<const GMRCClassDefinition*> definition, uint32_t* session,
                                GMSesnInfo* info, OrNull<Bool32*> hasId);
// pair receives two words: the number that distinguishes variables of the same name.
MgErr GMCookieAndClassToSesnExt2(OrNull<const RefObject*> refnum, OrNull<const GMRCClassDefinition*> definition, uint32_t* session,
                                 OrNull<GMSesnInfo*> info, uint32_t* pair, OrNull<Bool32*> hasId);

// -- Opening. With byName, the refnum's name says what to open. Types with strict inheritance need a definition
// that contains the object's class or one of its ancestors; otherwise kNoOMClassErr is returned. A refnum whose
// object was deleted counts as null.
MgErr GMOpenSesn(OrNull<const char*> kindName, OrNull<const char*> className, LibraryRefnumKind kind, RefObject** refnumInOut, const DSTM* map,
                 int32_t tmi, Bool32 byName);
MgErr GMOpenSesnWithClassDef(const GMRCClassDefinition* definition, LibraryRefnumKind kind, RefObject** refnumInOut, const DSTM* map,
                             int32_t tmi, Bool32 byName);

// -- Registration of an open session. RegisterSessionCleanup explains cleanupMode; 0 uses the mode of the class.
MgErr GMRegisterSesn(OrNull<const LStrHandle*> name, uint32_t session, RefObject** refnumInOut, OrNull<RefObject**> out, const DSTM* map,
                     int32_t tmi, int32_t cleanupMode);
// Called by libraries to register sessions that they opened themselves; the first one also registers the class. If
// the refnum has another name or is null, it gets another object. With `unique` names that differ only in case are
// different names; functions without that parameter use the rule of the class.
OUTSIDE_API MgErr UDRegisterSesn(OrNull<LStrHandle> name, uint32_t session, LStrHandle kindName, LStrHandle className, RefObject** refnum,
                                 int32_t cleanupMode, OrNull<LStrHandle> library, int32_t callingConvention, OrNull<LStrHandle> open,
                                 OrNull<LStrHandle> close);
OUTSIDE_API MgErr UDRegisterSesnKind(OrNull<LStrHandle> name, uint32_t session, LStrHandle kindName, LStrHandle className, LibraryRefnumKind kind,
                                     RefObject** refnum, int32_t cleanupMode, OrNull<LStrHandle> library, int32_t callingConvention,
                                     OrNull<LStrHandle> open, OrNull<LStrHandle> close);
OUTSIDE_API MgErr UDRegisterSesnKind2(OrNull<LStrHandle> name, uint32_t session, LStrHandle kindName, LStrHandle className, LibraryRefnumKind kind,
                                      RefObject** refnum, int32_t cleanupMode, OrNull<LStrHandle> library, int32_t callingConvention,
                                      OrNull<LStrHandle> open, OrNull<LStrHandle> close, OrNull<LStrHandle> registerEvent, OrNull<LStrHandle> unregisterEvent);
OUTSIDE_API MgErr UDRegisterSesnKind3(OrNull<LStrHandle> name, uint32_t session, LStrHandle kindName, LStrHandle className, LibraryRefnumKind kind,
                                      RefObject** refnum, int32_t cleanupMode, OrNull<LStrHandle> library, int32_t callingConvention,
                                      OrNull<LStrHandle> open, OrNull<LStrHandle> close, OrNull<LStrHandle> registerEvent, OrNull<LStrHandle> unregisterEvent,
                                      Bool32 unique);
OUTSIDE_API MgErr UDRegisterSesnKind4(OrNull<LStrHandle> name, uint32_t session, LStrHandle kindName, LStrHandle className, LibraryRefnumKind kind,
                                      RefObject** refnum, int32_t cleanupMode, OrNull<LStrHandle> library, int32_t callingConvention,
                                      OrNull<LStrHandle> open, OrNull<LStrHandle> openWithContext, OrNull<LStrHandle> close, OrNull<LStrHandle> registerEvent,
                                      OrNull<LStrHandle> unregisterEvent, Bool32 unique);
OUTSIDE_API MgErr UDRegisterSesnFlatten(OrNull<LStrHandle> name, uint32_t session, LStrHandle kindName, LStrHandle className, LibraryRefnumKind kind,
                                        RefObject** refnum, int32_t cleanupMode, OrNull<LStrHandle> library,
                                        int32_t callingConvention, OrNull<LStrHandle> open, OrNull<LStrHandle> close, OrNull<LStrHandle> flatten,
                                        OrNull<LStrHandle> unflatten);
OUTSIDE_API MgErr UDRegisterSesnFlatten2(OrNull<LStrHandle> name, uint32_t session, LStrHandle kindName, LStrHandle className, LibraryRefnumKind kind,
                                         RefObject** refnum, int32_t cleanupMode, OrNull<LStrHandle> library,
                                         int32_t callingConvention, OrNull<LStrHandle> open, OrNull<LStrHandle> close, OrNull<LStrHandle> flatten2,
                                         OrNull<LStrHandle> unflatten);
OUTSIDE_API MgErr UDRegisterSesnFlattenEvents(OrNull<LStrHandle> name, uint32_t session, LStrHandle kindName, LStrHandle className,
                                              LibraryRefnumKind kind, RefObject** refnum, int32_t cleanupMode, OrNull<LStrHandle> library,
                                              int32_t callingConvention, OrNull<LStrHandle> open, OrNull<LStrHandle> close, OrNull<LStrHandle> flatten2,
                                              OrNull<LStrHandle> unflatten, OrNull<LStrHandle> registerEvent, OrNull<LStrHandle> unregisterEvent);

// -- Closing. Objects with a name remain, for others that know the name.
MgErr GMCloseSesn(OrNull<RefObject*> refnum);          // calls the library's close procedure
MgErr GMDisposeSesnInternal(RefObject** refnumInOut);  // like GMCloseSesn, and removes the refnum from the program's cleanup list
MgErr GMDisposeSesnPrivate(RefObject** refnumInOut);   // doesn't call the library
OUTSIDE_API MgErr UDUnregisterSesn(RefObject** refnumInOut);
// Deletes the object that has the session, whether it has a name or not. Returns kFailureErr if there is no such
// kind of refnums.
MgErr UDRemoveSesnKind(uint32_t session, OrNull<LStrHandle> kindName, OrNull<LStrHandle> className, LibraryRefnumKind kind, int32_t unused);
// `unregister` is ignored.
OUTSIDE_API MgErr UDRemoveSesn(uint32_t session, OrNull<LStrHandle> kindName, OrNull<LStrHandle> className, Bool32 unregister);
MgErr GMRegisterCleanupForCleanOnIdleWithKQ(RefObject* refnum);

// -- Events. Adds an event to a class, unless the class has one with that code. Returns kNoOMClassErr if the class
// is unknown.
MgErr GMAddRCGenEventInfo(LibraryRefnumKind kind, OrNull<const char*> kindName, OrNull<const char*> className, int32_t count,
                          const GMEventParam* params, OrNull<const DSTM*> map, int32_t eventCode);

// -- Arrays of such refnums, converted to and from arrays of their names or sessions. source and destination are
// data of the types that map describes.
MgErr CpyCvtStrArrayToUDRefnumArrayDSTM(const DSTM* map, int32_t typeIndex, const void* source, void* destination);
MgErr CpyCvtUDRefnumArrayToStrArrayDSTM(const DSTM* map, int32_t typeIndex, const void* source, void* destination,
                                        int32_t unused);
MgErr CpyCvtUDRefnumArrayToSessionArrayDSTM(const DSTM* map, int32_t typeIndex, const void* source, void* destination);
MgErr CpyCvtSessionArrayToUDRefnumArrayDSTM(const DSTM* map, int32_t typeIndex, const void* source, void* destination);

}

// Stores the session at place `index` of the refnum's object, which is made if necessary. Call with gRefObjMutex
// held. Returns kArgErr if refnumType is no refnum type, or if the object has no such place: objects with several
// sessions need AllocRefObjSessions first.
[[nodiscard]] MgErr GMRegisterSesnTDR(OrNull<const LStr*> name, uint32_t sessionOrNone, int32_t index, RefObject** refnumInOut, const TDR& refnumType,
                                      int32_t cleanupMode, OrNull<const JQContext*> context);
CPP_API void GMCloseRefObjSesn(RefObject* refnum);  // doesn't call the library
RefObject* GMFindObjectOfSession(uint32_t session, const std::string& kindNameOrNone);  // newest object with that session, or null
// Tells the library that the engine no longer waits for this event of the session.
MgErr GMUnregisterSesnEvents(uint32_t session, const TDROMId& idOrNone, int32_t eventCode, int32_t eventArgument);

// -- The state behind a refnum, which only its library understands, as flattened data. If no library can read the
// data, they are kept and written again unchanged.
// Returns the size of the data, and writes that size first if `write` is set. datum is passed to the library and
// may be null.
// writerMode says what the value is written for (see JQDataWriter::GetMode). 0x1000: a remote panel that shows it;
// 0x2000: a remote panel that doesn't; 0: anything else.
int32_t GMFlatRefnumDataSizeFlatten(const TDR& refnumType, OrNull<const RefObject*> refnum, bool write, OrNull<DSHeader*> dataSpace,
                                    OrNull<const void*> datum, OrNull<JQDataWriter*> writer, int32_t writerMode);
// A null refnumInOut skips the data.
[[nodiscard]] MgErr GMFlatRefnumDataUnflatten(const TDR& refnumType, OrNull<RefObject**> refnumInOut, JQDataReader* reader);
// Gives the destination its own session, copied from the source's; or none if the source has none. The session
// that was copied for the destination before is closed. Any other session there belongs to other code.
[[nodiscard]] MgErr GMCopyRefnumByValCore(const TDR& refnumType, RefObject* const* source, RefObject** destinationInOut);
// Call when the refnum was read from flattened data, and its memory will be closed as below. Treats the session that
// was opened for it as its copy.
void GMKeepReadRefnumCore(RefObject** refnum);
// Call before the memory is freed. Closes the sessions that were copied for refnums in it.
void GMCloseRefnumCopiesCore(void* memory, size_t size);
// Closes a session that was opened for this refnum alone. Named ones remain open: others may use them.
void GMCloseUnnamedRefnumCore(RefObject** refnumInOut);
