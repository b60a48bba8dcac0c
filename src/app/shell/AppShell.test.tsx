import { act, fireEvent, render, screen, waitFor, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { MemoryRouter, Route, Routes, useLocation } from "react-router";
import { beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { createNotifications } from "#service/services/notifications/notifications.ts";
import { press } from "#tests/press.ts";
import { startTestService, type TestService } from "#tests/testService.tsx";
import { speakNews } from "#ui/index.ts";
import { connectionStore, trustConnection } from "../../lib/api/connection.ts";
import { setEncryptionKey } from "../../lib/crypto/contentKey.ts";
import { readPromptPrefs } from "../../lib/preferences/promptPrefs.ts";
import { UserModeProvider } from "../../lib/preferences/userMode.tsx";
import { keepOpenChat } from "../../lib/stores/openChat.ts";
import { storeVendorKey } from "../../lib/vault/vendorKeySync.ts";
import { ThemeProvider } from "../../theme/ThemeProvider.tsx";
import { queueBugReport } from "../ask/bugQueue.ts";
import { AppShell } from "./AppShell.tsx";
import { resolvePageTitle } from "./pageTitle.ts";

/**
 * Replaced before each test. Helpers such as notify read it when they are called, so they reach
 * the service of the running test.
 */
let service: TestService;
beforeEach(async () => {
  service = await startTestService();
});

/**
 * Takes the place of all pages. The hash is left out, so tests compare path and query.
 */
function Address() {
  const { pathname, search } = useLocation();
  return <h1>{pathname + search}</h1>;
}

/**
 * Storage is filled before rendering, because the shell reads settings such as the inspector's
 * width when it starts. The route without a path gives AppShell its Outlet, and the route * puts
 * Address there for whatever path comes.
 */
function open(address: string, stored: Record<string, string> = {}) {
  for (const [key, value] of Object.entries(stored)) localStorage.setItem(key, value);
  render(
    <MemoryRouter initialEntries={[address]}>
      <ThemeProvider>
        <UserModeProvider>
          <Routes>
            <Route element={<AppShell />}>
              <Route path="*" element={<Address />} />
            </Route>
          </Routes>
        </UserModeProvider>
      </ThemeProvider>
    </MemoryRouter>,
  );
}

const ADVANCED = { dw_user_mode: "advanced" };
/**
 * A name given as a string must match in full, so waiting for /app/chat is not satisfied by
 * /app/chat?thread=t1.
 */
const expectAt = (address: string) => screen.findByRole("heading", { level: 1, name: address });
/**
 * Gives the names in document order, or an empty list if there are none. Where an item has a
 * strong element, its text alone counts, so notes beside it do not disturb the comparison.
 */
const namesOf = (role: string) =>
  screen.queryAllByRole(role).map((item) => (item.querySelector("strong") ?? item).textContent);

// The last rows are the edge cases: an escaped space and an underscore both become spaces, a lone
// % that cannot be decoded stays as it is, and a segment of digits gives no title.
it.each([
  ["/app/chats", "History"],
  ["/app/projects/123/work", "Projects"],
  ["/app/settings/account", "Account"],
  ["/app/admin/audit-log", "Admin"],
  ["/app/0123abcd-0/share_target%20x", "Share target x"],
  ["/app/100%", "100%"],
  ["/app/42", ""],
])("%s has the title %j", (path, title) => expect(resolvePageTitle(path)).toBe(title));

it("a page that opened without the service shows the account's advanced features once it answers", async () => {
  await service.account.patch("/v1/prefs", { user_mode: "advanced" });
  // Set before the shell renders, so the first state it shows comes without the service's answer,
  // and is Simple although the account says advanced.
  connectionStore.setState({ isLost: true });
  open("/app/42");
  await screen.findByRole("button", { name: /^Account menu: .*Simple$/ });
  // act lets React finish the updates that the store sets off before the test goes on.
  act(trustConnection);
  await screen.findByRole("button", { name: /^Account menu: .*Advanced$/ });
});

it("an old address leads on without taking the focus; a later page takes it", async () => {
  // Three things meet here: the slash at the end is ignored, the tab of the new home wins over
  // tab=x, and q is carried along.
  open("/app/artifacts/?q=report&tab=x");
  await expectAt("/app/library?tab=saved&q=report");
  // Focus still on the body shows that the redirect did not count as a change of page.
  expect([document.title, document.activeElement]).toEqual(["Library — Corvane", document.body]);
  // The spaces around the text are trimmed and the & is escaped, so a&b arrives as one value,
  // q=a%26b.
  await userEvent.type(screen.getByRole("searchbox", { name: "Search history" }), " a&b {Enter}");
  await expectAt("/app/chats?q=a%26b");
  expect(document.activeElement).toBe(screen.getByRole("main"));
});

it("Advanced features add destinations, and the switcher once there is a team", async () => {
  await service.account.post("/v1/people/CREATE_TEAM", { name: "Library board" });
  open("/app/chat");
  await press(/^Account menu/);
  // The switch for Advanced features is missing from this list because its role is
  // menuitemcheckbox, not menuitem.
  expect(namesOf("menuitem")).toEqual(["Settings", "Help", "Sign out"]);
  await press(/Advanced features/, "menuitemcheckbox");
  // The menu is still open after the switch and shows the longer list. Audit log also needs an
  // admin, which the test account is.
  expect(namesOf("menuitem")).toEqual([
    "Settings",
    "Usage",
    "Advanced",
    "Help",
    "Team",
    "Audit log",
    "Sign out",
  ]);
  // Is a check in itself: getByRole throws if the link is not there.
  screen.getByRole("link", { name: "Routines" });
  await press(/^Switch workspace/);
  await waitFor(() => expect(namesOf("menuitemradio")).toEqual(["Personal", "Library board"]));
});

it("a visit leaves the account's active project alone, until the user chooses another", async () => {
  const add = async (title: string) =>
    (await service.account.post("/v1/projects", { title })).body.project.id;
  // The awaits run one after the other, so Old exists before Current is created.
  const [old, current] = [await add("Old"), await add("Current")];
  await service.account.post(`/v1/projects/${current}/activate`, {});
  const active = async () =>
    (await service.account.get("/v1/projects")).body.projects.find(
      (project: { is_active: unknown }) => project.is_active,
    ).id;
  // Browser and account disagree on purpose: storage names Old, while the service has Current as
  // active. The shell has to show Current and leave the account as it is.
  open("/app/chat", { dw_active_project_id: old });
  await screen.findByText("Current");
  expect(await active()).toBe(current);
  await press(/^Switch project/);
  await press("Old", "menuitemradio");
  // Choosing sends a request that the click does not wait for, so the service is asked until it
  // names Old.
  await expect.poll(active).toBe(old);
});

it("sends a bug report that an earlier visit could not send, also where only the chat is opened", async () => {
  const report = { happened: "It broke.", expected: "", include_context: false, diagnostics: {} };
  // Queued under the account's id before the shell opens, as flushBugQueue is later called with
  // that id.
  queueBugReport(service.account.id, { client_id: "report-1", severity: "annoying", ...report });
  open("/app/chat");
  // The chat page renders no Ask widget, so the request shows that the frame itself sends the
  // queue, once the page has come to rest.
  await expect.poll(() => service.requests).toContain("POST /v1/feedback/bug");
});

describe("the bell", () => {
  // Creates the notice on the service's side, so the shell has to learn of it without any action
  // in the interface.
  const notify = (title: string) =>
    service.cloud
      .use(createNotifications)
      .notify(service.account.id, { kind: "budget_alert", title, body: "" });

  it("counts and lists what arrives, and marks it read at the service", async () => {
    notify("Earlier");
    open("/app/chat");
    await press("Notifications — 1 unread");
    await screen.findByText("Earlier");
    // It is no list of notifications, and an Advanced feature.
    expect(screen.queryByRole("link", { name: /Audit log/ })).toBeNull();
    // Comes while the list is open, unlike the first notice, which was there before the shell.
    notify("Just now");
    // Both rows have a button "Mark as read", so the click is limited to the row of this notice.
    const row = (await screen.findByText("Just now")).closest("li") as HTMLElement;
    await screen.findByRole("button", { name: "Notifications — 2 unread" });
    await userEvent.click(within(row).getByRole("button", { name: "Mark as read" }));
    await expect
      .poll(async () => (await service.account.get("/v1/notifications/unread-count")).body.count)
      .toBe(1);
    // The other notice keeps its button, so one row was marked and not the whole list.
    expect(screen.getAllByRole("button", { name: "Mark as read" })).toHaveLength(1);
  });

  it("brings every earlier notice, such as why a report is missing", async () => {
    notify("Brief failed");
    for (let count = 0; count < 11; count++) notify("Hourly");
    open("/app/chat");
    await press("Notifications — 12 unread");
    // Of twelve notices the newest ten are listed. The eleventh "Hourly" and the older "Brief
    // failed" wait behind "Show earlier".
    await waitFor(() => expect(screen.getAllByText("Hourly")).toHaveLength(10));
    await press("Show earlier");
    await screen.findByText("Brief failed");
    // Ten were there.
    const rows = [...(document.querySelector(".notifications__list")?.children ?? [])];
    // Index 10 is the first of the rows just added. Focus moves there because the button that held
    // it is gone, as the next check shows.
    await waitFor(() => expect(rows.indexOf(document.activeElement as Element)).toBe(10));
    expect(screen.queryByRole("button", { name: "Show earlier" })).toBeNull();
  });

  it("shows a failed load as such, and the true count after a failed read", async () => {
    for (let count = 0; count < 100; count++) notify("x");
    // Fails the list and the marking, but not the count, which the bell still shows as 100.
    service.fail("GET /v1/notifications");
    service.fail("PATCH /v1/notifications/read");
    open("/app/chat");
    await press("Notifications — 100 unread");
    await screen.findByText("Notifications could not be loaded. Close and reopen to retry.");
    // fireEvent returns at once, so the next line sees the count already cleared, before the
    // failed answer brings it back as 99+. An awaited click could let that moment pass.
    fireEvent.click(screen.getByRole("button", { name: "Mark all read" }));
    expect(screen.queryByText("99+")).toBeNull();
    await screen.findByText("99+");
  });
});

/**
 * Lets every media query match, and has to be called before open(). The empty listener methods let
 * code subscribe, but no change is ever reported. onTestFinished belongs to the running test, so
 * this must be called from within one.
 */
function stubPhone() {
  vi.stubGlobal("matchMedia", () => ({ matches: true, addEventListener() {}, removeEventListener() {} }));
  onTestFinished(() => void vi.unstubAllGlobals());
}

it("a phone shows in which of several projects its user works", async () => {
  stubPhone();
  for (const title of ["Barn", "Pond"]) await service.account.post("/v1/projects", { title });
  const { projects } = (await service.account.get("/v1/projects")).body;
  // Picks the second project in the service's own order, whichever title that is, and the test
  // then looks for that title.
  await service.account.post(`/v1/projects/${projects[1].id}/activate`);
  open("/app/chat");
  await screen.findByText(projects[1].title);
});

it("a phone's menu button says how many notifications are unread", async () => {
  stubPhone();
  service.cloud
    .use(createNotifications)
    .notify(service.account.id, { kind: "agent_approval", title: "Keeper waits", body: "" });
  open("/app/projects");
  // The count stands on the menu button first, and again on the bell once the menu is open.
  await press("Open menu — 1 unread");
  await press("Notifications — 1 unread");
  await screen.findByText("Keeper waits");
});

describe("the palette", () => {
  // Waits for the search field before typing, since the palette opens after the keys. Text such as
  // {Enter} is pressed as a key, so one call can search and choose.
  const search = async (text: string) => {
    await userEvent.keyboard("{Control>}k{/Control}");
    await userEvent.type(await screen.findByRole("combobox", { name: "Search command palette" }), text);
  };

  it("opens the inspector's log on the chat page", async () => {
    open("/app/projects");
    // Neither the capitals nor the missing space matter, as labels are matched by the order of
    // their letters.
    await search("SESSIONlog{Enter}");
    await expectAt("/app/chat");
    await screen.findByText(/No activity yet this session/);
  });

  it("leads to the tabs of pages too", async () => {
    open("/app/projects");
    await search("memory lib{Enter}");
    await expectAt("/app/library?tab=memory-library");
  });

  it("keeps the open conversation when it opens the inspector", async () => {
    open("/app/chat?thread=t1");
    await search("open insp{Enter}");
    await screen.findByText("No message selected.");
    // The palette does not navigate when the path is already /app/chat, so thread=t1 stays in the
    // address.
    await expectAt("/app/chat?thread=t1");
  });

  it("leads back to the open chat, as the menu does", async () => {
    keepOpenChat("t1");
    open("/app/projects");
    await search("chat");
    // An option's name joins its title with the text beside it, so the pattern finds the
    // navigation entry and no other one that mentions a chat.
    await press(/^Chat ?Navigation/, "option");
    await expectAt("/app/chat?thread=t1");
  });

  it("takes a choice to the open chat", async () => {
    keepOpenChat("t1");
    open("/app/projects");
    await search("strategy{Enter}");
    // The choice is added to the address of the open chat: thread=t1 stays and strategy=standard
    // follows it.
    await expectAt("/app/chat?thread=t1&strategy=standard");
  });

  it("takes a choice of model or strategy to the chat, and knows the account's keys on every page", async () => {
    const key = crypto.getRandomValues(new Uint8Array(32));
    // The browser gets the same key that encrypts the vendor key below, so the palette can unlock
    // it on a page that is not the chat.
    setEncryptionKey(key);
    await storeVendorKey(key, "mistral", TEST_KEY);
    open("/app/projects", ADVANCED);
    await search("mistral large");
    const [model] = await screen.findAllByRole("option", { name: /^Mistral Large/ });
    await userEvent.click(model as HTMLElement);
    // The colon between vendor and model is written as %3A by URLSearchParams.
    await expectAt("/app/chat?model=mistral%3Amistral-large-latest");
  });

  it("offers the other strategies only with Advanced features, and where nothing fits the whole history", async () => {
    open("/app/chat");
    await search("strategy");
    expect(namesOf("option")).toEqual(["Standard strategy", "Search History for “strategy”"]);
    // Typed on after the word already there, giving "strategy & oak". With no other entry fitting,
    // Enter takes the history search, whose address writes spaces as + and the & as %26.
    await userEvent.keyboard(" & oak{Enter}");
    await expectAt("/app/chats?q=strategy+%26+oak");
  });

  it.each(["vendor", "Providers", "API key"])("leads to the vendors' keys for %s", async (words) => {
    open("/app/chat");
    await search(`${words}{Enter}`);
    await expectAt("/app/settings/plan");
  });
});

it("beside the chat in a narrow window, the sidebar makes room for the inspector", async () => {
  // Matches one width alone, so the window counts as narrow but not as a phone. That is the case
  // in which the open inspector sends the sidebar into its drawer.
  vi.stubGlobal("matchMedia", (query: string) => ({
    matches: query.includes("1099px"),
    addEventListener() {},
    removeEventListener() {},
  }));
  onTestFinished(() => void vi.unstubAllGlobals());
  open("/app/chat", { dw_rightrail_open: "1" });
  await screen.findByRole("complementary", { name: "Inspector" });
  expect(screen.queryByRole("navigation", { name: "Main" })).toBeNull();
  await press("Close inspector");
  await screen.findByRole("navigation", { name: "Main" });
});

describe("the inspector", () => {
  // Stored widths are held between 280 and 520, and one that is no number falls back to 320.
  it.each([
    ["9999", 520],
    ["100", 280],
    ["abc", 320],
  ])("starts at a stored width of %s with %d", async (width, px) => {
    open("/app/chat", { dw_rightrail_open: "1", dw_rightrail_width: width });
    const handle = await screen.findByRole("separator", { name: "Resize inspector panel" });
    expect(handle.getAttribute("aria-valuenow")).toBe(String(px));
    // Dragging 100 pixels to the left widens the panel by 100, up to the limit: 280 becomes 380,
    // 320 becomes 420, and 520 stays. Move and release go to the window, as a pointer may leave
    // the narrow handle.
    fireEvent.mouseDown(handle, { clientX: 500 });
    fireEvent.mouseMove(window, { clientX: 400 });
    fireEvent.mouseUp(window);
    expect(localStorage.getItem("dw_rightrail_width")).toBe(String(Math.min(px + 100, 520)));
  });

  it("takes the place of the Run settings, whose instructions reach the account all the same", async () => {
    await service.account.post("/v1/account/preferences", { system_prompt: "Old." });
    open("/app/chat", { ...ADVANCED, "corvane.run_settings_open": "1" });
    // The shortcut follows right after the change, so the panel goes away before a later save
    // could start from it. The new text must still reach the account and this browser's copy.
    fireEvent.change(await screen.findByDisplayValue("Old."), { target: { value: "Be brief." } });
    fireEvent.keyDown(window, { key: "\\", ctrlKey: true });
    expect(screen.queryByRole("complementary", { name: "Run settings" })).toBeNull();
    await expect
      .poll(async () => (await service.account.get("/v1/account/preferences")).body.system_prompt)
      .toBe("Be brief.");
    expect(readPromptPrefs().systemPrompt).toBe("Be brief.");
  });
});

it("says when the connection is gone, and when it is back", async () => {
  // News is spoken inside a shadow root, which document queries do not enter. The spy is in place
  // before speakNews, so that the root can be read from its results at the end.
  const shadows = vi.spyOn(Element.prototype, "attachShadow");
  // speakNews starts here. What it returns is run when the test ends.
  onTestFinished(speakNews());
  const reach = globalThis.fetch;
  const restore = () => {
    globalThis.fetch = reach;
  };
  // Also registered for the end, so that a test failing halfway does not leave the next one
  // without fetch.
  onTestFinished(restore);
  open("/app/chat");
  // Rejects with a TypeError, as fetch does without a network. Set after the shell has opened, so
  // that the connection is lost and not missing from the start.
  globalThis.fetch = () => Promise.reject(new TypeError("Failed to fetch"));
  window.dispatchEvent(new Event("offline"));
  await press("Retry");
  await screen.findByText(/The connection is still unavailable\./);
  restore();
  await press("Retry");
  await waitFor(() => expect(document.getElementById("offline-banner")).toBeNull());
  await waitFor(() =>
    expect(shadows.mock.results[0]?.value.textContent).toContain("The connection is back."),
  );
});
