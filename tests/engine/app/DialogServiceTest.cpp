#include "app/events/DialogService.h"
#include "app/AppState.h"
#include "app/interfaces/JQMainImports.h"
#include "app/texts/ResourceService.h"
#include "components/IEditor.h"
#include "core/memory/MemoryManager.h"
#include "engine/support/StartedEngine.h"
#include "exec/dataspace/DSHeader.h"
#include "support/DebugLines.h"
#include "support/Places.h"
#include "support/PrefFile.h"
#include "text/strings/LString.h"
#include <filesystem>

namespace {

std::string Text(ConstPStr text) { return text ? std::string(text + 1, text + 1 + text[0]) : "none"; }

struct Host : IEditor {
    Host() { Component<IEditor>::Provide(this); }
    ~Host() { Component<IEditor>::Provide(nullptr); }
    int32_t OneButtonAlert(int32_t, ConstPStr text, ConstPStr button, int32_t, int32_t, ConstPStr) override
    {
        shown += Text(text) + "/" + Text(button) + ";";
        return 0;
    }
    int32_t TwoButtonAlert(int32_t, ConstPStr text, ConstPStr first, ConstPStr second, int32_t, int32_t, int32_t) override
    {
        shown += Text(text) + "/" + Text(first) + "/" + Text(second) + ";";
        return answer;
    }
    std::string shown;
    int32_t answer = 1;
};

RemoteDialogState gRemoteState;
RemoteDialogState ShowRemotely(const RemoteDialog& dialog)
{
    *dialog.pending = &gRemoteState;
    return gRemoteState;
}

class Dialogs : public StartedEngine {
protected:
    void SetUp() override
    {
        StartedEngine::SetUp();
        ASSERT_EQ(CToLHStr("Stop the pump?", &m_message), kNoErr);
        ASSERT_EQ(CToLHStr("Yes", &m_yes), kNoErr);
    }
    void TearDown() override
    {
        DSDisposeHandle(m_message);
        DSDisposeHandle(m_yes);
        gJQMainImports.showRemoteDialog = nullptr;
        GetJQResourceService()->Uninit();
        StartedEngine::TearDown();
    }
    template <class PB> PB Block()
    {
        PB pb{};
        pb.record = &m_record;
        return pb;
    }

    DebugLines m_lines;
    Host m_host;
    LStrHandle m_message = nullptr, m_yes = nullptr;
    ExecPostedProcRec m_record{OneButtonDialogEventProc, nullptr, 0, nullptr, nullptr, 0};
};

}  // namespace

TEST_F(Dialogs, AskTheHost)
{
    auto pb = Block<NButtonDialogPB>();
    pb.message = m_message;
    EXPECT_EQ(OneButtonDialogEventProc(&pb), 0);
    pb.first = m_yes;
    EXPECT_EQ(TwoButtonDialogEventProc(&pb), 0);  // nobody wants the answer
    uint8_t result = 7;
    pb.result = &result;
    EXPECT_EQ(TwoButtonDialogEventProc(&pb), 0);
    EXPECT_EQ(result, 1);
    m_host.answer = 0;
    EXPECT_EQ(TwoButtonDialogEventProc(&pb), 0);
    EXPECT_EQ(result, 0);
    result = 7;
    m_record.proc = nullptr;  // its run is over
    EXPECT_EQ(TwoButtonDialogEventProc(&pb), 0);
    EXPECT_EQ(result, 7);
    EXPECT_EQ(m_host.shown.find("Stop the pump?/none;Stop the pump?/Yes/none;"), 0u) << m_host.shown;
}

TEST_F(Dialogs, GoToWhoeverControlsThePanel)
{
    DSHeader header{};
    QElement clump{};
    clump.dataSpace = &header;
    header.unit = reinterpret_cast<Gexon*>(&header);
    auto pb = Block<NButtonDialogPB>();
    pb.clump = &clump;
    uint8_t result = 7;
    pb.result = &result;
    gJQMainImports.showRemoteDialog = ShowRemotely;
    gRemoteState = kDialogSent;
    EXPECT_EQ(TwoButtonDialogEventProc(&pb), 1);
    EXPECT_EQ(pb.pending, &gRemoteState);
    EXPECT_EQ(result, 7);
    gRemoteState = kDialogNotSent;
    EXPECT_EQ(TwoButtonDialogEventProc(&pb), 0);
    EXPECT_EQ(result, 0);
    EXPECT_EQ(m_host.shown, "");
}

TEST_F(Dialogs, OfTheEngineTakeTheirTextsFromItsFile)
{
    auto pb = Block<KnownNButtonDialogPB>();
    pb.parameter = 12;
    pb.result = 7;
    EXPECT_EQ(KnownNBDialogEventProc(&pb), 0);
    EXPECT_EQ(pb.result, 0);

    std::filesystem::create_directories(RootFolder() + "/c/fq-rt/system");
    std::filesystem::copy_file(ENGINE_TEXTS, RootFolder() + "/c/fq-rt/system/rtapp.rsc");
    ASSERT_EQ(GetJQResourceService()->Init(), kNoErr);
    EXPECT_EQ(KnownNBDialogEventProc(&pb), 0);
    EXPECT_EQ(pb.result, 1);
    EXPECT_EQ(m_host.shown, "This file holds 12 records of another type. Convert them?/Convert/none;");

    PutPrefs("[jqrt]\nsilentDatalogConvert=True\n");
    m_host.shown.clear();
    EXPECT_EQ(KnownNBDialogEventProc(&pb), 0);
    EXPECT_EQ(pb.result, 1);
    EXPECT_EQ(m_host.shown, "");

    pb.dialog = 1;
    pb.result = 7;
    EXPECT_EQ(KnownNBDialogEventProc(&pb), 0);
    EXPECT_EQ(pb.result, 7);
}
