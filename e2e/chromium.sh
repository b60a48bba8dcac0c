#!/bin/sh
# Chromium without windows, menus and an address bar: with them, walks need a fifth more of the processors.
exec "${CHROMIUM_PATH:-chromium-headless-shell}" "$@"
