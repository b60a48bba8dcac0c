/*
 * Checks the names that browsers get from their user agents, down to an empty one.
 */
import { expect, test } from "vitest";
import { nameDevice } from "./deviceName.ts";

test.each([
  ["Firefox on Linux", "Mozilla/5.0 (X11; Linux x86_64; rv:128.0) Gecko/20100101 Firefox/128.0"],
  ["Edge on Windows", "Mozilla/5.0 (Windows NT 10.0; Win64; x64) Chrome/126.0 Safari/537.36 Edg/126.0"],
  ["Chrome on Android", "Mozilla/5.0 (Linux; Android 14; K) Chrome/126.0 Mobile Safari/537.36"],
  ["Safari on iOS", "Mozilla/5.0 (iPhone; CPU iPhone OS 17_5 like Mac OS X) Version/17.5 Safari/604.1"],
  ["Browser", ""],
])("a browser is listed as %s", (name, userAgent) => {
  // The cut name still starts with "Mozilla/" or is empty, so the user agent decides.
  expect(nameDevice(userAgent.slice(0, 50), userAgent)).toBe(name);
});
