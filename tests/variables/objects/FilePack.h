// Variables for tests. Programs open them by addresses such as "fq.var.file:/plant/level". None of the engine's own packs serves
// such addresses.
#pragma once
#include "core/signals/Occurrence.h"
#include "core/times/Clock.h"
#include "types/catalogue/BuiltInTDs.h"
#include "variables/VariableManager.h"
#include "variables/objects/ObjectBase.h"
#include <functional>

namespace fq::variable::dynamic {

// An integer variable. Opening it may take some time.
class TestVariable final : public IWSQVariable, public ObjectBase {
public:
    // Clones the address, as the caller's may go before the variable does. The name is the last
    // segment, so "fq.var.file:/plant/level" is named "level".
    TestVariable(const URL& url, const char* className) : m_url(url.clone())
    {
        JQStatus status;
        init(hyx::String(url.lastSegment()).c_str(), className, status);
    }
    ~TestVariable() override
    {
        // A test that sets the occurrence hands it over to the variable, which frees it here.
        if (occurrence)
            (void)DeallocOccur(occurrence);
    }
    fq::variable::dynamic::IObject::GenericType omGenericType(JQStatus&) const override { return kVariableType; }
    const URL* url(JQStatus&) const override { return m_url.get(); }
    SmartPtr<IObject> parent(JQStatus&) const override { return nullptr; }
    uint32_t getAllowedAccess(JQStatus&) const override
    {
        // The hook is taken out before it is called, so it runs once even if it leads back to this
        // method.
        if (const auto call = std::exchange(onAsked, nullptr))
            call();
        return allowed;
    }
    TDR getActualTDR(JQStatus&) const override { return GetiL(); }
    const IWSQVariable* asWSQVariable(JQStatus&) const override { return this; }
    IWSQVariable* asWSQVariable(JQStatus&) override { return this; }

    // Without an occurrence the variable is open on return, and wait and timeout stay untouched.
    // With one, the request is only noted and the caller gets the occurrence and the time to wait
    // for it. The opening then ends in finishSyncOpen.
    void open(uint32_t access, const TDR& type, bool readTimestamps, uint32_t* wait, int32_t* timeout, JQStatus& status) override
    {
        opens++;
        if (!occurrence)
            return markOpened(access, type, readTimestamps, status);
        pendingOpen() = {access, type, readTimestamps, true};
        *wait = occurrence;
        *timeout = openTimeout;
    }
    bool isSyncOpenInProgress(uint32_t access, uint32_t* wait, JQStatus&) const override
    {
        // One common right is enough. If reading (1) is pending, a question about 3 gives 1 and so
        // true, while a question about 2 gives 0 and so false.
        const bool isPending = pendingOpen().access & access;
        *wait = isPending ? occurrence : 0;
        return isPending;
    }
    void finishSyncOpen(uint32_t access, const TDR& type, bool readTimestamps, JQStatus& status) override
    {
        // The request is forgotten whether or not the opening succeeds. A test decides the outcome
        // by setting connected beforehand; if it is false, the caller gets kNotOpenErr and the
        // variable isn't marked as open.
        pendingOpen() = {};
        if (connected)
            markOpened(access, type, readTimestamps, status);
        else
            status.raise(kNotOpenErr);
    }
    void read(void* data, ATime128*, JQStatus&) override
    {
        // The hook runs before the value is copied, so it can change the value that this read
        // returns. It gets the caller's buffer, whose contents are overwritten afterwards.
        if (onRead)
            onRead(data);
        *static_cast<int32_t*>(data) = value;
    }
    void write(const void* data, JQStatus&) override { value = *static_cast<const int32_t*>(data); }
    // A value of 0 plays the part of a timeout and puts 99 into the buffer, so a test can tell
    // whether data of a timed out read are used. A value of 5 gives 5 and no timeout.
    void blockingRead(void* data, ATime128*, uint8_t* timedOut, uint32_t*, JQStatus&) override
    {
        *timedOut = value == 0;
        *static_cast<int32_t*>(data) = value ? value : 99;
    }
    // Doesn't wait, so it can't time out.
    void blockingWrite(const void* data, uint8_t* timedOut, uint32_t*, JQStatus& status) override
    {
        *timedOut = 0;
        write(data, status);
    }

    bool canHaveChildren(JQStatus&) const override { return false; }
    SmartPtr<IObject> asNewWSQContainer(JQStatus&) const override { return nullptr; }
    void setClientSideBufferSize(uint32_t elements, JQStatus&) override { bufferSize = elements; }
    uint32_t getClientSideBufferSize(JQStatus&) const override { return bufferSize; }
    uint32_t getNumElementsInReadBuffer(JQStatus&) const override { return 0; }
    bool isConnected(JQStatus&) const override { return connected; }
    void getQuality(std::vector<ErrorIOClust>*, JQStatus&) const override {}
    // Fixed values that tests can recognize, whatever the state of the variable.
    void getRawQuality(uint64_t* quality, int32_t* code, JQStatus&) override
    {
        *quality = 0x8000000000000001;
        *code = 5;
    }

