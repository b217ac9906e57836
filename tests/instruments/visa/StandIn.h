// Installs the stand-in for the site's VISA library (modules/visa32.c) where the engine looks for the real one.
#pragma once
#include "core/threads/ThEvent.h"
#include "external/ExtCode.h"
#include "external/Installed.h"
#include "instruments/visa/VisaOpening.h"
#include "instruments/visa/VisaReferences.h"
#include "objects/StartedClasses.h"
#include "support/DebugLines.h"
#include "support/Texts.h"
#include "types/kinds/refnums/TDSessionRefnums.h"
#include <gtest/gtest.h>

class StandIn {
public:
    StandIn()
    {
        InstallModule("visa32.out");
        EXPECT_EQ(InitExtCode(), kNoErr);
        EXPECT_EQ(LoadExternalLib("visa32.out", &m_module), kNoErr);
    }
    ~StandIn() { UnloadExternalLib(m_module); }
    StandIn(const StandIn&) = delete;

    int OpenObjects() const { return Function<int()>("StandInOpen")(); }
    int Reads() const { return Function<int()>("StandInReads")(); }  // reads that have begun and not ended
    std::string TakeLog() const { return Function<const char*()>("StandInLog")(); }
    template <class Signature> Signature* Function(const char* name) const
    {
        return reinterpret_cast<Signature*>(FindExternalFunc(name, m_module));
    }

private:
    ExtLib_t* m_module = nullptr;
};

// Lets a test replace functions in gVisaLib, to play other libraries. The stand-in's own functions are kept in `standIn` meanwhile.
class OtherCalls {
public:
    OtherCalls()
    {
        EXPECT_EQ(VisaNeedRM(), kNoErr);  // otherwise the first use would load the library and overwrite the test's functions
        standIn = gVisaLib;
    }
    ~OtherCalls() { gVisaLib = standIn; }
    OtherCalls(const OtherCalls&) = delete;

    static inline VisaCalls standIn;
};

// Runs the engine's VISA layer, and nothing above it.
class VisaTest : public testing::Test {
protected:
    VisaTest()
    {
        EXPECT_EQ(VisaMgrInit(), kNoErr);
        m_types.AddEntry(TypeMapEntry(TDRVisaRefnum("Instr"), 0)) == kNoErr ? void() : throw std::bad_alloc();
    }
    ~VisaTest() override
    {
        VisaMgrUninit();
        EXPECT_EQ(m_standIn.OpenObjects(), 0);
    }

    RefObject* Refnum(std::string_view name) const
    {
        RefObject* refnum = nullptr;
        EXPECT_EQ(RefObjFindOrCreate(*LText(name).h, &refnum, TDRVisaRefnum("Instr"), kTakesLock, nullptr, nullptr), kNoErr);
        return refnum;
    }
    int32_t Open(RefObject* refnum, RefObject** out, int32_t duplicate = 0) const { return VisaOpen(refnum, 0, 0, &m_types, 0, out, duplicate); }
    RefObject* Opened(std::string_view name) const
    {
        RefObject* refnum = nullptr;
        EXPECT_EQ(Open(Refnum(name), &refnum), kNoErr);
        return refnum;
    }

    const StartedClasses m_classes;
    const StandIn m_standIn;
    DebugLines m_lines;
    DSTM m_types;
};
