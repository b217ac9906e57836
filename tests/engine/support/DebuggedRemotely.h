// An engine to which remote debuggers can connect, and what they are told about its units. They debug only applications, so its settings need
// RTTarget.LaunchAppAtBoot.
#pragma once
#include "context/ContextApi.h"
#include "context/ContextHelpers.h"
#include "context/ContextImports.h"
#include "linker/graph/LinkIdentity.h"
#include "net/Locator.h"
#include "panels/connection/FPMsgInfo.h"
#include "panels/connection/RDListener.h"
#include "text/streams/InputBuf.h"
#include "types/core/variants/DataVersion.h"
#include "types/core/variants/JQDataReader.h"
#include <cstring>
#include <gtest/gtest.h>

// A unit as the engine describes it; clones are described without their file. The numbers are those by which the engine knows its parts.
struct DebuggedUnit {
    DebuggedUnit(const FPHeader& header, const std::string& data) : ref(header.serverRef)
    {
        constexpr size_t kShownName = 272, kNumbers = 580;
        const bool isClone = header.opCode == kFPSubKQIdentity;
        const size_t numbers = isClone ? 0 : kNumbers;
        std::memcpy(&execution, &data.at(numbers), sizeof execution);
        std::memcpy(&unit, &data.at(numbers + 4), sizeof unit);
        std::memcpy(&debugger, &data.at(numbers + 8), sizeof debugger);
        name = isClone ? NameIn(data.substr(12)) : data.substr(kShownName + 1, uint8_t(data.at(kShownName)));
    }

    std::string name;
    uint32_t ref, execution = 0, unit = 0, debugger = 0;

private:
    static std::string NameIn(const std::string& identity)
    {
        MgErr err = kNoErr;
        MemInputBuf buffer(reinterpret_cast<const uint8_t*>(identity.data()), uint32_t(identity.size()));
        JQDataReader reader(&buffer, gJQAPIVersion, GetMyComputerJQContext(), GetNonSwappingEndianizer(), 0);
        const LinkIdentity read = LinkIdentity::LinkIdentityUnflatten(&err, &reader, nullptr, GetMyComputerJQContext());
        EXPECT_EQ(err, kNoErr);
        return read.GetDelimitedName();
    }
};

template <class Engine> class DebuggedRemotely : public Engine {
protected:
    using Engine::Engine;

    void SetUp() override
    {
        Engine::SetUp();
        LetDebuggersCome();
    }
    void TearDown() override
    {
        gAppFacts.boundAppWantsRemoteDebug = false;
        Engine::TearDown();
    }

    void LetDebuggersCome()
    {
        gAppFacts.boundAppWantsRemoteDebug = true;
        JQContextRemoteDebugAppHelper* const helper = GetMyComputerJQContext()->RemoteDebug();
        helper->Init();
        ASSERT_EQ(helper->StartRemoteDebugProtocol(), kNoErr) << this->Lines();
    }

private:
    const Locator m_locator;  // debuggers find the engine by it
};
