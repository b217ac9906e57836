// Images in the form that travels (FlexData.h). What they look like there is known to a library that may be installed beside
// the engine.
#pragma once

void LoadImageLibrary();  // without the library images have a type, but cannot travel
void UnloadImageLibrary();
