// Channels of the I/O scan, and containers of channels, opened by addresses such as
// fq.var.io://localhost/Mod1/AI0. Only channels of this machine can be read and written. Those of
// other machines can be opened, named and forced.
#pragma once
#include "variables/io/IOVRuntime.h"
#include "variables/objects/AddressedObject.h"

namespace fq::variable::dynamic {

class IOVariableObject : public AddressedObject {
public:
    IOVariableObject() : AddressedObject("IOVariableObject", "IO Variable Engine") {}
    bool init(OrNull<const URL*> url, const char* className, JQStatus& status) override;  // url must be an IO_URL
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
    // Returns false if the channel belongs to another machine, or if there is no module. The status
    // has failed then.
    bool isServedHere(JQStatus& status) const;
    bool hasLocalRunTime() const { return m_localRunTime; }
    const hyx::WString& host() const { return m_host; }  // "localhost" for all names of this machine
    const IO_URL& ioURL() const;
    // These read or write the value in that mode. Objects that are neither a channel nor a
    // container have no value.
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

// A container's value is the array of the values of all its channels.
class IOVariableContainer : public IContainer, public IOVariableObject {
public:
    void children(std::vector<SmartPtr<IObject>>* objects, const std::string& classNameOrAny, JQStatus& status) const override;

private:
    void Read(void* data, OrNull<ATime128*> time, fq::variable::IOVRuntimeImplementation::Mode mode, JQStatus& status) override;
    void Write(const void* data, fq::variable::IOVRuntimeImplementation::Mode mode, JQStatus& status) override;
};

// Creates an object of the class. Returns null if the status fails.
SmartPtr<IObject> OpenIOObject(const IO_URL& url, const std::string& className, JQStatus& status);
void ResolveIOURL(const IO_URL& url, const std::string& classNameOrAny, std::string& urlText, std::string& leafClassName, bool& isProxied, JQStatus& status);

}  // namespace fq::variable::dynamic
