#!/usr/bin/env bash
# Installs the library into a folder of its own and builds an application against it as users do.
# The application includes every exported header, each also compiled alone. The README's program is
# built too. A project that adds the sources instead is only configured.
set -euo pipefail
build=$1 compiler=$2
here=$(cd "$(dirname "$0")" && pwd)
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT

cmake --install "$build" --prefix "$work/prefix" > /dev/null
for header in "$work"/prefix/include/tivora/*.h; do
    name=tivora/$(basename "$header")
    echo "#include \"$name\"" > "$work/alone.cpp"
    "$compiler" -std=c++17 -Wall -Wextra -Werror -fsyntax-only -I"$work/prefix/include" \
        "$work/alone.cpp" || { echo "$name does not compile alone as C++17"; exit 1; }
    echo "#include \"$name\"" >> "$work/all.h"
done

sed -n '/^```cpp$/,/^```$/{/^```/!p}' "$here/../../README.md" > "$work/readme.cpp"

cmake -S "$here" -B "$work/app" -DCMAKE_PREFIX_PATH="$work/prefix" -DCMAKE_CXX_COMPILER="$compiler" \
    -DGENERATED="$work" > /dev/null
cmake --build "$work/app" > "$work/log" || { cat "$work/log"; exit 1; }
"$work/app/application"

cat > "$work/CMakeLists.txt" << END
cmake_minimum_required(VERSION 3.25)
project(application LANGUAGES CXX)
add_subdirectory($here/../.. tivora)
add_executable(application $here/application.cpp)
target_link_libraries(application tivora::tivora)
END
cmake -S "$work" -B "$work/subdirectory" -DCMAKE_CXX_COMPILER="$compiler" > /dev/null
