// Prints a datum as one line of text with a limited number of characters. Each part of the datum has a node. The
// nodes are expanded step by step, outer levels first, until the limit is reached. "..." stands for parts that don't
// fit.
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
    kOutputStyleAbbreviated,  // containers: shows only that there is content
    kOutputStyleFull,         // shows the children, each in its own current style
};

class Node {
public:
    virtual ~Node() = default;

    // Change the style by at most one step, and return the new style. Steps up end at kOutputStyleFull.
    virtual OutputStyle PromoteOutputStyle() = 0;
    virtual OutputStyle DemoteOutputStyle() = 0;
    virtual OutputStyle GetCurrentOutputStyle() const = 0;
    virtual void AppendSelfAndChildrenToString(std::string* text) const = 0;
    virtual uint32_t GetCharacterCountOfSelfAndChildren() const = 0;  // length of that text; called after every step
    virtual TDRName GetName() const = 0;                              // returns the type's label
    // Returns a child, which is created by the first call. Ask for the children in order, from 0. Returns null if
    // there are no more.
    virtual Node* GetChild(uint32_t position) { return nullptr; }
    virtual void SetIsArrayElement() {}  // some nodes print a shorter text there

    // Sets the observer, which is the node's parent. It is notified of every change of the node's text or style.
    void SetObserver(OrNull<Node*> observerToKeep) { m_observer = observerToKeep; }
    virtual void NotifyOfOutputChange(uint32_t oldCount, uint32_t newCount, OutputStyle oldStyle, OutputStyle newStyle) {}

    // For a parent that expands a child before its turn: the child then skips its own next step.
    void BorrowPromotion() { m_borrowed++, PromoteOutputStyle(); }
    OutputStyle TakeTurn() { return m_borrowed ? m_borrowed--, GetCurrentOutputStyle() : PromoteOutputStyle(); }

protected:
    // Runs a change and notifies the observer of its result.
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

// The datum must outlive the node.
using NodeCreationFunctor = std::unique_ptr<Node> (*)(const TDR& type, const void* data, const TDPrint* printer);

// A node whose text is one piece, created once. Other components derive the nodes of their own refnums from this
// class.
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

// Prints brackets around the children that are shown, followed by one mark for all others. Children are shown in
// order.
class ListNode : public Node {
public:
    OutputStyle PromoteOutputStyle() override { return SetOutputStyle(m_style == kOutputStyleNone ? kOutputStyleAbbreviated : kOutputStyleFull); }
    OutputStyle DemoteOutputStyle() override { return SetOutputStyle(m_style == kOutputStyleFull ? kOutputStyleAbbreviated : kOutputStyleNone); }
    OutputStyle GetCurrentOutputStyle() const override { return m_style; }
    void AppendSelfAndChildrenToString(std::string* text) const override;
    uint32_t GetCharacterCountOfSelfAndChildren() const override;
    TDRName GetName() const override { return m_type.GetNameAttr(); }
    Node* GetChild(uint32_t position) override;  // ask for the children in order, from 0
    void NotifyOfOutputChange(uint32_t oldCount, uint32_t newCount, OutputStyle oldStyle, OutputStyle newStyle) override;

protected:
    ListNode(const TDR& type, const char* bracketPairToKeep, uint32_t count) : m_type(type), m_brackets(bracketPairToKeep), m_hidden(count) {}
    virtual std::unique_ptr<Node> MakeChild(uint32_t index) = 0;  // null: the children can't be shown

private:
    OutputStyle SetOutputStyle(OutputStyle style);

    TDR m_type;
    const char* m_brackets;
    std::vector<std::unique_ptr<Node>> m_children;
    uint32_t m_hidden;          // number of hidden children, including those without a node
    uint32_t m_shown = 0;
    uint32_t m_shownChars = 0;  // without punctuation
    OutputStyle m_style = kOutputStyleNone;
};

std::unique_ptr<Node> MakeArrayNode(const TDR& type, OrNull<const void*> dataToKeep, const TDPrint* printer);  // also for views
std::unique_ptr<Node> MakeClusterNode(const TDR& type, const void* dataToKeep, const TDPrint* printer);
std::unique_ptr<Node> MakeBooleanNode(const TDR& type, const void* dataToKeep, const TDPrint* printer);
std::unique_ptr<Node> MakeFixedPointNode(const TDR& type, const void* dataToKeep, const TDPrint* printer);
// Prints the text of the printer's handler for unknown types.
std::unique_ptr<Node> MakeUnknownNode(const TDR& type, const void* dataToKeep, const TDPrint* printer);

}  // namespace TDP
