/*
 * Links the library, prints a text and fails unless its length is six.
 */
#include <cstdio>

#include "all.h"

int main() {
    vumo::strutf8 text("linked");
    std::puts(text.c_str());
    return text.length() == 6 ? 0 : 1;
}
