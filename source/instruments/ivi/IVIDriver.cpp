/*
 * Loads IVI drivers and calls their functions for attributes. LoadIVIDriver splits the packed
 * names and makes either an InstrumentDriver, whose functions carry the driver's prefix, or an
 * EngineDriver, which uses "ivi.dll" and the functions that the program named. Both get a table of
 * function pointers through Load and own the library from then on. IVIGetEntry loads a driver on
 * first use and keeps it with its session, so that later calls find it.
 */
#include "instruments/ivi/IVIDriver.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/threads/ThEvent.h"
#include "external/DeviceCalls.h"
#include "external/ExtFuncName.h"
#include "external/ModuleEntries.h"
#include "instruments/visa/VisaCalls.h"
#include "types/core/descriptors/TDTypeCode.h"
#include <algorithm>
#include <cstring>

using IVIBoolean = uint16_t;  // the size that drivers use; programs use one byte

IVIDriver::~IVIDriver() { UnloadExternalLib(m_library); }

int32_t IVIDriver::GetSpecificSession(uint32_t, uint32_t*) const { return kVisaInvalidObject; }

namespace {

struct IVICall {
    const DeviceCall call;
    const OutsideCall scope;
};

}  // namespace

// Calls one function of a driver. A function that the library lacks is null here and gives
// kResourceNotFoundErr without isOfDriver, so callers can pass optional entries untested, and the
// code isn't taken for one of the driver's.
template <class... Params, class... Args> static IVIStatus CallDriver(int32_t (*function)(Params...), Args... args)
{
    if (!function)
        return {kResourceNotFoundErr};
    CallThWaitHook();  // the driver may talk to the instrument
    const IVICall scope;
    return {function(args...), true};
}

// Reads in two steps: the first call returns the size with its final 0, the second fills a buffer
// of that size. For "abc" the first gives 4, and strnlen then finds 3 characters. An error in
// either step leaves the length at 0.
IVIStatus IVIDriver::GetText(const IVIPlace& place, LStrHandle* value) const
{
    IVIStatus status = ReadText(place, 0, nullptr);
    std::string text;
    if (status.code > 1) {
        text.resize(size_t(status.code));
        status = ReadText(place, status.code, text.data());
    } else if (status.code == 1) {
        // Size 1 is just the final 0. The code is cleared, or callers would take it for a warning.
        status = {};
    }
    // The limit keeps the search inside the buffer if the driver wrote no final 0.
    const size_t length = status.code < 0 ? 0 : strnlen(text.data(), text.size());
    const MgErr err = LStrFromPtr(value, int32_t(length), text.data());
    return err && !status.code ? IVIStatus{err} : status;
}

// -- An instrument's driver

namespace {

template <class Value> using Getter = int32_t (*)(uint32_t session, const char* channel, uint32_t attribute, Value* value);
template <class Value> using Setter = int32_t (*)(uint32_t session, const char* channel, uint32_t attribute, Value value);

// BindModule fills these pointers by offset. Only function pointers may be members, each with its
// row in kEntries. Optional ones may be null.
struct DriverEntries {
    Setter<IVIBoolean> setBoolean;
    Setter<const char*> setString;
    Setter<double> setReal64;
    Setter<int32_t> setInt32;
    Setter<int64_t> setInt64;
    Getter<IVIBoolean> getBoolean;
    int32_t (*getString)(uint32_t session, const char* channel, uint32_t attribute, int32_t size, char* text);
    Getter<double> getReal64;
    Getter<int32_t> getInt32;
    Getter<int64_t> getInt64;
    int32_t (*reset)(uint32_t session, const char* channel, uint32_t attribute);
    int32_t (*getError)(uint32_t session, int32_t* code, int32_t size, char* text);
    int32_t (*getErrorInfo)(uint32_t session, int32_t* primary, int32_t* secondary, char* elaboration);
    int32_t (*errorMessage)(uint32_t session, int32_t code, char* text);
    int32_t (*getSpecificSession)(uint32_t session, uint32_t* specific);
};
constexpr ModuleEntry kEntries[] = {  // the driver's prefix precedes each name
    {offsetof(DriverEntries, setBoolean), "_SetAttributeViBoolean"},
    {offsetof(DriverEntries, setString), "_SetAttributeViString"},
    {offsetof(DriverEntries, setReal64), "_SetAttributeViReal64"},
    {offsetof(DriverEntries, setInt32), "_SetAttributeViInt32"},
    {offsetof(DriverEntries, setInt64), "_SetAttributeViInt64", kOptionalEntry},
    {offsetof(DriverEntries, getBoolean), "_GetAttributeViBoolean"},
    {offsetof(DriverEntries, getString), "_GetAttributeViString"},
    {offsetof(DriverEntries, getReal64), "_GetAttributeViReal64"},
    {offsetof(DriverEntries, getInt32), "_GetAttributeViInt32"},
    {offsetof(DriverEntries, getInt64), "_GetAttributeViInt64", kOptionalEntry},
    {offsetof(DriverEntries, reset), "_ResetAttribute", kOptionalEntry},
    {offsetof(DriverEntries, getError), "_GetError", kOptionalEntry},
    {offsetof(DriverEntries, getErrorInfo), "_GetErrorInfo", kOptionalEntry},
    {offsetof(DriverEntries, errorMessage), "_error_message", kOptionalEntry},
    {offsetof(DriverEntries, getSpecificSession), "_GetSpecificDriverCHandle", kOptionalEntry},
};
// Fails to compile if a member is added without its row; Load also derives the number of rows from
// the size of this struct.
static_assert(sizeof(DriverEntries) == std::size(kEntries) * sizeof(void*));

// Copies bytes, so `value` needn't be aligned for its type.
template <class Value> Value Read(const void* value)
{
    Value read;
    std::memcpy(&read, value, sizeof read);
    return read;
}

class InstrumentDriver final : public IVIDriver {
public:
    InstrumentDriver(ExtLib_t* library, const DriverEntries& entries) : IVIDriver(library), m_entries(entries) {}

