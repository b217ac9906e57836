// The panel, menu, dialog, help, printer and image calls of the editions with a screen. Compiled programs and
// external code may still call them by name. Each call returns the fixed result listed here, whatever its
// arguments are.
#include "headless/Answers.h"

extern "C" {

NOT_SUPPORTED(ExtFileDialog) NOT_SUPPORTED(IsDialogControlFromRef) NOT_SUPPORTED(OpenShowObj) NOT_SUPPORTED(SetKeyboardHandlerProc)
NOT_SUPPORTED(KQPrintPanelToPrinter) NOT_SUPPORTED(GetObjSizeFromRef) NOT_SUPPORTED(ResizeObjFromRef) NOT_SUPPORTED(UnitConversionFromG)
NOT_SUPPORTED(RecompileDialogs) NOT_SUPPORTED(SaveDialogAsKQExternal) NOT_SUPPORTED(GetInstalledLanguages)
NOT_SUPPORTED(EIOGetKqScopedUniqueID) NOT_SUPPORTED(JQSetDefaultPrinter)
NO_ANSWER(IOpen) NO_ANSWER(ChangeCurrentScaleToFitKQ) NO_ANSWER(ScaleToFitWindowClosed)
ZERO(ImplementerExists) ZERO(GetRsrcIDFromName) ZERO(DumpDialogsToDirectory)
ONE(CheckShortNameSize)

// Images. No file is written, but the calls of the second group return 0, which callers take for success.
NOT_SUPPORTED(PNGToJQImagePreflight) NOT_SUPPORTED(PNGToJQImage) NOT_SUPPORTED(PNGToJQImageData) NOT_SUPPORTED(PNGToJQImageDataPreflight)
NOT_SUPPORTED(PNGToJQImageDataFromMem) NOT_SUPPORTED(PNGGetImageInfoFromMem) NOT_SUPPORTED(JQImageToPNG) NOT_SUPPORTED(JQImageDataToPNG)
NOT_SUPPORTED(JQImageDataToPNGByteArray) NOT_SUPPORTED(JQImageToGIF)
ZERO(JQImageToJPEG) ZERO(JPEGToJQImagePreflight) ZERO(JPEGToJQImage) ZERO(JPEGToJQImageDataPreflight) ZERO(JPEGToJQImageData)
ZERO(JQImageDataToJPEG)

// Panels inside windows of other programs.
ZERO(AutoSetPITool) ZERO(CallInstrumentForPIPre) ZERO(CallInstrumentForPIPost) ZERO(CheckPIMenuItem) ZERO(CreatePIMenu) ZERO(DestroyPIMenu)
ZERO(DisablePIMenuItem) ZERO(EnablePIMenuItem) ZERO(FinishPIGlobalColorMenu) ZERO(GetPIClusterPartBounds) ZERO(GetPIDataPtr)
ZERO(GetPIBounds) ZERO(GetPIGraphicsPort) ZERO(IsPIClientPanel) ZERO(IsPIInActiveWindow) ZERO(IsPIClusterPartShown) ZERO(IsPIOwnedBy)
ZERO(InsertPIGlobalColorMenu) ZERO(InsertPIMenu) ZERO(InsertPIMenuItem) ZERO(InvalPICtl) ZERO(MoveToPIClusterPart) ZERO(RemovePIMenuItem)
ZERO(SetPIClusterPartPopUp) ZERO(SetPIMouseCursor) ZERO(ShouldAutoSetPITool) ZERO(ShowHidePIClusterPart) ZERO(ShowHidePIPart)
ZERO(ShrinkWrapPICluster) ZERO(SetPIClusterPartSize)

}
