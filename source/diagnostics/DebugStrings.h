// Texts of failure messages. The application may replace the built-in ones.
#pragma once
#include "core/DebugStream.h"
#include "core/ServiceRegistry.h"
#include "platform/OutsideApi.h"

enum DbgString : int32_t { kDbgMgErr, kDbgAssert, kDbgAlert, kDbgAbortAlert, kDbgStrings };  // ORDER DBGSTRING

// Writes the text with `details`, which say what happened and where, in place of its "%s".
void WriteFailureMessage(DebugStream& message, DbgString text, const char* details);

// Writes a text, shortened so that the place of the failure after it remains visible. Null writes nothing.
class DbgFmtShortText : public DbgFmtToDebugStream {
public:
    explicit DbgFmtShortText(OrNull<const char*> text) : m_text(text) {}
    DebugStream& ToDebugStream(DebugStream& stream) const override;

private:
    const char* m_text;
};

void SetFailureReportAddress(const char* address);  // the address to which users report failures
const char* LastPathComponent(const char* path);

// The service asks the application for its own texts when it starts.
CPP_API IServiceObject* GetDbgStringsService();
