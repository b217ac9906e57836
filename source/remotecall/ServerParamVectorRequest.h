// Requests for properties and methods: a vector of values to read, to write, or to call with.
#pragma once
#include "remotecall/TCPServerRequestHandler.h"

class ServerParamVectorRequest : public TCPServerRequestHandler {
protected:
    using TCPServerRequestHandler::TCPServerRequestHandler;

    std::vector<JQObjParamRec> m_parameters;
    std::vector<TDR> m_clientTypes;  // one for each; null: the client sent none
    int32_t m_classId = -1;          // of the object that is addressed

private:
    // kDoneLaterErr: somebody completes it, answers and deletes it.
    virtual MgErr PerformRequest() = 0;
    virtual MgErr PostProcessRequest() { return kNoErr; }
    virtual MgErr ReturnRequest() = 0;  // sends the answer
    virtual const TDR& GetParamTDR(int32_t i) const = 0;  // this engine's type of it

    bool ExecuteSelf() override;
};
