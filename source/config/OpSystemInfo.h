// Describes the operating system of this machine. Any thread may call.
#pragma once
#include <cstdint>
#include <string>
#include <utility>

// The values are indexes into the names in GetOSCodeName, so a new system goes at the end both
// here and there; one in the middle would shift the names after it.
enum JQAppOSTarget : int32_t {
    kOSInvalid, kOSMac, kOSWin31, kOSWin32, kOSSolaris1, kOSSolaris2, kOSHPUX, kOSPowerMAX, kOSLinux, kOSIrix,
    kOSRhapsody, kOSBeOS, kOSAIX, kOSOSF1, kOSVxWorks, kOSPharLap, kOSCarbon, kOSRTX, kOSWin64, kOSLinux64,
};
const char* GetOSCodeName(JQAppOSTarget os);  // "<unknown value>" for an unknown number

struct OpSystemFeatureFlags {
    uint64_t bits = 0;
    static const OpSystemFeatureFlags kNone, kFirstBit, k64Bit, kIsNTOS;
    bool operator==(const OpSystemFeatureFlags&) const = default;
};
// Defined outside the struct, because a constexpr member of the struct's own type needs the type
// to be complete. k64Bit and kFirstBit are the same bit.
inline constexpr OpSystemFeatureFlags OpSystemFeatureFlags::kNone{0}, OpSystemFeatureFlags::kFirstBit{1},
    OpSystemFeatureFlags::k64Bit{1}, OpSystemFeatureFlags::kIsNTOS{0x10000};

class OpSystemInfo {
public:
    virtual ~OpSystemInfo() = default;
    virtual JQAppOSTarget OS() const = 0;
    virtual const std::string& Name() const = 0;
    virtual const std::string& DetailedName() const = 0;
    virtual const std::string& VersionStr() const = 0;
    virtual const std::string& BuildNumberStr() const = 0;
    virtual uint32_t Major() const = 0;
    virtual uint32_t Minor() const = 0;
    virtual uint32_t Bugfix() const = 0;
    virtual uint16_t ServicePackMajor() const = 0;
    virtual uint16_t ServicePackMinor() const = 0;
    virtual OpSystemFeatureFlags Features() const = 0;
};

// An operating system of which only the name and the version's text are known.
class NamedOpSystemInfo : public OpSystemInfo {
public:
    // Takes the strings by value and moves them in, so the object owns the texts that its methods
    // return by reference.
    NamedOpSystemInfo(JQAppOSTarget os, std::string name, std::string version)
        : m_os(os), m_name(std::move(name)), m_version(std::move(version))
    {
    }
    JQAppOSTarget OS() const override { return m_os; }
    const std::string& Name() const override { return m_name; }
    // Refers to a member, since a reference to a temporary string would dangle.
    const std::string& DetailedName() const override { return m_empty; }
    const std::string& VersionStr() const override { return m_version; }
    const std::string& BuildNumberStr() const override { return m_empty; }
    // 0 means unknown here; the numbers aren't parsed from VersionStr().
    uint32_t Major() const override { return 0; }
    uint32_t Minor() const override { return 0; }
    uint32_t Bugfix() const override { return 0; }
    uint16_t ServicePackMajor() const override { return 0; }
    uint16_t ServicePackMinor() const override { return 0; }
    OpSystemFeatureFlags Features() const override { return OpSystemFeatureFlags::kNone; }

private:
    // Nothing changes after construction, so threads can share the object without a lock.
    const JQAppOSTarget m_os;
    const std::string m_name, m_version, m_empty;
};

// The first call builds the object, which C++ guards against concurrent calls, and later calls
// return the same one. The caller must not delete it.
const OpSystemInfo* GetDefOpSystemInfo();  // for this machine
