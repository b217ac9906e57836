/*
 * Checks the objects through which outside code works on waveforms by means of COM-like
 * interfaces, and the exchange of data with objects of another library. Samples are reached in
 * pairs of calls: AccessSamples fills a buffer with a pointer and the timing, and UnaccessSamples
 * takes changes to the buffer's fields back. Collections do the same for several waveforms at
 * once. The tests go through flavors with and without error, attributes or digital samples, and
 * also let memory run out.
 */
#include "data/waveforms/WaveObjects.h"
#include "core/memory/MemoryManager.h"
#include "data/waveforms/DynamicDataFixup.h"
#include "data/waveforms/MeasureClasses.h"
#include "data/waveforms/WaveExchange.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include <algorithm>
#include <cmath>
#include <cstring>

namespace {
class WaveObjectsTest : public testing::Test {
protected:
    WaveObjectsTest() { SetMDTManagerForTDCore(GetMDTManager()); }
    ~WaveObjectsTest() { SetMDTManagerForTDCore(nullptr); }
    static const TDR& Type(int16_t flavor) { return GetMDTClass(MeasureDataFlavor(flavor))->GetTDR(); }

    // Object has to fit isArray: the cast isn't checked, so IWaves needs true. The caller gets a
    // reference and has to release it.
    template <class Object = IWaveform> static Object* New(int16_t flavor, int32_t isArray = false)
    {
        IUnknown* object = nullptr;
        EXPECT_EQ(NewWaveObject(&object, MeasureDataFlavor(flavor), isArray), 0);
        return static_cast<Object*>(object);
    }

    AlignedTypes m_types;
    DebugLines m_reports;
};

// A waveform of an outside library, with samples and a table of functions of its own.
class ForeignWaveform final : public IWaveform {
public:
    // type is only what the buffer reports; the samples are stored as doubles whatever it says.
    explicit ForeignWaveform(WDType type) : m_type(type) {}
    int32_t QueryInterface(const _GUID&, void**) override { return kNoInterfaceResult; }
    // The tests keep these objects on the stack, so they aren't counted, and Release doesn't
    // delete them.
    uint32_t AddRef() override { return 2; }
    uint32_t Release() override { return 1; }
    int32_t AllocateSamples(int32_t count) override { return samples = std::vector<double>(count), 0; }
    int32_t AccessSamples(WDAccessModes, WDBuffer* buffer) override
    {
        *buffer = {interval, start, kWDNoAccess, int32_t(samples.size()), m_type, samples.data(), 8, 0, this, 4, {}};
        // The buffer is filled even if the result is set to a failure, so a caller has to look at
        // the result.
        return accessResult;
    }
    // Samples are written straight into the vector, so just the start time and the interval have
    // to be taken over. The last 0 is the result.
    int32_t UnaccessSamples(WDBuffer* buffer) override { return start = buffer->startTime, interval = buffer->interval, 0; }
    int32_t SetError(int32_t, const char*) override { return 0; }
    // From here on the calls fail, so an exchange has to get by without versions, attributes and
    // the second kind of buffer.
    int32_t GetVersion(int32_t*) override { return kFailedResult; }
    int32_t HasAttribute(const char*) override { return kFailedResult; }
    int32_t SetAttributeStr(const char*, const char*) override { return kFailedResult; }
    int32_t GetAttributeStr(const char*, int32_t, char*) override { return kFailedResult; }
    int32_t SetAttributeI32(const char*, int32_t) override { return kFailedResult; }
    int32_t GetAttributeI32(const char*, int32_t*) override { return kFailedResult; }
    int32_t SetAttributeF64(const char*, double) override { return kFailedResult; }
    int32_t GetAttributeF64(const char*, double*) override { return kFailedResult; }
    int32_t SetAttributeBool(const char*, int32_t) override { return kFailedResult; }
    int32_t GetAttributeBool(const char*, int32_t*) override { return kFailedResult; }
    int32_t AllocateDigitalSamples(int32_t, int32_t, int32_t) override { return kFailedResult; }
    int32_t AccessSamples_v2(WDAccessModes, WDBuffer_v2*) override { return kFailedResult; }
    int32_t UnaccessSamples_v2(WDBuffer_v2*) override { return kFailedResult; }
    int32_t SetArrayAttribute(const char*, TDTypeCode, const void*, int32_t) override { return kFailedResult; }
    int32_t GetArrayAttribute(const char*, TDTypeCode, void*, int32_t, int32_t*) override { return kFailedResult; }

