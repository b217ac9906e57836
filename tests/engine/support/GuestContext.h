// A context beside the engine's own, which the test closes.
#pragma once
#include "context/ContextApi.h"
#include "support/Texts.h"
#include <gtest/gtest.h>

inline JQContext* OpenGuestContext()
{
    MgErr err = kNoErr;
    JQContext* const context = OpenJQContextUnder(nullptr, PText("Guest"), kPlainContext, kContextOpen, false, nullptr, 1, &err);
    EXPECT_EQ(err, kNoErr);
    return context;
}
