/*
 * Stores the values that a feed has received until the program reads them. CreateFeedlinkBuffer
 * picks one of two forms: a queue of the module's own values with limits on bytes and packets, or
 * a single JqVariant. A reader calls Peek and then Dequeue, and the last value remains after that,
 * so it can be read again. Whether it is still unread is kept separately, as freshness.
 */
#include "variables/feeds/FeedlinkBuffer.h"
#include "core/DebugStream.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "variables/feeds/FeedModule.h"
#include <deque>

namespace {

// Owns the values in the queue and deletes them through the module, which must therefore outlive
// the buffer. m_bytes is the sum of their sizes. Once the front has been read and isn't fresh any
// more, it is normally the only value.
class FlexFeedlinkBuffer final : public FeedlinkBuffer {
public:
    explicit FlexFeedlinkBuffer(const FeedModule& module) : m_module(module) { AppendEmpty(); }
    ~FlexFeedlinkBuffer() override
    {
        while (!m_values.empty())
            RemoveFirst();
        Delete(m_number);
    }

    void Reset(bool clearAll) override
    {
        if (clearAll) {
            m_isFresh = false;
            // Appended before the older values go, so the loop below leaves just this empty one.
            AppendEmpty();
        }
        while (m_values.size() > 1)
            RemoveFirst();
    }
    void ResetConstraints(int32_t maxBytes, int32_t maxSamples, bool diagnostics) override
    {
        m_maxBytes = maxBytes;
        m_maxSamples = maxSamples;
        m_diagnostics = diagnostics;
        // Keeps only the newest value, and doesn't change whether it is fresh.
        Reset(false);
    }

    void Enqueue(const IFlexData& value) override
    {
        IFlexData* copy = nullptr;
        // The buffer stores its own copy. If copying fails, it stays as it was.
        if (CallModule([&] { return m_module.copy(&value, &copy); }, kFailedResult) < 0 || !copy)
            return;
        const uint32_t size = SizeOf(copy);
        if (!m_isFresh && m_values.size() > 1)
            DBG_REPORT(kDWarn, "Feedlink buffering inconsistency\n");
        // A value already read goes in any case; fresh ones go, oldest first, until the new one
        // fits. With room for 2 packets and 2 fresh ones stored, one is lost. A value larger than
        // the byte limit empties the queue and is then stored alone.
        while (!m_values.empty() && (!m_isFresh || !HasRoomFor(size)))
            RemoveFirst();
        Append(copy, size);
        // Append may have dropped the value for lack of memory, which leaves the queue empty.
        m_isFresh = !m_values.empty();
    }

    MgErr Peek(JqVariant* to) override
    {
        if (m_values.empty()) {
            DBG_REPORT(kDWarn, "Dequeue: Feedlink buffer is empty\n");
            return kNoErr;
        }
        if (m_diagnostics)
            NoteUtilization(m_values.size() == 1 ? Value{} : m_values.front());
        if (m_values.front().isEmpty)
            return kNoErr;  // no value has come yet; what an empty one contains is the module's own affair
        const int32_t result = to->SetFlexData(m_values.front().data);
        return result < 0 ? FeedlinkHResultToMgErr(result) : result;
    }
    void Dequeue() override
    {
        // The last value stays for later reads and is only marked as read.
        if (m_values.size() > 1)
            RemoveFirst();
        else
            m_isFresh = false;
    }

    bool FreshDataAvailable() const override { return m_isFresh; }
    int32_t GetMaxBytes() const override { return m_maxBytes; }
    int32_t GetMaxSamples() const override { return m_maxSamples; }
    bool GetDiagsRequested() const override { return m_diagnostics; }
    double GetBytesUtil() const override { return double(m_bytes) / m_maxBytes; }
    double GetSamplesUtil() const override { return double(m_values.size()) / m_maxSamples; }
    int32_t GetNumBytes() const override { return int32_t(m_bytes); }
    int32_t GetNumSamples() const override { return int32_t(m_values.size()); }

private:
    struct Value {
        IFlexData* data = nullptr;
        uint32_t size = 0;
        bool isEmpty = false;
    };

