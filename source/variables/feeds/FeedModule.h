// The outside module "fqfl.out", which implements the protocols of data feeds. Objects are passed
// to and from it as pointers to tables of functions, so the order of virtual functions must not
// change. Functions return 0 or one of the module's result codes.
//
// What a module has to expect: the engine calls ConnectTo, Disconnect, SetCallback and Release of
// its clients, and the callbacks of its sockets, one at a time, but from different threads. If such
// a call lasts longer than 50 ms, it probably waits for a station. The engine then makes those for
// other feeds beside it, so that an unreachable station blocks only its own feed. Programs create
// clients, write, and ask for the status on their own threads, several of them at the same time. So
// data that belong to several clients need a lock, which no thread may hold while it waits for a
// station.
#pragma once
#include "external/ModuleEntries.h"
#include "text/strings/InterfaceString.h"
#include "types/core/variants/IFlexData.h"

constexpr int32_t kNoClientResult = int32_t(0x800401F8);

// These convert the engine's errors to result codes, in which they have a facility of their own,
// and back.
int32_t MgErrToFeedlinkHResult(MgErr err);
MgErr FeedlinkHResultToMgErr(int32_t result);

enum YRFLStatus : int32_t { kFLUnconnected = 1, kFLConnected, kFLIdle, kFLError, kFLReconnecting };
constexpr bool HasNoConnection(int32_t status) { return status == kFLUnconnected || status == kFLReconnecting; }

enum YRFLAccessModes : uint32_t { kFLRead = 0x2, kFLWrite = 0x4, kFLBuffered = 0x8 };

// Callbacks for the module. It may call them from any of its threads, and while it holds its own
// locks. `context` is the number given to SetCallback. `status` is a YRFLStatus, or a value that
// only newer modules have. `code` is 0 or a result code.
class IFeedlinkCallback : public IUnknown {
public:
    virtual int32_t OnDataUpdated(int32_t context, OrNull<const IFlexData*> value) = 0;
    virtual int32_t OnStatusUpdated(int32_t context, int32_t status, int32_t code, OrNull<const IFQStr*> message) = 0;
    virtual int32_t GetUserSession(const IFQStr* name, const IFQStr* user, IUnknown** session) = 0;
    virtual ~IFeedlinkCallback() = default;
};

// The module's object for one connection.
class IFeedlinkClient : public IUnknown {
public:
    virtual int32_t SetCallback(int32_t context, OrNull<IFeedlinkCallback*> callback) = 0;
    // `access` contains YRFLAccessModes, added up, as in Update.
    virtual int32_t ConnectTo(const IFQStr* url, uint32_t access, int32_t reserved) = 0;
    virtual int32_t Disconnect() = 0;
    virtual int32_t Update(uint32_t access) = 0;
    virtual int32_t GetFDTarget(IFlexData** target) = 0;
    virtual int32_t SetFDTarget(IFlexData* target) = 0;
    virtual int32_t SetFlexData(IFlexData* value) = 0;  // the module may keep the value, and then counts a reference to it
    virtual int32_t GetFlexData(IFlexData* value) = 0;
    virtual int32_t GetLastStatus(OrNull<int32_t*> context, OrNull<int32_t*> status, OrNull<int32_t*> code, OrNull<IFQStr*> message) = 0;
    virtual int32_t Reserved12() = 0;
    virtual int32_t Reserved13() = 0;
    virtual int32_t GetActualURL(IFQStr* url) = 0;
    virtual int32_t GetDataUpdated(Bool32* updated) = 0;
    virtual int32_t GetStatusUpdated(Bool32* updated) = 0;
    virtual int32_t Reserved17() = 0;
    virtual int32_t Reserved18() = 0;
    virtual int32_t Reserved19() = 0;
    virtual int32_t Reserved20() = 0;
    virtual int32_t Reserved21() = 0;
    virtual int32_t Reserved22() = 0;
    virtual int32_t Reserved23() = 0;
    virtual int32_t Reserved24() = 0;
    virtual int32_t Reserved25() = 0;
    virtual int32_t Reserved26() = 0;
    virtual int32_t Reserved27() = 0;
    virtual int32_t Reserved28() = 0;
    virtual int32_t Reserved29() = 0;
    virtual int32_t Reserved30() = 0;
    virtual int32_t SetBuffering(int32_t maxBytes, int32_t maxPackets) = 0;  // both at least 1; only newer modules have it

protected:
    ~IFeedlinkClient() = default;
};

enum JQClassKind : int32_t;  // defined in app/interfaces/JQClassInstance.h
// Creates objects that the module can't create itself.
using JQClassCreator = IUnknown* (*)(JQClassKind kind);
void SetFeedClassCreator(JQClassCreator creator);

struct FeedModule {
    int32_t (*setClassCreator)(JQClassCreator creator);
    int32_t (*createInstance)(void* outer, int32_t magic, IFeedlinkClient** client, int32_t flags);
    int32_t (*terminateApp)();  // optional; without it the module stays loaded until the process ends
    int32_t (*getModuleInfo)(int32_t kind, uint32_t* info);  // optional; may return nothing
    // These five work on values in the module's own form. If one of them is missing, only a single
    // value can be buffered.
    int32_t (*setAttribute)(IFlexData* value, const char* name, IFlexData* attribute);
    int32_t (*copy)(const IFlexData* value, IFlexData** copy);
    int32_t (*deleteValue)(IFlexData* value, int32_t flags);
    int32_t (*getSize)(const IFlexData* value, uint32_t* size);
    int32_t (*create)(IFlexData** value, int32_t flags);

    bool HasFlexValues() const { return setAttribute && copy && deleteValue && getSize && create; }
};
extern constinit ModuleEntries<FeedModule> gFeedModule;
bool IsNewFeedModule(const FeedModule& module);  // whether the module's clients have SetBuffering
void EndFeedModule();                            // call when no client is left. The module may be unloaded then
