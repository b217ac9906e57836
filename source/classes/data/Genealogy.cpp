// The history of a class: in its library's file, and the copy that the class keeps in memory.
#include "classes/data/ClassMutation.h"
#include "classes/library/UDClassLibrary.h"
#include "classes/objects/OMUDClass.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/threads/Lock.h"
#include "data/xml/XMLDataReader.h"
#include "data/xml/XMLDataWriter.h"
#include "hyx/BinaryText.h"
#include "hyx/jq/LStrText.h"
#include "text/strings/StringUtils.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"
#include "types/kinds/texts/TDString.h"

// -- The copy in memory

UDClassHistoryCache::History UDClassHistoryCache::Get(OrNull<LinkIdentity*> identity) const
{
    // The identity and the history are copied under one lock, so the caller can't get the identity
    // of one Set with the history of another.
    const std::lock_guard guard(m_mutex);
    if (identity)
        *identity = m_identity;
    // The caller gets a share in the history, which stays alive even if another thread replaces
    // the cached one meanwhile.
    return m_history;
}

void UDClassHistoryCache::Set(const LinkIdentity& identityOrNone, History historyOrNone)
{
    // Copied before the lock is taken, so that only swaps happen under it. As `own` is declared
    // before the guard, the former identity is destroyed after unlocking too.
    LinkIdentity own = LinkIdentity::LinkIdentityWithPathOrEmpty(identityOrNone, nullptr);
    const std::lock_guard guard(m_mutex);
    std::swap(m_identity, own);
    m_history.swap(historyOrNone);  // the former history is destroyed after the lock is released
}

MgErr UDClassHistoryCache::ReplaceClassData(OMUDClass* replacedClass)
{
    LinkIdentity identity;
    const History history = Get(&identity);
    if (!history)
        return kNoErr;
    return CodeOf([&] {
        // Works on a copy, because other threads may be reading the cached history. If the
        // replacement fails, Set is skipped and the cache keeps what it had.
        const auto changed = std::make_shared<MutationHistory>(*history);
        OrThrow(changed->ReplaceClassData(replacedClass));
        Set(identity, changed);
    });
}

// -- The text

using History = UDClassHistoryCache::History;

// Undoes EncodeGenealogy in reverse order: XML to a string datum, then its binary text to the
// bytes that ReadGenealogy parses.
static std::string DecodeGenealogy(const std::string& text, OrNull<const JQContext*> context)
{
    AutoDSHandle<LStrHandle> string;
    XMLDataReader(text, context).ReadData(GetStringTD(), string.Slot());
    fq::hyx::AutoBuffer bytes;
    fq::hyx::DecodeBinaryText(bytes, fq::hyx::jq::LStrToString(string));
    return std::string(reinterpret_cast<const char*>(bytes.data()), bytes.size());
}

// Returns null if the text describes another class.
static History ReadGenealogy(const std::string& text, const UDClassLibrary& library, const LinkIdentity& cls, uint32_t dataVersion)
{
    const std::string bytes = DecodeGenealogy(text, cls.GetContext());
    MemInputBuf buffer(bytes.data(), bytes.size());
    JQDataReader reader(&buffer, dataVersion, cls.GetContext(), GetNonSwappingEndianizer(), 0);
    reader.GetDataOptions()->renamed = library.RenamedPackedLibrary();
    History own;
    // Data up to kLastVersionWithoutNames start with a count of pairs of identity and history.
    // Later data hold exactly one pair and no count, so nothing may be read for it.
    for (uint32_t pairs = dataVersion > MutationHistory::kLastVersionWithoutNames ? 1 : reader.ReadU32(); pairs; pairs--) {
        // Also catches an error from reading the count, before any pair is taken from the data.
        OrThrow(reader.GetError());
        MgErr err = kNoErr;
        const LinkIdentity identity = LinkIdentity::LinkIdentityUnflatten(&err, &reader, &cls, cls.GetContext());
        OrThrow(err);
        const auto history = std::make_shared<MutationHistory>();
        // Read even if the identity belongs to another class, since only this moves the reader on
        // to the next pair. If two pairs name the class, the later one wins.
        OrThrow(history->Read(reader));
        if (identity == cls)
            own = history;
    }
    return own;
}

// Writes one pair without a count, the form that ReadGenealogy expects for data versions after
// kLastVersionWithoutNames.
static std::string FlattenGenealogy(const MutationHistory& history, const LinkIdentity& identity, const LinkIdentity& cls, uint32_t dataVersion)
{
    HandleOutputBuf buffer(4096);
    JQDataWriter writer(&buffer, dataVersion, GetNonSwappingEndianizer());
    OrThrow(identity.Flatten(&writer, &cls));
    OrThrow(history.Write(writer));
    OrThrow(writer.GetError());
    const AutoDSHandle<UHandle> bytes(OrThrow(buffer.GetHandle(true)));
    return std::string(reinterpret_cast<const char*>(*bytes.Get()), DSGetHandleSize(bytes));
}

