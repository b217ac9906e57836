// Prints a class value as text: the class's name, a colon, and the data of the levels that may be shown.
#pragma once
#include "data/print/TDPrint.h"

class UDClassTDPNode final : public TDP::Node {
public:
    UDClassTDPNode(const TDR& type, std::string className, std::vector<std::unique_ptr<TDP::Node>> levels);

    TDP::OutputStyle PromoteOutputStyle() override;
    TDP::OutputStyle DemoteOutputStyle() override;
    TDP::OutputStyle GetCurrentOutputStyle() const override { return m_style; }
    void AppendSelfAndChildrenToString(std::string* text) const override;
    uint32_t GetCharacterCountOfSelfAndChildren() const override { return m_count; }
    TDRName GetName() const override { return m_type.GetNameAttr(); }
    TDP::Node* GetChild(uint32_t position) override { return position < m_levels.size() ? m_levels[position].get() : nullptr; }
    void NotifyOfOutputChange(uint32_t oldCount, uint32_t newCount, TDP::OutputStyle oldStyle, TDP::OutputStyle newStyle) override;

private:
    TDP::OutputStyle SetOutputStyle(TDP::OutputStyle style);
    template <class Put> void Output(Put putTextOrNode) const;
    uint32_t Count() const;

    const TDR m_type;
    const std::string m_className;
    const std::vector<std::unique_ptr<TDP::Node>> m_levels;
    TDP::OutputStyle m_style = TDP::kOutputStyleNone;
    uint32_t m_count = 0;
};

// Makes the node for a class value.
std::unique_ptr<TDP::Node> MakeUDClassNode(const TDR& type, const void* dataToKeep, const TDP::TDPrint* printer);
