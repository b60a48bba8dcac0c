/*
 * Pins down how addresses are rewritten when they come from old links, a sign-in, the desktop's
 * frame or the measurement. Most cases are rows of input and expected output, run through one
 * helper each. The sign-in case instead replaces browser functions first, to show that the helpers
 * manage without them.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { buildRequest } from "#common/apiCalls.ts";
import { desktopEntryPath } from "../../app/desktopEntryPath.ts";
import { redactAnalyticsPath } from "../consent/analyticsPaths.ts";
import { resolveLegacySettingsLink } from "./legacySettings.ts";
import { safeNextPath } from "./nextPath.ts";
import { MERGED_PATH_REDIRECTS, mergeRedirectTarget } from "./routePlan.ts";

// The rows cover the merging of queries: the home's own tab beats the one asked for, a repeated
// parameter keeps its first value, and an empty query adds no question mark.
it.each([
  ["/app/prompts", "?sort=new", "/app/library?tab=prompts&sort=new"],
  ["/app/prompts", "?tab=x", "/app/library?tab=prompts"],
  ["/app/history", "?q=a&q=b", "/app/chats?q=a"],
  ["/app", "", "/app/chat"],
])("%s%s now lives at %s", (path, search, expected) => {
  expect(mergeRedirectTarget(MERGED_PATH_REDIRECTS.get(path) ?? "", search)).toBe(expected);
});

it("leads through the sign-in also in browsers that know fewer operations of addresses", () => {
  // Registered before the spies, so the real functions come back even when an expectation below
  // fails.
  onTestFinished(() => void vi.restoreAllMocks());
  vi.spyOn(URL, "canParse").mockImplementation(() => {
    throw new TypeError("URL.canParse is not a function");
  });
  // Browsers without this property give undefined, so code that relied on it would take a filled
  // query for an empty one.
  vi.spyOn(URLSearchParams.prototype, "size", "get").mockReturnValue(undefined as never);
  expect(safeNextPath("/app/chat?thread=1")).toBe("/app/chat?thread=1");
  const { path } = buildRequest("GET /v1/auth/salt", { query: { email: "mara" } });
  expect(path).toBe("/v1/auth/salt?email=mara");
});

// The last row asks for a name that objects inherit, which must not count as a group.
it.each([
  ["memory", "imports", "/app/library?tab=memory-reviews"],
  ["memory", "unknown", "/app/settings/chat?section=overview"],
  ["constructor", "name", null],
])("the former settings section %s/%s leads to %s", (group, section, expected) => {
  expect(resolveLegacySettingsLink(group, section)).toBe(expected);
});

const longId = "x".repeat(129);

// Anything but an exact match falls back to the chat: dots that climb, an extra segment, an
// overlong id or a trailing line break.
it.each([
  ["/app/work", "/app/work"],
  ["/app/projects/p1/work/plan", "/app/projects/p1/work/plan"],
  ["/app/projects/../work", "/app/chat"],
  ["/app/projects/p1/work/..", "/app/chat"],
  ["/app/projects/p1/work/a/b", "/app/chat"],
  [`/app/projects/${longId}/work`, "/app/chat"],
  ["/app/work\n", "/app/chat"],
  ["", "/app/chat"],
])("the desktop's frame asks for %j and opens %s", (asked, opened) => {
  expect(desktopEntryPath(asked)).toBe(opened);
});

// Position matters as well as the word: the second "share" is replaced like an id, while "room123"
// directly below /app stays.
it.each([
  ["", "/"],
  ["/app/conversation/anything", "/app/conversation/:id"],
  ["/app/rooms/space1/room2", "/app/rooms/:id/room2"],
  ["/share/share/x", "/share/:id/:id"],
  ["/app/settings/123", "/app/settings/:id"],
  ["/app/room123", "/app/room123"],
])("measurement sees %j as %s", (path, seen) => {
  expect(redactAnalyticsPath(path)).toBe(seen);
});
