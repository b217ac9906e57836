/* The functions of the VISA library that the engine calls, as the VISA standard defines them, and the constants that the engine uses
   with them. Program code and stand-ins for the library include this file too, so it is plain C. */
#pragma once
#include <stdint.h>

/* Called by the library for an event. `user` is the value that was passed to viInstallHandler. */
typedef int32_t (*VisaHandler)(uint32_t session, uint32_t eventType, uint32_t context, void* user);

/* CALL(name, result, parameters), in the order in which the functions are loaded. Buffers for texts need 256 bytes. */
#define VISA_CALLS(CALL)                                                                                                    \
    CALL(viAssertTrigger, int32_t, (uint32_t session, uint16_t protocol))                                                   \
    CALL(viClose, int32_t, (uint32_t object))                                                                               \
    CALL(viClear, int32_t, (uint32_t session))                                                                              \
    CALL(viDisableEvent, int32_t, (uint32_t session, uint32_t eventType, uint16_t mechanism))                               \
    CALL(viDiscardEvents, int32_t, (uint32_t session, uint32_t eventType, uint16_t mechanism))                              \
    CALL(viEnableEvent, int32_t, (uint32_t session, uint32_t eventType, uint16_t mechanism, uint32_t filter))               \
    CALL(viFindNext, int32_t, (uint32_t list, char* name))                                                                  \
    CALL(viFindRsrc, int32_t, (uint32_t manager, const char* expression, uint32_t* list, uint32_t* count, char* name))      \
    CALL(viGetAttribute, int32_t, (uint32_t object, uint32_t attribute, void* value))                                       \
    CALL(viMapAddress, int32_t,                                                                                             \
         (uint32_t session, uint16_t space, uint32_t offset, uint32_t size, uint16_t owns, uint32_t suggested, uint32_t* address)) \
    CALL(viMapAddressEx, int32_t,                                                                                           \
         (uint32_t session, uint16_t space, uint64_t offset, uint32_t size, uint16_t owns, uint32_t suggested, uint32_t* address)) \
    CALL(viOpen, int32_t, (uint32_t manager, const char* name, uint32_t accessMode, uint32_t timeout, uint32_t* session))   \
    CALL(viOpenDefaultRM, int32_t, (uint32_t* manager))                                                                     \
    CALL(viIn8, int32_t, (uint32_t session, uint16_t space, uint32_t offset, uint8_t* value))                               \
    CALL(viIn16, int32_t, (uint32_t session, uint16_t space, uint32_t offset, uint16_t* value))                             \
    CALL(viIn32, int32_t, (uint32_t session, uint16_t space, uint32_t offset, uint32_t* value))                             \
    CALL(viIn64, int32_t, (uint32_t session, uint16_t space, uint32_t offset, uint64_t* value))                             \
    CALL(viIn8Ex, int32_t, (uint32_t session, uint16_t space, uint64_t offset, uint8_t* value))                             \
    CALL(viIn16Ex, int32_t, (uint32_t session, uint16_t space, uint64_t offset, uint16_t* value))                           \
    CALL(viIn32Ex, int32_t, (uint32_t session, uint16_t space, uint64_t offset, uint32_t* value))                           \
    CALL(viIn64Ex, int32_t, (uint32_t session, uint16_t space, uint64_t offset, uint64_t* value))                           \
    CALL(viOut8, int32_t, (uint32_t session, uint16_t space, uint32_t offset, uint8_t value))                               \
    CALL(viOut16, int32_t, (uint32_t session, uint16_t space, uint32_t offset, uint16_t value))                             \
    CALL(viOut32, int32_t, (uint32_t session, uint16_t space, uint32_t offset, uint32_t value))                             \
    CALL(viOut64, int32_t, (uint32_t session, uint16_t space, uint32_t offset, uint64_t value))                             \
    CALL(viOut8Ex, int32_t, (uint32_t session, uint16_t space, uint64_t offset, uint8_t value))                             \
    CALL(viOut16Ex, int32_t, (uint32_t session, uint16_t space, uint64_t offset, uint16_t value))                           \
    CALL(viOut32Ex, int32_t, (uint32_t session, uint16_t space, uint64_t offset, uint32_t value))                           \
    CALL(viOut64Ex, int32_t, (uint32_t session, uint16_t space, uint64_t offset, uint64_t value))                           \
    CALL(viPeek8, void, (uint32_t session, uint32_t address, uint8_t* value))                                               \
    CALL(viPeek16, void, (uint32_t session, uint32_t address, uint16_t* value))                                             \
    CALL(viPeek32, void, (uint32_t session, uint32_t address, uint32_t* value))                                             \
    CALL(viPeek64, void, (uint32_t session, uint32_t address, uint64_t* value))                                             \
    CALL(viPoke8, void, (uint32_t session, uint32_t address, uint8_t value))                                                \
    CALL(viPoke16, void, (uint32_t session, uint32_t address, uint16_t value))                                              \
    CALL(viPoke32, void, (uint32_t session, uint32_t address, uint32_t value))                                              \
    CALL(viPoke64, void, (uint32_t session, uint32_t address, uint64_t value))                                              \
    CALL(viRead, int32_t, (uint32_t session, uint8_t* data, uint32_t size, uint32_t* count))                                \
    CALL(viReadAsync, int32_t, (uint32_t session, uint8_t* data, uint32_t size, uint32_t* job))                             \
    CALL(viReadSTB, int32_t, (uint32_t session, uint16_t* status))                                                          \
    CALL(viSetAttribute, int32_t, (uint32_t object, uint32_t attribute, uint32_t value))                                    \
    CALL(viStatusDesc, int32_t, (uint32_t object, int32_t status, char* text))                                              \
    CALL(viUnmapAddress, int32_t, (uint32_t session))                                                                       \
    CALL(viWaitOnEvent, int32_t,                                                                                            \
         (uint32_t session, uint32_t eventType, uint32_t timeout, uint32_t* cameType, uint32_t* context))                   \
    CALL(viWrite, int32_t, (uint32_t session, const uint8_t* data, uint32_t size, uint32_t* count))                         \
    CALL(viWriteAsync, int32_t, (uint32_t session, const uint8_t* data, uint32_t size, uint32_t* job))                      \
    CALL(viMoveIn8, int32_t, (uint32_t session, uint16_t space, uint32_t offset, uint32_t length, uint8_t* values))         \
    CALL(viMoveIn16, int32_t, (uint32_t session, uint16_t space, uint32_t offset, uint32_t length, uint16_t* values))       \
    CALL(viMoveIn32, int32_t, (uint32_t session, uint16_t space, uint32_t offset, uint32_t length, uint32_t* values))       \
    CALL(viMoveIn64, int32_t, (uint32_t session, uint16_t space, uint32_t offset, uint32_t length, uint64_t* values))       \
    CALL(viMoveIn8Ex, int32_t, (uint32_t session, uint16_t space, uint64_t offset, uint32_t length, uint8_t* values))       \
    CALL(viMoveIn16Ex, int32_t, (uint32_t session, uint16_t space, uint64_t offset, uint32_t length, uint16_t* values))     \
    CALL(viMoveIn32Ex, int32_t, (uint32_t session, uint16_t space, uint64_t offset, uint32_t length, uint32_t* values))     \
    CALL(viMoveIn64Ex, int32_t, (uint32_t session, uint16_t space, uint64_t offset, uint32_t length, uint64_t* values))     \
    CALL(viMoveOut8, int32_t, (uint32_t session, uint16_t space, uint32_t offset, uint32_t length, const uint8_t* values))  \
    CALL(viMoveOut16, int32_t, (uint32_t session, uint16_t space, uint32_t offset, uint32_t length, const uint16_t* values)) \
    CALL(viMoveOut32, int32_t, (uint32_t session, uint16_t space, uint32_t offset, uint32_t length, const uint32_t* values)) \
    CALL(viMoveOut64, int32_t, (uint32_t session, uint16_t space, uint32_t offset, uint32_t length, const uint64_t* values)) \
    CALL(viMoveOut8Ex, int32_t, (uint32_t session, uint16_t space, uint64_t offset, uint32_t length, const uint8_t* values)) \
    CALL(viMoveOut16Ex, int32_t, (uint32_t session, uint16_t space, uint64_t offset, uint32_t length, const uint16_t* values)) \
    CALL(viMoveOut32Ex, int32_t, (uint32_t session, uint16_t space, uint64_t offset, uint32_t length, const uint32_t* values)) \
    CALL(viMoveOut64Ex, int32_t, (uint32_t session, uint16_t space, uint64_t offset, uint32_t length, const uint64_t* values)) \
    CALL(viLock, int32_t, (uint32_t session, uint32_t lockType, uint32_t timeout, const char* requestedKey, char* accessKey)) \
    CALL(viUnlock, int32_t, (uint32_t session))                                                                             \
    CALL(viMemAlloc, int32_t, (uint32_t session, uint32_t size, uint32_t* offset))                                          \
    CALL(viMemAllocEx, int32_t, (uint32_t session, uint32_t size, uint64_t* offset))                                        \
    CALL(viMemFree, int32_t, (uint32_t session, uint32_t offset))                                                           \
    CALL(viMemFreeEx, int32_t, (uint32_t session, uint64_t offset))                                                         \
    CALL(viTerminate, int32_t, (uint32_t session, uint16_t degree, uint32_t job))                                           \
    CALL(viSetBuf, int32_t, (uint32_t session, uint16_t mask, uint32_t size))                                               \
    CALL(viFlush, int32_t, (uint32_t session, uint16_t mask))                                                               \
    CALL(viMove, int32_t,                                                                                                   \
         (uint32_t session, uint16_t sourceSpace, uint32_t sourceOffset, uint16_t sourceWidth, uint16_t targetSpace,        \
          uint32_t targetOffset, uint16_t targetWidth, uint32_t length))                                                    \
    CALL(viMoveEx, int32_t,                                                                                                 \
         (uint32_t session, uint16_t sourceSpace, uint64_t sourceOffset, uint16_t sourceWidth, uint16_t targetSpace,        \
          uint64_t targetOffset, uint16_t targetWidth, uint32_t length))                                                    \
    CALL(viGpibControlREN, int32_t, (uint32_t session, uint16_t mode))                                                      \
    CALL(viVxiCommandQuery, int32_t, (uint32_t session, uint16_t mode, uint32_t command, uint32_t* response))               \
    CALL(viAssertIntrSignal, int32_t, (uint32_t session, int16_t mode, uint32_t statusId))                                  \
    CALL(viAssertUtilSignal, int32_t, (uint32_t session, uint16_t line))                                                    \
    CALL(viMapTrigger, int32_t, (uint32_t session, int16_t source, int16_t target, uint16_t mode))                          \
    CALL(viUnmapTrigger, int32_t, (uint32_t session, int16_t source, int16_t target))                                       \
    CALL(viReadToFile, int32_t, (uint32_t session, const char* file, uint32_t size, uint32_t* count))                       \
    CALL(viWriteFromFile, int32_t, (uint32_t session, const char* file, uint32_t size, uint32_t* count))                    \
    CALL(viGpibCommand, int32_t, (uint32_t session, const uint8_t* commands, uint32_t size, uint32_t* count))               \
    CALL(viGpibControlATN, int32_t, (uint32_t session, uint16_t mode))                                                      \
    CALL(viGpibPassControl, int32_t, (uint32_t session, uint16_t primary, uint16_t secondary))                              \
    CALL(viGpibSendIFC, int32_t, (uint32_t session))                                                                        \
    CALL(viParseRsrc, int32_t, (uint32_t manager, const char* name, uint16_t* interfaceType, uint16_t* board))              \
    CALL(viUsbControlIn, int32_t,                                                                                           \
         (uint32_t session, int16_t requestType, int16_t request, uint16_t value, uint16_t index, uint16_t length, uint8_t* data, \
          uint16_t* count))                                                                                                 \
    CALL(viUsbControlOut, int32_t,                                                                                          \
         (uint32_t session, int16_t requestType, int16_t request, uint16_t value, uint16_t index, uint16_t length,          \
          const uint8_t* data))                                                                                             \
    CALL(viInstallHandler, int32_t, (uint32_t session, uint32_t eventType, VisaHandler handler, void* user))                \
    CALL(viUninstallHandler, int32_t, (uint32_t session, uint32_t eventType, VisaHandler handler, void* user))

