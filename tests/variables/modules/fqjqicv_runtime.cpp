// Stands in for the three modules of the I/O scan. It is loaded under each of their names, and has the entries of all. Channels keep
// numbers. A scan copies the inputs from the channels, and the outputs to them. It runs while a call waits for it.
#include "core/times/Clock.h"
#include "hyx/StringBase.h"
#include "hyx/Vector.h"
#include "types/core/variants/IFlexData.h"
#include <algorithm>
#include <cstring>
#include <dlfcn.h>
#include <map>
#include <mutex>
#include <string>
#include <vector>

using namespace fq;
using Text = std::string;

namespace {

enum TypeCode : uint16_t { kI32 = 0x03, kF64 = 0x0A, kBoolean = 0x21, kFixed = 0x5F };
enum : int32_t { kStale = -66208, kUnknown = -66212, kReadOnly = -66213 };

struct Channel {
    uint16_t type;
    bool isOutput;
    double direct = 0, scanned = 0, forced = 0;
    bool isForced = false;

    double Value(uint8_t mode) const { return isForced ? forced : mode == 1 ? direct : scanned; }
    void Set(double value, uint8_t mode) { (mode == 1 ? direct : scanned) = value; }
    void Scan() { (isOutput ? direct : scanned) = isOutput ? scanned : direct; }
};

struct Reference {
    std::vector<Channel*> channels;  // for a container, these are all channels below it
    uint16_t type;
    int32_t scanSetUp;
};

struct Fault {
    int32_t code;
    uint32_t level;
    ATime128 first;
    uint32_t count;
};
struct FaultConfig {
    int32_t code, level;
    uint32_t threshold, seconds;
    int32_t levelAfterwards;
};

// The file is loaded once under each name, with separate variables. All copies use the variables of the first one.
struct Scanner {
    std::recursive_mutex lock;
    std::map<Text, Channel> channels = {{"Mod1\\AI0", {kF64, false}}, {"Mod1\\AO0", {kF64, true}},     {"Mod1\\DO0", {kBoolean, true}},
                                        {"Mod1\\FX0", {kFixed, true}}, {"Mod2\\Count0", {kI32, true}}, {"Mod2\\Count1", {kI32, true}}};
    std::map<uint32_t, Reference> references;
    std::vector<Fault> faults;
    std::vector<FaultConfig> faultConfigs;
    std::map<Text, int32_t> answers;
    Text calls;
    int32_t scanSetUp = 0, mode = 1;
    uint32_t nextReference = 1, period = 10000, reservations = 0;
    uint64_t scans = 0;
    bool forcing = true;
};

}  // namespace

extern "C" {
Scanner* IOScanner()
{
    static Scanner own;
    return &own;
}
}