static std::string EncodeGenealogy(const std::string& bytes)
{
    fq::hyx::String text;
    fq::hyx::EncodeBinaryText(text, bytes.data(), bytes.size());
    AutoDSHandle<LStrHandle> string;
    fq::hyx::jq::StringToLStr(text, string.Slot());
    std::string xml;
    XMLDataWriter(&xml).WriteData(GetStringTD(), string.Slot());
    return xml;
}

// -- Finding and storing the history of a class

// Protects the genealogy of all libraries: any thread that reads data may use it or store a new one.
static Lock<"gGenealogyMutex"> gGenealogyMutex;

// Returns a string of its own, so that the slow decoding can run after the lock is released.
static std::string TakeGenealogy(OrNull<const UDClassLibrary*> library)
{
    const std::lock_guard guard(gGenealogyMutex);
    return library ? library->Genealogy() : std::string();
}

// Name index 0 is the current name, so a record that has this version only under an old name
// doesn't count.
static bool DescribesNow(const MutationHistory& history, const LibVersion& version) { return history.GetRecord(0, version); }

// Returns null if the library has no genealogy, or one that doesn't describe the current version of the class.
static History TakeFromLibrary(OMUDClass* cls)
{
    const UDClassLibrary* const library = cls->GetLibrary();
    const std::string text = TakeGenealogy(library);
    // A class without a library gives an empty text, so `library` is not dereferenced when it is
    // null.
    const History history = text.empty() ? nullptr : ReadGenealogy(text, *library, cls->GetIdentity(), gJQAPIVersion);
    if (!history || !DescribesNow(*history, cls->GetVersion()) || history->GetNextRecord(0, cls->GetVersion()))
        return nullptr;
    cls->HistoryCache().Set(cls->GetIdentity(), history);
    return history;
}

// `identity` is the one under which the history was made, which may differ from the present
// identity of the class. It is flattened relative to the latter, as ReadGenealogy expects.
static void Store(OMUDClass* cls, const MutationHistory& history, const LinkIdentity& identity, uint32_t dataVersion)
{
    UDClassLibrary* const library = cls->GetLibrary();
    if (!library)
        return;
    // Encoded before locking, so that other threads wait only while the text is moved into the
    // library.
    std::string text = EncodeGenealogy(FlattenGenealogy(history, identity, cls->GetIdentity(), dataVersion));
    const std::lock_guard guard(gGenealogyMutex);
    library->SetGenealogy(std::move(text));
}

// Starts the history anew with a single record for the present state, and replaces both the cached
// copy and the library's text. Records of earlier versions are not carried over.
static History Rebuild(OMUDClass* cls)
{
    const auto history = std::make_shared<MutationHistory>();
    OrThrow(history->FromUDClass(cls));
    cls->HistoryCache().Set(cls->GetIdentity(), history);
    Store(cls, *history, cls->GetIdentity(), gJQAPIVersion);
    return history;
}

// Success doesn't imply a history: a class without a parent and a placeholder give null with
// kNoErr, so callers must test the pointer as well.
MgErr GetCurrentMutationHistory(OMUDClass* cls, History* history)
{
    if (!cls)
        return kArgErr;
    if (!cls->GetParentClass() || cls->IsPlaceholder())
        return *history = nullptr, kNoErr;
    return CodeOf([&] {
        LinkIdentity identity;
        const History known = cls->HistoryCache().Get(&identity);
        // The library is asked only if nothing is cached. A cached history with another identity
        // or without the present version leads straight to Rebuild.
        const bool isCurrent = known && identity == cls->GetIdentity() && DescribesNow(*known, cls->GetVersion());
        *history = isCurrent ? known : known ? nullptr : TakeFromLibrary(cls);
        if (!*history)
            *history = Rebuild(cls);
    });
}

// Called for its effect on the cache and the library; the history itself is dropped.
MgErr EnsureCurrentMutationHistory(OMUDClass* cls)
{
    History history;
    return GetCurrentMutationHistory(cls, &history);
}

// Writes the cached history as it is, under the identity cached with it, and never rebuilds it. A
// class in a library must therefore have a cached history by now, or the result is kCorruptErr.
MgErr StoreClassGenealogy(OMUDClass* cls, uint32_t dataVersion)
{
    if (!cls->GetLibrary())
        return kNoErr;
    LinkIdentity identity;
    const History history = cls->HistoryCache().Get(&identity);
    if (!history || history->Records().empty()) {
        DBG_REPORT(kDWarn, "Should never have 0 elements. Writing corrupt mutation history");
        return kCorruptErr;
    }
    return CodeOf([&] { Store(cls, *history, identity, dataVersion); });
}

MgErr UDClassMutationHistoryToG(OMUDClass* cls, UHandle* array)
{
    if (!array)
        return kArgErr;
    History history;
    if (const MgErr err = GetCurrentMutationHistory(cls, &history))
        return err;
    // A null history, as for a class without a parent, becomes an error here because there is
    // nothing to flatten.
    return history ? history->ToFlattened(array) : kFailureErr;
}