/* A pointer is null if the library lacks the function. */
struct VisaCalls {
/* Each entry of the list becomes one field: CALL(viClose, int32_t, (uint32_t object)) turns into
   int32_t(*viClose) (uint32_t object). The semicolon comes from this macro, as the entries have
   nothing between them. */
#define VISA_CALL_POINTER(name, result, parameters) result(*name) parameters;
    /* A new entry in the list gets its field here without another edit, at the same place in the
       order. Callers name a function by its field, as in &VisaCalls::viClear, so the compiler
       checks their arguments against the list. It can't check the list against the library: a
       wrong width there would compile and still pass wrong arguments. */
    VISA_CALLS(VISA_CALL_POINTER)
#undef VISA_CALL_POINTER
};

/* Results. Below 0: errors; above: warnings. */
enum VisaStatus {
    /* The session is open all the same, but with default attributes, as the configured ones
       couldn't be loaded. As a warning it passes a test for status < 0, but not a test for
       !status. */
    kVisaConfigNotLoaded = 0x3FFF0077,
    /* What viClose answers for the object 0. Nothing was closed, and it isn't an error. */
    kVisaNullObject = 0x3FFF0082,
    /* 0xBFFF000E is 3221159950, more than an int32_t can hold, so the cast makes it -1073807346
       and the test for status < 0 finds it. The other errors need the cast for the same reason.
       CreateEventSession returns this one if the source's refnum has gone by the time it holds the
       mutex. */
    kVisaInvalidObject = (int32_t)0xBFFF000E,
    /* The text of the name can't be understood. A well-formed name for which no device exists is
       another error. */
    kVisaInvalidName = (int32_t)0xBFFF0012,
    /* Often not the end of a wait: TakeFirst goes on to the next event type after it, and
       WaitLonger calls again until its own deadline has passed. */
    kVisaTimeout = (int32_t)0xBFFF0015,
    /* The engine returns this itself, without asking the library, when a program names
       kVisaIOCompletion in the event routines. */
    kVisaInvalidEvent = (int32_t)0xBFFF0026,
    /* Differs from kVisaNoSuchMechanism: when enabling, CheckEnabling gives that one for the
       handler mechanisms 2 and 4, and this one for other values that aren't the queue, such as 0
       or 3. */
    kVisaInvalidMechanism = (int32_t)0xBFFF0027,
    /* WaitFor also returns this for kVisaAllEnabledEvents when the record lists no enabled type,
       since nothing could then end the wait but its timeout. */
    kVisaNotEnabled = (int32_t)0xBFFF002F,
    /* Also the engine's own answer if a wait is stopped or its session is closed, whether during a
       call of the library or between two calls. */
    kVisaAborted = (int32_t)0xBFFF0030,
    /* viPeek and viPoke have no result and so can't report this, while viIn and viOut return a
       status for each access. */
    kVisaBusError = (int32_t)0xBFFF0038,
    kVisaInProgress = (int32_t)0xBFFF0039,
    kVisaQueueError = (int32_t)0xBFFF003B,
    /* CallOnBuffers returns this without calling the library if the mask has a bit below 16. */
    kVisaInvalidMask = (int32_t)0xBFFF003D,
    kVisaIOError = (int32_t)0xBFFF003E,
    kVisaInvalidOffset = (int32_t)0xBFFF0051,
    /* The counterpart of kVisaWindowMapped: there is no window to unmap or to use. */
    kVisaWindowNotMapped = (int32_t)0xBFFF0057,
    /* A session has at most one window, which is why viUnmapAddress takes no address. The old
       window must be unmapped before viMapAddress can map another one. */
    kVisaWindowMapped = (int32_t)0xBFFF0080,
    kVisaInvalidLength = (int32_t)0xBFFF0083,
    kVisaNoLibrary = (int32_t)0xBFFF009E,
    kVisaNoSuchMechanism = (int32_t)0xBFFF00A4,
    kVisaConnectionLost = (int32_t)0xBFFF00A6,
};

