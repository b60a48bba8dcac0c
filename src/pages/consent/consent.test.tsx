/*
 * Checks consent by its effects: the script elements, cookies, storage entries and requests that
 * follow a choice. A script with an https: source counts as loaded from outside. The tests share
 * one document and one config object, so a test that sets a tag id or leaves a tag script behind
 * has to undo it.
 */
import { render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { MemoryRouter } from "react-router";
import { beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { fakeService } from "#tests/fakeService.ts";
import { config } from "../../lib/config.ts";
import { consumeAnalyticsQuota } from "../../lib/consent/productEvents.ts";
import { readConsent } from "../../lib/consent/record.ts";
import { reportSignUp } from "../../lib/signUpEvent.ts";
import { ConsentBanner } from "./ConsentBanner.tsx";

beforeEach(() => vi.restoreAllMocks());

/** Loaded from other hosts: nothing of it may come without consent. */
const outsideScripts = () =>
  [...document.querySelectorAll("script")].map(({ src }) => src).filter((src) => src.startsWith("https:"));

/**
 * Changes the shared config in place, so that code which has already imported it sees the id. The
 * old value comes back when the test finishes, even if it fails.
 */
function setGoogleTagId(): void {
  const { googleTagId } = config;
  Object.assign(config, { googleTagId: "G-TEST" });
  onTestFinished(() => void Object.assign(config, { googleTagId }));
}

/**
 * Makes one choice in a banner of its own and expects it to close. Unmounting lets the next call
 * begin with a fresh banner.
 */
const answer = async (choice: string) => {
  const { unmount } = render(<ConsentBanner />, { wrapper: MemoryRouter });
  await userEvent.click(await screen.findByText(choice));
  expect(screen.queryByRole("dialog")).toBeNull();
  unmount();
};

it("loads nothing from outside before a choice, in private mode, or after a refusal that also cleans up", async () => {
  setGoogleTagId();
  const service = fakeService();
  const { unmount } = render(<ConsentBanner />, { wrapper: MemoryRouter });
  expect(outsideScripts()).toEqual([]);
  unmount();
  // Marks the tab as being in private mode, in which even "Accept all" must not bring in a script.
  sessionStorage.setItem("dw_active_privacy", "private");
  await answer("Accept all");
  expect(outsideScripts()).toEqual([]);

  // Plants a storage entry and a cookie like those of an analytics client, so that the refusal
  // below has something to clean up.
  localStorage.setItem("ph_project", "{}");
  // biome-ignore lint/suspicious/noDocumentCookie: as the client writes it
  document.cookie = "ph_project=1; path=/";
  // Forgets the acceptance just given, as the banner would otherwise not ask a second time.
  localStorage.removeItem("corvane:consent:v1");
  await answer("Reject all");
  expect(outsideScripts()).toEqual([]);
  expect(localStorage.getItem("ph_project")).toBeNull();
  expect(document.cookie).not.toContain("ph_");
  // Sixteen base64 characters hold twelve bytes, which are exactly "false:false:". The comparison
  // thus covers both refusals and leaves out the version and the padding.
  expect(document.cookie).toContain(`corvane_consent=${btoa("false:false:1").slice(0, 16)}`);
  expect(service.bodies.at(-1)).toMatchObject({ necessary: true, analytics: false, version: "1" });

  reportSignUp();
  expect(service.calls).not.toContain("POST /v1/events/track");
});

it("asks for nothing where nothing would measure, and names what would", async () => {
  const { rerender } = render(<ConsentBanner />, { wrapper: MemoryRouter });
  expect(screen.queryByRole("dialog")).toBeNull();
  setGoogleTagId();
  // The new key makes React mount another banner, which meets the tag id from the start.
  rerender(<ConsentBanner key="later" />);
  expect(await screen.findByText(/analyse usage with Google Analytics\. Reject/)).toBeTruthy();
});

it("loads the web-analytics tag after consent, without advertising or a chat's title", async () => {
  fakeService();
  setGoogleTagId();
  document.title = "My diagnosis — Corvane";
  await answer("Accept all");
  expect(outsideScripts()).toEqual([expect.stringContaining("id=G-TEST")]);
  const { dataLayer = [] } = window as { dataLayer?: ArrayLike<unknown>[] };
  // The queued commands are array-like and not necessarily arrays, so they are copied into real
  // ones before they are compared.
  const commands = dataLayer.map((command) => Array.from(command));
  expect(commands).toContainEqual([
    "consent",
    "update",
    { analytics_storage: "granted", ad_storage: "denied" },
  ]);
  // The page was titled "My diagnosis — Corvane", and only the part that says nothing about the
  // chat may be sent.
  expect(commands).toContainEqual(["event", "page_view", expect.objectContaining({ page_title: "Corvane" })]);
  // Otherwise the script would still be in the document when a later test lists the outside
  // scripts.
  document.querySelector("script[src^='https:']")?.remove();
});

it("counts product events up to the month's limit", () => {
  // December's count of 800,000 is already at the limit, so one more event is refused. A second
  // later it is January, and the count starts again at 1.
  const storage = { getItem: () => JSON.stringify({ month: "2026-12", events: 800_000 }), setItem: vi.fn() };
  expect(consumeAnalyticsQuota("event", { storage, now: new Date("2026-12-31T23:59:59Z") })).toBe(false);
  expect(consumeAnalyticsQuota("event", { storage, now: new Date("2027-01-01T00:00:00Z") })).toBe(true);
  expect(storage.setItem).toHaveBeenCalledWith(
    "corvane_mixpanel_cap_v1",
    JSON.stringify({ month: "2027-01", events: 1, replays: 0 }),
  );
});

it("asks again after 90 days", async () => {
  // 91 days of 86,400,000 ms each, one day past the term. The record is ignored although its
  // version still fits.
  const timestamp = new Date(Date.now() - 91 * 86_400_000).toISOString();
  localStorage.setItem("corvane:consent:v1", JSON.stringify({ analytics: true, version: "1", timestamp }));
  expect(readConsent()).toBeNull();
  setGoogleTagId();
  render(<ConsentBanner />, { wrapper: MemoryRouter });
  expect(await screen.findByText("Reject all")).toBeTruthy();
});

it("loads no session-replay tag unless the operator has set one up", async () => {
  await import("../../standalone/sessionReplay.ts");
  expect(outsideScripts().filter((src) => src.includes("/tag/"))).toEqual([]);
});
