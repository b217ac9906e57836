#include "instruments/gpib/GPIBStrings.h"
#include "instruments/gpib/GPIBBoards.h"
#include <algorithm>
#include <atomic>
#include <charconv>
#include <iterator>
#include <optional>
#include <string_view>

constexpr uint32_t kLastGPIBAddress = 30, kMeansNone = 31;

namespace {

class TextScan {
public:
    explicit TextScan(OrNull<LStrHandle> text)
        : m_at(text ? reinterpret_cast<const char*>((*text)->str) : nullptr), m_end(m_at + (text ? std::max((*text)->cnt, 0) : 0))
    {
    }
    const char* At() const { return m_at; }
    uint32_t Left() const { return uint32_t(m_end - m_at); }
    bool AtEnd() const { return m_at == m_end; }
    bool AtDigit() const { return !AtEnd() && *m_at >= '0' && *m_at <= '9'; }
    bool Take(char c) { return !AtEnd() && *m_at == c && ++m_at; }
    std::optional<uint8_t> TakeByte() { return AtEnd() ? std::nullopt : std::optional(uint8_t(*m_at++)); }
    void Skip(uint32_t count) { m_at += count; }
    void SkipBlanks()
    {
        while (Take(' ') || Take('\t')) {
        }
    }
    // Reads a number. Numbers that are too large become the largest one.
    std::optional<uint32_t> TakeNumber()
    {
        uint32_t number = UINT32_MAX;
        const char* const begin = m_at;
        m_at = std::from_chars(m_at, m_end, number).ptr;
        return m_at == begin ? std::nullopt : std::optional(number);
    }

private:
    const char* m_at;
    const char* m_end;
};

}  // namespace

static uint16_t BusAddress(uint32_t primary, std::optional<uint32_t> secondary)
{
    return uint16_t(primary | (secondary ? (*secondary + 96) << 8 : 0));
}

// -- Devices

static uint32_t ReadDevice(TextScan& text, std::optional<uint32_t> primary, uint16_t* address)
{
    uint32_t error = kNoErr;
    if (primary > kLastGPIBAddress) {
        error = primary == kMeansNone ? uint32_t(kNoErr) : kGPIBAddressErr;
        primary.reset();
    }
    std::optional<uint32_t> secondary;
    if (text.Take('+') && (secondary = text.TakeNumber()) > kLastGPIBAddress) {
        error = kGPIBAddressErr;
        primary.reset();
    }
    if (primary)
        *address = BusAddress(*primary, secondary);
    return text.AtEnd() ? error : kGPIBAddressErr;
}

static uint32_t ReadAddress(TextScan text, uint32_t* board, uint16_t* address)
{
    if (text.AtEnd())
        return kNoErr;
    const std::optional<uint32_t> first = text.TakeNumber();
    if (!first)
        return kGPIBAddressErr;
    if (!text.Take(':'))
        return ReadDevice(text, first, address);
    if (*first >= gMaxGPIBUnits)
        return kGPIBAddressErr;
    *board = *first;
    return ReadDevice(text, text.TakeNumber(), address);
}

void ParseAddressString(OrNull<LStrHandle> text, uint32_t* board, uint16_t* address, uint32_t* error) noexcept
{
    *board = 0;
    *address = kNoGPIBAddress;
    *error = ReadAddress(TextScan(text), board, address);
}

int32_t MakeAddress(uint32_t primary, uint32_t secondary, uint16_t* address) noexcept
{
    const bool isDevice = primary <= kLastGPIBAddress, hasSecondary = secondary <= kLastGPIBAddress;
    *address = isDevice ? BusAddress(primary, hasSecondary ? std::optional(secondary) : std::nullopt) : kNoGPIBAddress;
    const bool isSound = isDevice ? secondary <= kMeansNone : primary == kMeansNone && secondary == kMeansNone;
    return isSound ? kNoErr : int32_t(kGPIBCommandErr);
}

// -- Orders to boards

namespace {

enum MiscOperand { kNothing, kFlag, kBytes, kOneByte, kByteAndDevice, kDevice, kMaybeDevice, kDeviceIfDigit };

struct MiscResult {
    uint16_t address = kNoGPIBAddress;
    uint32_t value = 0;
    std::string_view data;
};

}  // namespace

static constexpr struct {
    std::string_view name;
    MiscOperand operand;
} gMiscNames[] = {  // ORDER GPIB
    {"cac", kFlag},        {"cmd", kBytes},         {"dma", kFlag},   {"gts", kFlag},          {"ist", kFlag},    {"llo", kNothing},
    {"loc", kMaybeDevice}, {"off", kDeviceIfDigit}, {"pct", kDevice}, {"ppc", kByteAndDevice}, {"ppu", kNothing}, {"rpp", kNothing},
    {"rsc", kFlag},        {"rsv", kOneByte},       {"sic", kNothing}, {"sre", kFlag},
};
static_assert(std::size(gMiscNames) == kNoMiscCommand);

