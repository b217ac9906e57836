// The loader keeps libraries with such a variable for good.
template <class T> struct Shared {
    static int number;
};
template <class T> int Shared<T>::number = 3;
extern "C" int TestSum(int value) { return value + Shared<int>::number; }
