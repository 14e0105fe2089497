#!/bin/sh
# The engine program as the application finds it among its resources. The option: see engine/main.ts.
exec "$(dirname "$0")/../../node" --no-concurrent-recompilation "$(dirname "$0")/engine.js" "$@"
