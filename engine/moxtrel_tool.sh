#!/bin/sh
# The engine program as the application finds it among its resources.
exec "${MOXTREL_NODE:-node}" "$(dirname "$0")/engine.js" "$@"
