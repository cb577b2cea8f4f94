#!/bin/sh
# Many flows start a browser. Here it has no graphics card and hardly a network, and is there sooner
# without the processes that it keeps for them.
exec "$FLOWS_CHROMIUM" "$@" --disable-gpu --in-process-gpu \
  --enable-features=NetworkServiceInProcess2 --disable-breakpad