    double start = 10.5, interval = 0.001;
    std::vector<double> samples;
    // Lets a test make AccessSamples fail.
    int32_t accessResult = 0;

private:
    WDType m_type;
};
}  // namespace

TEST_F(WaveObjectsTest, SamplesAreReadAndWrittenInPlace)
{
    IWaveform* const waveform = New(kFloat64Waveform);
    WDBuffer buffer = {};
    // An input together with kWDResize: the waveform gets 10 samples. The mode comes back without
    // that flag.
    buffer.count = 10;
    EXPECT_EQ(waveform->AccessSamples(kWDRead | kWDResize, &buffer), 0);
    EXPECT_EQ(buffer.mode, kWDRead);
    EXPECT_EQ(buffer.count, 10);
    EXPECT_EQ(buffer.type, kWDFloat64);
    static_cast<double*>(buffer.samples)[9] = 2.5;
    // Unlike the samples, these fields are just copies in the buffer. UnaccessSamples has to carry
    // them over to the waveform.
    buffer.startTime = 7.5;
    buffer.interval = 0.25;
    buffer.errorCode = -5;
    EXPECT_EQ(waveform->UnaccessSamples(&buffer), 0);

    WDBuffer_v2 again;
    EXPECT_EQ(waveform->AccessSamples_v2(kWDRead, &again), 0);
    EXPECT_EQ(double(again.startTime), 7.5);
    EXPECT_EQ(again.interval, 0.25);
    EXPECT_EQ(again.count, 10);
    EXPECT_EQ(again.signals, 1);
    EXPECT_EQ(static_cast<double*>(again.samples)[9], 2.5);
    EXPECT_EQ(waveform->AccessSamples(kWDRead, &buffer), 0);
    EXPECT_EQ(buffer.errorCode, -5);

    IWaveform* const other = New(kFloat64Waveform);
    // The buffer was filled by the first waveform, and another one refuses it.
    EXPECT_EQ(other->UnaccessSamples(&buffer), kFailedResult);
    EXPECT_EQ(waveform->AccessSamples(kWDRead, nullptr), kFailedResult);
    EXPECT_EQ(waveform->AllocateSamples(-1), kBadArgumentResult);
    EXPECT_EQ(waveform->AllocateSamples(0), 0);
    EXPECT_EQ(waveform->AccessSamples_v2(kWDRead, &again), 0);
    EXPECT_EQ(again.samples, nullptr);
    // Allocating anew also resets the timing: the interval was 0.25 and is 1.0 again.
    EXPECT_EQ(again.interval, 1.0);
    // The calls return the number of references before the change. So AddRef gives 1 for a new
    // object, the Release after it 2, and the one that gives up the last reference 1.
    EXPECT_EQ(other->Release(), 1u);
    EXPECT_EQ(waveform->AddRef(), 1u);
    EXPECT_EQ(waveform->Release(), 2u);
    EXPECT_EQ(waveform->Release(), 1u);
}

