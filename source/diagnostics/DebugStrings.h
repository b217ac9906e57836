// The texts of failure messages: built in, or the application's own.
#pragma once
#include "core/DebugStream.h"
#include "core/ServiceRegistry.h"
#include "platform/OutsideApi.h"

enum DbgString : int32_t { kDbgMgErr, kDbgAssert, kDbgAlert, kDbgAbortAlert, kDbgStrings };  // ORDER DBGSTRING

// The details, what happened and where, go into the text at its "%s".
void WriteFailureMessage(DebugStream& message, DbgString text, const char* details);

// A text in the details, cut so that the place behind it is still seen. Null writes nothing.
class DbgFmtShortText : public DbgFmtToDebugStream {
public:
    explicit DbgFmtShortText(OrNull<const char*> text) : m_text(text) {}
    DebugStream& ToDebugStream(DebugStream& stream) const override;

private:
    const char* m_text;
};

void SetFailureReportAddress(const char* address);  // where users report failures
const char* LastPathComponent(const char* path);

// Asks the application for its own texts.
OUTSIDE_API IServiceObject* GetDbgStringsService();
