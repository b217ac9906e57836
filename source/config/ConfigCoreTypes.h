// Makes the configuration manager know the types of settings: numbers, texts, paths and lists of them.
#pragma once
#include "core/ServiceRegistry.h"

BasicService* ConfigCoreTypesService();
