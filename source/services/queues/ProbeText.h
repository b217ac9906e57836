// The text by which a probe shows the refnum of a queue or notifier: its number, and its name or what is wrong with it.
#pragma once
#include "data/print/TDPrint.h"

// `value` points to a refnum, `string` to an LStrHandle.
MgErr CopyDSMechToStringForProbe(const TDR& type, OrNull<const JQContext*> context, const void* value, void* string);
// Makes that text for the printer.
std::unique_ptr<TDP::Node> MakeMechNode(const TDR& type, const void* value, const TDP::TDPrint* printer);