TEST_F(WaveObjectsTest, DigitalDataHaveSamplesAndSignals)
{
    for (const int16_t flavor : {kDigitalWaveform, kDigitalTable}) {
        IWaveform* const waveform = New(flavor);
        WDBuffer_v2 buffer;
        // 3 samples of 8 signals, with a byte for each state, so the 24 bytes written below fill
        // the whole buffer.
        EXPECT_EQ(waveform->AllocateDigitalSamples(3, 8, 0), 0);
        EXPECT_EQ(waveform->AccessSamples_v2(kWDRead, &buffer), 0);
        EXPECT_EQ(buffer.count, 3);
        EXPECT_EQ(buffer.signals, 8);
        EXPECT_EQ(buffer.interval, 1.0);
        std::memset(buffer.samples, 1, 24);
        EXPECT_EQ(waveform->AllocateDigitalSamples(-3, 8, 0), kFailedResult);
        waveform->Release();
    }
    IWaveform* const singles = New(kFloat32Waveform);
    WDBuffer_v2 buffer;
    // The second kind of buffer isn't available for waveforms of single floats, nor are digital
    // samples.
    EXPECT_EQ(singles->AccessSamples_v2(kWDRead, &buffer), kFailedResult);
    EXPECT_EQ(singles->AllocateDigitalSamples(1, 1, 0), kFailedResult);
    singles->Release();
}

TEST_F(WaveObjectsTest, KeepsAttributes)
{
    IWaveform* const waveform = New(kInt16Waveform);
    double number = 0;
    char text[10] = "?";
    // The answer is a result code and not a truth value: 0 means that the attribute is there.
    EXPECT_EQ(waveform->HasAttribute("gain"), kBadArgumentResult);
    EXPECT_EQ(waveform->SetAttributeI32("gain", 3), 0);
    EXPECT_EQ(waveform->HasAttribute("gain"), 0);
    // Stored as an integer and read as a double, so the value is converted on the way.
    EXPECT_EQ(waveform->GetAttributeF64("gain", &number), 0);
    EXPECT_EQ(number, 3.0);
    EXPECT_EQ(waveform->SetAttributeStr("name", "nine char"), 0);
    // "nine char" needs 10 bytes with its end mark. With 9 the call fails and writes nothing, not
    // even a part of the text.
    EXPECT_EQ(waveform->GetAttributeStr("name", 9, text), kBadArgumentResult);
    EXPECT_STREQ(text, "?");
    EXPECT_EQ(waveform->GetAttributeStr("name", 10, text), 0);
    EXPECT_STREQ(text, "nine char");
    int32_t truth = 7;
    EXPECT_EQ(waveform->GetAttributeBool("none", &truth), kFailedResult);
    // A missing truth value is also cleared: it was 7 before the call.
    EXPECT_EQ(truth, 0);

    const int16_t numbers[] = {1, 2, 3};
    int32_t back[5] = {9, 9, 9, 9, 9}, count = 0;
    EXPECT_EQ(waveform->SetArrayAttribute("numbers", kTCInt16, numbers, 3), 0);
    // Without a place for the values, the call just gives their count, so that a caller can make
    // room first.
    EXPECT_EQ(waveform->GetArrayAttribute("numbers", kTCInt32, nullptr, 0, &count), 0);
    EXPECT_EQ(count, 3);
    EXPECT_EQ(waveform->GetArrayAttribute("numbers", kTCInt32, back, 5, &count), 0);
    EXPECT_EQ(back[2], 3);
    // There are 3 values for 5 places. The rest is set to 0, not left at 9.
    EXPECT_EQ(back[4], 0);
    waveform->Release();
}

