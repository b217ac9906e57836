/*
 * Turns requests and lists of names into big-endian byte strings and back, and answers the
 * requests of peers. AnswerTagRequest copies the request and sends an errand; there, the request
 * is unflattened, GetRemoteTagList brings the list up to date, and TagListReply flattens both. The
 * result travels in a shared Work to the main loop, which calls `answer`. ForgetTagListsOf uses
 * the same kind of errand; like AwaitTagRequests, it has nothing to do until gHasAnswered is set.
 */
#include "instruments/TagExchange.h"
#include "core/ByteOrder.h"
#include "core/JQExcept.h"
#include "net/Errands.h"
#include <algorithm>
#include <atomic>
#include <cstring>
#include <memory>
#include <vector>

// Six fields and the number of texts, 4 bytes each, make 28; a request with two texts thus takes
// 28 + 2 * 256 = 540 bytes.
constexpr uint32_t kInfoSize = 28, kSlotSize = 256;

static void Put(std::string* out, uint32_t value)
{
    char field[4];
    WriteBE32(field, value);
    out->append(field, sizeof field);
}

namespace {

// The texts of one block, in the order in which they are first used.
class TextBlock {
public:
    // Returns the text's place in the block. A negative number stands for no text, and is returned unchanged.
    int32_t PlaceOf(int32_t text)
    {
        if (text < 0)
            return text;
        // The texts 40, 7, 40 get the places 0, 1, 0, so a repeated text is sent once.
        const auto found = std::find(m_texts.begin(), m_texts.end(), text);
        const int32_t place = int32_t(found - m_texts.begin());
        if (found == m_texts.end())
            m_texts.push_back(text);
        return place;
    }
    void Write(std::string* out) const
    {
        // The count goes first, so all texts must have been placed before this is called.
        Put(out, uint32_t(m_texts.size()));
        for (int32_t text : m_texts) {
            std::string slot = GetTagString(text);
            // Pads with zeros, or cuts a longer text to 256 bytes.
            slot.resize(kSlotSize);
            *out += slot;
        }
    }

private:
    std::vector<int32_t> m_texts;
};

}  // namespace

// -- Requests

uint32_t UnflattenCompatibilityTagInfo(const void* data, uint32_t size, CompatibilityTagInfo* info)
{
    const auto* bytes = static_cast<const char*>(data);
    if (!bytes || size < kInfoSize)
        return 0;
    const uint32_t count = ReadBE32(bytes + 24);
    // Dividing avoids the overflow of count * 256, which would turn a count of 0x01000000 into 0.
    // It also keeps the slots inside the data: 540 bytes allow a count of up to (540 - 28) / 256 =
    // 2.
    if (count > (size - kInfoSize) / kSlotSize)
        return 0;
    auto textAt = [&](uint32_t offset) {
        const int32_t place = int32_t(ReadBE32(bytes + offset));
        if (place < 0)
            return place;
        if (uint32_t(place) >= count)
            return kNoTagString;
        const char* slot = bytes + kInfoSize + uint32_t(place) * kSlotSize;
        // A slot may lack its closing zero, so at most 255 characters are read.
        return InternTagString({slot, strnlen(slot, kSlotSize - 1)});
    };
    info->forceRefresh = int32_t(ReadBE32(bytes));
    info->device = textAt(4);
    info->displayFilter = ReadBE32(bytes + 8);
    info->tagType = int32_t(ReadBE32(bytes + 16));
    info->typeClass = textAt(20);
    info->subTypeClass = textAt(12);
    return kInfoSize + count * kSlotSize;
}

std::string FlattenCompatibilityTagInfo(const CompatibilityTagInfo& info)
{
    TextBlock texts;
    const int32_t typeClass = texts.PlaceOf(info.typeClass), subTypeClass = texts.PlaceOf(info.subTypeClass);
    const int32_t device = texts.PlaceOf(info.device);
    std::string out;
    // The order has to match the offsets in UnflattenCompatibilityTagInfo: device at 4,
    // subTypeClass at 12, typeClass at 20. The count at 24 comes from texts.Write.
    for (uint32_t field : {uint32_t(info.forceRefresh), uint32_t(device), info.displayFilter, uint32_t(subTypeClass),
                           uint32_t(info.tagType), uint32_t(typeClass)})
        Put(&out, field);
    texts.Write(&out);
    return out;
}

// -- Lists