    // The sum is formed in 64 bits, so a large size can't wrap around and seem to fit.
    bool HasRoomFor(uint32_t size) const { return int32_t(m_values.size()) < m_maxSamples && m_bytes + size <= uint64_t(m_maxBytes); }
    uint32_t SizeOf(const IFlexData* value) const
    {
        uint32_t size = 0;
        return CallModule([&] { return m_module.getSize(value, &size); }, kFailedResult) < 0 ? 0 : size;
    }
    void Delete(OrNull<IFlexData*> value) const
    {
        if (value)
            (void)CallModule([&] { return m_module.deleteValue(value, 0); }, 0);
    }
    // Takes ownership of the value, even on failure. The size is added after push_back, so m_bytes
    // stays correct if that throws.
    void Append(IFlexData* value, uint32_t size, bool isEmpty = false)
    {
        try {
            m_values.push_back({value, size, isEmpty});
            m_bytes += size;
        } catch (...) {  // without memory the value is dropped
            Delete(value);
        }
    }
    IFlexData* New() const
    {
        IFlexData* value = nullptr;
        return CallModule([&] { return m_module.create(&value, 0); }, kFailedResult) < 0 ? nullptr : value;
    }
    void AppendEmpty()
    {
        if (IFlexData* const value = New())
            Append(value, SizeOf(value), true);
    }
    void RemoveFirst()
    {
        // Copied because pop_front destroys the entry, while its size and data are still needed.
        const Value first = m_values.front();
        m_values.pop_front();
        m_bytes -= first.size;
        Delete(first.data);
    }

    // Stores in the value how full the buffer will be after `leaving` was removed.
    void NoteUtilization(const Value& leaving)
    {
        // With 3 packets stored, a limit of 4 and one leaving, this gives 0.5. A single packet
        // that stays gives 0.25.
        SetAttribute("Utilization (Packets)", double(m_values.size() - (leaving.data ? 1 : 0)) / m_maxSamples);
        SetAttribute("Utilization (Bytes)", double(m_bytes - leaving.size) / m_maxBytes);
    }
    void SetAttribute(const char* name, double number)
    {
        // Made at first use, then reused for each attribute until the destructor deletes it.
        if (!m_number && !(m_number = New()))
            return;
        (void)CallModule([&] { return m_number->SetF64(number); }, 0);
        (void)CallModule([&] { return m_module.setAttribute(m_values.front().data, name, m_number); }, 0);
    }

    const FeedModule& m_module;
    std::deque<Value> m_values;  // the oldest first
    uint64_t m_bytes = 0;
    int32_t m_maxBytes = kMostFeedBytes, m_maxSamples = 1;
    bool m_isFresh = false, m_diagnostics = false;
    IFlexData* m_number = nullptr;  // used to set attributes
};

// Holds just the newest value, which replaces the one before even if nobody has read it. Limits
// have no effect, and the getters return constants.
class JqVariantFeedlinkBuffer final : public FeedlinkBuffer {
public:
    JqVariantFeedlinkBuffer() { JqVariantFeedlinkBuffer::Reset(true); }
    void Reset(bool clearAll) override
    {
        if (!clearAll)
            return;
        (void)m_value.SetContents(nullptr, GetiL());  // if this fails, the value is empty
        m_isFresh = false;
    }
    void ResetConstraints(int32_t, int32_t, bool) override {}
    void Enqueue(const IFlexData& value) override
    {
        JqVariant copy;
        // Converted into a separate variant first, so that a failure leaves the old value and its
        // freshness untouched.
        if (copy.SetFlexData(&value))
            return;
        m_value.Swap(copy);
        m_isFresh = true;
    }
    MgErr Peek(JqVariant* to) override { return to->CopyFrom(m_value); }
    void Dequeue() override { m_isFresh = false; }
    bool FreshDataAvailable() const override { return m_isFresh; }
    int32_t GetMaxBytes() const override { return kMostFeedBytes; }
    int32_t GetMaxSamples() const override { return 1; }
    bool GetDiagsRequested() const override { return false; }
    double GetBytesUtil() const override { return 1; }
    double GetSamplesUtil() const override { return 1; }
    int32_t GetNumBytes() const override { return 1; }
    int32_t GetNumSamples() const override { return 1; }

private:
    JqVariant m_value;
    bool m_isFresh = false;
};

}  // namespace

std::unique_ptr<FeedlinkBuffer> CreateFeedlinkBuffer()
{
    // The choice is made once, when the buffer is created. The queue needs a loaded module that
    // has Flex values.
    const FeedModule* const module = gFeedModule.GetIfLoaded();
    if (module && module->HasFlexValues())
        return std::make_unique<FlexFeedlinkBuffer>(*module);
    return std::make_unique<JqVariantFeedlinkBuffer>();
}
