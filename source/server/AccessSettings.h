// The access lists that contexts and clients set.
#pragma once

class IKQServerSecurity;
IKQServerSecurity* GetKQServerSecurity();  // for the contexts