namespace {

Scanner& FirstScanner()
{
    const auto first = reinterpret_cast<Scanner* (*)()>(dlsym(dlopen(nullptr, RTLD_NOW), "IOScanner"));
    return first ? *first() : *IOScanner();
}

Scanner& gFirst = FirstScanner();
auto& gLock = gFirst.lock;
auto& gChannels = gFirst.channels;
auto& gReferences = gFirst.references;
auto& gFaults = gFirst.faults;
auto& gFaultConfigs = gFirst.faultConfigs;
auto& gAnswers = gFirst.answers;
auto& gCalls = gFirst.calls;
auto& gScanSetUp = gFirst.scanSetUp;
auto& gMode = gFirst.mode;
auto& gNextReference = gFirst.nextReference;
auto& gPeriod = gFirst.period;
auto& gReservations = gFirst.reservations;
auto& gScans = gFirst.scans;
auto& gForcing = gFirst.forcing;

// Records the call. Returns what a test has set for this entry, once, or 0.
int32_t Enter(const char* entry, const Text& detail = "")
{
    gCalls += entry + (detail.empty() ? "" : "(" + detail + ")") + " ";
    const auto found = gAnswers.find(entry);
    return found == gAnswers.end() ? 0 : gAnswers.extract(found).mapped();
}
#define ENTER(...)                             \
    const std::lock_guard hold(gLock);         \
    if (const int32_t code = Enter(__VA_ARGS__)) \
        return code;

Text Narrow(const char16_t* text)
{
    Text out;
    for (; *text; text++)
        out += char(*text);
    return out;
}

// Returns the address without the machine.
Text PathOf(const Text& address)
{
    const size_t machine = address.find('\\', 2);
    return machine == Text::npos ? "" : address.substr(machine + 1);
}

bool IsBelow(const Text& path, const Text& container) { return container.empty() || path.starts_with(container + "\\"); }

std::vector<Channel*> ChannelsAt(const Text& path, uint16_t type)
{
    std::vector<Channel*> found;
    for (auto& [name, channel] : gChannels)
        if (channel.type == type && (name == path || IsBelow(name, path)))
            found.push_back(&channel);
    return found;
}

int32_t MakeReference(const char* address, uint16_t type, uint32_t* reference)
{
    std::vector<Channel*> channels = ChannelsAt(PathOf(address), type);
    if (channels.empty())
        return kUnknown;
    *reference = gNextReference++;
    gReferences[*reference] = {std::move(channels), type, gScanSetUp};
    return 0;
}

size_t SizeOf(uint16_t type) { return type == kBoolean ? 1 : type == kI32 ? 4 : 8; }

template <class Number> void Put(void* data, Number number) { std::memcpy(data, &number, sizeof number); }
void Store(uint16_t type, double value, void* data)
{
    if (type == kBoolean)
        Put(data, uint8_t(value != 0));
    else if (type == kI32)
        Put(data, int32_t(value));
    else if (type == kFixed)
        Put(data, int64_t(value));
    else
        Put(data, value);
}

template <class Number> double Get(const void* data)
{
    Number number;
    std::memcpy(&number, data, sizeof number);
    return double(number);
}
double Load(uint16_t type, const void* data)
{
    return type == kBoolean ? Get<uint8_t>(data) : type == kI32 ? Get<int32_t>(data) : type == kFixed ? Get<int64_t>(data) : Get<double>(data);
}

template <class Work> int32_t With(uint32_t reference, uint8_t* isError, Work work)
{
    const auto found = gReferences.find(reference);
    *isError = 1;
    if (found == gReferences.end() || found->second.scanSetUp != gScanSetUp)
        return kStale;
    *isError = 0;
    work(found->second);
    return 0;
}

}  // namespace

