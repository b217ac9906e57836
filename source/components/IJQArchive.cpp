#include "components/IJQArchive.h"
#include "core/ByteOrder.h"
#include "core/memory/MemoryManager.h"

MgErr IJQArchive::GetKQVersion(int32_t refnum, uint32_t* version)
{
    // Files without a header of their own have the version inside their only resource.
    static constexpr struct { QuadChar type; uint32_t offset; } kPlaces[] = {
        {MakeQuadChar("JQSR"), 0}, {MakeQuadChar("LSRO"), 0}, {MakeQuadChar("JQIN"), 96}};
    *version = 0;
    MgErr err = kNoErr;
    for (auto [type, offset] : kPlaces) {
        UHandle data = nullptr;
        err = RGet(refnum, type, 0, &data);
        if (err)
            continue;
        if (DSGetHandleSize(data) < offset + 4)
            return kCorruptErr;
        *version = ReadBE32(*data + offset);
        return kNoErr;
    }
    return err;
}
