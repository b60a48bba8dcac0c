/*
 * Checks where addresses below /app/settings lead: by an old tab, an old group or a moved section,
 * with the query carried along where that applies. Null stands for an address that stays.
 */
import { expect, test } from "vitest";
import { findRedirect } from "./findRedirect.ts";

test.each([
  ["", "/app/settings/account"],
  ["?tab=developer", "/app/advanced?tab=api-keys"],
  ["?tab=about", "/app/settings/privacy?section=data"],
  ["?tab=unknown", "/app/settings/account"],
  ["security?x=1", "/app/settings/account?section=security"],
  ["profile", "/app/settings/account?section=profile"],
  ["memory?section=library&from=mail&from=web", "/app/library?tab=memory-library&from=mail"],
  ["models?section=api-keys&tab=3&y=2", "/app/advanced?tab=api-keys&y=2"],
  ["privacy?section=trace", "/app/advanced?tab=trace"],
  ["constructor", "/app/settings/account"],
  ["account?section=nonsense", null],
  ["chat?tab=developer", null],
])("/app/settings/%s leads to %s", (address, home) => {
  // An empty address gives the group `""`, and a missing query becomes empty parameters.
  const [group = "", query] = address.split("?");
  expect(findRedirect(group, new URLSearchParams(query))).toBe(home);
});
