/*
 * Finds the version word in a unit's file and compares it with the one version that can be loaded.
 * kLoadNoError from GetKQFileVersion means only that the word was found; CompareWithCurrentVersion
 * and CheckVersionWord judge it.
 */
#include "loading/KQFileVersion.h"
#include "core/ByteOrder.h"
#include "files/resources/RFReader.h"
#include "types/core/variants/DataVersion.h"

// Reads the word at `offset` in a resource. Returns kCorruptErr if the resource is too short.
static MgErr ReadWord(int32_t resFile, QuadChar type, int32_t resID, uint32_t offset, uint32_t* word)
{
    const uint8_t* data = nullptr;
    int32_t size = 0;
    if (const MgErr err = RFReader(resFile).GetResourcePtr(type, resID, &data, &size))
        return err;
    if (uint32_t(size) < offset + 4)
        return kCorruptErr;
    *word = ReadBE32(data + offset);
    return kNoErr;
}

LoadErrorCode GetKQFileVersion(int32_t resId, int32_t resFile, uint32_t* version)
{
    constexpr uint32_t kOldVersionOffset = 0x60;
    // The first resource that yields a word wins. In JQIN the word lies at 0x60, so that resource
    // needs at least 100 bytes, and finding the word there already means that the file is too old.
    if (!ReadWord(resFile, kKQHeaderResource, resId, 0, version) || !ReadWord(resFile, kKQObjectHeaderResource, resId, 0, version))
        return kLoadNoError;
    return ReadWord(resFile, MakeQuadChar("JQIN"), resId, kOldVersionOffset, version) ? kLoadNoUnit : kLoadTooOld;
}

LoadErrorCode CompareWithCurrentVersion(uint32_t version)
{
    if (IsCurrentVersion(version))
        return kLoadNoError;
    // A version that isn't current, but whose branch-compatible version equals kKQFileVersion,
    // counts as too new.
    return GetBranchCompatibleVersion(version) < kKQFileVersion ? kLoadTooOld : kLoadTooNew;
}

LoadErrorCode CheckVersionWord(uint32_t version, Bool32* isCurrent)
{
    if (!isCurrent)
        return kLoadNobodyAsks;
    *isCurrent = IsCurrentVersion(version);
    return CompareWithCurrentVersion(version);
}

MgErr ReadEditorVersionResource(int32_t resFile, int32_t resId, uint32_t* version)
{
    return version ? ReadWord(resFile, MakeQuadChar("vers"), resId, 0, version) : kArgErr;
}
