// Which request each message makes.
#include "remotecall/ServerRequests.h"
#include "remotecall/ServerParamVectorRequest.h"

RequestPtr NewServerRequest(TSMessage message, const ServerRequestSource& source)
{
    const auto reply = TSMessage(gMsgProp[message].reply);
    switch (message) {
    case kTSAppAttrVectorSend: return NewPropertyRequest(source, reply, Addressee::kApp);
    case kTSKQAttrVectorSend: return NewPropertyRequest(source, reply, Addressee::kUnit);
    case kTSObjAttrVectorSend: return NewPropertyRequest(source, reply, Addressee::kObject);
    case kTSObjAttrVectorSendForPlugInObject: return NewPropertyRequest(source, reply, Addressee::kPlugInObject);
    case kTSProjAttrVectorSend: return NewPropertyRequest(source, reply, Addressee::kProject);
    case kTSJQTargetAttrVectorSend: return NewPropertyRequest(source, reply, Addressee::kTarget);

    case kTSAppDoMethodSend: return NewMethodRequest(source, reply, Addressee::kApp);
    case kTSKQDoMethodSend: return NewMethodRequest(source, reply, Addressee::kUnit);
    case kTSObjDoMethodSend: return NewMethodRequest(source, reply, Addressee::kObject);
    case kTSObjDoMethodSendForPlugInObject: return NewMethodRequest(source, reply, Addressee::kPlugInObject);
    case kTSObjDoExternalMethodSend: return NewMethodRequest(source, reply, Addressee::kExternalObject);
    case kTSProjMethSend: return NewMethodRequest(source, reply, Addressee::kProject);
    case kTSJQTargetMethSend: return NewMethodRequest(source, reply, Addressee::kTarget);

    case kTSGetKQRefSend: return NewGetKQRefRequest(source);
    case kTSCallSend: return NewCallKQRefRequest(source);
    case kTSResetDownSend: return NewResetDownRequest(source);
    case kTSCreateNewKQSend:
    case kTSCreateNewKQObjSend:
    case kTSTypeCastProjRefSend:
    case kTSGetObjRefSend:
    case kTSTypeCastObjSend:
    case kTSTypeCastJQTargetRefSend:
    case kTSKQTypeCastObjSend: return NewRefusedRequest(source, reply);
    default: return nullptr;
    }
}
