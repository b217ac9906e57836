// Creates the request that belongs to each message.
#include "remotecall/ServerRequests.h"
#include "remotecall/ServerParamVectorRequest.h"

RequestPtr NewServerRequest(TSMessage message, const ServerRequestSource& source)
{
    const auto reply = TSMessage(gMsgProp[message].reply);
    switch (message) {
    case kTSAppAttrVectorSend: return NewPropertyRequest(source, TSMessage(reply), Addressee::kApp);
    case kTSKQAttrVectorSend: return NewPropertyRequest(source, TSMessage(reply), Addressee::kUnit);
    case kTSObjAttrVectorSend: return NewPropertyRequest(source, TSMessage(reply), Addressee::kObject);
    case kTSObjAttrVectorSendForPlugInObject: return NewPropertyRequest(source, TSMessage(reply), Addressee::kPlugInObject);
    case kTSProjAttrVectorSend: return NewPropertyRequest(source, TSMessage(reply), Addressee::kProject);
    case kTSJQTargetAttrVectorSend: return NewPropertyRequest(source, TSMessage(reply), Addressee::kTarget);

    case kTSAppDoMethodSend: return NewMethodRequest(source, TSMessage(reply), Addressee::kApp);
    case kTSKQDoMethodSend: return NewMethodRequest(source, TSMessage(reply), Addressee::kUnit);
    case kTSObjDoMethodSend: return NewMethodRequest(source, TSMessage(reply), Addressee::kObject);
    case kTSObjDoMethodSendForPlugInObject: return NewMethodRequest(source, TSMessage(reply), Addressee::kPlugInObject);
    case kTSObjDoExternalMethodSend: return NewMethodRequest(source, TSMessage(reply), Addressee::kExternalObject);
    case kTSProjMethSend: return NewMethodRequest(source, TSMessage(reply), Addressee::kProject);
    case kTSJQTargetMethSend: return NewMethodRequest(source, TSMessage(reply), Addressee::kTarget);

    case kTSGetKQRefSend: return NewGetKQRefRequest(source);
    case kTSCallSend: return NewCallKQRefRequest(source);
    case kTSResetDownSend: return NewResetDownRequest(source);
    case kTSCreateNewKQSend:
    case kTSCreateNewKQObjSend:
    case kTSTypeCastProjRefSend:
    case kTSGetObjRefSend:
    case kTSTypeCastObjSend:
    case kTSTypeCastJQTargetRefSend:
    case kTSKQTypeCastObjSend: return NewRefusedRequest(source, TSMessage(reply));
    default: return nullptr;
    }
}
