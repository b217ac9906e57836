// The application of this engine, as clients see it. Each context owns one object.
#pragma once
#include "server/AppRefCore.h"
#include <map>
#include <optional>

class ThisApp final : public AppRefCore {
public:
    explicit ThisApp(JQContext* context);
    ~ThisApp() override;

    uint32_t GetSelfRef() const { return m_selfRef; }  // valid as long as the object; 0 if there was no memory
    std::optional<uint32_t> maker;                     // the machine of the client that has made the context, if one has
    uint32_t CreateJQAppReference();                   // makes another refnum; returns 0 if there is no memory, or the context is ending
    // Hold keeps the context alive without a refnum until LetGo is called, even if the caller's
    // connection ends in between.
    uint32_t Hold(const Caller& caller);               // returns the number of holds. Throws std::bad_alloc
    // Ends a hold. *left is the number of holds that remain. Returns kForbiddenErr if only other
    // machines hold the context, and the caller may not be a development host.
    MgErr LetGo(const Caller& caller, uint32_t* left);

    MgErr GetRefByName(uint32_t appRef, const QualifiedName& name, const KQRefRequest& request, KQRef** ref, GetKQAsyncRef** async) override;
    MgErr GetRefByPath(uint32_t appRef, ConstPath path, const KQRefRequest& request, KQRef** ref, OrNull<GetKQAsyncRef**> async) override;
    void CheckKQRefObj(KQRef* ref) override {}

    MgErr KQAttrVector(KQRef* ref, const PropertyCall& call, VectorOutcome* outcome) override;
    MgErr AppAttrVector(uint32_t appRef, const PropertyCall& call, VectorOutcome* outcome) override;
    MgErr KQDoMethod(KQRef* ref, const JQMethCallRec& call, MethodOutcome* outcome) override;
    MgErr AppDoMethod(uint32_t appRef, const JQMethCallRec& call, MethodOutcome* outcome) override;
    MgErr GetObjRef(uint32_t kqRefOrNone, uint32_t objRefOrNone, const TDR& type, int32_t word, OrNull<LStrHandle> lastText,
                    OrNull<_LStrArray**> names, int32_t nextWord, OrNull<LStrHandle> text, uint32_t unused, JQObjRef** ref, std::string* errorText,
                    GetObjAsyncRef** async) override;  // needs kqRefOrNone or objRefOrNone

    // Releases a refnum, but never the object's own, for which it returns kNoErr. Returns
    // kBadAppRefErr for 0.
    MgErr ReleaseAppRef(uint32_t appRef) override;
    MgErr Release(KQRef* ref) override;
    int32_t DieIfUnreferenced() override;              // returns the number of open refnums; if it is 0, the context may be deleted

    MgErr ReleaseObjRef(JQObjRef* ref) override;
    MgErr DestroyObjRef(JQObjRef* ref) override;
    MgErr ReleaseProjRef(ProjRef* ref) override;
    MgErr DestroyProjRef(ProjRef* ref) override;
    MgErr ReleaseJQTargetRef(JQTargetRef* ref) override;
    MgErr DestroyJQTargetRef(JQTargetRef* ref) override;
    MgErr ObjAttrVector(JQObjRef* ref, int32_t classId, const PropertyCall& call, VectorOutcome* outcome) override;
    MgErr ObjDoMethod(JQObjRef* ref, int32_t classId, const JQMethCallRec& call, MethodOutcome* outcome) override;
    MgErr TypeCastObjRef(JQObjRef* ref, const TDR& from, const TDR& to, int32_t flags, OrNull<PStr**> out, OrNull<PStr> errorText,
                         TypeCastAsyncRef** async) override;
    MgErr ProjAttrVector(ProjRef* ref, int32_t classId, const PropertyCall& call, VectorOutcome* outcome) override;
    MgErr ProjDoMethod(ProjRef* ref, int32_t classId, const JQMethCallRec& call, MethodOutcome* outcome) override;
    MgErr TypeCastProjRef(ProjRef* ref, const TDR& from, const TDR& to, int32_t flags, OrNull<PStr**> out, OrNull<PStr> errorText,
                          TypeCastAsyncRef** async) override;
    MgErr TypeCastKQRef(KQRef* ref, const TDR& from, const TDR& to, int32_t flags, OrNull<PStr**> out, OrNull<PStr> errorText, TypeCastAsyncRef** async) override;
    MgErr JQTargetAttrVector(JQTargetRef* ref, int32_t classId, const PropertyCall& call, VectorOutcome* outcome) override;
    MgErr JQTargetDoMethod(JQTargetRef* ref, int32_t classId, const JQMethCallRec& call, MethodOutcome* outcome) override;
    MgErr TypeCastJQTargetRef(JQTargetRef* ref, const TDR& from, const TDR& to, int32_t flags, OrNull<PStr**> out, OrNull<PStr> errorText,
                              TypeCastAsyncRef** async) override;

    bool Equal(const AppRefCore* other) const override { return other->IsThisApp() && other->GetContext() == GetContext(); }
    bool IsThisApp() const override { return true; }
    void DPrintfAppRef(OrNull<const char*> format, ...) const override;  // writes one line to the log, which begins with the text

    // These do the work of the functions without "Internal" when nothing has to wait. Calls that
    // have waited use them, too.
    MgErr AppAttrVectorInternal(const PropertyCall& call, VectorOutcome* outcome);
    MgErr AppDoMethodInternal(const JQMethCallRec& call, MethodOutcome* outcome);
    MgErr KQAttrVectorInternal(KQRef* ref, const PropertyCall& call, VectorOutcome* outcome);
    MgErr KQDoMethodInternal(KQRef* ref, const JQMethCallRec& call, MethodOutcome* outcome);

private:
    uint32_t m_selfRef;
    std::map<uint32_t, uint32_t> m_holds;  // number of holds by machine
};
