/*
 * Connects each node to a variable on the network through a FIFO of its own.
 * SharedVariableRTSharedReserve gets the library, makes the FIFO, subscribes it to the variable's
 * address with a default value, and gives a reading node a datum with enough room;
 * SharedVariableRTSharedUnreserve ends the subscription and then deletes the FIFO. What must last
 * between the two is in the node's state. Other functions describe errors and give pointers to the
 * data inside variants, where strings count as arrays of bytes, as they do in the FIFO.
 */
#include "variables/realtime/RTShared.h"
#include "core/DebugStream.h"
#include "core/IUnknown.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "core/signals/Occurrence.h"
#include "exec/dataspace/DSHeader.h"
#include "services/fifos/FifoLibrary.h"
#include "services/fifos/RTFifos.h"
#include "types/core/TypeAt.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/measurement/TDAnalogWaveform.h"
#include "types/kinds/numbers/NumericArrayTDs.h"
#include "types/kinds/numbers/TDVoid.h"
#include "variables/network/PubSubLibrary.h"
#include "variables/nodes/NodeRoutines.h"
#include "variables/realtime/RTGlobal.h"
#include <new>

using namespace fq::variable;

// Returns the type that the values have in a FIFO: strings become arrays of bytes.
static TDR FifoTypeOf(const TDR& type) { return type.IsStringOnly() ? GetUbyt1DTD() : type; }

// -- Variables

fq::hyx::Guid RTSharedRunTimeInterface::GetID() const { return fq::hyx::Guid(GuidOf("EAE6F5FE-8E7C-483B-8F9C-5C16D103A4B3")); }

MgErr RTSharedRunTimeInterface::InitConfigVolatileData(const TDR& type, OrNull<JQContext*> context, const std::string& variablePath, VariableConfig config,
                                                       void** volatileData)
{
    *volatileData = new RTSharedVolatileData{ResolveVariableAddress(context, variablePath, static_cast<const RTSharedStaticConfig*>(config)->address)};
    return kNoErr;
}

MgErr RTSharedRunTimeInterface::DisposeConfigVolatileData(const TDR& type, OrNull<JQContext*> context, const std::string& variablePath, VariableConfig config,
                                                          OrNull<VolatileData> volatileData)
{
    delete static_cast<RTSharedVolatileData*>(volatileData);
    return kNoErr;
}

// -- Nodes

uint16_t fq::variable::GetWaveformYArrayFlexType(const TDR& waveform)
{
    const TDTypeCode code = TDRAnalogWaveform(waveform).GetSampleTD().GetTypeCode();
    // The high byte is one more than the binary logarithm of the size in bytes, and the low byte
    // is the kind. A UInt8 gives 0x0101, and a Float32, with 4 bytes, 0x0302. The result is never
    // 0, so 0 can stand for no waveform.
    const auto sized = [](int32_t exponent, uint16_t kind) { return uint16_t((exponent + 1) << 8 | kind); };
    // Works because the type codes of each kind follow one another from the smallest size to the
    // largest.
    if (code >= kTCInt8 && code <= kTCInt64)
        return sized(code - kTCInt8, 0);
    if (code >= kTCUInt8 && code <= kTCUInt64)
        return sized(code - kTCUInt8, 1);
    // Adds 2 because the smallest of these has 4 bytes, which is 2 to the power of 2.
    if (code == kTCFloat32 || code == kTCFloat64)
        return sized(code - kTCFloat32 + 2, 2);
    DBG_REPORT(kDWarn, "Unexpected type in GetWaveformYArrayFlexType().  isValidDatatype() should have filtered this out.  Type code: " << code);
    return 0;
}

