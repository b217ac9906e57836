// Everything that compiled code needs to use the variables of FilePack.h.
#pragma once
#include "exec/dataspace/DSHeader.h"
#include "support/DebugLines.h"
#include "text/strings/StringUtils.h"
#include "types/core/DSTM.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/containers/TDArray.h"
#include "variables/Listing.h"
#include "variables/VariableComponent.h"
#include "variables/objects/FilePack.h"
#include "variables/objects/OpenRefnums.h"
#include <gmock/gmock.h>

namespace fq::variable::dynamic {

// Plays a program that uses variables, with the types of its data.
class WithFileVariables : public testing::Test {
    AlignedTypes m_types;  // has to be the first member

protected:
    WithFileVariables()
    {
        EXPECT_EQ(OccurrenceManagerService()->Init(), kNoErr);
        EXPECT_EQ(VariableComponentInit(), kNoErr);
        AddFeaturePack(new FilePack);
        dataSpace.typeMap = &m_typeMap;
        for (const TDR& type : {GetVoidTD(), GetiL(), GetfD(), GetVariableRefTD(), TDR(TDRArray(3, GetuW()))})
            EXPECT_EQ(m_typeMap.AddEntry(TypeMapEntry(type, 0)), kNoErr);
    }
    ~WithFileVariables() override
    {
        VariableComponentUninit();
        EXPECT_EQ(OccurrenceManagerService()->Uninit(), kNoErr);
    }
    enum TypeIndex : int32_t { kInteger = 1, kDouble, kRefnum, kOwn };

    // Makes a variable with a refnum, and returns it, so that the test can use it, too.
    SmartPtr<TestVariable> Add(uint32_t* refnum, const char* address = "fq.var.file:/level")
    {
        JQStatus status;
        SmartPtr<TestVariable> variable(new TestVariable(*createURL(std::string(address), status), fileVariableClassName));
        *refnum = gRefnumMap.Add(SmartPtr<IObject>(variable.get()));
        return variable;
    }

    DebugLines lines;
    DSHeader dataSpace{};
    JQStatus status;

private:
    DSTM m_typeMap;
};

// While this object exists, a machine can list only about twenty items.
struct SmallMachines {
    SmallMachines() { gMostListed = 12'000; }
    ~SmallMachines() { gMostListed = before; }
    static auto Most() { return testing::AllOf(testing::Ge(15), testing::Le(25)); }
    const size_t before = gMostListed;
};

// A text in the form that the engine's calls take.
class Text {
public:
    explicit Text(const std::string& text = "") : m_text(text.empty() ? nullptr : NewLStrFromStdString(text)) {}
    ~Text() { DSDisposeHandle(m_text); }
    Text(const Text&) = delete;
    Text& operator=(const Text&) = delete;
    operator LStrHandle() const { return m_text; }
    LStrHandle* Slot() { return &m_text; }
    std::string Get() const { return StdStringFromLStr(m_text); }

private:
    LStrHandle m_text;
};

}  // namespace fq::variable::dynamic
