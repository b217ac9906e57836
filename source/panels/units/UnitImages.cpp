#include "panels/units/UnitImages.h"
#include "context/ContextImports.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "core/memory/MemoryWatch.h"
#include "files/resources/ResFile.h"
#include "files/resources/ResourceManager.h"
#include "linker/graph/LinkIdentity.h"
#include "loading/KQRF.h"
#include "panels/units/PanelAccess.h"
#include "units/LoadInstrumentSource.h"
#include <map>

// The images are kept until the process ends, as the units are.
static std::map<const Gexon*, AutoDSHandle<UHandle>>& Images()
{
    static auto& images = *new std::map<const Gexon*, AutoDSHandle<UHandle>>;
    return images;
}

UHandle CopyKQImage(const LinkIdentity& unit, OrNull<LoadInstrumentSource*> source)
{
    const DispensableMemory withoutIt;  // if memory is short there is no copy: the unit's file may still exist when the image is needed
    UHandle image = nullptr;
    const MgErr err = CodeOf([&] {
        if (source && (CanPublishKQPanel(unit) || gAppFacts.boundAppWantsRemoteDebug))
            OrThrow(RGetResFile(source->GetKQRFForHeap()->GetFileRF())->RGetMemFileHandle(&image));
    });
    return err ? nullptr : image;
}

void KeepKQImage(const Gexon* unit, OrNull<UHandle> imageGivenAway)
{
    const DispensableMemory withoutIt;
    AutoDSHandle<UHandle> kept(imageGivenAway);
    if (imageGivenAway)
        (void)CodeOf([&] { Images()[unit] = std::move(kept); });
}

MgErr GetKeptKQImage(const Gexon* unit, UHandle* image)
{
    const auto found = Images().find(unit);
    *image = nullptr;
    return found == Images().end() ? kNotFoundErr : DSCopyHandle(image, found->second);
}

void ForgetKQImage(const Gexon* unit) { Images().erase(unit); }
