// A test links this to renewed.cpp. It calls that library's function, and both share what C++ has only once in a program.
extern "C" int RenewedSum(int value);
extern "C" int TestSum(int value);
extern "C" int SumOfHelper(int value) { return TestSum(value); }
template <class T> struct Shared {
    static int number;
};
template <class T> int Shared<T>::number = 5;
extern "C" int NumberOfHelper() { return RenewedSum(0) == Shared<int>::number ? Shared<int>::number : -1; }
extern "C" const int nameOfSecond __asm__("second.out") = 0, nameOfRenewed __asm__("renewed.out") = 0;
