// A unit with its debugger, for tests that play execution and the main loop.
#pragma once
#include "debugger/KQDebugger.h"
#include "debugger/NodeEvents.h"
#include "support/DebuggedKQ.h"
#include "units/Gexon.h"
#include "units/KQFactory.h"

class DebuggedUnit : public IExecKQ {
public:
    DebuggedUnit() : m_gexon(CreateKQOfKind(kStandardKQ, LinkIdentity::LinkIdentityOrEmptyPath(::QualifiedName("Unit"), nullptr, nullptr), nullptr))
    {
        EXPECT_EQ(fq::jq::remoteobject::RegisterDbgMethods(), kNoErr);
        // The members are built by now, so whoever asks for IExecKQ from here on can get the
        // header and the debugger.
        Component<IExecKQ>::Provide(this);
        header = m_unit.Start();
        header->unit = m_gexon.get();
        clump = &header->clumps[0];
        InitSingleNodeExecRecord();
    }
    ~DebuggedUnit()
    {
        UninitKQDebuggerSupport();
        // m_unit is destroyed after this body, so by then its header has to point to its own unit
        // again and not to m_gexon.
        header->unit = m_unit.Unit();
        Component<IExecKQ>::Provide(nullptr);
    }

    bool IsValidKQ(const Gexon*) override { return true; }
    DSHeader* GetDSHeader(Gexon*) override { return header; }
    IDebugger* GetDebugger(Gexon*) override { return &debugger; }
    bool IsCloneKQ(const Gexon*) override { return isClone; }

private:
    std::unique_ptr<Gexon> m_gexon;
    DebuggedKQ m_unit;

public:
    DSHeader* header = nullptr;
    QElement* clump = nullptr;
    bool isClone = false;
    // Declared after m_gexon, whose pointer it takes, so it is built later and destroyed earlier.
    KQDebugger debugger{m_gexon.get(), nullptr, true};
};
