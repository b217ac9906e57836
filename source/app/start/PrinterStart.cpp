/*
 * Creates the single TDPrint instance and sets it up: the words for Boolean values, a handler for
 * unknown types, and the functions that make nodes for three kinds of refnums. StopPrinter
 * disposes of the instance.
 */
#include "app/start/PrinterStart.h"
#include "app/AppState.h"
#include "classes/data/ClassPrintNode.h"
#include "data/print/DataAsText.h"
#include "data/print/TDPrint.h"
#include "files/resources/ResourceManager.h"
#include "services/queues/ProbeText.h"
#include "types/kinds/refnums/RefnumKinds.h"
#include "types/kinds/refnums/TDUDClassInst.h"

// A failed read isn't reported: the text then stays empty, and the caller gets `otherwise`.
static std::string BooleanText(int32_t entry, const char* otherwise)
{
    constexpr int32_t kBooleanTexts = 14536;
    std::string text;
    (void)RGetIndStringToStdString(GetAppState()->m_resourceFile, &text, kBooleanTexts, entry);
    return text.empty() ? otherwise : text;
}

MgErr StartPrinter()
{
    if (const MgErr err = TDP::TDPrint::CreateSingletonInstance())
        return err;
    TDP::TDPrint* const printer = TDP::TDPrint::GetSingletonInstance();
    // In the resource each false text comes before its true one: 1 and 2 for single values, 3 and
    // 4 for elements.
    printer->SetBooleanTexts({.truth = BooleanText(2, "TRUE"), .falsehood = BooleanText(1, "FALSE"), .elementTruth = BooleanText(4, "T"),
                              .elementFalsehood = BooleanText(3, "F")});
    printer->SetUnknownTDRHandler(JQVariantStyleUnknownTDRHandler);
    MgErr err = printer->RegisterRefnumNodeCreationFunctor(kRefUDClassInst, MakeUDClassNode);
    // Keeps the first error and skips the registrations after it.
    for (const int16_t kind : {kRefQueue, kRefNotifier})
        err = err ? err : printer->RegisterRefnumNodeCreationFunctor(RefnumKind(kind), MakeMechNode);
    return err;
}

void StopPrinter() { (void)TDP::TDPrint::DisposeSingletonInstance(); }
