#include "server/cinterface/Members.h"
#include "server/cinterface/MainCall.h"
#include "server/members/Members.h"
#include "server/refs/KQRef.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"
#include <memory>
#include <vector>

namespace {

// One request for properties or methods of a reference.
class CIntGenTransaction {
public:
    CIntGenTransaction(uint32_t ref, std::vector<JQObjParamRec> entries) : m_ref(ref), m_entries(std::move(entries)) {}
    virtual ~CIntGenTransaction() = default;

    virtual MgErr PropertyCommon(VectorOutcome* outcome) = 0;
    virtual MgErr DoMethod(MethodOutcome* outcome) = 0;

protected:
    PropertyCall Properties() { return {m_entries, kLocalCaller}; }
    JQMethCallRec Method()
    {
        return {.method = int32_t(m_entries[0].id), .count = int32_t(m_entries.size()), .parameters = m_entries.data(), .caller = kLocalCaller};
    }

    const uint32_t m_ref;
    std::vector<JQObjParamRec> m_entries;
};

class AppTransaction final : public CIntGenTransaction {
public:
    using CIntGenTransaction::CIntGenTransaction;
    MgErr PropertyCommon(VectorOutcome* outcome) override { return JQAppRefAttrVector(m_ref, Properties(), outcome); }
    MgErr DoMethod(MethodOutcome* outcome) override { return JQAppRefDoMethod(m_ref, Method(), outcome); }
};

class KQTransaction final : public CIntGenTransaction {
public:
    using CIntGenTransaction::CIntGenTransaction;
    MgErr PropertyCommon(VectorOutcome* outcome) override { return KQRefAttrVector(m_ref, Properties(), outcome); }
    MgErr DoMethod(MethodOutcome* outcome) override { return KQRefDoMethod(m_ref, Method(), outcome); }
};

class AskedProperty final : public MainCall {
public:
    explicit AskedProperty(std::unique_ptr<CIntGenTransaction> transaction) : m_transaction(std::move(transaction)) {}
    MgErr Do() override
    {
        VectorOutcome outcome;
        const MgErr err = m_transaction->PropertyCommon(&outcome);
        PStrCpy(m_errorText, outcome.errorText);
        return AnswerOf(err ? err : outcome.error, outcome.async, [](MainCall&, const PropAsyncRefBase& answer) { return answer.err ? answer.err : answer.ierr; });
    }

private:
    const std::unique_ptr<CIntGenTransaction> m_transaction;  // stays until the answer comes, which is read into it
};

class AskedMethod final : public MainCall {
public:
    explicit AskedMethod(std::unique_ptr<CIntGenTransaction> transaction) : m_transaction(std::move(transaction)) {}
    MgErr Do() override
    {
        MethodOutcome outcome;
        const MgErr err = m_transaction->DoMethod(&outcome);
        PStrCpy(m_errorText, outcome.errorText);
        return AnswerOf(err, outcome.async, [](MainCall&, const MethAsyncRef& answer) { return answer.err; });
    }

private:
    const std::unique_ptr<CIntGenTransaction> m_transaction;
};

}  // namespace

static MainThreadWork::Place PlaceFor(MemberFlags flags) { return flags & kNeedsRootLevel ? MainThreadWork::kAtRootLevel : MainThreadWork::kInAnyLoop; }

template <class Call, class Transaction>
static MgErr Ask(uint32_t ref, std::vector<JQObjParamRec> entries, MemberFlags flags, char* errorText)
{
    const CountedPtr<Call> call(new Call(std::make_unique<Transaction>(ref, std::move(entries))));
    return Explain(call->Ask(PlaceFor(flags)), errorText, call->ErrorText());
}

// -- Properties

