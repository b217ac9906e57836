// Addresses of shared variables, such as fq.var.net://plant/line/flow: a scheme, which gives the
// kind of the variable, a host and a port, and a path. Texts are UTF-16, and any character can be
// written as "%" and two digits. Comparisons ignore case. An address doesn't change after it was
// made, so any thread may read it.
#pragma once
#include "core/Types.h"
#include "hyx/KavloURL.h"
#include "platform/OutsideApi.h"
#include "variables/JQStatus.h"
#include <atomic>
#include <memory>
#include <string>
#include <vector>

namespace fq::variable {

class URL {
public:
    struct Range {
        uint32_t begin = 0, end = 0;  // both are 0 if the range is empty
    };
    enum PathKind : uint32_t { kNoPath = 0, kAbsolutePath = 1, kRelativePath = 2 };

    static constexpr char16_t genDelim[] = u":/?#[]@";
    static constexpr char16_t illegalPathSegChars[] = u"/?#[]!$&*+;=";
    static constexpr char16_t escaped[] = u"%:/?#[]@!$&*+;=";

    virtual ~URL() = default;
    virtual std::unique_ptr<URL> clone() const;
    // These two return null if the status has failed, or if createURL would fail.
    virtual std::unique_ptr<URL> cloneWithNewScheme(OrNull<const char16_t*> scheme, JQStatus& status) const;  // also null for a null scheme
    virtual std::unique_ptr<URL> cloneWithNewHost(const hyx::WString& host, JQStatus& status) const;
    virtual std::unique_ptr<URL> parent() const;  // null if this address has no path
    std::unique_ptr<URL> withoutPath() const;     // the address of the host alone

    // Tell whether this address lies below the other: isDescendant at any depth, isChild directly.
    virtual bool isDescendant(const URL& other) const;
    virtual bool isChild(const URL& other) const;
    virtual bool isEqual(const URL& other) const;
    virtual bool isSchemeAndAuthorityEqual(const URL& other) const;  // all names of this machine count as equal
    virtual bool arePathSegmentsEqual(const hyx::WString& a, const hyx::WString& b) const;

    virtual const char* featurePackName() const { return ""; }  // the feature pack that opens the address

    // These texts are decoded. Scheme, host and port are in lower case.
    hyx::WString schemeText() const;
    hyx::WString hostText() const;
    hyx::WString portText() const;
    hyx::WString lastSegment() const;  // the variable's name; empty if there is no path
    void pathSegments(std::vector<hyx::WString>* segments) const;  // appends them
    uint32_t segmentCount() const { return uint32_t(m_segments.size()); }
    PathKind pathKind() const { return m_pathKind; }
    bool hasPort() const { return m_port.end; }
    bool isLocalHost() const;  // may look up the host's name, so never call it under a lock

    const hyx::WString& text() const { return m_text; }  // as it was given
    // Returns the same text for all addresses of one variable. With explicitHost this machine is
    // called "localhost"; otherwise its host is left out.
    std::string normalizedURLStr(bool explicitHost) const;
    const std::string& explicitURLStr() const;  // normalizedURLStr(true), computed once
    virtual void appendNormalizedScheme(std::string& out) const;
    virtual void appendNormalizedAuthority(std::string& out, bool explicitHost) const;
    virtual void appendNormalizedPath(std::string& out, bool explicitHost) const;

    // Splits and checks the text, which it takes over. Only for functions that make addresses: if
    // it fails, delete the object.
    virtual void init(hyx::WString& textGivenAway, Range scheme, Range rest, JQStatus& status);

protected:
    virtual const char16_t* pathSeparators() const { return u"/"; }

    bool HostHas(char16_t character) const;

private:
    std::u16string_view Part(Range range) const { return m_text.view().substr(range.begin, range.end - range.begin); }
    void SplitAuthority(JQStatus& status);
    void SplitPath(JQStatus& status);
    int32_t ComparePath(const URL& other) const;

