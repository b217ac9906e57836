/*
 * Flattens and unflattens an image number through a separately loaded image library, and checks
 * what the engine's helper returns when that library has no image functions. Install puts a test
 * module in the library's place before it is loaded; from then on the tests work through
 * gVisionHelper, and the destructor unloads the library again.
 */
#include "objects/sessions/ImageLibrary.h"
#include "core/memory/MemoryManager.h"
#include "external/Installed.h"
#include "objects/StartedClasses.h"
#include "types/core/variants/FlexData.h"

namespace {
struct ImageLibrary : testing::Test {
    ~ImageLibrary() { UnloadImageLibrary(); }
    void Install(const char* module)
    {
        InstallModule(module);
        std::filesystem::rename(RootFolder() + "/c/fq-rt/system/" + module, RootFolder() + "/c/fq-rt/system/fqimgsvc.dll");
        LoadImageLibrary();
    }
    static MgErr Flatten(uint32_t image, CFQLBlobNoDispose* blob)
    {
        return JqVariantFlattenHelper(blob, gVisionHelper->GetImageTD(), &image, kFlexType | kFlexData);
    }
    StartedClasses classes;
};
}  // namespace

TEST_F(ImageLibrary, SendsAndReceivesImages)
{
    Install("images.out");
    CFQLBlobNoDispose blob;
    ASSERT_EQ(Flatten(3, &blob), kNoErr);
    const std::string packet(static_cast<const char*>(blob.GetReadPtr()), blob.GetSize());
    DSDisposePtr(blob.GetWritePtr());
    // Image 3 becomes three bytes of value 3, with their count in front and a zero byte behind.
    // That makes 4 + 2 + 4 + 3 + 1 = 14 bytes, the number in the first byte. The length is passed
    // because the text contains zeros.
    EXPECT_EQ(packet, std::string("\x0E\0\0\0\x06\x09\x03\0\0\0\3\3\3\0", 14));

    uint32_t image = 0;
    void* datum = &image;
    TDR type;
    const auto* const bytes = reinterpret_cast<const uint8_t*>(packet.data());
    ASSERT_EQ(UnFlattenFromKQFlexData(&type, &datum, {bytes, int32_t(packet.size())}, kFlexReadAll, nullptr), kNoErr);
    EXPECT_EQ(image, 3u);
    EXPECT_EQ(type, gVisionHelper->GetImageTD());

    CFQLBlobNoDispose refused;
    EXPECT_NE(Flatten(101, &refused), kNoErr);
}

TEST_F(ImageLibrary, IsNotNeeded)
{
    Install("state.out");  // a library without images
    EXPECT_TRUE(gVisionHelper->GetImageTD().IsUserDefinedTagFlattenRef());
    std::string bytes;
    uint32_t image = 1;
    EXPECT_EQ(gVisionHelper->FlattenImage(&image, &bytes), MgErr(0x8BBB0066));
    EXPECT_EQ(gVisionHelper->UnFlattenImage("\1", 1, &image), MgErr(0x8BBB0066));
}