    IVIStatus Get(const IVIPlace& place, IVITypeCode typeCode, void* value) const override
    {
        switch (typeCode) {
        case kTCInt32: return CallAt(place, m_entries.getInt32, static_cast<int32_t*>(value));
        case kTCInt64: return CallAt(place, m_entries.getInt64, static_cast<int64_t*>(value));
        case kTCFloat64: return CallAt(place, m_entries.getReal64, static_cast<double*>(value));
        case kTCBoolean: {
            // The driver writes two bytes, but the program's Boolean has one; a direct write would
            // overwrite the byte behind it. If the function is missing or writes nothing, the
            // program gets false.
            IVIBoolean isTrue = 0;
            const IVIStatus status = CallAt(place, m_entries.getBoolean, &isTrue);
            *static_cast<uint8_t*>(value) = isTrue != 0;
            return status;
        }
        default: break;
        }
        DBG_REPORT(kDWarn, "IVIGetAttribute: Invalid dataType");
        return {kArgErr};
    }
    IVIStatus Set(const IVIPlace& place, IVITypeCode typeCode, const void* value) const override
    {
        switch (typeCode) {
        case kTCInt32: return CallAt(place, m_entries.setInt32, Read<int32_t>(value));
        case kTCInt64: return CallAt(place, m_entries.setInt64, Read<int64_t>(value));
        case kTCFloat64: return CallAt(place, m_entries.setReal64, Read<double>(value));
        // Any byte but 0 counts as true and is passed as 1, such as 255.
        case kTCBoolean: return CallAt(place, m_entries.setBoolean, IVIBoolean(Read<uint8_t>(value) != 0));
        default: break;
        }
        DBG_REPORT(kDWarn, "IVISetAttribute: Invalid dataType");
        return {kArgErr};
    }
    IVIStatus SetText(const IVIPlace& place, const char* value) const override { return CallAt(place, m_entries.setString, value); }
    IVIStatus Reset(const IVIPlace& place) const override { return CallAt(place, m_entries.reset); }
    int32_t GetSpecificSession(uint32_t session, uint32_t* specific) const override
    {
        return m_entries.getSpecificSession ? CallDriver(m_entries.getSpecificSession, session, specific).code : int32_t(kVisaInvalidObject);
    }
    // LoadInstrument rejects drivers for which this is false. Explain relies on that: without
    // getError it calls the other two functions with no test.
    bool CanExplain() const { return m_entries.getError || (m_entries.getErrorInfo && m_entries.errorMessage); }
    std::string Explain(uint32_t session, int32_t status) const override
    {
        // Describe and DescribeInPieces call the functions directly, not through CallDriver, so
        // the scope is opened here for all their calls.
        const IVICall scope;
        return m_entries.getError ? Describe(session, status) : DescribeInPieces(session, status);
    }

protected:
    IVIStatus ReadText(const IVIPlace& place, int32_t size, OrNull<char*> text) const override { return CallAt(place, m_entries.getString,
        size, text); }

private:
    template <class Function, class... Args> static IVIStatus CallAt(const IVIPlace& place, Function function, Args... args)
    {
        return CallDriver(function, place.session, place.channel, place.attribute, args...);
    }