/* viGetAttribute writes through an untyped pointer, so the variable must have exactly the given
   width. Reading the 32 bits of kVisaJobCount into a uint16_t would overwrite the two bytes behind
   it, and reading a 16-bit attribute into a uint32_t leaves two bytes as they were. viSetAttribute
   takes the value itself as a uint32_t, whatever the width. */
enum VisaAttribute {  /* the comments give the width in bits; attributes with the bit 0x4000 belong to events */
    /* Limits transfers such as viRead. viWaitOnEvent and viLock don't use it, as they get a
       timeout with each call. kVisaNoTimeout is a valid value here. */
    kVisaTimeoutAttribute = 0x3FFF001Au,       /* 32, in milliseconds */
    kVisaWindowAccess = 0x3FFF00C3u,           /* 16: VisaWindowAccessKind */
    /* The number of the GPIB board to which the GPIB-VXI controller is attached, as opposed to
       kVisaInterfaceNumber, which is the number of the session's own interface. */
    kVisaParentBoard = 0x3FFF0101u,            /* 16, of GPIB-VXI sessions */
    kVisaInterfaceType = 0x3FFF0171u,          /* 16: VisaInterface */
    /* For GPIB0::5::INSTR this is 0. viParseRsrc gives the same number and the interface type from
       a name alone, without a session. */
    kVisaInterfaceNumber = 0x3FFF0176u,        /* 16 */
    kVisaNeedsSearch = 0x3FFF018Fu,            /* 16, of a resource manager */
    kVisaFindMode = 0x3FFF0190u,               /* 32, of a resource manager */
    /* How the job ended, as a VisaStatus. It must be read as signed, or errors look like large
       positive numbers. The result of viReadAsync or viWriteAsync itself doesn't tell this, as the
       job may still be running when they return. */
    kVisaJobStatus = 0x3FFF4025u,              /* 32 */
    /* The number of bytes moved, which may be less than the size that was asked for. */
    kVisaJobCount = 0x3FFF4026u,               /* 32 */
    /* The same number that viReadAsync or viWriteAsync stored in *job. Compare the two to find out
       which of several jobs has ended. */
    kVisaJob = 0x3FFF4006u,                    /* 32 */
    /* Read this before kVisaUSBInterruptData, because it tells how large the buffer for the data
       must be. */
    kVisaUSBInterruptSize = 0x3FFF41B0u,       /* 16 */
    /* viGetAttribute isn't told the size of the buffer and so can't cut the text short. The buffer
       must have the full size that texts need. */
    kVisaResourceName = 0xBFFF0002u,           /* text */
    /* Raw bytes without an ending 0, so the length has to come from kVisaUSBInterruptSize. */
    kVisaUSBInterruptData = 0xBFFF41B1u,       /* as many bytes */
};