    // A text that is computed on first use, by whichever thread is first. A copied address starts
    // without it, because it may still be changed.
    class KeptText {
    public:
        KeptText() = default;
        KeptText(const KeptText&) {}
        KeptText& operator=(const KeptText&) = delete;
        ~KeptText() { delete m_text.load(); }
        template <class Make> const std::string& Get(Make make) const
        {
            const std::string* kept = m_text.load(std::memory_order_relaxed);
            std::atomic_thread_fence(std::memory_order_acquire);
            if (kept)
                return *kept;
            auto made = std::make_unique<const std::string>(make());
            return m_text.compare_exchange_strong(kept, made.get()) ? *made.release() : *kept;
        }

    private:
        mutable std::atomic<const std::string*> m_text = nullptr;
    };

    hyx::WString m_text;
    KeptText m_explicitText;
    Range m_scheme, m_rest, m_authority, m_host, m_port, m_path;
    PathKind m_pathKind = kNoPath;
    std::vector<Range> m_segments;
};

// The address of a variable that only this engine has.
class GlobalURL : public URL {
public:
    static constexpr char16_t scheme[] = u"fq.var.sp";
    std::unique_ptr<URL> clone() const override;
    const char* featurePackName() const override { return "Global"; }
};

class FileURL : public URL {
public:
    static constexpr char16_t scheme[] = u"fq.var.file";
    std::unique_ptr<URL> clone() const override;
    const char* featurePackName() const override { return "File"; }
};

// An address on the network transport, which has its own form of addresses: no port, and a path
// from the root.
class WSQ_URL : public URL {
public:
    static constexpr char16_t scheme[] = u"fq.var.wsq";
    std::unique_ptr<URL> clone() const override;
    const char* featurePackName() const override { return "WSQ"; }
    void init(hyx::WString& textGivenAway, Range scheme, Range rest, JQStatus& status) override;

    virtual hyx::KavloURL kavloURL(bool explicitHost) const;
    virtual hyx::WString kavloURLWStr(bool explicitHost) const;
    virtual std::string kavloURLStr(bool explicitHost) const;
    // Returns the address of the child with that name. Returns null if the status has failed, or if
    // no address can have the name.
    std::unique_ptr<URL> child(const hyx::WString& name, bool explicitHost, JQStatus& status) const;
};

class NetworkURL : public WSQ_URL {
public:
    static constexpr char16_t scheme[] = u"fq.var.net";
    std::unique_ptr<URL> clone() const override;
    const char* featurePackName() const override { return "Network"; }
};

class IO_URL : public WSQ_URL {
public:
    static constexpr char16_t scheme[] = u"fq.var.io";
    std::unique_ptr<URL> clone() const override;
    const char* featurePackName() const override { return "Industrial"; }
};

// Makes an address of the class that belongs to its scheme; a text without a scheme gets
// defaultScheme. Returns null if the status fails.
std::unique_ptr<URL> createURL(const hyx::WString& address, JQStatus& status, OrNull<const char16_t*> defaultScheme = nullptr);
std::unique_ptr<URL> createURL(const std::string& address, JQStatus& status, OrNull<const char*> defaultScheme = nullptr);
std::unique_ptr<URL> buildURL(const hyx::WString& schemeOrNone, const hyx::WString& hostOrNone, const hyx::WString& portOrNone,
                              const std::vector<hyx::WString>& segmentsOrNone, JQStatus& status);
// The address must begin at a root; otherwise the status gets kNotFromARootErr.
std::unique_ptr<URL> createURLFromKavlo(const hyx::KavloURL& address, JQStatus& status, const char16_t* scheme);
// kavloAddress must have the form \\plant\line\flow; otherwise the function throws
// exception::SyntaxError.
std::unique_ptr<URL> createURLFromKavloText(const std::string& kavloAddress, JQStatus& status, const char16_t* scheme);

// These convert single texts. Characters that can't be decoded become "_".
CPP_API hyx::WString URLUnescapeWide(const std::string& text);
hyx::WString URLUnescape(const hyx::WString& text);
std::string URLEscape(const hyx::WString& text);

}  // namespace fq::variable
