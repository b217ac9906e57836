/*
 * Reads a unit's data space and its code from the unit's source. LoadKQDataSpace first reads the
 * type map into unit->m_dstm, which MakeDataSpace needs to judge the size of the data and to see
 * whether default values are stored. LoadCodeBlock unpacks the code, checks that it is for this
 * processor and attaches it to the unit; if a unit that needs code has none, it asks for a
 * compile. It sets the lock only of a data block that exists already, so the data space comes
 * first.
 */
#include "components/IEditor.h"
#include "context/IKQExecutionState.h"
#include "context/JQContext.h"
#include "core/ByteOrder.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "exec/dataspace/CodeMsg.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/interfaces/IExecKQ.h"
#include "files/resources/ResourceBytes.h"
#include "loading/KQFileVersion.h"
#include "loading/LoadSteps.h"
#include "loading/SavedTypeMap.h"
#include "text/streams/OutputBuf.h"
#include "text/streams/ZUncompress.h"
#include "types/core/variants/DataDepth.h"
#include "types/core/variants/JQDataOptions.h"
#include "units/KQImports.h"
#include "units/OptionsToRead.h"
#include <utility>

namespace {

// Unpacks code directly into the memory where it will run, because units are large.
class CodeBlockBuf : public OutputBuf {
public:
    explicit CodeBlockBuf(uint32_t packedSize) : m_packedSize(packedSize) {}
    ~CodeBlockBuf() override { (void)DisposeAlignedBlock(m_block); }
    uint8_t* GetDataPointer(uint32_t size, MgErr& err) override
    {
        constexpr uint32_t kBestRatio = 1032;  // highest ratio of the compression: data that claims more is damaged, and gets no memory
        // Dividing avoids the overflow that multiplying the packed size could cause. 10 packed
        // bytes may claim up to 11351, since 11351 / 1032 is 10, but 11352 gives 11 and is
        // refused. A size of 0 is refused too.
        const bool isPossible = size && size / kBestRatio <= m_packedSize;
        m_block = isPossible ? NewCodeBlock(int32_t(size)) : nullptr;
        err = m_block ? kNoErr : isPossible ? kMemErr : kCorruptErr;
        return m_block ? m_block->data : nullptr;
    }
    uint32_t GetBytesWritten() override { return m_block ? m_block->size : 0; }
    AlignedBlock* Block() const { return m_block; }
    AlignedBlock* Release() { return std::exchange(m_block, nullptr); }

private:
    const uint32_t m_packedSize;
    AlignedBlock* m_block = nullptr;
};

}  // namespace

constexpr uint32_t kMapWithoutDefaults = 0x800;  // flag of the whole type map
constexpr int32_t kDataSpaceAlignment = 64;  // more than any datum needs, and a whole number of cache lines

static LoadError ReadTypeMap(Gexon* unit, LoadInstrumentSource* source, int32_t resID, const JQDataOptions& options, Bool32* headerRepaired)
{
    // The unit gets the map only once it is complete; after an error unit->m_dstm is as before.
    auto map = std::make_unique<DSTM>();
    if (const MgErr err = LoadDSTMFromResource(map.get(), source->GetRFForResource(kTypeMapResource, resID), resID, options, headerRepaired))
        return LoadFailure(err, kLoadBadTypeMap);
    unit->m_dstm = map.release();
    return LoadError::kSuccess;
}

// Tells whether the data would be too large. A few bytes can describe endless data, and the engine would serve no client while making it.
static bool AsksForTooMuch(const DSTM& map)
{
    constexpr double kMost = 256 << 20;  // the same as a host's longest message
    // A double can't wrap round, however many large entries a damaged map adds up.
    double room = 0;
    for (uint32_t i = 0; i < map.GetSize(); i++)
        if (const TypeMapEntry& entry = map.GetTME(i); entry.HasStorage() && entry.GetTD())
            room += RoomOfDefaultValue(*entry.GetTD().GetTDImpPtr());
    return room > kMost;
}

static LoadError MakeDataSpace(Gexon* unit, LoadInstrumentSource* source, int32_t resID, JQDataOptions* options, std::string* misfit)
{
    UnpackedBlock defaults;
    if (!(unit->m_dstm->GetFlags() & kMapWithoutDefaults)) {
        const ResourceBytes packed(source->GetRFForResource(kDefaultsResource, resID), kDefaultsResource, resID);
        if (packed.Error())
            return LoadFailure(packed.Error(), kLoadBadTypeMap);
        if (const MgErr err = defaults.Unpack(packed.Data(), packed.Size()))
            return LoadFailure(err, kLoadCannotUncompress);
    }
    // Must come before the data space is made, as that step creates the default values in full.
    if (AsksForTooMuch(*unit->m_dstm)) {
        *misfit = "they take more memory than any program has";
        return LoadFailure(kCorruptErr, kLoadNoDataSpace);
    }
    MgErr err = kNoErr;
    unit->m_execution.dataBlock = DataSpaceCreateFromFlatData(&err, unit, kDataSpaceAlignment, defaults.Data(), defaults.Size(), options);
    return unit->m_execution.dataBlock ? LoadError::kSuccess : LoadFailure(err, kLoadNoDataSpace);
}

