/*
 * Instantiates the map template explicitly for int and unsigned int.
 */
#include "tivora/map.h"

template class vumostl::map<int, unsigned int>;
