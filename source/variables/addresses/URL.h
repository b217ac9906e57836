// Addresses of shared variables, such as fq.var.net://plant/line/flow: a scheme, which says what kind of variable it is, a host
// and a port, and the way to the variable. Texts are UTF-16 and may have any character as "%" and two digits. Comparisons
// ignore case. An address isn't changed once others know it, and may then be read by any thread.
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
        uint32_t begin = 0, end = 0;  // an empty one has two zeros
    };
    enum PathKind : uint32_t { kNoPath = 0, kAbsolutePath = 1, kRelativePath = 2 };

    static constexpr char16_t genDelim[] = u":/?#[]@";
    static constexpr char16_t illegalPathSegChars[] = u"/?#[]!$&*+;=";
    static constexpr char16_t escaped[] = u"%:/?#[]@!$&*+;=";

    virtual ~URL() = default;
    virtual std::unique_ptr<URL> clone() const;
    // Null on a failed status, and whenever createURL would fail.
    virtual std::unique_ptr<URL> cloneWithNewScheme(OrNull<const char16_t*> scheme, JQStatus& status) const;  // null for a null scheme
    virtual std::unique_ptr<URL> cloneWithNewHost(const hyx::WString& host, JQStatus& status) const;
    virtual std::unique_ptr<URL> parent() const;  // null without a path
    std::unique_ptr<URL> withoutPath() const;     // of the host only

    // This one lies below the other: at any depth, or directly.
    virtual bool isDescendant(const URL& other) const;
    virtual bool isChild(const URL& other) const;
    virtual bool isEqual(const URL& other) const;
    virtual bool isSchemeAndAuthorityEqual(const URL& other) const;  // all names of this machine are the same
    virtual bool arePathSegmentsEqual(const hyx::WString& a, const hyx::WString& b) const;

    virtual const char* featurePackName() const { return ""; }  // of the pack that opens it

    // Decoded; scheme, host and port in lower case.
    hyx::WString schemeText() const;
    hyx::WString hostText() const;
    hyx::WString portText() const;
    hyx::WString lastSegment() const;  // the variable's name; empty without a path
    void pathSegments(std::vector<hyx::WString>* segments) const;  // appends them
    uint32_t segmentCount() const { return uint32_t(m_segments.size()); }
    PathKind pathKind() const { return m_pathKind; }
    bool hasPort() const { return m_port.end; }
    bool isLocalHost() const;  // may look the host's name up: never under a lock

    const hyx::WString& text() const { return m_text; }  // as it was given
    // One text for all that name the same. Explicit: this machine is called "localhost", else it has no name.
    std::string normalizedURLStr(bool explicitHost) const;
    const std::string& explicitURLStr() const;  // kept from the first call on
    virtual void appendNormalizedScheme(std::string& out) const;
    virtual void appendNormalizedAuthority(std::string& out, bool explicitHost) const;
    virtual void appendNormalizedPath(std::string& out, bool explicitHost) const;

    // Splits and checks the text, which it takes away. Only for who makes addresses: a failed one is never shown to others.
    virtual void init(hyx::WString& textGivenAway, Range scheme, Range rest, JQStatus& status);

protected:
    virtual const char16_t* pathSeparators() const { return u"/"; }

    bool HostHas(char16_t character) const;

private:
    std::u16string_view Part(Range range) const { return m_text.view().substr(range.begin, range.end - range.begin); }
    void SplitAuthority(JQStatus& status);
    void SplitPath(JQStatus& status);
    int32_t ComparePath(const URL& other) const;

    // Made by whoever asks first; a copy of the address may become another one, and has none.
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

// Variables of this engine only.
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

// On the network transport, which has addresses of its own: no port, and a path from the root.
class WSQ_URL : public URL {
public:
    static constexpr char16_t scheme[] = u"fq.var.wsq";
    std::unique_ptr<URL> clone() const override;
    const char* featurePackName() const override { return "WSQ"; }
    void init(hyx::WString& textGivenAway, Range scheme, Range rest, JQStatus& status) override;

    virtual hyx::KavloURL kavloURL(bool explicitHost) const;
    virtual hyx::WString kavloURLWStr(bool explicitHost) const;
    virtual std::string kavloURLStr(bool explicitHost) const;
    // Of what has that name below this one. Null: the status has failed, or no address can have the name.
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

// Null with a failed status. The scheme says which class it is; a text without one gets the default, which may be null.
std::unique_ptr<URL> createURL(const hyx::WString& address, JQStatus& status, OrNull<const char16_t*> defaultScheme = nullptr);
std::unique_ptr<URL> createURL(const std::string& address, JQStatus& status, OrNull<const char*> defaultScheme = nullptr);
std::unique_ptr<URL> buildURL(const hyx::WString& schemeOrNone, const hyx::WString& hostOrNone, const hyx::WString& portOrNone,
                              const std::vector<hyx::WString>& segmentsOrNone, JQStatus& status);
std::unique_ptr<URL> createURLFromKavlo(const hyx::KavloURL& address, JQStatus& status, const char16_t* scheme);  // address: from a root, else kNotFromARootErr
std::unique_ptr<URL> createURLFromKavloText(const std::string& kavloAddress, JQStatus& status, const char16_t* scheme);  // kavloAddress: as \\plant\line\flow, else exception::SyntaxError

// Single texts. What can't be decoded becomes "_".
OUTSIDE_API hyx::WString URLUnescapeWide(const std::string& text);
hyx::WString URLUnescape(const hyx::WString& text);
std::string URLEscape(const hyx::WString& text);

}  // namespace fq::variable