static bool ReadDeviceOfCommand(TextScan& text, uint16_t* address)
{
    text.SkipBlanks();
    const std::optional<uint32_t> primary = text.TakeNumber();
    const std::optional<uint32_t> secondary = primary && text.Take('+') ? text.TakeNumber() : std::nullopt;
    if (!primary || primary > kLastGPIBAddress || secondary > kLastGPIBAddress)
        return false;
    *address = BusAddress(*primary, secondary);
    return true;
}

static bool ReadFlag(TextScan& text, uint32_t* value)
{
    text.SkipBlanks();
    *value = text.Take('1');
    return *value || text.Take('0');
}

static bool ReadByte(TextScan& text, uint32_t* value)
{
    const std::optional<uint8_t> byte = text.Take(' ') ? text.TakeByte() : std::nullopt;
    *value = byte.value_or(0);
    return byte.has_value();
}

static bool ReadOperand(MiscOperand operand, TextScan& text, MiscResult* result)
{
    switch (operand) {
    case kNothing:
        return true;
    case kFlag:
        return ReadFlag(text, &result->value);
    case kBytes:
        if (!text.Take(' '))
            return false;
        result->data = {text.At(), text.Left()};
        return true;
    case kOneByte:
        return ReadByte(text, &result->value);
    case kByteAndDevice:
        return ReadByte(text, &result->value) && ReadDeviceOfCommand(text, &result->address);
    case kDevice:
        return ReadDeviceOfCommand(text, &result->address);
    case kMaybeDevice:
        text.SkipBlanks();
        return text.AtEnd() || ReadDeviceOfCommand(text, &result->address);
    case kDeviceIfDigit:
        text.SkipBlanks();
        return !text.AtDigit() || ReadDeviceOfCommand(text, &result->address);
    }
    return false;
}

static uint32_t ReadBoard(TextScan& text, uint32_t* board)
{
    const std::optional<uint32_t> number = text.TakeNumber();
    if (!number || text.AtEnd())
        return kNoErr;  // a number without a command is ignored
    if (!text.Take(':') || *number >= gMaxGPIBUnits)
        return kGPIBBoardErr;
    *board = *number;
    return kNoErr;
}

static uint32_t ReadCommand(TextScan& text, MiscCommand* command, MiscResult* result)
{
    constexpr uint32_t kNameLength = 3;
    text.SkipBlanks();
    if (text.Left() < kNameLength)
        return kGPIBCommandErr;
    const auto found = std::ranges::find(gMiscNames, std::string_view(text.At(), kNameLength), [](const auto& entry) { return entry.name; });
    *command = MiscCommand(uint32_t(found - gMiscNames));
    text.Skip(kNameLength);
    return *command != kNoMiscCommand && ReadOperand(found->operand, text, result) ? uint32_t(kNoErr) : kGPIBCommandErr;
}

void ParseMiscString(OrNull<LStrHandle> text, uint32_t* board, MiscCommand* command, uint16_t* address, uint32_t* value, const uint8_t** data,
                     uint32_t* dataLength, uint32_t* error) noexcept
{
    TextScan scan(text);
    MiscResult result;
    *board = 0;
    *command = kNoMiscCommand;
    scan.SkipBlanks();
    *error = ReadBoard(scan, board);
    if (!*error)
        *error = ReadCommand(scan, command, &result);
    *address = result.address;
    *value = result.value;
    *data = reinterpret_cast<const uint8_t*>(result.data.data());
    *dataLength = uint32_t(result.data.size());
}

// -- Time-outs

// The time-out of each code that boards use, in milliseconds; 0 for those below one millisecond.
static constexpr uint32_t gTimeOutBoundaries[] = {0, 0, 0, 0, 0, 1, 3, 10, 30, 100, 300, 1000, 3000, 10000, 30000, 100000, 300000, 1000000};
static constinit std::atomic<int16_t> g4482tmoSelect = 13;

static int16_t TimeoutCode(uint32_t milliseconds)
{
    const auto found = std::ranges::lower_bound(gTimeOutBoundaries, milliseconds);
    return int16_t(std::min(found, std::end(gTimeOutBoundaries) - 1) - gTimeOutBoundaries);
}

uint32_t SetGPIBTimeout(uint32_t timeoutMsOrAsk) noexcept
{
    constexpr uint32_t kOnlyAsk = 0xFFFFFFFF;
    return gTimeOutBoundaries[timeoutMsOrAsk == kOnlyAsk ? g4482tmoSelect.load() : g4482tmoSelect.exchange(TimeoutCode(timeoutMsOrAsk))];
}
