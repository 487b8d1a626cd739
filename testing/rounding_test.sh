#!/usr/bin/env bash
# rounding_test.sh LIBRARY: no function holds a fused multiply-add or an approximate reciprocal,
# whose results differ between processors. Compiler options do not keep all of them out.
set -euo pipefail

objdump --disassemble --demangle --no-show-raw-insn "$1" | awk '
  /^[0-9a-f]+ </ { name = $0 }
  $2 ~ /^(vfn?m(add|sub)|v?rcp|v?rsqrt)/ && !seen[name]++ { print $2 " in " name; found = 1 }
  END { exit found }'
