// Linked to renewed.cpp by a test: it calls that one's function, and they share what C++ has only once in each program.
extern "C" int RenewedSum(int value);
extern "C" int TestSum(int value);
extern "C" int SumOfHelper(int value) { return TestSum(value); }
template <class T> struct Shared {
    static int number;
};
template <class T> int Shared<T>::number = 5;
extern "C" int NumberOfHelper() { return RenewedSum(0) == Shared<int>::number ? Shared<int>::number : -1; }
extern "C" const int nameOfSecond __asm__("second.out") = 0, nameOfRenewed __asm__("renewed.out") = 0;