TEST_F(WaveObjectsTest, ThoseWithoutAttributesAnswerByTheirKind)
{
    const struct {
        int16_t flavor;
        // Results for a single value and for an array that aren't there. Callers can't rely on one
        // code: for an array, two of the flavors even answer with 0.
        int32_t value, array;
    } cases[] = {{kFloat64Waveform, kFailedResult, 0}, {kDigitalWaveform, kFailedResult, 0},
                 {kFloat32Waveform, kBadArgumentResult, kBadArgumentResult}, {kDigitalTable, kBadArgumentResult, kBadArgumentResult}};
    for (const auto& c : cases) {
        IWaveform* const waveform = New(c.flavor);
        int32_t number = 7, count = 7, numbers[] = {7};
        EXPECT_EQ(waveform->GetAttributeI32("gain", &number), c.value) << c.flavor;
        EXPECT_EQ(waveform->GetArrayAttribute("gains", kTCInt32, numbers, 1, &count), c.array) << c.flavor;
        // Whatever the result, the outputs stay as they were, so a caller can set defaults before
        // the call. An array result of 0 therefore doesn't mean that count was set.
        EXPECT_TRUE(number == 7 && count == 7 && numbers[0] == 7) << c.flavor;
        EXPECT_EQ(waveform->HasAttribute("gain"), kBadArgumentResult) << c.flavor;
        waveform->Release();
    }
}

TEST_F(WaveObjectsTest, CollectionsHaveItems)
{
    IWaves* const waves = New<IWaves>(kFloat64Waveform, true);
    // The collection consists of waveforms of doubles and can't change to another type.
    // kWDSameType keeps its own.
    EXPECT_EQ(waves->Allocate(kWDInt8, 3, 100), kFailedResult);
    EXPECT_EQ(waves->Allocate(kWDSameType, 3, 100), 0);
    int32_t count = 0;
    EXPECT_EQ(waves->Count(&count), 0);
    EXPECT_EQ(count, 3);
    IWaveform* item = nullptr;
    EXPECT_EQ(waves->Item(3, &item), kFailedResult);
    ASSERT_EQ(waves->Item(2, &item), 0);
    // One more than there are items, so that the access with 4 below fails because of the
    // collection and not by running over this array.
    WDBuffer buffers[4];
    EXPECT_EQ(item->AccessSamples(kWDRead, buffers), 0);
    EXPECT_EQ(buffers[0].count, 100);
    // Item hands out a reference of its own, to be released apart from that of the collection.
    item->Release();
    EXPECT_EQ(waves->AccessSamples(kWDRead, 4, buffers), kFailedResult);
    EXPECT_EQ(waves->AccessSamples(kWDRead, 3, buffers), 0);
    // Changes the second waveform alone; the access after it has to find the 0.5 at the same
    // index.
    buffers[1].interval = 0.5;
    EXPECT_EQ(waves->UnaccessSamples(3, buffers), 0);
    WDBuffer_v2 again[3];
    EXPECT_EQ(waves->AccessSamples_v2(kWDRead, 3, again), 0);
    EXPECT_EQ(again[1].interval, 0.5);
    EXPECT_EQ(again[1].owner, nullptr);
    EXPECT_EQ(waves->RemoveAll(), 0);
    EXPECT_EQ(waves->Count(&count), 0);
    EXPECT_EQ(count, 0);
    waves->Release();

    TestDatum datum(Type(kFloat64Waveform));
    // Shows a single waveform as a collection that works on the data of datum. It has one place,
    // so allocating 2 fails, and datum has to outlive it.
    ISomeWaves* const one = ViewAsWaves(Type(kFloat64Waveform), datum.Data());
    EXPECT_EQ(one->Allocate(kWDSameType, 2, 5), kBadArgumentResult);
    EXPECT_EQ(one->Allocate(kWDSameType, 1, 5), 0);
    ASSERT_EQ(one->Item(0, &item), 0);
    EXPECT_EQ(item->AccessSamples(kWDRead, buffers), 0);
    EXPECT_EQ(buffers[0].count, 5);
    item->Release();
    one->Release();
    EXPECT_EQ(GetComVTable(WaveTable(4)), nullptr);
}

