// The printer of typed data, which probes show. It is made at the start, before anybody prints, and changed only then.
#pragma once
#include "data/print/PrintNodes.h"
#include "types/kinds/refnums/RefnumKinds.h"
#include <map>

namespace TDP {

// Appends a text for the datum. Not 0: it has none.
using AppendTDRDescribedDataToStringFunctor = MgErr (*)(const TDR& type, const void* data, std::string* text);

// True and false, on their own and as elements of arrays.
struct BooleanTexts {
    std::string truth, falsehood, elementTruth, elementFalsehood;
};

class TDPrint {
public:
    // kArgErr, reported: there is one already, or none.
    static MgErr CreateSingletonInstance();
    static MgErr DisposeSingletonInstance();
    static TDPrint* GetSingletonInstance();  // null, reported: none

    // The text of the datum, no longer than the budget. kArgErr: null text.
    [[nodiscard]] MgErr ConvertToString(const TDR& type, const void* data, std::string* text, uint32_t maxLength) const;

    // Refnums of a kind that a component knows more about than their number. kArgErr: somebody does already, or nobody.
    [[nodiscard]] MgErr RegisterRefnumNodeCreationFunctor(RefnumKind refnumKind, NodeCreationFunctor create);
    MgErr UnregisterRefnumNodeCreationFunctor(RefnumKind refnumKind);
    // For all types without a node of their own; null: "<???>" for each.
    void SetUnknownTDRHandler(OrNull<AppendTDRDescribedDataToStringFunctor> handler) { m_unknownHandler = handler; }
    void ClearUnknownTDRHandler() { m_unknownHandler = nullptr; }
    void SetBooleanTexts(BooleanTexts texts) { m_booleanTexts = std::move(texts); }

    // For the nodes.
    std::unique_ptr<Node> CreateNode(const TDR& type, const void* dataToKeep) const;
    const BooleanTexts& GetBooleanTexts() const { return m_booleanTexts; }
    void AppendUnknown(const TDR& type, const void* data, std::string* text) const;

private:
    std::map<int16_t, NodeCreationFunctor> m_refnumNodes;
    AppendTDRDescribedDataToStringFunctor m_unknownHandler = nullptr;
    BooleanTexts m_booleanTexts;
};

}  // namespace TDP
