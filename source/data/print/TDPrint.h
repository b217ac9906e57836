// Prints typed data as text for probes. The printer is created at start-up and set up before its first use.
#pragma once
#include "data/print/PrintNodes.h"
#include "types/kinds/refnums/RefnumKinds.h"
#include <map>

namespace TDP {

// Appends a text for the datum. Returns an error if the datum has no text.
using AppendTDRDescribedDataToStringFunctor = MgErr (*)(const TDR& type, const void* data, std::string* text);

// Texts for true and false, for single values and for elements of arrays.
struct BooleanTexts {
    std::string truth, falsehood, elementTruth, elementFalsehood;
};

class TDPrint {
public:
    // Create or delete the only printer. They report an error and return kArgErr if there already is one, or if there
    // is none to delete.
    static MgErr CreateSingletonInstance();
    static MgErr DisposeSingletonInstance();
    static TDPrint* GetSingletonInstance();  // returns null and reports the error if there is no printer

    // Writes the datum as text, with at most maxLength characters. Returns kArgErr if text is null.
    [[nodiscard]] MgErr ConvertToString(const TDR& type, const void* data, std::string* text, uint32_t maxLength) const;

    // Set or remove the function that prints refnums of one kind, for components that know more about them than their
    // number. Registering returns kArgErr if the kind already has such a function, unregistering if it has none.
    [[nodiscard]] MgErr RegisterRefnumNodeCreationFunctor(RefnumKind refnumKind, NodeCreationFunctor create);
    MgErr UnregisterRefnumNodeCreationFunctor(RefnumKind refnumKind);
    // Sets the function that prints types without a node. Null prints "<???>" for each.
    void SetUnknownTDRHandler(OrNull<AppendTDRDescribedDataToStringFunctor> handler) { m_unknownHandler = handler; }
    void ClearUnknownTDRHandler() { m_unknownHandler = nullptr; }
    void SetBooleanTexts(BooleanTexts texts) { m_booleanTexts = std::move(texts); }

    // For the nodes (PrintNodes.h).
    std::unique_ptr<Node> CreateNode(const TDR& type, const void* dataToKeep) const;
    const BooleanTexts& GetBooleanTexts() const { return m_booleanTexts; }
    void AppendUnknown(const TDR& type, const void* data, std::string* text) const;

private:
    std::map<int16_t, NodeCreationFunctor> m_refnumNodes;
    AppendTDRDescribedDataToStringFunctor m_unknownHandler = nullptr;
    BooleanTexts m_booleanTexts;
};

}  // namespace TDP