// Calls each function for each flavor, also those for parts that the object's data don't have.
TEST_F(WaveObjectsTest, AllFlavorsTakeAllCalls)
{
    for (int16_t flavor = kOldFloat64Waveform; flavor <= kUInt64Waveform; flavor++) {
        if (flavor == 4)
            continue;
        IWaveform* const waveform = New(flavor);
        WDBuffer buffer = {};
        // Zeroed, because an access may fail, and UnaccessSamples_v2 below gets the buffer all the
        // same. It has to answer 0 even then.
        WDBuffer_v2 buffer2 = {};
        (void)waveform->AllocateSamples(5);
        (void)waveform->AccessSamples(kWDRead, &buffer);
        (void)waveform->AccessSamples_v2(kWDRead, &buffer2);
        EXPECT_EQ(waveform->UnaccessSamples_v2(&buffer2), 0);
        // Timestamps, tables and dynamic data have no place for an error, so SetError fails for
        // them.
        const bool hasError = IsAnalogWaveformFlavor(flavor) || flavor == kDigitalWaveform;
        EXPECT_EQ(waveform->SetError(-1, nullptr), hasError ? 0 : kFailedResult) << flavor;
        (void)waveform->SetAttributeI32("gain", 3);
        (void)waveform->AllocateDigitalSamples(2, 3, 0);
        waveform->Release();
    }
    IWaves* const waves = New<IWaves>(kFloat64Waveform, true);
    EXPECT_EQ(waves->Allocate(kWDSameType, 2, 5), 0);
    // The number of buffers has to be that of the waveforms, which is 2. With 0 there is nothing
    // to fill, and a null pointer is accepted.
    EXPECT_EQ(waves->AccessSamples(kWDRead, 1, nullptr), kFailedResult);
    EXPECT_EQ(waves->AccessSamples(kWDRead, 0, nullptr), 0);
    waves->Release();
}

TEST_F(WaveObjectsTest, ShortMemoryIsAResult)
{
    static constexpr char kLongName[] = "a name that needs memory of its own";
    ForEachFailingAllocation([] {
        IUnknown* object = nullptr;
        // No object was made, so there is nothing to call or release. False tells the helper that
        // this round didn't succeed.
        if (NewWaveObject(&object, kFloat64Waveform, false) == kNoMemoryResult)
            return false;
        auto* const waveform = static_cast<IWaveform*>(object);
        int32_t number = 0, count = 0;
        // The calls of a braced list run from left to right, so attributes are set before they are
        // read. All are made even after one has failed, which shows that the object still works
        // then.
        const int32_t results[] = {waveform->AllocateSamples(100), waveform->SetAttributeI32(kLongName, 3), waveform->SetAttributeStr("text", kLongName),
                                   waveform->SetArrayAttribute("array", kTCInt32, &count, 1), waveform->HasAttribute(kLongName),
                                   waveform->GetAttributeI32(kLongName, &number), waveform->GetArrayAttribute("array", kTCInt32, &number, 1, &count)};
        // Comes before the results are looked at, so that the object is released in failed rounds,
        // too.
        waveform->Release();
        // True only if every call succeeded, since each of them gives 0 for success.
        return std::ranges::all_of(results, [](int32_t result) { return result == 0; });
    });
}

