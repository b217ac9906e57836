/*
 * Checks that the service keeps its jar: Init after Uninit must leave the same one in
 * gAutoRefnumJar, and 5 is no cookie.
 */
#include "app/interfaces/OleService.h"
#include <gtest/gtest.h>

TEST(OleService, KeepsOneJar)
{
    IServiceObject* const service = GetOleService();
    EXPECT_STREQ(service->GetName(), "Ole");
    EXPECT_EQ(service->Init(), kNoErr);
    const MCJar jar = gAutoRefnumJar.GetJar();
    EXPECT_TRUE(jar);
    EXPECT_EQ(service->Uninit(), kNoErr);
    EXPECT_EQ(service->Init(), kNoErr);
    EXPECT_EQ(gAutoRefnumJar.GetJar(), jar);
    EXPECT_FALSE(gAutoRefnumJar.IsACookie(5));
}
