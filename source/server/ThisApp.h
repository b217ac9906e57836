// The application of this engine, as clients reach it: one object for each context, which owns it.
#pragma once
#include "server/AppRefCore.h"
#include <map>

class ThisApp final : public AppRefCore {
public:
    explicit ThisApp(JQContext* context);
    ~ThisApp() override;

    uint32_t GetSelfRef() const { return m_selfRef; }  // lives as long as the object; 0: no memory
    uint32_t CreateJQAppReference();                   // a further refnum. 0: no memory, or the context ends
    // Keeps the context without a refnum, until somebody lets it go: also when the connection has ended by which he asked for it.
    uint32_t Hold(const Caller& caller);               // how many hold it now. std::bad_alloc
    MgErr LetGo(const Caller& caller, uint32_t* left); // kForbiddenErr: only others hold it, and he may be no development host

    MgErr GetRefByName(uint32_t appRef, const QualifiedName& name, const KQRefRequest& request, KQRef** ref, GetKQAsyncRef** async) override;
    MgErr GetRefByPath(uint32_t appRef, ConstPath path, const KQRefRequest& request, KQRef** ref, OrNull<GetKQAsyncRef**> async) override;
    void CheckKQRefObj(KQRef* ref) override {}

    MgErr KQAttrVector(KQRef* ref, const PropertyCall& call, VectorOutcome* outcome) override;
    MgErr AppAttrVector(uint32_t appRef, const PropertyCall& call, VectorOutcome* outcome) override;
    MgErr KQDoMethod(KQRef* ref, const JQMethCallRec& call, MethodOutcome* outcome) override;
    MgErr AppDoMethod(uint32_t appRef, const JQMethCallRec& call, MethodOutcome* outcome) override;
    MgErr GetObjRef(uint32_t kqRefOrNone, uint32_t objRefOrNone, const TDR& type, PeersWord word, OrNull<LStrHandle> lastText,
                    OrNull<_LStrArray**> names, PeersWord nextWord, OrNull<LStrHandle> text, uint32_t unused, JQObjRef** ref, std::string* errorText,
                    GetObjAsyncRef** async) override;  // one of the first two is needed

    MgErr ReleaseAppRef(uint32_t appRef) override;     // the object's own stays, without an error. kBadAppRefErr: 0
    MgErr Release(KQRef* ref) override;
    int32_t DieIfUnreferenced() override;              // the refnums that are open; without any, the context may go

    MgErr ReleaseObjRef(JQObjRef* ref) override;
    MgErr DestroyObjRef(JQObjRef* ref) override;
    MgErr ReleaseProjRef(ProjRef* ref) override;
    MgErr DestroyProjRef(ProjRef* ref) override;
    MgErr ReleaseJQTargetRef(JQTargetRef* ref) override;
    MgErr DestroyJQTargetRef(JQTargetRef* ref) override;
    MgErr ObjAttrVector(JQObjRef* ref, int32_t classId, const PropertyCall& call, VectorOutcome* outcome) override;
    MgErr ObjDoMethod(JQObjRef* ref, int32_t classId, const JQMethCallRec& call, MethodOutcome* outcome) override;
    MgErr TypeCastObjRef(JQObjRef* ref, const TDR& from, const TDR& to, PeersWord flags, OrNull<PStr**> out, OrNull<PStr> errorText,
                         TypeCastAsyncRef** async) override;
    MgErr ProjAttrVector(ProjRef* ref, int32_t classId, const PropertyCall& call, VectorOutcome* outcome) override;
    MgErr ProjDoMethod(ProjRef* ref, int32_t classId, const JQMethCallRec& call, MethodOutcome* outcome) override;
    MgErr TypeCastProjRef(ProjRef* ref, const TDR& from, const TDR& to, PeersWord flags, OrNull<PStr**> out, OrNull<PStr> errorText,
                          TypeCastAsyncRef** async) override;
    MgErr TypeCastKQRef(KQRef* ref, const TDR& from, const TDR& to, PeersWord flags, OrNull<PStr**> out, OrNull<PStr> errorText, TypeCastAsyncRef** async) override;
    MgErr JQTargetAttrVector(JQTargetRef* ref, int32_t classId, const PropertyCall& call, VectorOutcome* outcome) override;
    MgErr JQTargetDoMethod(JQTargetRef* ref, int32_t classId, const JQMethCallRec& call, MethodOutcome* outcome) override;
    MgErr TypeCastJQTargetRef(JQTargetRef* ref, const TDR& from, const TDR& to, PeersWord flags, OrNull<PStr**> out, OrNull<PStr> errorText,
                              TypeCastAsyncRef** async) override;

    bool Equal(const AppRefCore* other) const override { return other->IsThisApp() && other->GetContext() == GetContext(); }
    bool IsThisApp() const override { return true; }
    void DPrintfAppRef(OrNull<const char*> format, ...) const override;  // one line for the log; the text stands first in it

    // What the vectors and methods above come to when nothing has to wait, and what calls that waited do.
    MgErr AppAttrVectorInternal(const PropertyCall& call, VectorOutcome* outcome);
    MgErr AppDoMethodInternal(const JQMethCallRec& call, MethodOutcome* outcome);
    MgErr KQAttrVectorInternal(KQRef* ref, const PropertyCall& call, VectorOutcome* outcome);
    MgErr KQDoMethodInternal(KQRef* ref, const JQMethCallRec& call, MethodOutcome* outcome);

private:
    uint32_t m_selfRef;
    std::map<uint32_t, uint32_t> m_holds;  // how many each machine has
};
