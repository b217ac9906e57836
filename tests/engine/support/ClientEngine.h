// An engine that calls other engines over the network; the test is its main loop.
#pragma once
#include "engine/support/RunningEngine.h"
#include "remotecall/client/OpenApp.h"
#include "remotecall/client/ProxyApp.h"
#include "server/members/Members.h"
#include "text/strings/StringUtils.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"

// Starts requests to another engine and turns their later answers into plain return values. A
// request that returns kInProgressErr hands out an async record. Await ties that record to an
// Answer, and RunUntil then keeps the engine working until the callback has set hasCome. Open,
// AskForUnit and Read do all of this themselves, while Start and StartRead leave the waiting to
// the caller. An application reference comes first, since units are asked for through it and
// properties are read through either kind of reference. TearDown compares the reference jars with
// what SetUp found, so a test has to close whatever it opens.
class ClientEngine : public RunningEngine {
protected:
    explicit ClientEngine(const std::string& settings = "") : RunningEngine(settings) {}

    void SetUp() override
    {
        RunningEngine::SetUp();
        m_refs = gAppRefJar.Size();
    }
    // Expects that everything that was opened has been closed.
    void TearDown() override
    {
        // Connections end only while the engine runs, so the jars are counted after the last one
        // has gone.
        RunUntil([] { return !TSConnectionCount(); });
        EXPECT_EQ(gAppRefJar.Size(), m_refs);
        EXPECT_EQ(gKQRefJar.Size(), 0);
        EXPECT_EQ(AsyncRef::M_refJar.Size(), 0);
        RunningEngine::TearDown();
    }

    // The answer to a request, which arrives later.
    template <class Ref> struct Answer {
        bool hasCome = false;
        MgErr err = kNoErr;
        uint32_t ref = 0;

        // The record keeps the address of this Answer, so the Answer must neither move nor go out
        // of scope before hasCome is set. Call this before the engine runs again, or the answer
        // may pass unnoticed.
        void Await(Ref* async)
        {
            async->uDat = this;
            async->cbak = [](auto* answered, void* self) {
                auto* const answer = static_cast<Answer*>(self);
                answer->hasCome = true;
                answer->err = answered->err;
                // Records for applications carry aRef and those for units vRef. For a record with
                // neither, such as that of a property read, ref stays as it is.
                if constexpr (requires { answered->aRef; })
                    answer->ref = answered->aRef;
                if constexpr (requires { answered->vRef; })
                    answer->ref = answered->vRef;
            };
        }
    };

    // With any result but kInProgressErr no callback is set, so hasCome stays false and waiting
    // for it would not end.
    MgErr Start(Answer<GetAppAsyncRef>* answer, uint32_t port, int32_t timeoutMs = 30000, JQContext* context = GetMyComputerJQContext())
    {
        GetAppAsyncRef* async = nullptr;
        // The address is a Pascal string: octal 011 is 9, the length of 127.0.0.1. An octal escape
        // ends after three digits, so the 1 that follows belongs to the text.
        const MgErr err = NewAppRefObjByTCP(context, reinterpret_cast<ConstPStr>("\011127.0.0.1"), uint16_t(port), timeoutMs, &answer->ref, nullptr, &async);
        if (err == kInProgressErr)
            answer->Await(async);
        return err;
    }
    uint32_t Open(uint32_t port, JQContext* context = GetMyComputerJQContext())
    {
        Answer<GetAppAsyncRef> answer;
        EXPECT_EQ(Start(&answer, port, 30000, context), kInProgressErr);
        RunUntil([&] { return answer.hasCome; });
        EXPECT_EQ(answer.err, kNoErr);
        return answer.ref;
    }

    // If a type is given, the unit may be called through the reference.
    Answer<GetKQAsyncRef> AskForUnit(uint32_t app, const char* name, const TDR& type)
    {
        Answer<GetKQAsyncRef> answer;
        GetKQAsyncRef* async = nullptr;
        const PathRef path(name, PathRef::kStringUnix);
        EXPECT_EQ(KQRefGetByPath(app, &path, {.type = type, .options = kKQRefTrusted | kKQRefClonesHere}, &answer.ref, &async), kInProgressErr);
        answer.Await(async);
        // The path and the answer are locals that the request may still use, so the function
        // returns only after the answer has come.
        RunUntil([&] { return answer.hasCome; });
        return answer;
    }
    // `err` is the answer that the test expects, so refusals can be tested as well.
    uint32_t OpenUnit(uint32_t app, const char* name, const TDR& type, MgErr err = kNoErr)
    {
        const Answer<GetKQAsyncRef> answer = AskForUnit(app, name, type);
        EXPECT_EQ(answer.err, err);
        return answer.ref;
    }
    // `entry` and `value` must exist until the answer has arrived.
    static MgErr StartRead(uint32_t ref, int32_t classId, uint32_t property, void* value, JQObjParamRec* entry, PropAsyncRefBase** async)
    {
        // The single entry goes out as a vector of length one, and the outcome holds the async
        // record if the read goes on.
        VectorOutcome outcome;
        InitObjParamRec(entry, property, value, true, classId);
        const MgErr err = classId == kClassApplication ? JQAppRefAttrVector(ref, {{entry, 1}}, &outcome) : KQRefAttrVector(ref, {{entry, 1}}, &outcome);
        *async = outcome.async;
        return err;
    }
    MgErr Read(uint32_t ref, int32_t classId, uint32_t property, void* value)
    {
        Answer<PropAsyncRefBase> answer;
        PropAsyncRefBase* async = nullptr;
        JQObjParamRec entry;
        const MgErr err = StartRead(ref, classId, property, value, &entry, &async);
        // A read that is finished at once, well or badly, has no answer to wait for.
        if (err != kInProgressErr)
            return err;
        answer.Await(async);
        RunUntil([&] { return answer.hasCome; });
        return answer.err;
    }
    std::string ReadText(uint32_t ref, int32_t classId, uint32_t property)
    {
        AutoDSHandle<LStrHandle> text;
        EXPECT_EQ(Read(ref, classId, property, text.Slot()), kNoErr);
        return StdStringFromLStr(text);
    }

    enum ElsewhereTerminal : int32_t { kMachine, kPort, kFile, kRounds, kTotal, kName, kError, kStage };
    Gexon* LoadElsewhere(int32_t port, const char* path, JQContext* context = GetMyComputerJQContext())
    {
        MgErr err = kNoErr;
        Gexon* const unit = LoadUnitFile("elsewhere.kq", context, &err);
        EXPECT_EQ(err, kNoErr) << Lines();
        AutoDSHandle<LStrHandle> machine, file;
        // The errors are joined bit by bit, so the result is zero only if both texts were made.
        EXPECT_EQ(CToLHStr("127.0.0.1", machine.Slot()) | CToLHStr(path, file.Slot()), kNoErr);
        Set(unit, kMachine, machine.Get());
        Set(unit, kPort, port);
        Set(unit, kFile, file.Get());
        return unit;
    }
    void ExpectGoodRun(Gexon* unit)
    {
        RunToEnd(unit);
        EXPECT_EQ(Get(unit, kError), 0) << "at stage " << Get(unit, kStage) << Lines();
        EXPECT_EQ(Get(unit, kTotal), 306);
        const AutoDSHandle<LStrHandle> name(Get<LStrHandle>(unit, kName));
        EXPECT_EQ(StdStringFromLStr(name), "sum.kq");
    }

    static constexpr uint32_t kUnitName = 500, kUnitsRef = 554, kUnitsApp = 623, kAppName = 122;

private:
    uint32_t m_refs = 0;
};
