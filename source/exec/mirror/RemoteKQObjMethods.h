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
    // the sender's own use
    kUpdateDCOFromExecData,
    kUpdateDCOFromOpData,    // parameter: element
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

    // The arguments of the change, in their order. The two methods that carry values fetch them when they are sent.
    RemoteKQMethod(RemoteKQMethodID id, std::initializer_list<int32_t> arguments, RMethodFlags flags = kPlainMethod);
    ~RemoteKQMethod() override = default;

    RemoteKQMethod* Clone() const override { return new RemoteKQMethod(*this); }
    bool Equal(const RMethod* other) const override;  // as far as a second one would say nothing new
    void DbgPrint(DebugStream& text) const override;
    void Serialize(BinDataWriter& writer, OrNull<RemoteObj*> obj, OrNull<const RChannel*> channel) const override;
    void Execute(RemoteObj* obj) const override;  // an object that isn't a unit's: reported, and nothing happens

    const Words& Arguments() const { return m_words; }
    const std::string& Data() const { return m_data; }

    // Behind number and flags. kCorruptErr: the record breaks off, or names more data than there are.
    [[nodiscard]] MgErr Read(BinDataReader& reader);

private:
    const Kind& m_kind;
    Words m_words{};
    std::string m_data;  // the flattened value of one that was received
};

// Before the first transaction is read. kMemErr.
[[nodiscard]] MgErr RegisterRKQMethods();

}  // namespace fq::jq::remoteobject

// A change that is under way until the end of the scope. It goes to the unit's mirrors, if it has any, with all that
// happens meanwhile.
class MirroredChange {
public:
    MirroredChange(ISetKQRunState* unit, fq::jq::remoteobject::RemoteKQMethodID id, std::initializer_list<int32_t> arguments)
    {
        if (unit->HasMirrors())
            Begin(unit, id, arguments);
    }
    // Several changes that belong together.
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