TEST_F(WaveObjectsTest, ExchangesDataWithOutsideObjects)
{
    for (const int16_t flavor : {kFloat64Waveform, kInt16Waveform}) {
        const TDR& type = Type(flavor);
        ForeignWaveform from(kWDFloat64), to(kWDFloat64), other(kWDInt16);
        // Whole numbers, which pass through the 16-bit flavor without loss.
        from.samples = {1, 2, 3};
        TestDatum datum(type);
        EXPECT_EQ(BldDllConvertFQCOMToJQDataTDR(&from, &type, datum.Data(), kOneWave), kNoErr);
        EXPECT_EQ(BldDllConvertJQDataToFQCOMTDR(datum.Data(), &type, &to, kOneWave), kNoErr);
        EXPECT_EQ(to.samples, from.samples);
        EXPECT_EQ(to.start, 10.5);
        EXPECT_EQ(to.interval, 0.001);
        EXPECT_EQ(BldDllConvertJQDataToFQCOMTDR(datum.Data(), &type, &other, kOneWave), kNoErr);
        // The object reports 16-bit samples and gets none of the values, though the call succeeds.
        // It has three zeros from its own AllocateSamples.
        EXPECT_EQ(other.samples, std::vector<double>(3));
        to.accessResult = kFailedResult;
        // The result of the outside object's failed access comes back unchanged.
        EXPECT_EQ(BldDllConvertJQDataToFQCOMTDR(datum.Data(), &type, &to, kOneWave), kFailedResult);
        EXPECT_EQ(BldDllConvertJQDataToFQCOMTDR(datum.Data(), &type, &to, WaveShape(2)), kArgErr);

        IWaveform* const own = New(kFloat64Waveform);
        // The target may also be an object made here. It holds doubles, so samples of the 16-bit
        // flavor are converted.
        EXPECT_EQ(BldDllConvertJQDataToFQCOMTDR(datum.Data(), &type, own, kOneWave), kNoErr);
        WDBuffer buffer;
        EXPECT_EQ(own->AccessSamples(kWDRead, &buffer), 0);
        EXPECT_EQ(buffer.count, 3);
        EXPECT_EQ(static_cast<double*>(buffer.samples)[2], 3);
        own->Release();

        TestDatum single(Type(kFloat64Waveform));
        // A view of a single waveform can take part in both directions as well: it is the target
        // first and then the source.
        ISomeWaves* const one = ViewAsWaves(Type(kFloat64Waveform), single.Data());
        EXPECT_EQ(BldDllConvertJQDataToFQCOMTDR(datum.Data(), &type, one, kOneWave), kNoErr);
        EXPECT_EQ(BldDllConvertFQCOMToJQDataTDR(one, &type, datum.Data(), kOneWave), kNoErr);
        one->Release();
    }
}

TEST_F(WaveObjectsTest, DynamicDataMustHaveOneInterval)
{
    const TDR& array = GetMDTClass(kFloat64Waveform)->GetTDRArray();
    TestDatum one(Type(kFloat64Waveform)), many(array), result(array);
    ASSERT_EQ(ResizeWaveformArray(array, &many.Handle(), 3, 1), kNoErr);
    ASSERT_EQ(ResizeWaveformArray(array, &result.Handle(), 2, 0), kNoErr);
    // The interval comes after the start time, which takes 16 bytes.
    double* const interval = reinterpret_cast<double*>(static_cast<uint8_t*>(one.Data()) + 16);
    const auto intervalOf = [&](TestDatum& waveforms, int32_t index) { return reinterpret_cast<double*>(GetEltPtr(array, waveforms.Handle(), &index) + 16); };
    double* const other = intervalOf(many, 1);
    const struct {
        double a, b;
        MgErr err;
    } cases[] = {{1, 1, kNoErr}, {1, 1.0000001, kNoErr}, {1, 1.001, kIntervalMismatchErr}, {INFINITY, INFINITY, kNoErr}, {INFINITY, 1, kIntervalMismatchErr}, {NAN, 1, kIntervalMismatchErr}};
    for (const auto& c : cases) {
        *interval = *intervalOf(many, 0) = *intervalOf(many, 2) = c.a;
        *other = c.b;
        EXPECT_EQ(PrimitiveDDTFixup(one.Data(), many.Data(), nullptr, kSecondIsArray | kCheckIntervals), c.err) << c.b;
    }
    *other = 0.5;
    // Without kCheckIntervals a different interval is accepted, and the result keeps the 0.5 at
    // the same index as in the source.
    EXPECT_EQ(PrimitiveDDTFixup(one.Data(), many.Data(), result.Data(), kSecondIsArray), kNoErr);
    EXPECT_EQ(*intervalOf(result, 1), 0.5);
}
