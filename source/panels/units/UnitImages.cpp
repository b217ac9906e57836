#include "panels/units/UnitImages.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include <map>

// Like the units themselves, they stay until the process ends.
static std::map<const Gexon*, AutoDSHandle<UHandle>>& Images()
{
    static auto& images = *new std::map<const Gexon*, AutoDSHandle<UHandle>>;
    return images;
}

MgErr KeepKQImage(const Gexon* unit, std::span<const uint8_t> file)
{
    return CodeOf([&] {
        AutoDSHandle<UHandle> copy;
        OrThrow(DSCopyBlockToHandle(copy.Slot(), file.data(), uint32_t(file.size())));
        Images()[unit] = std::move(copy);
    });
}

MgErr CopyKQImage(const Gexon* unit, UHandle* file)
{
    const auto found = Images().find(unit);
    *file = nullptr;
    return found == Images().end() ? kNotFoundErr : DSCopyHandle(file, found->second);
}

void ForgetKQImage(const Gexon* unit) { Images().erase(unit); }
