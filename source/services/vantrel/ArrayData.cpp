/*
 * Carries values between the arrays of programs and the channels of a file. For writing,
 * VantrelInput looks at the program's array in place and makes a contiguous copy only when the
 * elements are scattered. For reading, the caller counts the values that exist, resizes the
 * program's array, and lets the module fill the elements whose address it got back. The object
 * lists come from walking the file's buffer, so they hold what is in the buffer at that moment.
 */
#include "services/vantrel/ArrayData.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "services/vantrel/VantrelLibrary.h"
#include "text/strings/LString.h"
#include <algorithm>

// -- Objects

std::vector<int32_t> ListVantrelObjects(VntFile file)
{
    std::vector<int32_t> objects;
    int32_t object = -1;
    gVantrel.VntFileBufGetFirstObjId(&object, file);
    while (object != -1) {
        objects.push_back(object);
        // Reset in each pass: if the module leaves the output untouched, the walk ends instead of
        // returning the same object again.
        int32_t next = -1;
        gVantrel.VntFileBufGetNextObjId(&next, file, object);
        object = next;
    }
    return objects;
}

std::vector<int32_t> ListVantrelChannels(VntFile file)
{
    std::vector<int32_t> objects = ListVantrelObjects(file);
    std::erase_if(objects, [=](int32_t object) {
        int32_t kind = -1;
        gVantrel.VntObjGetType(&kind, file, object);
        return kind != kVntChannel;
    });
    return objects;
}

uint64_t CountVantrelValues(VntFile file, VntObject object, const VantrelRange& range)
{
    // The count goes in as the limit and comes back as the number of values; UINT64_MAX means no
    // limit.
    uint64_t count = range.count ? *range.count : UINT64_MAX;
    gVantrel.VntObjRawGetCntIM(&count, range.offset, 1, file, object, 1);
    return count;
}

int32_t VantrelStoredType(VntFile file, VntObject object)
{
    int32_t type = kVntNoData;
    gVantrel.VntObjRawGetType(&type, file, object);
    return type;
}

void IsVantrelEndOfData(bool* isEndInOut, const VantrelRange& range, VntFile file, VntObject object)
{
    // A false value stays false, so one flag can be passed along for several channels and ends up
    // true only if none has values left.
    if (!*isEndInOut || !range.count)
        return;
    // With 10 values and offset 4, a count of 5 leaves one value (6 > 5, not the end), and a count
    // of 6 leaves none. The offset is compared first because the subtraction would wrap if it lay
    // beyond the total.
    uint64_t total = UINT64_MAX;
    gVantrel.VntObjRawGetCntAll(&total, file, object);
    *isEndInOut = total <= range.offset || total - range.offset <= *range.count;
}

// -- Input

VantrelInput::VantrelInput(const TDR& arrayType, const void* array, uint32_t maxDimCount)
{
    if (!arrayType.IsArrayOnly() && !arrayType.IsSubArrayOnly())
        throw vntException(kVntChannelTypeErr);
    const TDRArrayBase arrayTD(arrayType);
    if (arrayTD.GetNumDims() == 0 || arrayTD.GetNumDims() > maxDimCount)
        throw vntException(kVntDimensionsErr);
    m_data.emplace(*arrayTD.Imp(), array);
    // Empty arrays and arrays that are contiguous from the outermost dimension on are used in
    // place, so the program's array must outlive this object.
    if (!Count() || m_data->DenseFrom() == 0)
        return;
    m_type = TDRArray(arrayTD);
    const MgErr err = arrayType.CopyDataConvert(m_type, array, &m_copy, 0);
    // The destructor doesn't run when a constructor throws, so a partial copy must be freed here.
    if (err)
        m_type.DeflateDatum(&m_copy, true);
    OrThrow(err);
    // From here on, strides and addresses are those of the copy.
    m_data.emplace(*m_type.Imp(), &m_copy);
}

VantrelInput::~VantrelInput() { m_type.DeflateDatum(&m_copy, true); }

// -- Output

static void* Resize(UHandle* array, const TDRArray& type, const uint64_t* sizes)
{
    const auto& imp = static_cast<const TDArrayImp&>(*type.Imp());
    const ArrayBlock elements(imp);
    int32_t asked[2];
    // At least 1, so that bytes becomes 0 only if a dimension is 0.
    uint64_t bytes = std::max<uint32_t>(elements.size, 1);
    for (uint32_t i = 0; i < type.GetNumDims(); i++) {
        // Both factors fit in 32 bits, so the 64-bit product can't overflow. For elements of 8
        // bytes, 536870911 of them pass (4294967288 bytes) and one more throws.
        if (sizes[i] > UINT32_MAX || (bytes *= sizes[i]) > UINT32_MAX)
            throw vntException(kVntTooLargeErr);
        asked[i] = int32_t(sizes[i]);
    }
    // The old strings or waveforms must be released while the array still has its old size.
    if (elements.holdHandles)
        type.DeflateDatum(array, true);
    OrThrow(imp.TakeSizes(asked, array));
    if (!bytes)
        return nullptr;
    // The array starts with its dimension sizes. If they differ from those asked for, the caller
    // would write past the end.
    if (!*array || !std::equal(asked, asked + type.GetNumDims(), reinterpret_cast<const int32_t*>(**array)))
        throw vntException(kMemErr);  // the array's type limits its size
    return elements.At(*array, 0);
}

void* ResizeVantrelOutput(void* array, const TDRArray& type, uint64_t count) { return Resize(static_cast<UHandle*>(array), type, &count); }

void* ResizeVantrelOutput2D(void* array, const TDRArray& type, uint64_t rowCount, uint64_t columnCount)
{
    const uint64_t sizes[] = {rowCount, columnCount};
    return Resize(static_cast<UHandle*>(array), type, sizes);
}

// -- Strings

namespace {

struct Strings {
    // Frees the single texts; the holders then free the two lists, which must still exist here.
    ~Strings()
    {
        for (uint32_t i = 0; texts.Get() && i < Count(); i++)
            FreeVantrelMemory(texts.Get()[i]);
    }
    uint32_t Count() const { return std::max(count[0], count[1]); }

    VntMemHolder<char*> texts;
    VntMemHolder<uint32_t> lengths;
    uint32_t count[2] = {};  // modules fill in one word or both
};

}  // namespace

void ReadVantrelStrings(VntFile file, VntObject object, uint64_t firstIndex, uint32_t count, LStrHandle* to)
{
    constexpr uint32_t kLongest = 0x3FFFFFFF - kLStrHeader;
    Strings strings;
    gVantrel.VntObjRawGetString64A(strings.texts.Slot(), strings.lengths.Slot(), firstIndex, strings.count, file, object, 1);
    // Neither the program's array nor the module's list may be overrun, so the smaller count
    // decides.
    for (uint32_t i = 0; i < std::min(count, strings.Count()); i++) {
        const uint32_t length = strings.lengths.Get()[i];
        if (length > kLongest)
            throw vntException(kMemErr);
        OrThrow(SetLStrHandleText(&to[i], strings.texts.Get()[i], int32_t(length)));
    }
}