    // Asks for the size first, then for the text. The driver may replace `status` in the first
    // call, and the second call passes on the result. An error, or a warning from the second call,
    // gives an empty text; size 0 gives just the marker. c_str() drops everything from the first 0
    // on.
    std::string Describe(uint32_t session, int32_t status) const
    {
        const int32_t size = m_entries.getError(session, &status, 0, nullptr);
        std::string text(size_t(std::max(size, 0)), '\0');
        if (size < 0 || (size && m_entries.getError(session, &status, size, text.data())))
            return {};
        return size ? " <ERR>\n" + std::string(text.c_str()) : " <ERR>";
    }
    // The driver may replace `status` with its primary code, which Message then translates. The
    // result is ignored: if nothing is written, `status` keeps the caller's code and the zeroed
    // variables add no text.
    std::string DescribeInPieces(uint32_t session, int32_t status) const
    {
        int32_t secondary = 0;
        char elaboration[kTextSize] = {};
        (void)m_entries.getErrorInfo(session, &status, &secondary, elaboration);
        std::string text = " <ERR>\n" + Message(session, status);
        if (secondary)
            text += "\n\n" + Message(session, secondary);
        return *elaboration ? text + "\n\n" + elaboration : text;
    }
    std::string Message(uint32_t session, int32_t code) const
    {
        char text[kTextSize] = {};
        (void)m_entries.errorMessage(session, code, text);
        return text;
    }

    static constexpr size_t kTextSize = 1024;
    const DriverEntries m_entries;
};

// -- The library behind all drivers

struct EngineEntries {
    int32_t (*get)(uint32_t session, const char* channel, uint32_t attribute, uint32_t options, void* value);
    int32_t (*set)(uint32_t session, const char* channel, uint32_t attribute, uint32_t options, ...);
    int32_t (*getString)(uint32_t session, const char* channel, uint32_t attribute, uint32_t options, int32_t size, char* text);
    int32_t (*clearErrorInfo)(uint32_t session);
};

class EngineDriver final : public IVIDriver {
public:
    EngineDriver(ExtLib_t* library, const EngineEntries& entries) : IVIDriver(library), m_entries(entries) {}

    IVIStatus Get(const IVIPlace& place, IVITypeCode typeCode, void* value) const override
    {
        if (typeCode != kTCBoolean)
            return Call(place, m_entries.get, value);
        IVIBoolean isTrue = 0;
        const IVIStatus status = Call(place, m_entries.get, static_cast<void*>(&isTrue));
        *static_cast<uint8_t*>(value) = isTrue != 0;
        return status;
    }
    IVIStatus Set(const IVIPlace& place, IVITypeCode typeCode, const void* value) const override
    {
        // The variable argument must have the width that the named function reads, so eight-byte
        // types are passed as they are. Booleans go as int32_t, because smaller integers are
        // widened to int in variable arguments anyway.
        switch (typeCode) {
        case kTCFloat64: return SetTo(place, Read<double>(value));
        case kTCInt64: return SetTo(place, Read<int64_t>(value));
        case kTCBoolean: return SetTo(place, int32_t(Read<uint8_t>(value) != 0));
        default: return SetTo(place, Read<int32_t>(value));
        }
    }
    IVIStatus SetText(const IVIPlace& place, const char* value) const override { return SetTo(place, value); }
    IVIStatus Reset(const IVIPlace&) const override
    {
        DBG_REPORT(kDWarn, "don't support old style???");
        return {};
    }

protected:
    IVIStatus ReadText(const IVIPlace& place, int32_t size, OrNull<char*> text) const override { return Call(place, m_entries.getString,
        size, text); }

private:
    static constexpr uint32_t kOptions = 1;

    template <class Function, class... Args> IVIStatus Call(const IVIPlace& place, Function function, Args... args) const
    {
        return Cleared(place, CallDriver(function, place.session, place.channel, place.attribute, kOptions, args...));
    }
    // Sets an attribute. The value is passed as a variable argument, as the library expects: otherwise it would look for a double in the
    // wrong place.
    template <class Value> IVIStatus SetTo(const IVIPlace& place, Value value) const
    {
        // CallDriver only accepts functions with fixed parameters, so its test for null, the wait
        // hook and the scope are repeated here.
        if (!m_entries.set)
            return {kResourceNotFoundErr};
        CallThWaitHook();
        const IVICall scope;
        return Cleared(place, {m_entries.set(place.session, place.channel, place.attribute, kOptions, value), true});
    }
    IVIStatus Cleared(const IVIPlace& place, IVIStatus status) const
    {
        if (status.code < 0)
            (void)m_entries.clearErrorInfo(place.session);  // no caller reads the library's explanation
        return status;
    }

