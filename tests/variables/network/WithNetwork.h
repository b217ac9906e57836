// Programs that use network variables, with a stand-in for the real module.
#pragma once
#include "variables/StandIn.h"
#include "variables/network/PubSubLibrary.h"
#include "variables/objects/TagCalls.h"
#include "variables/objects/TagOpen.h"
#include "variables/objects/VariableCallbacks.h"
#include "variables/objects/WithFileVariables.h"
#include <algorithm>
#include <chrono>
#include <thread>

namespace fq::variable::dynamic {

// Opens, reads and writes variables by the exported routines and keeps the arguments that the
// callbacks take by address as members. WithSettings is the first base, so it is set up before
// WithFileVariables and torn down after it.
class WithoutModules : WithSettings, public WithFileVariables {
protected:
    WithoutModules() { EXPECT_EQ(InitExtCode(), kNoErr); }

    // Opens a variable like the object manager. Returns 0 if that fails, with the reason in *err.
    uint32_t Open(const char* address, const char* className = "VariableObject", MgErr* err = nullptr)
    {
        const Text given(address);
        const LStrHandle text = given;
        Text leaf, resolved;
        uint32_t refnum = 0;
        int32_t isProxied = 0;
        MgErr result = fq_variable_dynamic_TagLeafClassForTag(&text, Text(className), nullptr, leaf.Slot(), resolved.Slot(), &isProxied);
        // If the class and the address can't be resolved, nothing is opened and the refnum stays
        // 0.
        if (!result)
            result = fq_variable_dynamic_VariableObject_TagOpen(nullptr, leaf, resolved, &refnum, nullptr);
        // A caller that passes err checks the result itself. Without err, a failure fails the test
        // and names the address.
        if (err)
            *err = result;
        else
            EXPECT_EQ(result, kNoErr) << address;
        lastClass = leaf.Get();
        return refnum;
    }
    MgErr Write(uint32_t refnum, const void* data, int32_t type = kDouble, bool explicitOnly = false)
    {
        // Cleared so that a value left by an earlier call can't be taken for the result of this
        // one.
        isError = 0;
        return SharedVariableDynamicWriteCallback(explicitOnly, kWriteVariable, &refnum, &dataSpace, type, 0, data, &occurrence, &timeout, &isError);
    }
    MgErr Read(uint32_t refnum, void* data, int32_t type = kDouble, ATime128* time = nullptr)
    {
        isError = 0;
        return SharedVariableDynamicReadCallback(0, kReadVariable, &refnum, &dataSpace, type, 0, time != nullptr, data, time, &occurrence, &timeout, &isError);
    }
    static std::string Get(uint32_t refnum, int32_t tag)
    {
        Text text;
        EXPECT_EQ(fq_variable_dynamic_VariableObject_TagGet(refnum, tag, text.Slot()), kNoErr);
        return text.Get();
    }
    // Puts a space after each text so that CountOf can count them. A text that contains a space
    // would count twice. The list is read even when an error is expected.
    static std::string GetTexts(uint32_t refnum, int32_t tag, MgErr err = kNoErr)
    {
        LStrArrayHandle texts = nullptr;
        std::string all;
        EXPECT_EQ(fq_variable_dynamic_VariableObject_TagGet(refnum, tag, &texts), err);
        for (int32_t i = 0; texts && i < (*texts)->count; i++)
            all += StdStringFromLStr((*texts)->elements[i]) + " ";
        EXPECT_EQ(LStrArrayResize(&texts, 0), kNoErr);
        DSDisposeHandle(texts);
        return all;
    }
    static size_t CountOf(const std::string& texts) { return size_t(std::ranges::count(texts, ' ')); }
    // Polls up to 3000 times with pauses of 10 ms, so it gives up after about 30 s. The condition
    // is evaluated once more at the end, so it has to stay true once it has come true.
    template <class Condition> static bool ComesTrue(Condition condition)
    {
        for (int i = 0; i < 3000 && !condition(); i++)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        return condition();
    }

    std::string lastClass;
    // These don't start at 0, so a test can see whether a call has set them to 0.
    uint32_t occurrence = 7;
    int32_t timeout = 7, isError = 0;
};

class WithNetwork : public WithoutModules {
protected:
    WithNetwork()
    {
        // The module has to be in place before the library is asked for.
        InstallModule("fqtagjq.out");
        EXPECT_TRUE(GetPubSubLibrary());
    }
    template <class... Args> static void Tell(const char* routine, Args... args) { TellModule("fqtagjq.out", routine, args...); }
    static std::string Calls()
    {
        char text[1000];
        // Tell passes its arguments on with the types deduced for them, so the cast decides that
        // the routine gets a size of 32 bits.
        Tell("TaggerCalls", text, uint32_t(sizeof text));
        return text;
    }
};

}  // namespace fq::variable::dynamic
