#include "objects/sessions/ImageLibrary.h"
#include "core/JQExcept.h"
#include "external/ModuleEntries.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/descriptors/StaticTD.h"
#include "types/core/variants/FlexData.h"
#include "types/kinds/refnums/TDSessionRefnums.h"

static constexpr char kLibrary[] = "fqimgsvc.dll", kImageClass[] = "OCULImage";
static constexpr MgErr kNoImageLibraryErr = MgErr(0x8BBB0066);

// Builds the type of images, which is recognised by its tag.
static TDR BuildImageTD()
{
    TDWUserDefinedTagFlattenRefnum refnum(kImageClass, kImageClass);
    TDWUserDefinedTag tag(GetGenClassTagTD().CloneOrCheckOut());
    const bool built = !tag.SetTagClass(kImageClass) && !refnum.SetTagTD(tag.CheckIn());
    return built ? refnum.CheckIn() : TDR();
}

namespace {

class VisionHelper final : public IVisionHelper {
public:
    void Load();
    void Unload();

    const TDR& GetImageTD() override
    {
        static constinit StaticTDHolder typeContainer;
        return StaticTD(typeContainer, BuildImageTD);
    }
    MgErr FlattenImage(const void* datum, std::string* bytes) override;
    MgErr UnFlattenImage(const void* bytes, int32_t size, void* datum) override
    {
        return m_unflatten ? m_unflatten(datum, bytes, uint32_t(size)) : NoLibrary();
    }

private:
    MgErr NoLibrary() const
    {
        if (m_isMissing)
            ReportMissingModule(kLibrary);
        return kNoImageLibraryErr;
    }

    ExtLib_t* m_library = nullptr;
    bool m_isMissing = false;
    // Without a buffer, m_flatten only returns the size.
    MgErr (*m_flatten)(const void* image, void* buffer, uint32_t* size) = nullptr;
    MgErr (*m_unflatten)(void* image, const void* buffer, uint32_t size) = nullptr;
};

void VisionHelper::Load()
{
    if (m_library)
        return;
    const MgErr err = LoadExternalLib(kLibrary, &m_library);
    m_isMissing = IsModuleMissing(err);
    if (err)
        return;
    m_flatten = reinterpret_cast<decltype(m_flatten)>(FindExternalFunc("Priv_FlattenImage", m_library));
    m_unflatten = reinterpret_cast<decltype(m_unflatten)>(FindExternalFunc("Priv_UnflattenImage", m_library));
    if (!m_flatten || !m_unflatten)
        Unload();
}

void VisionHelper::Unload()
{
    m_flatten = nullptr;
    m_unflatten = nullptr;
    UnloadExternalLib(std::exchange(m_library, nullptr));
}

MgErr VisionHelper::FlattenImage(const void* datum, std::string* bytes)
{
    if (!m_flatten)
        return NoLibrary();
    uint32_t size = 0;
    if (const MgErr err = m_flatten(datum, nullptr, &size))
        return err;
    if (const MgErr err = CodeOf([&] { return bytes->resize(size), kNoErr; }))
        return err;
    const MgErr err = m_flatten(datum, bytes->data(), &size);
    if (!err && size < bytes->size())
        bytes->resize(size);
    return err;
}

}  // namespace

static constinit VisionHelper gImages;

void LoadImageLibrary()
{
    gImages.Load();
    SetVisionHelper(&gImages);
}

void UnloadImageLibrary()
{
    SetVisionHelper(nullptr);
    gImages.Unload();
}
