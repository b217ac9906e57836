#include "components/IJQArchive.h"
#include "core/ByteOrder.h"
#include "files/resources/RFReader.h"

MgErr IJQArchive::GetKQVersion(int32_t resFile, uint32_t* version)
{
    // Files without a header of their own have the version inside their only resource.
    static constexpr struct { QuadChar type; uint32_t offset; } kPlaces[] = {
        {MakeQuadChar("JQSR"), 0}, {MakeQuadChar("LSRO"), 0}, {MakeQuadChar("JQIN"), 96}};
    *version = 0;
    MgErr err = kNoErr;
    for (auto [type, offset] : kPlaces) {
        const uint8_t* data = nullptr;
        int32_t size = 0;
        err = RFReader(resFile).GetResourcePtr(type, 0, &data, &size);
        if (err)
            continue;
        if (uint32_t(size) < offset + 4)
            return kCorruptErr;
        *version = ReadBE32(data + offset);
        return kNoErr;
    }
    return err;
}
