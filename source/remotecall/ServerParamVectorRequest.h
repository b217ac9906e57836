// Requests for properties and methods: values to read, to write, or to call with.
#pragma once
#include "remotecall/ParamVector.h"
#include "remotecall/ServerConnection.h"
#include "remotecall/TCPServerRequestHandler.h"
#include "context/TargetExecBehavior.h"
#include "server/AsyncRef.h"
#include <optional>

// Whose they are.
enum class Addressee { kApp, kUnit, kObject, kPlugInObject, kExternalObject, kProject, kTarget };

class ServerParamVectorRequest : public TCPServerRequestHandler, IRefnumExchange {
public:
    ServerParamVectorRequest(const ServerRequestSource& source, TSMessage reply, Addressee addressee)
        : TCPServerRequestHandler(source, reply), m_addressee(addressee) {}

protected:
    Addressee To() const { return m_addressee; }
    bool HasOwnFlags() const { return m_addressee == Addressee::kPlugInObject || m_addressee == Addressee::kExternalObject; }
    uint32_t Ref() const;  // of an application: that of the connection, unless the client named another one
    Caller Client();
    void ReadAddressee(TCPPacketInflateHelper& reader);  // an error: the client was never given him
    void ReadVector(TCPPacketInflateHelper& reader, ParamVector::Kind kind, int32_t countOrAny, const ParamVector::TypeOf& typeOf);
    // For an answer that comes later: the request answers then, and ends.
    template <class Async> MgErr AnswerLater(Async* async)
    {
        if (!async)
            return kFailureErr;
        async->uDat = this;
        async->cbak = [](Async* ended, void* request) {
            auto* const self = static_cast<ServerParamVectorRequest*>(request);
            if constexpr (requires { ended->erri; })
                self->m_outcome.failingIndex = ended->erri, self->m_outcome.error = ended->ierr;
            self->AnsweredLater(*ended);
        };
        return kInProgressErr;
    }

    ParamVector m_vector;
    int32_t m_classId = -1;

    VectorOutcome m_outcome;  // what the dispatch gave, also later. Of a method only the text

private:
    // kInProgressErr: see AnswerLater.
    virtual MgErr PerformRequest() = 0;
    virtual bool DependsOnHost() const = 0;  // for machines that may be development hosts more is done, or for them alone
    virtual bool HandsOutRefs(const JQObjParamRec& entry) const = 0;
    virtual MgErr ReturnRequest() = 0;  // sends the answer
    virtual MgErr WithoutRefs() const { return kNoErr; }  // the answer, when those that it has lead to where the client may not go

    // As his connection says. It may end before the request does.
    uint32_t Received(const TDR& refnumType, uint32_t refnum) override;
    uint32_t Sent(const TDR& refnumType, uint32_t refnum) override;

    bool ExecuteSelf() override;
    bool KnowsWhetherHost(const ServerConnection& connection);  // false: it comes later, and runs the request again
    MgErr Answer();  // kInProgressErr: it comes later, and ends the request
    MgErr CheckAddressee() const;
    MgErr CheckRefs(ServerConnection& connection);
    template <class Visit> MgErr VisitOutputs(Visit visit);  // visit(RefKind, uint32_t* ref)
    const JQContext* NextToAsk(const ServerConnection& connection);
    bool IsAdmitted(ServerConnection::RefKind kind, uint32_t ref) const;
    MgErr RetainRefs(ServerConnection& connection);
    void GoOnLater(MgErr err);
    void AnsweredLater(const AsyncRef& async);  // ends the request

    const Addressee m_addressee;
    uint32_t m_ref = 0;
    struct Admission {
        const JQContext* application;
        bool isAllowed;
    };
    std::vector<Admission> m_admissions;  // of the applications to which the answer's references lead
    std::optional<bool> m_mayBeHost;      // his machine
    bool m_waits = false;                 // until another of these answers is known
};
