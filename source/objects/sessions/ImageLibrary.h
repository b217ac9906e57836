// Images in the form in which they are sent and stored (FlexData.h). A separate library, which may be installed
// with the engine, knows that form.
#pragma once

void LoadImageLibrary();  // without it images have a type, but can't be sent or stored
void UnloadImageLibrary();
