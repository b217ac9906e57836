/*
 * Checks how the right to use a unit passes between elements through acquire, release and cancel.
 * The record keeps one holder and lets others wait; a waiting element becomes ready when it gets
 * the right, cancels, or the unit becomes unavailable. NextReady shows which elements were made
 * ready, and in which order.
 */
#include "exec/systems/UnitAccess.h"
#include "exec/systems/ExecObserver.h"
#include "support/DebugLines.h"
#include "support/ReadyElements.h"
#include <gtest/gtest.h>

namespace {

struct UnitAccessRights : testing::Test, ReadyElements {
    ~UnitAccessRights() { DisposeUnitAccessRecord(record); }

    UnitAccessRec* record = NewDefaultUnitAccessRecord();
};

}  // namespace

TEST_F(UnitAccessRights, GoFromElementToElement)
{
    EXPECT_EQ(UnitAccess(record, &a, kUnitAccessAcquire), kUnitAccessGranted);
    // Asking again doesn't add up: the single release below is enough to pass the right on.
    EXPECT_EQ(UnitAccess(record, &a, kUnitAccessAcquire), kUnitAccessGranted);
    EXPECT_EQ(UnitAccess(record, &b, kUnitAccessAcquire), kUnitAccessQueued);
    EXPECT_EQ(UnitAccess(record, &b, kUnitAccessRelease), kUnitAccessRefused);
    EXPECT_EQ(NextReady(), nullptr);

    // A release answers kUnitAccessRefused even when it works. The right goes straight to b, whose
    // own request after it wakes is then granted.
    EXPECT_EQ(UnitAccess(record, &a, kUnitAccessRelease), kUnitAccessRefused);
    EXPECT_EQ(record->holder, &b);
    EXPECT_EQ(NextReady(), &b);
    EXPECT_EQ(UnitAccess(record, &b, kUnitAccessAcquire), kUnitAccessGranted);
}

TEST_F(UnitAccessRights, AWaitCanBeCancelled)
{
    (void)UnitAccess(record, &a, kUnitAccessAcquire);
    EXPECT_EQ(UnitAccess(record, &b, kUnitAccessCancel), kUnitAccessRefused);
    (void)UnitAccess(record, &b, kUnitAccessAcquire);
    EXPECT_EQ(UnitAccess(record, &b, kUnitAccessCancel), kUnitAccessCancelled);
    // The cancelled element is made ready too, or it would wait on for a right that it no longer
    // wants.
    EXPECT_EQ(NextReady(), &b);
    EXPECT_EQ(UnitAccess(record, &a, kUnitAccessRelease), kUnitAccessRefused);
    EXPECT_EQ(record->holder, nullptr);
}

TEST_F(UnitAccessRights, NobodyGetsWhatIsNotAvailable)
{
    for (QElement* clump : {&a, &b, &c})
        (void)UnitAccess(record, clump, kUnitAccessAcquire);
    SetUnitAccessAvailable(record, false);
    EXPECT_EQ(NextReady(), &b);
    EXPECT_EQ(NextReady(), &c);
    EXPECT_EQ(UnitAccess(record, &b, kUnitAccessAcquire), kUnitAccessRefused);
    SetUnitAccessAvailable(record, true);
    // Granted although a never released its right: being unavailable in between has ended it.
    EXPECT_EQ(UnitAccess(record, &b, kUnitAccessAcquire), kUnitAccessGranted);
}

TEST_F(UnitAccessRights, WhatIsNoRecordIsReportedAndRefused)
{
    EXPECT_EQ(NewUnitAccessRecord(19), nullptr);
    UnitAccessRec other{MakeQuadChar("oops"), 1, nullptr, nullptr, nullptr};
    DebugLines lines;
    EXPECT_EQ(UnitAccess(&other, &a, kUnitAccessAcquire), kUnitAccessRefused);
    EXPECT_EQ(UnitAccess(nullptr, &a, kUnitAccessAcquire), kUnitAccessRefused);
    // Here the record is valid and only the function is unknown, which is refused and reported as
    // well.
    EXPECT_EQ(UnitAccess(record, &a, UnitAccessFn(9)), kUnitAccessRefused);
    auto reported = lines.Take();
    ASSERT_EQ(reported.size(), 3u);
    EXPECT_NE(reported[0].text.find("(oops)"), std::string::npos) << reported[0].text;
}
