// The system's loader never unloads libraries with a variable of this kind.
template <class T> struct Shared {
    static int number;
};
template <class T> int Shared<T>::number = 3;
extern "C" int TestSum(int value) { return value + Shared<int>::number; }
