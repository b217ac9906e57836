#include "app/AppInfo.h"
#include "engine/support/StartedEngine.h"
#include "platform/FileSystem.h"
#include <bit>
#include <fstream>

namespace {
struct AppFile : StartedEngine {
    static PathRef Write(const std::string& content)
    {
        PathRef path(PathRef::kAbsolute);
        path.Append("c");
        path.Append("app");
        std::ofstream(RootFolder() + "/c/app", std::ios::binary) << content;
        return path;
    }
};
}  // namespace

TEST_F(AppFile, EndsWithATrailer)
{
    using std::string_literals::operator""s;
    const struct {
        std::string content;
        MgErr err;
    } cases[] = {
        {"program APPB\0\0\0\4\0\0\0\1\0\0\0\0"s, kNoErr},
        {"program APPB\0\0\0\5\0\0\0\0\0\0\0\0"s, 101},
        {"program without any trailer", 101},
        {"short", kArgErr},
    };
    for (const auto& c : cases) {
        AppFilesTrailer trailer{};
        const PathRef path = Write(c.content);
        EXPECT_EQ(ReadAppFilesInfo(&trailer, &path), c.err) << c.content;
        EXPECT_TRUE(c.err || trailer.flags == 1);
    }
}

TEST_F(AppFile, NamesItsYear) { EXPECT_STREQ(JQMGAppInterfaceGet()->GetAppVersYearBasedStr(), "2010"); }