LoadError LoadKQDataSpace(Gexon* unit, LoadInstrumentSource* source, int32_t resId, OrNull<TMTypeList*> types, Bool32* headerRepairedInOut,
                          std::string* misfit)
{
    Component<IEditor>::Get().StillBusy(1, 0);
    LoadError error;
    // An exception, such as one for lack of memory, becomes an error code here, so the second
    // StillBusy call is still made.
    const MgErr thrown = CodeOf([&] {
        JQDataOptions options = OptionsToRead(unit->m_identity, unit->m_versions.object, types ? types : unit->m_objTypes);
        error = ReadTypeMap(unit, source, resId, options, headerRepairedInOut);
        if (!error.Failed())
            error = MakeDataSpace(unit, source, resId, &options, misfit);
        return kNoErr;
    });
    Component<IEditor>::Get().StillBusy(1, 0);
    return thrown ? LoadFailure(thrown, kLoadFailed) : error;
}

bool KQLoadStateIs(const Gexon* unit, QuadChar platform)
{
    const AlignedBlock* const code = unit->m_execution.codeBlock;
    return code && code->data && reinterpret_cast<const CodeEntry*>(code->data)->platform == platform;
}

// Accepts only code for this processor. Older files name the platform in another place.
static LoadError CheckCode(const AlignedBlock& code)
{
    // The header must fit before any of its fields is read.
    if (code.size < int32_t(sizeof(CodeEntry)))
        return LoadFailure(kCorruptErr, kLoadNoCode);
    const auto* const entry = reinterpret_cast<const CodeEntry*>(code.data);
    const QuadChar platform = entry->verifier == MakeQuadChar("code") ? entry->platform : entry->oldPlatform;
    // The error code is kNoErr because the code was unpacked properly; kLoadOtherPlatform alone
    // says why it is refused.
    return platform == kThisPlatform ? LoadError::kSuccess : LoadFailure(kNoErr, kLoadOtherPlatform);
}

static LoadError TakeCode(Gexon* unit, const ResourceBytes& packed)
{
    CodeBlockBuf code(packed.Size());
    const MgErr err = ZDecompressToOutputBuf(packed.Data(), packed.Size(), &code);
    // On each early return the destructor of code frees the block, so the unit never gets code
    // that failed a check.
    if (err)
        return LoadFailure(err, err == kMemErr ? kLoadFailed : kLoadCannotUncompress);
    if (const LoadError error = CheckCode(*code.Block()); error.Failed())
        return error;
    // The unit's address differs from load to load, so it is written into the header of the code
    // here.
    reinterpret_cast<CodeEntry*>(code.Block()->data)->unit = unit;
    unit->m_execution.codeBlock = code.Release();
    return LoadError::kSuccess;
}

// A record that begins with four zero bytes counts as empty. A shorter one doesn't, and goes on to
// TakeCode.
static bool IsEmptyBlock(const ResourceBytes& packed) { return packed.Size() >= sizeof(uint32_t) && !ReadBE32(packed.Data()); }

static LoadError ReadCodeResource(Gexon* unit, LoadInstrumentSource* source, int32_t resID, bool* exists)
{
    constexpr QuadChar kCode = MakeQuadChar("KQCD");
    const ResourceBytes packed(source->GetRFForResource(kCode, resID), kCode, resID);
    *exists = !packed.Error() && !IsEmptyBlock(packed);  // units without code may have an empty record of it
    return *exists ? TakeCode(unit, packed) : LoadError::kSuccess;
}

LoadError LoadCodeBlock(Gexon* unit, LoadInstrumentSource* source, int32_t resId, LoadStateFlags flags, bool skipReading)
{
    const bool needsNoCode = ExecUnits().RemoteClientPanel(unit) || flags.Has(LoadStateFlags::kLoadingDialogForEdit | LoadStateFlags::kLoadingDialog);
    if (!needsNoCode) {
        bool hasCode = false;
        if (!skipReading)
            if (const LoadError error = ReadCodeResource(unit, source, resId, &hasCode); error.Failed())
                return error;
        // With skipReading no code is found either, so the unit is marked for a compile in the
        // same way. Statecharts do without code.
        if (!hasCode && unit->Kind() != kStatechartKQ)
            Component<IEditor>::Get().SetKQCompileNeeded(unit, 0);
        // Needs the code block to be in place already, because KQLoadStateIs looks at its header.
        if (unit->m_execution.dataBlock)
            DSSetLocked(unit->m_execution.dataBlock, unit->GetContext()->DoNotPatchDSLinks() || !KQLoadStateIs(unit, kThisPlatform));
    }
    unit->m_persistFlags1 &= ~kKQCompileBad;
    if (unit->m_execution.codeBlock || unit->Kind() == kStatechartKQ)
        return LoadError::kSuccess;
    // A missing code block is an error only if the unit needs code here and isn't marked as
    // needing a compile.
    if (!needsNoCode && !(unit->m_instrState & kKQNeedsCompile))
        return LoadFailure(kNoErr, kLoadNoCode);
    if (!unit->IsBad())
        unit->SetExecState(kKQIdle, false);
    return LoadError::kSuccess;
}