static void PutRecord(std::string* out, const TagRec& record, TextBlock* texts)
{
    const uint32_t length = uint32_t(record.name.size());
    Put(out, length);
    Put(out, length);  // the length occurs twice: in the record, and as part of the text
    *out += record.name;
    for (int32_t text : {record.typeClass, record.subTypeClass, record.device})
        Put(out, uint32_t(texts->PlaceOf(text)));
    Put(out, record.flags);
    Put(out, uint32_t(record.extra));
    // Keeps the identifier's place in the record, but sends zeros instead of its value.
    out->append(sizeof record.identifier, 0);
}

std::string FlattenTagList(OrNull<const TagList*> list)
{
    if (!list)
        return {};
    ThMutexHolder held(TagRights());
    const CompatibilityTagInfo info = list->GetInfo();
    TextBlock texts;
    const int32_t typeClass = texts.PlaceOf(info.typeClass), subTypeClass = texts.PlaceOf(info.subTypeClass);
    const int32_t device = texts.PlaceOf(info.device);
    // The texts go before the records, but are known only when the last record has placed its own.
    // So the records are collected in body first.
    std::string body, out;
    for (uint32_t field : {uint32_t(info.forceRefresh), uint32_t(info.tagType), uint32_t(typeClass), info.displayFilter,
                           uint32_t(subTypeClass), uint32_t(device), uint32_t(list->Master().size())})
        Put(&body, field);
    for (const TagRec& record : list->Master())
        PutRecord(&body, record, &texts);
    texts.Write(&out);
    return out += body;
}

TagList* GetRemoteTagList(const CompatibilityTagInfo& info, ConstPStr address, int32_t port, OrNull<int32_t*> changed)
{
    static constexpr uint8_t kOwner[] = "\x09localhost";  // all development hosts share the lists
    TagList* list = nullptr;
    const MgErr err = CodeOf([&] {
        list = TagListDepot::Instance()->GetList(info, true, kOwner, nullptr);
        // *changed is written only if there is a list, so the caller has to preset it, as
        // TagListReply does.
        const int32_t isNew = list ? list->UpdateForRemote(info, address, port) : 0;
        if (list && changed)
            *changed = isNew;
    });
    return err ? nullptr : list;
}

// -- Peers

namespace {

// The peer's name, by which the lists remember what each peer has received.
struct PeerName {
    explicit PeerName(const NCAddr& peer) : port(peer.port) { (void)NCAddrToStr(&peer, text, true); }
    uint8_t text[256] = {};
    int32_t port;
};

}  // namespace

// Returns whether the list is new to the peer, the request, and the list. Throws when memory is short.
static std::string TagListReply(const NCAddr& peer, const CompatibilityTagInfo& info)
{
    int32_t isNew = 0;
    uint8_t word[sizeof(uint32_t)];
    const PeerName name(peer);
    const TagList* const list = GetRemoteTagList(info, name.text, name.port, &isNew);
    WriteBE32(word, uint32_t(isNew));
    return std::string(word, word + sizeof word) + FlattenCompatibilityTagInfo(info) + FlattenTagList(list);
}

// -- On other threads

static constinit std::atomic<bool> gHasAnswered = false;  // otherwise there are neither lists to forget nor threads to wait for

void AnswerTagRequest(const NCAddr& peer, std::span<const uint8_t> request, TagListAnswer answer)
{
    struct Work {
        std::vector<uint8_t> request;
        MgErr err = kNoErr;
        std::string reply = {};
    };
    // The span belongs to the caller, so the bytes are copied. Both closures share the Work, which
    // lives until the later one is gone.
    const auto work = std::make_shared<Work>(Work{{request.begin(), request.end()}});
    const auto find = [=] {
        work->err = CodeOf([&]() -> MgErr {
            CompatibilityTagInfo info;
            if (!UnflattenCompatibilityTagInfo(work->request.data(), uint32_t(work->request.size()), &info))
                return kCorruptErr;
            work->reply = TagListReply(peer, info);
            return kNoErr;
        });
    };
    gHasAnswered = true;
    SendOnErrand(find, [=] { answer(work->err, work->reply); }, ErrandFor::kSearches);
}

void ForgetTagListsOf(const NCAddr& peer)
{
    // Marking takes the lock on the lists, which UpdateForRemote holds during a whole search, so
    // the main loop leaves it to an errand.
    const auto forget = [=] {
        const PeerName name(peer);
        MarkTagListsForUpdate(name.text, name.port);
    };
    if (gHasAnswered)  // if this fails, the later one has to ask for a fresh list
        (void)CodeOf([&] { SendOnErrand(forget, nullptr, ErrandFor::kSearches); });
}

bool AwaitTagRequests()
{
    constexpr int32_t kPatienceMs = 1000;
    return !gHasAnswered || AwaitErrandThreads(ErrandFor::kSearches, kPatienceMs);
}
