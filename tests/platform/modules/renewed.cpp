// The next version of lasting.cpp. Variables that both versions have must not be shared.
template <class T> struct Shared {
    static int number;
};
template <class T> int Shared<T>::number = 4;
extern "C" int RenewedSum(int value) { return value + Shared<int>::number; }