template <class Transaction> static MgErr AskProperty(uint32_t ref, int32_t classId, uint32_t property, OrNull<void*> value, bool reads,
                                                      char* errorText)
{
    if (!ref || !value)
        return Explain(kArgErr, errorText);
    return CodeOf([&] {
        JQObjParamRec entry;
        InitObjParamRec(&entry, property, value, reads, classId);
        return Ask<AskedProperty, Transaction>(ref, {entry}, FindProperty(classId, property).flags, errorText);
    });
}

static uint32_t AppOrLocal(uint32_t appRef) { return appRef ? appRef : kLocalAppRef; }

MgErr JQGetAppProperty(uint32_t appRefOrOwn, uint32_t property, void* value, OrNull<ErrorTextBuffer> errorText)
{
    return AskProperty<AppTransaction>(AppOrLocal(appRefOrOwn), kClassApplication, property, value, true, errorText);
}
MgErr JQSetAppProperty(uint32_t appRefOrOwn, uint32_t property, const void* value, OrNull<ErrorTextBuffer> errorText)
{
    return AskProperty<AppTransaction>(AppOrLocal(appRefOrOwn), kClassApplication, property, const_cast<void*>(value), false, errorText);
}
MgErr JQGetKQProperty(uint32_t kqRef, uint32_t property, void* value, OrNull<ErrorTextBuffer> errorText)
{
    return AskProperty<KQTransaction>(kqRef, kClassUnit, property, value, true, errorText);
}
MgErr JQSetKQProperty(uint32_t kqRef, uint32_t property, const void* value, OrNull<ErrorTextBuffer> errorText)
{
    return AskProperty<KQTransaction>(kqRef, kClassUnit, property, const_cast<void*>(value), false, errorText);
}

// -- Methods

template <class Transaction>
static MgErr CallMethod(uint32_t ref, int32_t classId, uint32_t number, int32_t count, OrNull<void* const*> parameters, char* errorText)
{
    constexpr int32_t kMostParameters = 64;
    if (!ref || count < 0 || count > kMostParameters || (count && !parameters))
        return Explain(kArgErr, errorText);
    return CodeOf([&] {
        const MethodFacts method = FindMethod(classId, number);
        std::vector<JQObjParamRec> entries(size_t(std::max(count, 1)));
        for (int32_t i = 0; i < int32_t(entries.size()); i++) {
            entries[i].flags = method.IsOutput(i) ? kParamIsRead : kParamIsWritten;
            entries[i].id = number;
            entries[i].type = method.TypeOf(i);
            entries[i].data = i < count ? parameters[i] : nullptr;
        }
        return Ask<AskedMethod, Transaction>(ref, std::move(entries), method.flags, errorText);
    });
}

MgErr AppInvokeMeth(uint32_t appRefOrOwn, uint32_t method, int32_t count, OrNull<void* const*> parameters, OrNull<ErrorTextBuffer> errorText)
{
    return CallMethod<AppTransaction>(AppOrLocal(appRefOrOwn), kClassApplication, method, count, parameters, errorText);
}
MgErr KQInvokeMeth(uint32_t kqRef, uint32_t method, int32_t count, OrNull<void* const*> parameters, OrNull<ErrorTextBuffer> errorText)
{
    return CallMethod<KQTransaction>(kqRef, kClassUnit, method, count, parameters, errorText);
}

// -- Projects and libraries

MgErr OpenProjRef(const char*, uint32_t, uint32_t*, OrNull<ErrorTextBuffer> errorText) { return Explain(kNotInThisSystemErr, errorText); }
MgErr CloseProjRef(uint32_t*) { return kNotInThisSystemErr; }
MgErr CloseProjItemRef(uint32_t*) { return kNotInThisSystemErr; }
MgErr JQProjectProperty(uint32_t, uint32_t, void*, OrNull<ErrorTextBuffer> errorText) { return Explain(kNotInThisSystemErr, errorText); }

MgErr ProjectInvokeMeth(uint32_t, uint32_t, int32_t, void* const*, OrNull<ErrorTextBuffer> errorText)
{
    return Explain(kNotInThisSystemErr, errorText);
}
