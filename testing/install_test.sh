#!/usr/bin/env bash
# Installs a build and makes the examples against it, with find_package and with pkg-config.
set -euo pipefail
examples=$(realpath "$(dirname "$0")/../examples")
scratch=$(mktemp -d)
trap 'rm -rf "$scratch"' EXIT

cmake --install "$1" --prefix "$scratch/prefix"

cmake -S "$examples" -B "$scratch/build" -G Ninja -DCMAKE_PREFIX_PATH="$scratch/prefix"
cmake --build "$scratch/build"
(cd "$examples/pictures" && "$scratch/build/inspect" "$scratch/result.png")

PKG_CONFIG_PATH=$(dirname "$(find "$scratch/prefix" -name zrlumeno.pc)")
export PKG_CONFIG_PATH
cc "$examples/dark_spots.c" $(pkg-config --cflags --libs zrlumeno) -o "$scratch/spots"
LD_LIBRARY_PATH=$PKG_CONFIG_PATH/.. "$scratch/spots" "$examples/plate.png" "$scratch/result.png"
