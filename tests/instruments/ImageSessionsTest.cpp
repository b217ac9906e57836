/*
 * Checks the registry that ties image sessions to refnums and passes attributes on to their
 * driver. The fixture installs a driver module and starts the registry. Open registers a session
 * and returns its cookie, by which the other calls find it. The driver's functions are looked up
 * by name when attributes are used, and those found stay in use for later calls.
 */
#include "instruments/ImageSessions.h"
#include "external/ExtCode.h"
#include "external/Installed.h"
#include "objects/IsARefnum.h"
#include "support/DebugLines.h"
#include "support/Texts.h"
#include "types/kinds/refnums/RefnumKinds.h"
#include <gtest/gtest.h>

namespace {

class ImageSessions : public testing::Test {
protected:
    ImageSessions()
    {
        InstallModule("camera.out");
        EXPECT_EQ(InitExtCode(), kNoErr);
        EXPECT_EQ(OculRegistryInit(), kNoErr);
    }
    ~ImageSessions() override { OculRegistryUninit(); }
    static uint32_t Open(uint32_t session)
    {
        uint32_t cookie = 0;
        EXPECT_EQ(OculRegisterNewSesn(PText("camera"), 0, session, &cookie), kNoErr);
        return cookie;
    }

    DebugLines m_lines;
};

}  // namespace

// The names are separated by zeros: the second is the driver's module, the third its function for
// reading and the fourth the one for writing. The literal's own zero ends the last name.
static constexpr char kCamera[] = "images\0camera.out\0CameraGet\0CameraSet";

TEST_F(ImageSessions, HaveRefnums)
{
    uint32_t cookie = 0, session = 5;
    // Session number 0 is refused, and so is a null pointer for the cookie.
    EXPECT_EQ(OculRegisterNewSesn(PText("none"), 0, 0, &cookie), kArgErr);
    EXPECT_EQ(OculRegisterNewSesn(PText("none"), 0, 7, nullptr), kArgErr);
    EXPECT_EQ(OculReturnIDs(&cookie, &session), kNoErr);
    EXPECT_EQ(session, 5u) << "without a refnum the session must stay unchanged";
    const uint32_t first = Open(7), second = Open(8);
    EXPECT_EQ(OculReturnIDs(&second, &session), kNoErr);
    EXPECT_EQ(session, 8u);
    // Unregistering gives back the session number, and the cookie is refused from then on.
    EXPECT_EQ(OculUnRegisterSesn(&first, &session), kNoErr);
    EXPECT_EQ(session, 7u);
    EXPECT_EQ(OculUnRegisterSesn(&first, &session), kArgErr);
    EXPECT_EQ(OculReturnIDs(&first, &session), kArgErr);
    EXPECT_TRUE(CallIsARefnumFunction(kRefOcul, nullptr, int32_t(second), 0));
    EXPECT_FALSE(CallIsARefnumFunction(kRefOcul, nullptr, 0, 0));
}

TEST_F(ImageSessions, HaveTheirDriversAttributes)
{
    const uint32_t cookie = Open(7);
    uint32_t value = 30;
    EXPECT_EQ(OculSetAttribute(cookie, kCamera, 2, &value), kNoErr);
    EXPECT_EQ(OculGetAttribute(cookie, "\0nowhere.out\0\0", 2, &value), kNoErr) << "the driver is known already, so its name must not matter";
    // 37 is the 30 set above plus the session number 7.
    EXPECT_EQ(value, 37u);
    EXPECT_EQ(OculGetAttribute(cookie, kCamera, 9, &value), -5);
    EXPECT_EQ(OculUnRegisterSesn(&cookie, &value), kNoErr);
    EXPECT_EQ(OculGetAttribute(cookie, kCamera, 2, &value), kArgErr);
}

TEST_F(ImageSessions, AskForTheirDriverUntilItIsThere)
{
    const uint32_t cookie = Open(7);
    uint32_t value = 1;
    // A failed search must not be remembered as final, since the last calls of this test succeed.
    // A missing module and a missing function give different errors.
    EXPECT_EQ(OculGetAttribute(cookie, "\0nowhere.out\0CameraGet\0CameraSet", 0, &value), kNotFoundErr);
    // Names must be found in the driver itself: the engine also has a function of this name.
    EXPECT_EQ(OculSetAttribute(cookie, "\0camera.out\0CameraGet\0OculSetAttribute", 0, &value), kResourceNotFoundErr);
    EXPECT_EQ(OculGetAttribute(cookie, "\0camera.out\0CameraTake\0CameraSet", 0, &value), kResourceNotFoundErr);
    // The call before failed for CameraTake but had found CameraSet, which is used here without
    // any valid name.
    EXPECT_EQ(OculSetAttribute(cookie, "\0nowhere.out\0\0", 0, &value), kNoErr) << "the functions found earlier must remain in use";
    EXPECT_EQ(OculGetAttribute(cookie, kCamera, 0, &value), kNoErr);
    // 8 is the 1 set above plus the session number 7, so the failed calls left value alone.
    EXPECT_EQ(value, 8u);
}