extern "C" {

// -- For tests

const char* IOScanCalls() { return gCalls.c_str(); }  // the calls since IOScanForgetCalls
void IOScanForgetCalls() { gCalls.clear(); }
void IOScanAnswers(const char* entry, int32_t code) { gAnswers[entry] = code; }
void IOScanSetUpAnew() { gScanSetUp++; }
void IOScanMeasure(const char* path, double value) { gChannels.at(path).direct = value; }
double IOScanChannel(const char* path) { return gChannels.at(path).direct; }
uint32_t IOScanOpenReferences() { return uint32_t(gReferences.size()) + gReservations; }

// -- fqjqicv_runtime

int32_t ICVGetVariableReference(const char* address, uint32_t, uint16_t type, uint32_t* reference)
{
    ENTER("ICVGetVariableReference", address)
    return MakeReference(address, type, reference);
}
int32_t ICVGetFxpVariableReference(const char* address, uint32_t, uint32_t isSigned, uint16_t wordLength, int32_t integerLength, uint32_t* reference)
{
    ENTER("ICVGetFxpVariableReference", std::to_string(isSigned) + ":" + std::to_string(wordLength) + ":" + std::to_string(integerLength))
    return MakeReference(address, kFixed, reference);
}
int32_t ICVCloseVariableReference(uint32_t reference)
{
    ENTER("ICVCloseVariableReference")
    return gReferences.erase(reference) ? 0 : kUnknown;
}
int32_t ICVGetSessionSizeInElements(uint32_t reference, uint32_t* readSize, uint32_t* writeSize)
{
    ENTER("ICVGetSessionSizeInElements")
    *readSize = *writeSize = uint32_t(gReferences.at(reference).channels.size());
    return 0;
}
int32_t ICVReadVariable(uint32_t reference, void* data, ATime128* time, uint8_t mode, uint8_t* isError)
{
    *isError = 1;
    ENTER("ICVReadVariable", std::to_string(mode))
    return With(reference, isError, [&](Reference& found) {
        Store(found.type, found.channels[0]->Value(mode), data);
        *time = ATime128(int32_t(gScans));
    });
}
int32_t ICVWriteVariable(uint32_t reference, const void* data, uint8_t mode, uint8_t* isError)
{
    *isError = 1;
    ENTER("ICVWriteVariable", std::to_string(mode))
    int32_t code = 0;
    const int32_t unknown = With(reference, isError, [&](Reference& found) {
        code = found.channels[0]->isOutput ? 0 : kReadOnly;
        *isError = code != 0;
        if (!code)
            found.channels[0]->Set(Load(found.type, data), mode);
    });
    return unknown ? unknown : code;
}
int32_t ICVReadContainer(uint32_t reference, void* elements, uint8_t mode, uint8_t* isError)
{
    *isError = 1;
    ENTER("ICVReadContainer", std::to_string(mode))
    return With(reference, isError, [&](Reference& found) {
        auto* element = static_cast<uint8_t*>(elements);
        for (const Channel* const channel : found.channels)
            Store(found.type, channel->Value(mode), std::exchange(element, element + SizeOf(found.type)));
    });
}
int32_t ICVWriteContainer(uint32_t reference, const void* elements, uint8_t mode, uint8_t* isError)
{
    *isError = 1;
    ENTER("ICVWriteContainer", std::to_string(mode))
    return With(reference, isError, [&](Reference& found) {
        const auto* element = static_cast<const uint8_t*>(elements);
        for (Channel* const channel : found.channels)
            channel->Set(Load(found.type, std::exchange(element, element + SizeOf(found.type))), mode);
    });
}
int32_t ICVCheckReadWriteAccess(const hyx::WString* address, uint8_t* readable, uint8_t* writable)
{
    ENTER("ICVCheckReadWriteAccess")
    const auto found = gChannels.find(PathOf(Narrow(address->c_str())));
    *readable = 1;
    *writable = found == gChannels.end() || found->second.isOutput;
    return 0;
}
// One of the children has a name that can't be read.
int32_t ICVGetChildren(const hyx::WString* address, hyx::Vector<hyx::WString>* addresses, hyx::Vector<hyx::WString>* classNames)
{
    ENTER("ICVGetChildren")
    const Text container = PathOf(Narrow(address->c_str()));
    const size_t begin = container.empty() ? 0 : container.size() + 1;
    Text last;
    const auto add = [&](const Text& path, bool isChannel) {
        addresses->push_back(hyx::WString(("\\\\.\\" + path).c_str()));
        classNames->push_back(hyx::WString(isChannel ? "IOVariable" : "IOVariableContainer"));
    };
    add("'", true);
    for (const auto& [path, channel] : gChannels) {
        const Text child = IsBelow(path, container) ? path.substr(0, path.find('\\', begin)) : last;
        if (child != last)
            add(last = child, child == path);
    }
    return 0;
}
void ICVGetDescendants() {}
int32_t ICVResolveURLAndGetLeafClassName(const hyx::WString* address, const hyx::WString*, hyx::WString* resolved, hyx::WString* leafClassName)
{
    ENTER("ICVResolveURLAndGetLeafClassName")
    const Text path = PathOf(Narrow(address->c_str()));
    const bool isChannel = gChannels.contains(path);
    if (!isChannel && std::ranges::none_of(gChannels, [&](const auto& channel) { return IsBelow(channel.first, path); }))
        return kUnknown;
    *resolved = *address;
    *leafClassName = hyx::WString(isChannel ? "IOVariable" : "IOVariableContainer");
    return 0;
}
int32_t ICVGetVarDatatype(const hyx::WString* address, uint16_t* type, uint8_t* isSigned, uint16_t* wordLength, int16_t* integerWordLength)
{
    ENTER("ICVGetVarDatatype")
    const auto found = gChannels.find(PathOf(Narrow(address->c_str())));
    if (found == gChannels.end())
        return kUnknown;
    *type = found->second.type;
    *isSigned = 1;
    *wordLength = 24;
    *integerWordLength = 5;
    return 0;
}

// -- fqjqce

int32_t fqJQCtrlEngineReserveProc(uint32_t* reservation)
{
    ENTER("fqJQCtrlEngineReserveProc")
    *reservation = 0x10 + gReservations++;
    return 0;
}
int32_t fqJQCtrlEngineUnreserveProc(uint32_t*)
{
    ENTER("fqJQCtrlEngineUnreserveProc")
    gReservations--;
    return 0;
}
int32_t fqJQCtrlGetControllerState(uint32_t*, int32_t* state)
{
    ENTER("fqJQCtrlGetControllerState")
    *state = gMode;
    return 0;
}
int32_t fqJQCtrlGetFaultCount(uint32_t*, uint32_t* count)
{
    ENTER("fqJQCtrlGetFaultCount")
    *count = uint32_t(gFaults.size());
    return 0;
}
int32_t fqJQCtrlGetFaults(uint32_t*, uint8_t** list, uint32_t bytes, uint32_t* count)
{
    if (const int32_t left = Enter("fqJQCtrlGetFaults", std::to_string(bytes)))
        gFaults.resize(left);  // the other faults have just ended
    const uint32_t room = bytes / sizeof(Fault);
    *count = std::min(room, uint32_t(gFaults.size()));
    if (*count)
        std::memcpy(*list + 4, gFaults.data(), *count * sizeof(Fault));
    return 0;
}
int32_t fqJQCtrlClearFault(uint32_t*, int32_t code)
{
    ENTER("fqJQCtrlClearFault")
    return std::erase_if(gFaults, [&](const Fault& fault) { return fault.code == code; }) ? 0 : kUnknown;
}
int32_t fqJQCtrlClearAllFaults(uint32_t*)
{
    ENTER("fqJQCtrlClearAllFaults")
    gFaults.clear();
    return 0;
}
int32_t fqJQCtrlAddFault(uint32_t*, int32_t code, uint32_t level)
{
    ENTER("fqJQCtrlAddFault")
    gFaults.push_back({code, level, ATime128(int32_t(gScans)), 1});
    return 0;
}
int32_t fqJQCtrlWaitOnIOScanComplete2(uint32_t*, uint64_t* value)
{
    ENTER("fqJQCtrlWaitOnIOScanComplete2")
    for (auto& [path, channel] : gChannels)
        channel.Scan();
    *value = ++gScans;
    return 0;
}

// -- fqScanEngineConfigIntf

int32_t _GetIOScanPropertiesW(void*, const char16_t* host, uint32_t* period, uint32_t* a, uint32_t* b, uint32_t* c)
{
    ENTER("_GetIOScanPropertiesW", Narrow(host))
    *period = gPeriod;
    *a = *b = *c = 7;
    return 0;
}
int32_t _SetIOScanModeW(const char16_t*, uint32_t isActive)
{
    ENTER("_SetIOScanModeW", std::to_string(isActive))
    gMode = isActive ? 1 : 2;
    return 0;
}
int32_t _SetIOScanPeriodW(void*, const char16_t*, uint32_t period)
{
    ENTER("_SetIOScanPeriodW")
    gPeriod = period;
    return 0;
}
int32_t _GetConfiguredFaultCountW(void*, const char16_t*, uint32_t* count)
{
    ENTER("_GetConfiguredFaultCountW")
    *count = uint32_t(gFaultConfigs.size());
    return 0;
}
int32_t _GetAllConfiguredFaultsW(void*, const char16_t*, uint8_t** list)
{
    ENTER("_GetAllConfiguredFaultsW")
    if (list)
        std::memcpy(*list + 4, gFaultConfigs.data(), std::min(**reinterpret_cast<uint32_t**>(list), uint32_t(gFaultConfigs.size())) * sizeof(FaultConfig));
    return 0;
}
int32_t _AddOneConfigurableFaultW(void*, const char16_t*, const void* fault)
{
    ENTER("_AddOneConfigurableFaultW")
    gFaultConfigs.push_back(*static_cast<const FaultConfig*>(fault));
    return 0;
}
int32_t _ClearOneConfigurableFaultW(void*, const char16_t*, int32_t code)
{
    ENTER("_ClearOneConfigurableFaultW")
    return std::erase_if(gFaultConfigs, [&](const FaultConfig& fault) { return fault.code == code; }) ? 0 : kUnknown;
}
int32_t _UpdateAutoPublishedVariablesW(const char16_t*)
{
    ENTER("_UpdateAutoPublishedVariablesW")
    return 0;
}
int32_t _ForceVariableW(void*, const char16_t* address, uint32_t forces, IFlexData** value)
{
    ENTER("_ForceVariableW", Narrow(address))
    const auto found = gChannels.find(PathOf(Narrow(address)));
    if (found == gChannels.end())
        return kUnknown;
    found->second.isForced = forces && gForcing;
    return forces ? (*value)->GetF64(&found->second.forced) : 0;
}
int32_t _EnableForcingW(void*, const char16_t*, uint32_t enabled)
{
    ENTER("_EnableForcingW")
    gForcing = enabled;
    return 0;
}
int32_t _ClearAllForcesW(const char16_t*)
{
    ENTER("_ClearAllForcesW")
    for (auto& [path, channel] : gChannels)
        channel.isForced = false;
    return 0;
}
int32_t _ClearFaultW(const char16_t* host, int32_t code)
{
    ENTER("_ClearFaultW", Narrow(host))
    return code ? 0 : kUnknown;
}
int32_t _ClearAllFaultsW(const char16_t* host)
{
    ENTER("_ClearAllFaultsW", Narrow(host))
    return 0;
}

}  // extern "C"
