// What a probe shows of the refnum of a queue or a notifier: its name, or what is wrong with it, and its number.
#pragma once
#include "data/print/TDPrint.h"

MgErr CopyDSMechToStringForProbe(const TDR& type, OrNull<const JQContext*> context, const void* value, void* string);  // value: a refnum's place; string: an LStrHandle*
std::unique_ptr<TDP::Node> MakeMechNode(const TDR& type, const void* value, const TDP::TDPrint* printer);  // the same for the printer
