#include "host/RTEmbEditor.h"
#include "external/ExtCode.h"
#include "external/Installed.h"
#include "host/HostUnits.h"
#include "components/IFrontPanelExec.h"
#include "text/strings/StringUtils.h"
#include <algorithm>

namespace {

struct Panel : IFrontPanelExec {
    MgErr QueueUpdate(DSHeader*, int32_t element, int32_t, UpdateKind) override { return m_updated.push_back(element), kNoErr; }
    std::vector<int32_t> m_updated;
};

class RTEmbEditorTest : public HostUnitTest {
protected:
    IEditor& m_editor = *GetRTEmbEditorInterface();
};

void* Number(int32_t number) { return reinterpret_cast<void*>(number); }

}  // namespace

TEST_F(RTEmbEditorTest, WhatMustBeCompiledCannotRun)
{
    m_unit->SetExecState(kKQIdle, true);
    EXPECT_EQ(m_editor.GetKQCompileNeeded(m_unit), 0);
    m_editor.SetKQCompileNeeded(m_unit, 0);
    EXPECT_TRUE(m_unit->m_execution.IsCompileBad());
    EXPECT_EQ(m_unit->m_execution.GetKQExecState() & (kKQRunning | kKQReserved | kKQActive | kKQIdle), 0u);
    m_unit->m_instrState = kKQNeedsTypes | kKQNeedsCompile;
    EXPECT_EQ(m_editor.GetKQCompileNeeded(m_unit), 1);
    EXPECT_EQ(m_editor.TypePropNeeded(m_unit), 1);
}

TEST_F(RTEmbEditorTest, ShowsValuesThatHaveChangedOrAll)
{
    const Provided<IFrontPanelExec, Panel> panel;
    UpdateQueue* const queue = std::exchange(Header()->updateQueue, nullptr);
    m_editor.FPHeapOpValueUpdate(m_unit, true);
    EXPECT_TRUE(panel.m_updated.empty());
    Header()->updateQueue = reinterpret_cast<UpdateQueue*>(1);
    m_editor.FPHeapOpValueUpdate(m_unit, false);
    EXPECT_TRUE(panel.m_updated.empty());
    DSFPStatus(Header(), DSFPElement(Header(), 1))->hasTransferData = 1;
    m_editor.FPHeapOpValueUpdate(m_unit, false);
    EXPECT_EQ(panel.m_updated, (std::vector<int32_t>{1}));
    m_editor.FPHeapOpValueUpdate(m_unit, true);
    EXPECT_EQ(int32_t(panel.m_updated.size()), 1 + Header()->fpElementCount);
    Header()->updateQueue = queue;
}

TEST_F(RTEmbEditorTest, NamesTheUnitThatStopped)
{
    struct Modifier : IKQErrorNotifyModifyString {
        void ModifyString(std::string*) override {}
        void ModifyString(PStr text) override { seen = StdStringFromPStr(text), text[0] = 0; }
        void Delete() override {}
        std::string seen;
    } modifier;
    m_editor.KQErrorNotify(m_unit, Space(), m_unit, 0, 43, &modifier);
    EXPECT_EQ(modifier.seen, "");
    m_lines.Take();
    m_editor.KQErrorNotify(m_unit, Space(), m_unit, 0, 7, &modifier);
    EXPECT_NE(modifier.seen.find("panel.kq"), std::string::npos);
    const std::vector<DebugLine> lines = m_lines.Take();  // other threads report, too
    EXPECT_EQ(std::ranges::count(lines, "Internal error 7 occurred. ", &DebugLine::text), 1) << testing::PrintToString(lines);
}

TEST_F(RTEmbEditorTest, PlugInsAreAskedOnceForTheirRoutine)
{
    struct {
        LStrHandle library, routine;
        uint8_t isInitialised;
        void* found;
    } data = {NewLStrFromStdString("plugin.out"), NewLStrFromStdString("FindNode"), 0, nullptr};
    auto* const space = reinterpret_cast<DSHeader*>(&data);
    const auto call = [&] { return PlugInDDOGenCodeCallBack(space, nullptr, Number(1), Number(2), Number(3), Number(4), 0, 8, Number(5), Number(6)); };
    EXPECT_EQ(InitExtCode(), kNoErr);
    EXPECT_EQ(call(), kNotFoundErr);
    EXPECT_EQ(call(), kNoErr);
    InstallModule("plugin.out");
    data.isInitialised = 0;
    const int32_t answer = call();
    EXPECT_EQ(answer % 1000, 21);
    EXPECT_EQ(call(), answer) << "the plug-in was asked for its routine again";
    DSDisposeHandle(data.library);
    DSDisposeHandle(data.routine);
}