namespace {

// Made anew by each reservation. library must be set before subscription, because the release ends
// the subscription through this pointer.
struct RTSharedNodeState {
    const PubSubEntries* library = nullptr;
    uint32_t subscription = 0;  // if not 0, the module uses the FIFO, even if it returned an error
};

bool IsBound(OrNull<const NodeData*> node)
{
    if (node && node->record && dynamic_cast<RTSharedRunTimeInterface*>(node->record->interface))
        return true;
    DBG_REPORT(kDWarn, "SharedVariableNode didn't get patched to DS");
    return false;
}

// Call it only after IsBound, which proves the type of volatileData.
const std::string& AddressOf(const NodeData* node) { return static_cast<const RTSharedVolatileData*>(node->record->volatileData)->address.address; }

struct WaveformShape {
    uint32_t waveforms = 0;  // 0 for one waveform or none
    uint32_t points = 0;
    uint16_t flexType = 0;  // type of the samples; 0 if there is no waveform
};

WaveformShape ShapeOf(const TDR& type, const RT::RTFIFOShape& shape)
{
    const TDR element = type.IsArray() ? TDRArrayBase(type).GetEltTD() : type;
    // A type of samples that isn't supported gives 0 as well, and then the shape is that of no
    // waveform.
    const uint16_t flexType = element.IsAnalogWaveform() ? GetWaveformYArrayFlexType(element) : uint16_t(0);
    return flexType ? WaveformShape{type.IsArray() ? shape.arrayLength : 0, shape.pointsPerWaveform, flexType} : WaveformShape();
}

// Returns the variable's value before the first write. For a node that writes, it is as long as all later values. Throws std::bad_alloc or
// JQExcept.
JqVariant* NewDefaultValue(const TDR& type, const RT::RTFIFOShape& shape, bool writes)
{
    JqVariant* const value = new JqVariant;
    MgErr err = value->SetContents(nullptr, type);
    const TDR fifoType = FifoTypeOf(type);
    // FifoTypeOf lets a string take this path, too, so its bytes get the full length.
    if (!err && writes && fifoType.IsArrayOnly())
        err = Set1DArraySizeFromTDR(TDRArrayBase(fifoType).GetEltTD(), static_cast<UHandle*>(value->GetData()), shape.arrayLength);
    // Must come before OrThrow, which leaves the function on an error and would lose the value.
    if (err)
        value->Release();
    OrThrow(err);
    return value;
}

// Holds references to the arguments of Reserve, so it must not outlive that call.
struct Subscriber {
    const NodeData& node;
    const TDR& type;
    const RTSharedStaticConfig& config;
    RTSharedNodeState& state;
    uint32_t* word;
    uint32_t extra;
    bool timestamps;

    int32_t Subscribe(CNBFIFOInstance* fifo)
    {
        const auto entry = state.library->subscribe;
        if (!entry || !state.library->unsubscribe)  // a subscription that can't be ended must not begin
            return kNoSubscriptionsErr;
        const WaveformShape waveform = ShapeOf(type, config.shape);
        JqVariant* const value = NewDefaultValue(type, config.shape, node.direction);
        const int32_t code = CallModule(
            [&] {
                // Direction is 0 for nodes that read, so !node.direction is true for them and
                // false for nodes that write.
                return entry(AddressOf(&node).c_str(), fifo, value, waveform.waveforms, waveform.points, waveform.flexType, !node.direction, !config.option,
                             timestamps, config.setting2, config.setting1, word, extra, reinterpret_cast<const void*>(gFifoLibrary.read),
                             reinterpret_cast<const void*>(gFifoLibrary.writeWithTimestamp), Occur, &state.subscription);
            },
            int32_t(kFailureErr));
        if (code && !state.subscription)
            value->Release();  // otherwise the module owns the value
        return code;
    }
};

int32_t Reserve(const TDR& type, const NodeData& node, void* datum, RTSharedNodeState& state, uint32_t* fifo, uint32_t* word, uint32_t extra, bool timestamps)
{
    const auto& config = *static_cast<const RTSharedStaticConfig*>(node.record->config);
    const TDR fifoType = FifoTypeOf(type);
    state.library = GetPubSubLibrary();
    if (!state.library)
        return kNoPubSubLibraryErr;
    // Goes straight into the caller's variable, so that the FIFO can be deleted even if a later
    // step fails.
    if (const MgErr err = RT::MakeVariableFifo(fifoType, config.shape, timestamps, fifo))
        return err;
    Subscriber subscriber{node, type, config, state, word, extra, timestamps};
    const int32_t code = WithFifoInstance(*fifo, [&](CNBFIFOInstance* instance) { return subscriber.Subscribe(instance); });
    // A code may come together with a subscription. The module then uses the FIFO, so the datum of
    // a reading node still gets its room; the code is returned all the same.
    const MgErr err = code && !state.subscription ? kNoErr : RT::PrepareDatum(fifoType, config.shape, node, datum);
    return code ? code : err;
}

}  // namespace

void SharedVariableRTSharedReserve(DSHeader* dataSpace, uint32_t typeIndex, NodeData* node, void* datum, uint32_t* fifo,
                                   uint32_t* subscriptionWord, MgErr* status, Bool32 timestamps, uint32_t word)
{
    *fifo = *subscriptionWord = 0;
    *status = kFailureErr;
    if (!IsBound(node))
        return;
    auto* const state = new (std::nothrow) RTSharedNodeState;
    node->state = state;
    *status = kMemErr;
    if (!state)
        return;
    // Turns exceptions, such as those of NewDefaultValue, into a code, which then replaces
    // kMemErr.
    const MgErr failed = CodeOf([&] {
        const TDR& type = TypeAt(dataSpace->typeMap, int32_t(typeIndex));
        *status = Reserve(type, *node, datum, *state, fifo, subscriptionWord, word, timestamps);
    });
    if (failed)
        *status = failed;
}

