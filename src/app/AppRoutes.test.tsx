/*
 * Opens the web app's routes at an address, as a given user and with a faked service behind them,
 * and checks where the visit ends. `open` prepares the service and renders; `Address` prints the
 * router's location into an `output` element for the tests that follow redirects, while others
 * look for a heading, a button or the sidebar. The tests share the auth store and the document, so
 * the store is reset before each test and the desktop window's mark is taken away after it.
 */
import { render, screen, waitFor } from "@testing-library/react";
import { MemoryRouter, useLocation } from "react-router";
import { beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { fakeService } from "#tests/fakeService.ts";
import type { SessionUser } from "../lib/api/types.ts";
import { markDesktopWindow } from "../lib/desktopWindow.ts";
import { routePlan } from "../lib/navigation/routePlan.ts";
import { SIDEBAR_NAV } from "../lib/navigation/sections.ts";
import { authStore } from "../lib/stores/auth.ts";
import { recallLastUser, rememberLastUser } from "../lib/stores/lastUser.ts";
import { ThemeProvider } from "../theme/ThemeProvider.tsx";
import { ADMIN_PAGES, APP_PAGES, AppRoutes } from "./AppRoutes.tsx";

/**
 * The memory router leaves `window.location` alone, so a redirect shows only in the router's own
 * location.
 */
function Address() {
  const { pathname, search, hash } = useLocation();
  return <output>{pathname + search + hash}</output>;
}

/**
 * `AppRoutes` reads the path at load from `window.location`, so the address goes there as well as
 * into the memory router. `answers` is spread last and can replace a default. The router starts at
 * its last entry, which is `address`, with those of `before` behind it in the history.
 */
function open(address: string, user: SessionUser | null, answers: object = {}, before: string[] = []) {
  window.history.replaceState({}, "", address);
  fakeService({
    "GET /v1/auth/me": user ? { user } : 401,
    "GET /v1/projects": { projects: [{ id: "p1", title: "One", is_active: 1 }] },
    ...answers,
  });
  render(
    <MemoryRouter initialEntries={[...before, address]}>
      <ThemeProvider>
        <AppRoutes />
      </ThemeProvider>
      <Address />
    </MemoryRouter>,
  );
}

/**
 * Call it inside a test, as `onTestFinished` needs, and before `open`, so that the first render
 * already finds the mark.
 */
function frameInDesktopWindow() {
  markDesktopWindow();
  onTestFinished(() => {
    delete document.documentElement.dataset.framedBy;
  });
}

beforeEach(() => {
  vi.restoreAllMocks();
  authStore.setState({ user: null, isLoggedIn: false, bootChecked: false });
});

// The filter keeps what the plan lacks, so a failure lists the forgotten paths. Patterns are
// compared as text, placeholders such as `:projectId` included.
it("has each page and each entry of the menus in the navigation's table, from which the walk through all pages is made", () => {
  const planned = new Set(routePlan.map(({ path }) => path));
  const paths = [...APP_PAGES, ...ADMIN_PAGES].map(([path]) => `/app/${path}`);
  const entries = Object.values(SIDEBAR_NAV).flatMap((menu) => menu.map(({ to }) => to));
  expect([...paths, ...entries].filter((path) => !planned.has(path))).toEqual([]);
});

const member = { id: "m", created_at: "2027-01-01T00:00:00Z" };

// The address is encoded whole into `next`, so its own `?` and `#` stay inside that one parameter.
// A target can lie several redirects away: `/app/vendor-memory` leads to `/app/memory`, and that
// leads on to the settings.
it.each([
  ["/app/chats?q=x#top", null, "/login?next=%2Fapp%2Fchats%3Fq%3Dx%23top"],
  ["/app/prompts", null, "/login?next=%2Fapp%2Fprompts"],
  ["/", null, "/login"],
  ["/", member, "/app/chat"],
  ["/app/prompts?sort=new", member, "/app/library?tab=prompts&sort=new"],
  ["/app/vendor-memory", member, "/app/settings/chat?section=overview"],
  ["/app/settings/memory/library/42", member, "/app/memory/library/42"],
  ["/app/work", member, "/app/projects/p1/work"],
])("%s leads %o to %s", async (address, user, target) => {
  open(address, user);
  await screen.findByText(target, { selector: "output" });
});

// For an operator who is no administrator the route of the metrics isn't there at all, so the
// address counts as unknown.
it.each([
  ["/app/admin/metrics", { ...member, is_operator: true }, "This page doesn't exist"],
  ["/app/admin/dashboard", { ...member, is_operator: true }, "Operator Dashboard"],
  ["/app/admin/metrics", { ...member, isAdmin: true }, "KPI Dashboard"],
  ["/app/settings/chat", member, "Chat"],
  ["/app/settings/vendors/bulk", member, "Set up multiple API keys"],
  ["/app/usage", member, "This is an Advanced feature"],
  ["/app/settings/budgets", member, "Usage"],
  ["/invite", null, "Space Invite"],
  ["/magic-login", null, "Link not valid"],
  ["/nowhere", null, "Page not found"],
])("%s shows %o the page %s", async (address, user, heading) => {
  open(address, user);
  await screen.findByRole("heading", { level: 1, name: heading });
});

it("opens for whoever was signed in last until the service answers, and believes only its refusal", async () => {
  rememberLastUser({ id: "m", display_name: "Mara" });
  let refuses = false;
  open("/app/projects", null, { "GET /v1/auth/me": () => (refuses ? 401 : 502) });
  await screen.findByRole("button", { name: /^Account menu: Mara/ });
  // The fake asks its function again at each request, so the check that `online` sets off gets 401
  // in place of 502.
  refuses = true;
  window.dispatchEvent(new Event("online"));
  await screen.findByText("/login?next=%2Fapp%2Fprojects", { selector: "output" });
  expect(recallLastUser()).toBeNull();
});

it("asks for no sign-in inside the desktop window, which may be renewing the session", async () => {
  frameInDesktopWindow();
  let isRenewed = false;
  open("/app/projects/p1/work", null, { "GET /v1/auth/me": () => (isRenewed ? { user: member } : 401) });
  await screen.findByRole("heading", { name: "Corvane can't be reached" });
  isRenewed = true;
  window.dispatchEvent(new Event("online"));
  await waitFor(() => expect(authStore.getState().user).toMatchObject(member));
  // The address must still be the one opened: a detour to the login page would have changed it.
  screen.getByText("/app/projects/p1/work", { selector: "output" });
});

it("draws no menu beside a page that the desktop window frames, also while it loads", () => {
  frameInDesktopWindow();
  open("/app/projects/p1/work", member);
  // The skeleton proves that the page is still loading; without this line the missing sidebar
  // could be that of a finished page.
  screen.getByText("Loading page…");
  expect(document.querySelector(".frame-outline__sidebar")).toBeNull();
});

it("asks the desktop window for its projects while none is active, and takes it no step back", async () => {
  frameInDesktopWindow();
  // The spy keeps the message from being delivered, and comparing all its calls also fails on a
  // second request.
  const asked = vi.spyOn(window.parent, "postMessage").mockImplementation(() => {});
  open("/app/work", member, { "GET /v1/projects": { projects: [] } }, ["/app/chat"]);
  const request = { type: "open-page", path: "/app/projects" };
  await waitFor(() => expect(asked.mock.calls).toEqual([[{ corvaneDesktop: request }, "*"]]));
  screen.getByText("/app/projects", { selector: "output" });
});

it("sends a new account to the agreement first, in the tab that signed up", async () => {
  sessionStorage.setItem("corvane_tester_pending", "1");
  open("/app/chat", member);
  await screen.findByText("/tester-accept", { selector: "output" });
});
