/*
 * Checks the stack that DbgInfoBreadCrumb objects form through their construction and destruction.
 * A crumb is listed from its constructor to its destructor, and DumpAll writes the list newest
 * first, or nothing at all if it is empty. The tests compare that dump as text and collect the
 * warnings about a wrong order or a wrong thread with DebugLines.
 */
#include "diagnostics/BreadCrumbs.h"
#include "core/memory/AutoDeletor.h"
#include "files/paths/PathFunctions.h"
#include "support/DebugLines.h"
#include "support/EngineThread.h"
#include "support/Texts.h"
#include "text/strings/StringOutput.h"
#include <memory>

namespace {

class Crumb : public DbgInfoBreadCrumb {
public:
    explicit Crumb(const char* label, ConstPath path = nullptr, const char* text = nullptr)
        : m_label(label), m_path(path), m_text(text)
    {
    }
    void Dump(StringOutput* output) const override { DumpField(output, m_path, m_text, m_label); }

private:
    const char* m_label;
    ConstPath m_path;
    const char* m_text;
};

std::string DumpText()
{
    LStrOutput output;
    DbgInfoBreadCrumb::DumpAll(&output);
    LStrHandle text = output.GetText();
    return std::string((*text)->str, (*text)->str + (*text)->cnt);
}

TEST(DbgInfoBreadCrumb, IsDumpedNewestFirst)
{
    ASSERT_EQ(PathManager_Service::Instance()->Init(), kNoErr);
    PathRef path("/c/main.kq", PathRef::kStringUnix);
    EXPECT_EQ(DumpText(), "");
    Crumb loading("Loading", &path);
    {
        Crumb linking("Linking", nullptr, "by name");
        Crumb idle("Idle");
        // A crumb with a label alone begins with "#   ", one with a text or a path with "#** ".
        // The text stands in parentheses, the path in quotation marks.
        EXPECT_EQ(DumpText(), "*** Dumping Bread Crumb Stack ***\n#   Idle\n#** Linking: (by name)\n#** Loading: \"/c/main.kq\"\n"
                          "*** End Dump ***\n");
    }
    EXPECT_EQ(DumpText(), "*** Dumping Bread Crumb Stack ***\n#** Loading: \"/c/main.kq\"\n*** End Dump ***\n");
}

TEST(DbgInfoBreadCrumb, IsForgottenWhenItGoesInTheWrongOrder)
{
    DebugLines lines;
    auto first = std::make_unique<Crumb>("first"), second = std::make_unique<Crumb>("second");
    // The older crumb goes first, which breaks the order of the stack. One warning follows, and
    // the dump is empty although second still exists; its own end then gives one more line.
    first.reset();
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "DbgInfoBreadCrumbs deallocating out of order"}}));
    EXPECT_EQ(DumpText(), "");
    second.reset();
    EXPECT_EQ(lines.Take().size(), 1u);
}

TEST(DbgInfoBreadCrumb, BelongsToTheStartUpThread)
{
    DebugLines lines;
    EngineThread([] {
        Crumb stray("stray");
        EXPECT_EQ(DumpText(), "");
    }).Join();
    EXPECT_EQ(lines.Take().at(0), (DebugLine{kDWarnInternal, "DbgInfoBreadCrumbs should be allocated only in the UI thread."}));
}

}  // namespace
