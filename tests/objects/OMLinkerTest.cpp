/*
 * Checks that the two link functions of the linker interface do no work: each returns 1043 and
 * leaves exactly one debug line. A manager can still be created, and the caller has to release it.
 */
#include "objects/OMLinker.h"
#include "support/DebugLines.h"
#include <gtest/gtest.h>

TEST(OMLinker, RefusesWithOneReportEach)
{
    DebugLines lines;
    OMLinkerMgr* manager = GetOMLinkerInterface()->CreateOMJQObjLinkerMgr();
    EXPECT_EQ(GetOMLinkerInterface()->OMLinkerAddLinkRef(manager, nullptr, nullptr), 1043);
    EXPECT_EQ(GetOMLinkerInterface()->OMLinkerLinkRefNeedsUpdate(manager, nullptr), 1043);
    manager->Release();
    const std::vector<DebugLine> expected = {
        {3, "OMLinkerAddLinkRef : This function should never be called in this version of Quormex."},
        {3, "OMLinkerLinkRefNeedsUpdate : This function should never be called in this version of Quormex."}};
    EXPECT_EQ(lines.Take(), expected);
}
