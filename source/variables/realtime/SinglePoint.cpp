/*
 * Forwards the work on a cell to four functions of an external library. Create fetches the
 * library's entries, keeps them in the object and stores the two numbers that the library gives
 * for the cell; Read, Write and Delete hand both numbers back. All of them go through Call, so
 * before Create, or without the library, the result is an error code instead of a jump through a
 * null pointer.
 */
#include "variables/realtime/SinglePoint.h"
#include "external/ModuleEntries.h"

namespace fq::variable::RT {

struct SinglePointEntries {
    int32_t (*write)(uint32_t a, uint32_t b, uint32_t timestamps, const void* element, const ATime128* time);
    int32_t (*read)(uint32_t a, uint32_t b, uint32_t timestamps, void* element, ATime128* time, uint32_t* noData);
    int32_t (*create)(const uint32_t* elementBytes, const char* name, uint32_t, void*, uint32_t, uint32_t* a, uint32_t* b, uint32_t* word, uint32_t timestamps);
    int32_t (*remove)(uint32_t a, uint32_t b);
};

// Opens the library. Tries the name that it has on other targets first, then `name`.
static MgErr OpenEitherName(const char* name, ExtLib_t** library)
{
    return LoadExternalLib("rtvarsup.dll", library) ? OpenModuleAnywhere(name, library) : kNoErr;
}

static constexpr ModuleEntry kEntries[] = {
    {offsetof(SinglePointEntries, write), "JQNBSinglePointWrite", kOptionalEntry},
    {offsetof(SinglePointEntries, read), "JQNBSinglePointRead", kOptionalEntry},
    {offsetof(SinglePointEntries, create), "JQNBSinglePointCreate", kOptionalEntry},
    {offsetof(SinglePointEntries, remove), "JQNBSinglePointDelete", kOptionalEntry},
};
static constinit ModuleEntries<SinglePointEntries> gSinglePointLibrary("rtvarsup.out", kEntries, nullptr, OpenEitherName);

void UnloadSinglePointLibrary() { gSinglePointLibrary.Unload(); }

template <auto entry, class... Args> static int32_t Call(const SinglePointEntries* entries, Args... args)
{
    // All four entries are optional, so one can be absent even if the library is there. That's why
    // both pointers are tested.
    if (!entries || !(entries->*entry))
        return kNoSinglePointLibraryErr;
    return CallModule([&] { return (entries->*entry)(args...); }, int32_t(kFailureErr));
}

// Modules return warnings above 0, but nodes expect them below 0, with *errorFlag false.
static int32_t AsNodesHaveIt(int32_t result, Bool32* errorFlag)
{
    *errorFlag = result < 0;
    // A warning 5 becomes -5 and an error -5 stays -5, so only *errorFlag tells the two apart.
    return result < 0 ? result : -result;
}

MgErr RTSinglePointImpl::Create(uint32_t elementBytes)
{
    uint32_t unused = 0;
    m_entries = gSinglePointLibrary.Get();
    return Call<&SinglePointEntries::create>(m_entries, &elementBytes, "", 0u, nullptr, 0u, &m_cell[0], &m_cell[1], &unused, m_timestamps);
}

MgErr RTSinglePointImpl::Delete()
{
    const MgErr err = Call<&SinglePointEntries::remove>(m_entries, m_cell[0], m_cell[1]);
    // The numbers are forgotten even after an error, so that no later call names the removed cell.
    m_cell[0] = m_cell[1] = kNoCell;
    return err;
}

int32_t RTSinglePointImpl::Read(void* element, OrNull<ATime128*> time, Bool32* errorFlag) const
{
    uint32_t noData = 0;
    ATime128 unasked;
    // The module gets a place for the time even if the caller wants none.
    const int32_t result = Call<&SinglePointEntries::read>(m_entries, m_cell[0], m_cell[1], m_timestamps, element, time ? time : &unasked, &noData);
    const int32_t code = AsNodesHaveIt(result, errorFlag);
    // An error or warning from the module takes precedence over the missing value.
    return !code && noData ? int32_t(kNoValueYetErr) : code;
}

int32_t RTSinglePointImpl::Write(const void* element, Bool32* errorFlag) const
{
    ATime128 now;
    if (m_timestamps)
        GetCurrentATime128(&now);
    return AsNodesHaveIt(Call<&SinglePointEntries::write>(m_entries, m_cell[0], m_cell[1], m_timestamps, element, &now), errorFlag);
}

}  // namespace fq::variable::RT
