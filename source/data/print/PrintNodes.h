// A datum as one line of text within a budget of characters. There is a node for each part of the datum, which shows itself
// in steps: first the outer levels, then what is inside them, until the budget is spent. What has no room is "...".
//
//   {count => 5, values => [1, 22, ...]}
#pragma once
#include "types/core/descriptors/TDAttributes.h"
#include "types/core/descriptors/TDR.h"
#include <memory>
#include <string>
#include <vector>

namespace TDP {

enum OutputStyle : int32_t {
    kOutputStyleNone,         // no text
    kOutputStyleAbbreviated,  // containers: only that there is something
    kOutputStyleFull,         // children show as much as they have reached
};

class Node {
public:
    virtual ~Node() = default;

    // One step up or down, or none; the style that is now current. Steps up end at kOutputStyleFull.
    virtual OutputStyle PromoteOutputStyle() = 0;
    virtual OutputStyle DemoteOutputStyle() = 0;
    virtual OutputStyle GetCurrentOutputStyle() const = 0;
    virtual void AppendSelfAndChildrenToString(std::string* text) const = 0;
    virtual uint32_t GetCharacterCountOfSelfAndChildren() const = 0;  // of that text; asked after every step
    virtual TDRName GetName() const = 0;                              // the type's label
    // Made when somebody asks for it, in order. Null: there are no more.
    virtual Node* GetChild(uint32_t position) { return nullptr; }  // asked for in order, from 0
    virtual void SetIsArrayElement() {}  // some are written shorter there

    // The parent of a node observes it: every change of its text or its style.
    void SetObserver(OrNull<Node*> observerToKeep) { m_observer = observerToKeep; }
    virtual void NotifyOfOutputChange(uint32_t oldCount, uint32_t newCount, OutputStyle oldStyle, OutputStyle newStyle) {}

    // For a parent that shows a child before its turn: the child's own next step is then done already.
    void BorrowPromotion() { m_borrowed++, PromoteOutputStyle(); }
    OutputStyle TakeTurn() { return m_borrowed ? m_borrowed--, GetCurrentOutputStyle() : PromoteOutputStyle(); }

protected:
    // Runs a change and tells the observer what has come of it.
    template <class Change> void Observed(Change change)
    {
        const uint32_t count = GetCharacterCountOfSelfAndChildren();
        const OutputStyle style = GetCurrentOutputStyle();
        change();
        Notify(count, GetCharacterCountOfSelfAndChildren(), style, GetCurrentOutputStyle());
    }
    void Notify(uint32_t oldCount, uint32_t newCount, OutputStyle oldStyle, OutputStyle newStyle)
    {
        if (m_observer)
            m_observer->NotifyOfOutputChange(oldCount, newCount, oldStyle, newStyle);
    }

private:
    Node* m_observer = nullptr;
    int32_t m_borrowed = 0;
};

class TDPrint;

// The datum has to outlive the node.
using NodeCreationFunctor = std::unique_ptr<Node> (*)(const TDR& type, const void* data, const TDPrint* printer);

// One piece of text, which is made once. Other components derive their own refnums' nodes from it.
class BaseScalarNode : public Node {
public:
    OutputStyle PromoteOutputStyle() override { return SetOutputStyle(kOutputStyleFull); }
    OutputStyle DemoteOutputStyle() override { return SetOutputStyle(kOutputStyleNone); }
    OutputStyle GetCurrentOutputStyle() const override { return m_style; }
    void AppendSelfAndChildrenToString(std::string* text) const override;
    uint32_t GetCharacterCountOfSelfAndChildren() const override { return m_style ? Text().size() : 0; }
    TDRName GetName() const override { return m_type.GetNameAttr(); }

protected:
    explicit BaseScalarNode(const TDR& type) : m_type(type) {}
    virtual void PopulateCachedStringCore(std::string* text) const = 0;
    const TDR& Type() const { return m_type; }

private:
    OutputStyle SetOutputStyle(OutputStyle style);
    const std::string& Text() const;

    TDR m_type;
    mutable std::string m_text;
    mutable bool m_hasText = false;
    OutputStyle m_style = kOutputStyleNone;
};

// Between brackets, the children that are shown, then one mark for the others. They are shown in order.
class ListNode : public Node {
public:
    OutputStyle PromoteOutputStyle() override { return SetOutputStyle(m_style == kOutputStyleNone ? kOutputStyleAbbreviated : kOutputStyleFull); }
    OutputStyle DemoteOutputStyle() override { return SetOutputStyle(m_style == kOutputStyleFull ? kOutputStyleAbbreviated : kOutputStyleNone); }
    OutputStyle GetCurrentOutputStyle() const override { return m_style; }
    void AppendSelfAndChildrenToString(std::string* text) const override;
    uint32_t GetCharacterCountOfSelfAndChildren() const override;
    TDRName GetName() const override { return m_type.GetNameAttr(); }
    Node* GetChild(uint32_t position) override;  // asked for in order, from 0
    void NotifyOfOutputChange(uint32_t oldCount, uint32_t newCount, OutputStyle oldStyle, OutputStyle newStyle) override;

protected:
    ListNode(const TDR& type, const char* bracketPairToKeep, uint32_t count) : m_type(type), m_brackets(bracketPairToKeep), m_hidden(count) {}
    virtual std::unique_ptr<Node> MakeChild(uint32_t index) = 0;  // null: there is nothing to show of them

private:
    OutputStyle SetOutputStyle(OutputStyle style);

    TDR m_type;
    const char* m_brackets;
    std::vector<std::unique_ptr<Node>> m_children;
    uint32_t m_hidden;          // also those that nobody has made yet
    uint32_t m_shown = 0;
    uint32_t m_shownChars = 0;  // without punctuation
    OutputStyle m_style = kOutputStyleNone;
};

std::unique_ptr<Node> MakeArrayNode(const TDR& type, OrNull<const void*> dataToKeep, const TDPrint* printer);  // also for views
std::unique_ptr<Node> MakeClusterNode(const TDR& type, const void* dataToKeep, const TDPrint* printer);
std::unique_ptr<Node> MakeBooleanNode(const TDR& type, const void* dataToKeep, const TDPrint* printer);
std::unique_ptr<Node> MakeFixedPointNode(const TDR& type, const void* dataToKeep, const TDPrint* printer);
std::unique_ptr<Node> MakeUnknownNode(const TDR& type, const void* dataToKeep, const TDPrint* printer);  // whatever the handler writes

}  // namespace TDP
