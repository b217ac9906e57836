/*
 * Checks that the guard restores the flags it saved, and no others, when its scope ends, and that
 * saving twice brings a warning.
 */
#include "loading/AutoLoadStateFlag.h"
#include "support/DebugLines.h"
#include <gtest/gtest.h>

TEST(AutoLoadStateFlag, GivesBackWhatItSaved)
{
    LoadState load(LinkIdentity(), LoadStateFlags(LoadStateFlags::kNoDialog | LoadStateFlags::kNoProg));
    {
        AutoLoadStateFlag guard(&load);
        guard.Save(LoadStateFlags(LoadStateFlags::kNoDialog | LoadStateFlags::kPrint));
        load.flags = LoadStateFlags(LoadStateFlags::kPrint | LoadStateFlags::kNoWarnings);
        DebugLines lines;
        guard.Save(LoadStateFlags(LoadStateFlags::kPrint));
        EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "misuse of AutoFlag"}}));
    }
    // kNoDialog was saved as set and kPrint as clear, so both return to that. kNoProg and
    // kNoWarnings weren't saved and keep their changes.
    EXPECT_EQ(load.flags, LoadStateFlags(LoadStateFlags::kNoDialog | LoadStateFlags::kNoWarnings));
}