/* These are types of events. An event that has arrived is an object with a number of its own,
   which viWaitOnEvent stores in *context; its attributes are read with that number, and viClose
   must release it. */
enum VisaEvent {
    /* Reports the end of a job that viReadAsync or viWriteAsync started. Programs can't enable,
       disable, discard or await it through the routines in VisaEvents.cpp. */
    kVisaIOCompletion = 0x3FFF2009u,
    /* An instrument asks for attention. The status byte that tells why is read with viReadSTB. */
    kVisaServiceRequest = 0x3FFF200Bu,
    /* When events are disabled, discarded or awaited, the engine replaces this value with the
       types that the session's record lists, and calls the library for each of them. */
    kVisaAllEnabledEvents = 0x3FFF7FFFu,       /* all events that the engine has enabled on a session */
};

/* The numbers are those of the VISA standard, gaps included. A further interface takes its number
   from there and not the next free one. */
enum VisaInterface { kVisaGPIB = 1, kVisaVXI = 2, kVisaGPIBVXI = 3, kVisaSerial = 4, kVisaUSB = 7 };
/* With 3 and 4, the address from viMapAddress may be used as a pointer instead of through viPeek
   and viPoke. With 4, the bytes of wider values come in the opposite order, so that 0x1234 is read
   as 0x3412. */
enum VisaWindowAccessKind { kVisaByCalls = 1, kVisaDirect = 3, kVisaDirectSwapped = 4 };
/* The library treats these as bits, and 0xFFFF contains them all. The engine's event routines
   compare whole values instead, so a sum such as 3 is refused. */
enum VisaMechanism { kVisaQueue = 1, kVisaHandlerCalls = 2, kVisaHandlerSuspended = 4, kVisaAllMechanisms = 0xFFFF };
/* The keys of viLock matter for a shared lock only. The same two numbers also serve as bits of the
   access mode of viOpen. */
enum VisaLockType { kVisaExclusiveLock = 1, kVisaSharedLock = 2 };

/* A bit that doesn't overlap the lock types, so both fit in one access mode: an exclusive lock
   with the configured attributes is 1 | 4 = 5. */
static const uint32_t kVisaLoadConfig = 4;     /* access mode: the session gets the attributes that the site has configured */
/* Stands for a wait without end and isn't a number of milliseconds. Deadlines use the same value,
   so code must test for it before it subtracts the clock from a deadline, as WaitForAMoment does. */
static const uint32_t kVisaNoTimeout = 0xFFFFFFFF;