    int32_t value = 0, opens = 0, openTimeout = 60000;
    // While occurrence is 0, the variable opens at once. Otherwise opening stays pending until
    // finishSyncOpen.
    uint32_t allowed = kAllAccessMask, occurrence = 0, bufferSize = 0;
    bool connected = false;
    // Called at each read, unlike onAsked, which is used up by its first call.
    std::function<void(const void* data)> onRead;
    mutable std::function<void()> onAsked;  // called once, when the variable is asked for its rights

private:
    std::unique_ptr<URL> m_url;
};

// A folder whose contents a test sets directly. A folder that is put into itself keeps itself
// alive until its items are cleared.
class TestFolder final : public IContainer, public ObjectBase {
public:
    explicit TestFolder(const URL& url) : m_url(url.clone())
    {
        JQStatus status;
        init(hyx::String(url.lastSegment()).c_str(), variableContainerClassName, status);
    }
    fq::variable::dynamic::IObject::GenericType omGenericType(JQStatus&) const override { return kVariableType; }
    const URL* url(JQStatus&) const override { return m_url.get(); }
    SmartPtr<IObject> parent(JQStatus&) const override { return nullptr; }
    // Replaces the caller's list with all items. The text argument isn't used, so choosing among
    // the items is left to the caller.
    void children(std::vector<SmartPtr<IObject>>* objects, const std::string&, JQStatus&) const override { *objects = items; }

    std::vector<SmartPtr<IObject>> items;

private:
    std::unique_ptr<URL> m_url;
};

// Counts its own references from 0, so it has to be made with new and handed to a SmartPtr at
// once. The last release deletes it.
class TestEngine final : public IEngine {
public:
    explicit TestEngine(const URL& url) : m_url(url.clone()) {}
    void addRef() override { m_references++; }
    void release() override
    {
        if (--m_references == 0)
            delete this;
    }
    const std::string& omEngineClassName(JQStatus&) const override { return m_className; }
    fq::variable::dynamic::IObject::GenericType omEngineGenericType(JQStatus&) const override { return IObject::kVariableType; }
    const URL* url(JQStatus&) const override { return m_url.get(); }
    void close(JQStatus&) override {}
    void remoteEngines(std::vector<SmartPtr<IEngine>>*, JQStatus&) const override {}

private:
    int32_t m_references = 0;
    const std::string m_className = fileVariableEngineClassName;
    std::unique_ptr<URL> m_url;
};

// Each opening makes a new variable. Addresses below "/folders" are those of folders, and there is nothing at addresses below
// "/nothing".
class FilePack final : public VarTypeFeaturePackBase {
public:
    hyx::String name() const override { return "File"; }
    bool installCheck() const override { return true; }
    bool validateAttributes(const Variable&, int32_t&) const override { return true; }
    void resolveURLAndGetLeafClassName(const URL& url, const std::string&, std::string&, std::string& leaf, bool&, JQStatus&) const override
    {
        // An address without a path is an engine, one below "/folders" is a folder, and the rest
        // are variables. So "fq.var.file:/folders/a" gives the class of containers. Addresses
        // below "/nothing" get the class of variables too, as their absence shows only when they
        // are opened.
        leaf = url.pathKind() == URL::kNoPath ? fileVariableEngineClassName : Is(url, u"folders") ? variableContainerClassName : fileVariableClassName;
    }
    SmartPtr<IObject> open(const URL* url, const std::string&, const char*, JQStatus&) const override
    {
        // Returns null without an error in the status, so the caller has to turn null into one.
        if (Is(*url, u"nothing"))
            return nullptr;
        if (Is(*url, u"folders"))
            return SmartPtr<IObject>(new TestFolder(*url));
        last = new TestVariable(*url, fileVariableClassName);
        return SmartPtr<IObject>(last);
    }
    SmartPtr<IEngine> openEngine(const URL* url, const std::string&, const char*, JQStatus&) const override { return SmartPtr<IEngine>(new TestEngine(*url)); }

    // The variable opened last, for tests that want to steer it. It holds no reference, so it is
    // valid only while someone else keeps the variable. Opening a folder leaves it as it was.
    static inline TestVariable* last = nullptr;

private:
    // Compares the whole first segment, so "/folders2/a" isn't below "/folders". An address
    // without a path has no first segment and matches nothing.
    static bool Is(const URL& url, const char16_t* first)
    {
        std::vector<hyx::WString> segments;
        url.pathSegments(&segments);
        return !segments.empty() && segments[0] == first;
    }
};

}  // namespace fq::variable::dynamic
