// Changes of a unit's execution state, as method calls that its mirrors carry out, too.
#pragma once
#include "exec/mirror/ISetKQRunState.h"
#include <array>
#include <initializer_list>

namespace fq::jq::remoteobject {

// Method numbers in the transmitted data. 11 to 19 belong to the debugger.
enum RemoteKQMethodID : uint32_t {  // ORDER KQMETHODS
    kSetKQExecStatePrivate = 21,
    kSetKQFreeRunPrivate = 23,
    kSetSubKQNotReservablePrivate,
    kIncDecReservedCountPrivate,
    kSetSuspendOnCallPrivate,
    kGoPrivate,
    kKQIsReservedPrivate,
    kKQIsReservedClearPrivate,
    kResumePrivate,
    kRetryPrivate,
    kCallCleanupProcsPrivate,
    kCallResetCleanupProcsPrivate,
    kSignalFPActivityPrivate,
    kUpdateRunningStatePrivate,
    // Parameters: element, chart count and flat size, both filled in when sending, and a word for
    // the sender's own use.
    kUpdateDCOFromExecData,
    kUpdateDCOFromOpData,  // parameter: element
    kSetDSRunningFlagPrivate,
    kSetDSFPHeapStatusPrivate,
    kFPDCOOpFlagsSetPrivate,
    kSetDSWindowStatusPrivate,
    kOpValueUpdatePrivate,
    kSetDefaultValPrivate,
};

// Methods that only have an effect where the unit runs.
constexpr bool IsServerOnly(RemoteKQMethodID id)
{
    return id == kGoPrivate || id == kResumePrivate || id == kRetryPrivate || id == kSignalFPActivityPrivate || id == kUpdateRunningStatePrivate;
}

class RemoteKQMethod final : public AsyncMethod {
public:
    using Words = std::array<int32_t, 6>;
    struct Kind;

    // The arguments are those of the change, in the same order. The two methods that carry values
    // get them when they are sent.
    RemoteKQMethod(RemoteKQMethodID id, std::initializer_list<int32_t> arguments, RMethodFlags flags = kPlainMethod);
    ~RemoteKQMethod() override = default;

    RemoteKQMethod* Clone() const override { return new RemoteKQMethod(*this); }
    bool Equal(const RMethod* other) const override;  // whether a second method like this one would add nothing
    void DbgPrint(DebugStream& text) const override;
    void Serialize(BinDataWriter& writer, OrNull<RemoteObj*> obj, OrNull<const RChannel*> channel) const override;
    void Execute(RemoteObj* obj) const override;  // if the object isn't a unit's, reports this and does nothing

    const Words& Arguments() const { return m_words; }
    const std::string& Data() const { return m_data; }

    // Reads the method's data, which follow its number and flags. Returns kCorruptErr if the data
    // end too early or state a size larger than what is left.
    [[nodiscard]] MgErr Read(BinDataReader& reader);

private:
    const Kind& m_kind;
    Words m_words{};
    std::string m_data;  // the flattened value, in a method that was received
};

// Call before the first transaction is read. Returns kMemErr if memory is exhausted.
[[nodiscard]] MgErr RegisterRKQMethods();

}  // namespace fq::jq::remoteobject

// Marks a change of a unit until the end of the scope. If the unit has mirrors, the change is sent
// to them, together with all other changes that are made in the scope.
class MirroredChange {
public:
    MirroredChange(ISetKQRunState* unit, fq::jq::remoteobject::RemoteKQMethodID id, std::initializer_list<int32_t> arguments)
    {
        if (unit->HasMirrors())
            Begin(unit, id, arguments);
    }
    // Groups several changes that belong together.
    MirroredChange(ISetKQRunState* unit, fq::jq::remoteobject::RTxID txID, bool lockUI);
    ~MirroredChange()
    {
        if (m_builder)
            m_builder->EndTransaction();
    }
    MirroredChange(const MirroredChange&) = delete;
    MirroredChange& operator=(const MirroredChange&) = delete;

    bool IsSent() const { return m_builder; }

private:
    void Begin(ISetKQRunState* unit, fq::jq::remoteobject::RemoteKQMethodID id, std::initializer_list<int32_t> arguments);

    fq::jq::remoteobject::TxBuilder* m_builder = nullptr;
};
