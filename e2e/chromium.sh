#!/bin/sh
# Chromium without the page that it loads behind the address bar of each new window: no walk sees that bar, and the
# page costs more than the start of the service. Playwright turns other features off, and only the last such list counts.
for argument; do
  shift
  case $argument in
    --disable-features=*) argument=$argument,WebUIOmniboxPopup,WebUIOmniboxAimPopup ;;
  esac
  set -- "$@" "$argument"
done
exec "${CHROMIUM_PATH:-chromium}" "$@"
