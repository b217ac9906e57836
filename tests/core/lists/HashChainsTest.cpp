/*
 * Checks that chains of elements, linked through a field that ElementLink names, keep elements of
 * equal hash in the order they were added, also while the table grows.
 */
#include "core/lists/HashChains.h"
#include <gtest/gtest.h>

namespace {
struct Element {
    uint32_t hash;
    Element* next = nullptr;
};
struct ElementLink {
    static Element*& Next(Element* element) { return element->next; }
    static uint32_t Hash(const Element* element) { return element->hash; }
};
}  // namespace

TEST(HashChains, KeepsTheOrderOfEqualHashesWhileItGrows)
{
    constexpr auto kAny = [](const Element*) { return true; };
    // The vector has its full size from the start, as the chains link the elements by address.
    std::vector<Element> elements(1000);
    HashChains<Element, ElementLink> chains;
    for (size_t i = 0; i < elements.size(); i++) {
        // Elements share a hash in pairs: 2 and 3 both get 0x101.
        elements[i].hash = uint32_t(i / 2 * 0x101);
        chains.Add(&elements[i]);
    }
    for (size_t i = 0; i < elements.size(); i += 2) {
        EXPECT_EQ(chains.Find(elements[i].hash, kAny), &elements[i]);
        chains.Remove(&elements[i]);
        // Removing an element that is already out must leave its twin in place.
        chains.Remove(&elements[i]);
        EXPECT_EQ(chains.Find(elements[i].hash, kAny), &elements[i + 1]);
    }
    size_t left = 0;
    chains.ForEach([&](const Element*) { left++; });
    EXPECT_EQ(left, elements.size() / 2);
    EXPECT_EQ(chains.Find(1, kAny), nullptr);
}