    const EngineEntries m_entries;
};

// -- Loading

template <class Driver, class Entries> MgErr Load(const std::string& library, const ModuleEntry* rows, IVIDriverPtr* driver)
{
    Entries entries;
    ExtLib_t* module = nullptr;
    // `rows` needs exactly one row per pointer in Entries, since their number comes from its size.
    if (const MgErr err = BindModule(library.c_str(), OpenModuleAnywhere, rows, sizeof entries / sizeof(void*), &entries, &module))
        return err;
    // Once the driver exists, its destructor unloads the module. If making it throws, nothing owns
    // the module yet and it is unloaded below.
    const MgErr err = CodeOf([&] { *driver = std::make_shared<Driver>(module, entries); });
    if (err)
        UnloadExternalLib(module);
    return err;
}

MgErr LoadEngine(const std::string& library, const char* get, const char* set, IVIDriverPtr* driver)
{
    // An empty name means that the caller doesn't need that function. It becomes optional, and a
    // later Get or Set gives kResourceNotFoundErr if it is missing.
    const auto need = [](const char* name) { return *name ? kNeededEntry : kOptionalEntry; };
    const ModuleEntry rows[] = {{offsetof(EngineEntries, get), get, need(get)},
                                {offsetof(EngineEntries, set), set, need(set)},
                                {offsetof(EngineEntries, getString), "Ivi_GetAttributeViString"},
                                {offsetof(EngineEntries, clearErrorInfo), "Ivi_ClearErrorInfo"}};
    return Load<EngineDriver, EngineEntries>(library, rows, driver);
}

MgErr LoadInstrument(const std::string& library, const std::string& prefix, IVIDriverPtr* driver)
{
    // Holds the names as long as `rows` points to them. With the prefix "abc", the entry
    // "_GetError" becomes "abc_GetError".
    std::string names[std::size(kEntries)];
    ModuleEntry rows[std::size(kEntries)];
    for (size_t i = 0; i < std::size(rows); i++) {
        names[i] = prefix + kEntries[i].name;
        rows[i] = {kEntries[i].member, names[i].c_str(), kEntries[i].need};
    }
    // A driver that turns out to be unusable is released with this variable, which unloads the
    // library again; *driver changes only on success.
    IVIDriverPtr loaded;
    if (const MgErr err = Load<InstrumentDriver, DriverEntries>(library, rows, &loaded))
        return err;
    if (!static_cast<const InstrumentDriver&>(*loaded).CanExplain())
        return kResourceNotFoundErr;
    *driver = std::move(loaded);
    return kNoErr;
}

}  // namespace

MgErr LoadIVIDriver(const char* names, IVIDriverPtr* driver)
{
    constexpr size_t kLongestPrefix = 230, kLongestLibrary = 255;
    if (!names)
        return kArgErr;
    const DeviceCall scope;  // the library's start-up code may look for instruments
    return CodeOf([&]() -> MgErr {
        const std::string prefix = names, library = names + prefix.size() + 1;
        if (prefix.size() > kLongestPrefix || library.size() > kLongestLibrary)
            return kArgErr;
        const std::string file = ReplaceWildcard(library);
        if (library != "ivi.dll")
            return LoadInstrument(file, prefix, driver);
        // For "p", "ivi.dll", "get" and "set", the library begins at byte 2, the get function at 1
        // + 7 + 2 = 10 and the set function at 10 + 3 + 1 = 14. `names` must hold all four texts
        // here, while for other libraries only the first two are read.
        const char* const get = names + prefix.size() + library.size() + 2;
        return LoadEngine(file, get, get + std::strlen(get) + 1, driver);
    });
}

int32_t IVIGetEntry(const RefObject* refnum, IVISessionIndex index, const char* names, IVISesnRecord::Entry* entry)
{
    if (!IVIFindEntry(refnum, index, entry))
        return kVisaInvalidObject;
    if (entry->driver)
        return kNoErr;
    // No lock is taken for loading, so two threads may load the driver at once. IVIKeepDriver
    // keeps the first; the other thread goes on with the one in its own `entry`.
    if (const MgErr err = LoadIVIDriver(names, &entry->driver))
        return err;
    IVIKeepDriver(refnum, index, *entry);
    return kNoErr;
}
