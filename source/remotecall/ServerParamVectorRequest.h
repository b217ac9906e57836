// Requests that read or write properties, or call methods.
#pragma once
#include "remotecall/ParamVector.h"
#include "remotecall/ServerConnection.h"
#include "remotecall/TCPServerRequestHandler.h"
#include "context/TargetExecBehavior.h"
#include "server/AsyncRef.h"
#include <optional>

// What the properties or methods belong to.
enum class Addressee { kApp, kUnit, kObject, kPlugInObject, kExternalObject, kProject, kTarget };

class ServerParamVectorRequest : public TCPServerRequestHandler, IRefnumExchange {
public:
    ServerParamVectorRequest(const ServerRequestSource& source, TSMessage reply, Addressee addressee)
        : TCPServerRequestHandler(source, reply), m_addressee(addressee) {}

protected:
    Addressee To() const { return m_addressee; }
    bool HasOwnFlags() const { return m_addressee == Addressee::kPlugInObject || m_addressee == Addressee::kExternalObject; }
    uint32_t Ref() const;  // for an application: the connection's, unless the client named another one
    Caller Client();
    void ReadAddressee(TCPPacketInflateHelper& reader);  // sets an error if the client was never given the addressee
    void ReadVector(TCPPacketInflateHelper& reader, ParamVector::Kind kind, int32_t countOrAny, const ParamVector::TypeOf& typeOf);
    // Lets the request answer when `async` ends; the request is then deleted.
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

    VectorOutcome m_outcome;  // result of the call, also if it comes later. For a method, only its text is used

private:
    // Returns kInProgressErr after AnswerLater.
    virtual MgErr PerformRequest() = 0;
    // Whether it matters if the client's machine is a development host: some requests do more for hosts, or are for hosts only.
    virtual bool DependsOnHost() const = 0;
    virtual bool HandsOutRefs(const JQObjParamRec& entry) const = 0;
    virtual MgErr ReturnRequest() = 0;  // sends the answer
    // Called if references in the answer became 0 because the client may not use the applications that they lead to. Returns the error to
    // answer with, or 0 to send the answer without them.
    virtual MgErr WithoutRefs() const { return kNoErr; }

    // Refnums are converted as for the client's connection, which may end before the request does.
    uint32_t Received(const TDR& refnumType, uint32_t refnum) override;
    uint32_t Sent(const TDR& refnumType, uint32_t refnum) override;

    bool ExecuteSelf() override;
    bool KnowsWhetherHost(const ServerConnection& connection);  // false: the answer comes later, and the request is run again
    MgErr Answer();  // returns kInProgressErr if the answer comes later; the request is deleted then
    MgErr CheckAddressee() const;
    MgErr CheckRefs(ServerConnection& connection);
    template <class Visit> MgErr VisitOutputs(Visit visit);  // visit(RefKind, uint32_t* ref)
    const JQContext* NextToAsk(const ServerConnection& connection);
    bool IsAdmitted(ServerConnection::RefKind kind, uint32_t ref) const;
    MgErr RetainRefs(ServerConnection& connection);
    void GoOnLater(MgErr err);
    void AnsweredLater(const AsyncRef& async);  // deletes the request

    const Addressee m_addressee;
    uint32_t m_ref = 0;
    struct Admission {
        const JQContext* application;
        bool isAllowed;
    };
    std::vector<Admission> m_admissions;  // one for each application to which references in the answer lead
    std::optional<bool> m_mayBeHost;      // whether the client's machine may be a development host
    bool m_waits = false;                 // until m_mayBeHost or another admission is known
};