int32_t SharedVariableRTSharedUnreserve(NodeData* node, uint32_t fifoOrNone)
{
    if (!IsBound(node))
        return kFailureErr;
    const std::unique_ptr<RTSharedNodeState> state(static_cast<RTSharedNodeState*>(node->state));
    node->state = nullptr;
    // Comes before the FIFO is deleted, because the module uses the FIFO until the subscription
    // ends.
    if (state && state->subscription)
        (void)CallModule([&] { return state->library->unsubscribe(state->subscription); }, int32_t(kFailureErr));
    return fifoOrNone ? RTFIFODelete(&fifoOrNone, 1, 0) : kNoErr;
}

int32_t SharedVariableRTSharedGenErrorString(NodeData* node, LStrHandle* source)
{
    if (!IsBound(node))
        return 0;
    const MgErr err = FormatVariableErrorSource(node, AddressOf(node).c_str(), source);
    if (err)
        DBG_REPORT(kDWarn, "Encountered error " << err << "while trying to generate error string.");
    return !err;
}

// -- Values of variants

static UHandle BlockOf(OrNull<const void*> datum) { return datum ? *static_cast<const UHandle*>(datum) : nullptr; }

void* SharedVariableRTSharedGetDataPtr(JqVariant* value, uint32_t* byteCount, uint32_t* elementSize,
                                       void** blockStart)
{
    if (!value || !byteCount || !elementSize || !blockStart)
        return nullptr;
    const TDR type = FifoTypeOf(value->GetType());
    *blockStart = nullptr;
    *elementSize = 0;
    *byteCount = uint32_t(type.DataSize());
    // Other values have no separate block: the pointer goes to the datum itself, and *elementSize
    // stays 0.
    if (!type.IsArrayOnly())
        return value->GetData();
    const TDRArray array(type);
    const UHandle block = BlockOf(value->GetData());
    *elementSize = uint32_t(array.GetEltTD().DataSize());
    *byteCount = 0;
    // A null handle is an empty array: it has no bytes, but *elementSize is set.
    if (!block)
        return nullptr;
    // The count comes from the size of the handle, not from the array's lengths. If a block has 44
    // bytes and its elements start at byte 4, the result is 40.
    auto* const first = static_cast<uint8_t*>(array.GetFirstEltPtr(block));
    *blockStart = *block;
    *byteCount = DSGetHandleSize(block) - uint32_t(first - *block);
    return first;
}

// Returns the source's own datum if it has the destination's type. Otherwise converts it into the destination's datum.
static int32_t DatumAs(const TDR& fifoType, OrNull<JqVariant*> destination, const JqVariant& source, void** datum)
{
    constexpr uint32_t kConvertible = kDiffSlight | kDiffSmaller | kDiffSizes | kDiffConvert;
    // Without a destination, only a source of type void matches.
    const TDR wanted = destination ? destination->GetType() : GetVoidTD();
    const uint32_t difference = source.GetType().CmpTD(wanted, kCmpAnyTypedef);
    *datum = difference ? nullptr : source.GetData();
    if (!difference)
        return kNoErr;
    // One of the convertible differences is enough to try the conversion, but there must be a
    // datum to convert into.
    if (!(difference & kConvertible) || !destination)
        return kVariableTypeErr;
    const MgErr err = source.GetType().CopyDataConvert(fifoType, source.GetData(), destination->GetData(), 0);
    *datum = err ? nullptr : destination->GetData();
    return err;
}

int32_t SharedVariableRTSharedConvertAndGetDataPtr(OrNull<JqVariant*> destination, JqVariant* source, void** data, uint32_t* byteCount)
{
    // Unwraps one level if the source holds another variant, which may be null.
    const JqVariant* const inside = source->GetType().IsJqVariant() ? *static_cast<JqVariant* const*>(source->GetData()) : source;
    const TDR fifoType = FifoTypeOf(destination ? destination->GetType() : GetVoidTD());
    int32_t code = inside ? DatumAs(fifoType, destination, *inside, data) : int32_t(kVariableTypeErr);
    if (code)
        *data = nullptr;
    *byteCount = uint32_t(fifoType.DataSize());
    // *byteCount already has the size of the datum, on errors as well.
    if (code || !fifoType.IsArrayOnly())
        return code;
    const TDRArray array(fifoType);
    const UHandle block = BlockOf(*data);
    // Multiplies all dimensions, so 3 by 4 elements of 8 bytes give a count of 12 and then 96
    // bytes. If the count is 0, *data becomes null.
    const int32_t count = block ? NArrayElts(int32_t(array.GetNumDims()), reinterpret_cast<const int32_t*>(*block), nullptr) : 0;
    *data = count ? array.GetFirstEltPtr(block) : nullptr;
    *byteCount = uint32_t(count) * uint32_t(array.GetEltTD().DataSize());
    return kNoErr;
}
