#!/usr/bin/env bash
# The library exports exactly what include/ declares, which is the whole agreed interface.
set -euo pipefail
export LC_ALL=C
library=$(realpath "$1")
cd "$(dirname "$0")/.."

exported=$(nm -D --defined-only --format=just-symbols "$library" | sort)
declared=$(find include -name '*.h' -printf '#include "%P"\n' | cc -E -P -Iinclude -xc - |
  tr '\n' ' ' | grep -oP 'visibility\("default"\)\)\)[^(;]*?\K\w+(?= *\()' | sort -u)
agreed=$(grep -v '^#' testing/interface.txt | sort)

status=0
complain() { [ -z "$2" ] || { echo "$1:" $2; status=1; }; }
complain "exported but not declared" "$(comm -23 <(echo "$exported") <(echo "$declared"))"
complain "declared but not exported" "$(comm -13 <(echo "$exported") <(echo "$declared"))"
complain "not in testing/interface.txt" "$(comm -23 <(echo "$exported") <(echo "$agreed"))"
complain "agreed but not exported" "$(comm -13 <(echo "$exported") <(echo "$agreed"))"
exit $status
