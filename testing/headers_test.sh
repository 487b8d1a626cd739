#!/usr/bin/env bash
# Every public header stands alone in C11 and in C++ without a warning, and an umbrella has it.
set -euo pipefail
cd "$(dirname "$0")/../include"

strict=(-fsyntax-only -I. -Wall -Wextra -Wpedantic -Wshadow -Werror)
for header in $(find . -name '*.h' -printf '%P\n'); do
  echo "#include <$header>" | cc -xc -std=c11 -Wstrict-prototypes "${strict[@]}" -
  echo "#include <$header>" | c++ -xc++ -std=c++11 "${strict[@]}" -
  if [[ $header == */* ]] && ! grep -qF "\"$header\"" ./*.h; then
    echo "no header in include/ itself includes $header"
    exit 1
  fi
done
