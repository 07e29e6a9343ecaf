#include <cstdio>

#include "tivora/strutf8.h"

int main() {
    vumo::strutf8 text("linked");
    std::puts(text.c_str());
    return text.length() == 6 ? 0 : 1;
}
