// Channels of the I/O scan, and containers of them, that are opened by addresses such as fq.var.io://localhost/Mod1/AI0. Only
// those of this machine can be read and written; of others a program can open, name and force them.
#pragma once
#include "variables/io/IOVRuntime.h"
#include "variables/objects/AddressedObject.h"

namespace fq::variable::dynamic {

class IOVariableObject : public AddressedObject {
public:
    IOVariableObject() : AddressedObject("IOVariableObject", "IO Variable Engine") {}
    bool init(OrNull<const URL*> url, const char* className, JQStatus& status) override;  // the address is an IO_URL
    SmartPtr<IObject> parent(JQStatus& status) const override;

    uint32_t getAllowedAccess(JQStatus& status) const override;
    TDR getActualTDR(JQStatus& status) const override;  // null after a failure
    void open(AccessRights access, const TDR& type, bool readTimestamps, OrNull<uint32_t*> occurrence, OrNull<int32_t*> timeoutMs,
              JQStatus& status) override;
    void syncOpen(AccessRights access, const TDR& type, bool readTimestamps, uint32_t* occurrence, JQStatus& status) override;
    void asyncOpen(AccessRights access, const TDR& type, bool readTimestamps, JQStatus& status) override;
    void finishSyncOpen(AccessRights access, const TDR& type, bool readTimestamps, JQStatus& status) override {}
    void close(JQStatus& status) override;

    void read(void* data, OrNull<ATime128*> time, JQStatus& status) override { Read(data, time, IOVRuntimeImplementation::kEither, status); }
    void scannedRead(void* data, OrNull<ATime128*> time, JQStatus& status) override { Read(data, time, IOVRuntimeImplementation::kScanned, status); }
    void directRead(void* data, OrNull<ATime128*> time, JQStatus& status) override { Read(data, time, IOVRuntimeImplementation::kDirect, status); }
    void write(const void* data, JQStatus& status) override { Write(data, IOVRuntimeImplementation::kEither, status); }
    void scannedWrite(const void* data, JQStatus& status) override { Write(data, IOVRuntimeImplementation::kScanned, status); }
    void directWrite(const void* data, JQStatus& status) override { Write(data, IOVRuntimeImplementation::kDirect, status); }

protected:
    // False: the status has failed, since the module isn't there or the channel is another machine's.
    bool isServedHere(JQStatus& status) const;
    bool hasLocalRunTime() const { return m_localRunTime; }
    const hyx::WString& host() const { return m_host; }  // "localhost" for all names of this machine
    const IO_URL& ioURL() const;
    // By an IOVRuntimeImplementation::Mode. What is neither a channel nor a container has no value.
    virtual void Read(void* data, OrNull<ATime128*> time, fq::variable::IOVRuntimeImplementation::Mode mode, JQStatus& status)
    {
        status.raise(kNotSupportedByObjectErr);
    }
    virtual void Write(const void* data, fq::variable::IOVRuntimeImplementation::Mode mode, JQStatus& status)
    {
        status.raise(kNotSupportedByObjectErr);
    }

    IOVRuntimeImplementation m_runtime;

private:
    hyx::WString m_host;
    bool m_localRunTime = false;
};

class IOVariable final : public IIOVariable, public IOVariableObject {
public:
    bool init(OrNull<const URL*> url, const char* className, JQStatus& status) override;
    IIOVariable* asIOVariable() override { return this; }

    void ForceVariable(const char16_t* address, JqVariant** value, JQStatus& status) override;
    void UnforceVariable(const char16_t* address, JQStatus& status) override;

private:
    void Read(void* data, OrNull<ATime128*> time, fq::variable::IOVRuntimeImplementation::Mode mode, JQStatus& status) override;
    void Write(const void* data, fq::variable::IOVRuntimeImplementation::Mode mode, JQStatus& status) override;
};

// Its value is the array of all its channels' values.
class IOVariableContainer : public IContainer, public IOVariableObject {
public:
    void children(std::vector<SmartPtr<IObject>>* objects, const std::string& classNameOrAny, JQStatus& status) const override;

private:
    void Read(void* data, OrNull<ATime128*> time, fq::variable::IOVRuntimeImplementation::Mode mode, JQStatus& status) override;
    void Write(const void* data, fq::variable::IOVRuntimeImplementation::Mode mode, JQStatus& status) override;
};

// An object of the class, or null with a failed status.
SmartPtr<IObject> OpenIOObject(const IO_URL& url, const std::string& className, JQStatus& status);
void ResolveIOURL(const IO_URL& url, const std::string& classNameOrAny, std::string& urlText, std::string& leafClassName, bool& isProxied, JQStatus& status);

}  // namespace fq::variable::dynamic
