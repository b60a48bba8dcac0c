import { expect, test, vi } from "vitest";
import { findCorvaneDeepLink, parseCorvaneDeepLink, sanitizeLaunchArgv } from "./deepLinks.ts";
import { createOsIntegration, type OsIntegrationOptions } from "./osIntegration.ts";
import { createFakeShell, type FakeShellOptions } from "./shell/testing/fakeShell.ts";

test.each([
  ["corvane://chat", "chat"],
  ["CORVANE://chat", "chat"],
  ["corvane://open/chat/more", "chat"],
  ["corvane://work", "work"],
  ["corvane://work/p1/w1/runs/r1", "projects/p1/work/w1/runs/r1"],
  ["Corvane://work/p%2E1/w1", "projects/p.1/work/w1"],
  ["corvane://work/", null],
  ["corvane://work/%2E%2E/w1", null],
  ["corvane://WORK/p1/w1", null],
  ["corvane://Chat", null],
  ["corvane://open", null],
  ["corvane:chat", null],
  ["corvane://settings", null],
  [undefined, null],
])("the link %s leads to %s", (link, route) => expect(parseCorvaneDeepLink(link)).toBe(route));

test("only links remain of a launch's arguments", () => {
  const argv = ["/usr/bin/corvane", "--flag", "corvane://nowhere", "corvane://chat", "corvane://files"];
  expect(sanitizeLaunchArgv(argv)).toEqual(["corvane://chat", "corvane://files"]);
  expect(findCorvaneDeepLink(argv)).toBe("chat");
  expect(sanitizeLaunchArgv(undefined)).toEqual([]);
});

function integrate(shellOptions: FakeShellOptions = {}, options: Partial<OsIntegrationOptions> = {}) {
  const shell = createFakeShell(shellOptions);
  const os = createOsIntegration({
    shell,
    ensureTray: () => ({ action: "reuse", owner: "shared" }),
    createWindow: shell.openWindow,
    ...options,
  });
  return { os, shell };
}

test("a link shows the one window at its route, once the page has loaded", () => {
  const { os, shell } = integrate();
  expect(os.routeArgv(["corvane://chat"])).toBe("chat");
  const [window] = shell.created;
  expect(window?.scripts).toEqual(['location.hash = "/chat"; dispatchEvent(new Event("hashchange"))']);
  window?.setLoading(true);
  window?.minimise();
  os.routeArgv(["corvane://work/p1/w1"]);
  expect(window).toMatchObject({ scripts: { length: 1 } });
  expect([window?.minimised(), window?.visible(), window?.focused()]).toEqual([false, true, true]);
  window?.setLoading(false);
  window?.setLoading(false);
  expect(window?.scripts.slice(1)).toEqual([
    'location.hash = "/projects/p1/work/w1"; dispatchEvent(new Event("hashchange"))',
  ]);
  expect(os.routeArgv([])).toBeNull();
  expect(shell.created).toHaveLength(1);
});

test("a held tray turns closing into hiding until the application quits", () => {
  const { os } = integrate();
  os.start();
  const window = os.show() as ReturnType<typeof integrate>["shell"]["created"][number];
  os.attachWindow(window);
  expect(window.userClose()).toBe(false);
  expect(window.visible()).toBe(false);
  os.beginQuit();
  expect(window.userClose()).toBe(true);
});

test("without a tray the window closes and the reason is logged", () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  const ensureTray = () => {
    throw new Error("cannot start the shared tray while other owns the tray");
  };
  const { os, shell } = integrate({}, { ensureTray });
  os.start();
  expect(warn).toHaveBeenCalledWith(
    "[corvane-desktop] shared tray unavailable: cannot start the shared tray while other owns the tray",
  );
  warn.mockRestore();
  os.attachWindow(os.show());
  expect([os.hasSharedTray(), shell.created[0]?.userClose()]).toEqual([false, true]);
});

test("while something would end with it, the window closes only after a yes, and asks once at a time", async () => {
  const answers: ((mayEnd: boolean) => void)[] = [];
  const confirmEnd = () => new Promise<boolean>((resolve) => answers.push(resolve));
  const { os } = integrate({}, { confirmEnd });
  const window = os.show() as ReturnType<typeof integrate>["shell"]["created"][number];
  os.attachWindow(window);
  for (const mayEnd of [false, true]) {
    expect([window.userClose(), window.userClose(), window.destroyed()]).toEqual([false, false, false]);
    expect(answers).toHaveLength(1);
    answers.pop()?.(mayEnd);
    await vi.waitFor(() => expect(window.destroyed()).toBe(mayEnd));
    await Promise.resolve();
  }
});

test("a taken shortcut gives way to the second one, which always shows", async () => {
  const { os, shell } = integrate({ takenShortcuts: ["CommandOrControl+Shift+Space"] });
  os.start();
  await vi.waitFor(() => expect([...shell.held.keys()]).toEqual(["CommandOrControl+Alt+Space"]));
  shell.held.get("CommandOrControl+Alt+Space")?.();
  shell.held.get("CommandOrControl+Alt+Space")?.();
  expect(shell.created[0]?.visible()).toBe(true);
  os.dispose();
  expect(shell.held.size).toBe(0);
});

test("notifications keep their distance, and a click follows the link", () => {
  let now = 1_000_000;
  const { os, shell } = integrate({}, { now: () => now });
  const notify = (after: number, title: string) => {
    now += after;
    return os.notify({ title, body: "Body", link: "corvane://work/p1/w1" }).shown;
  };
  expect(notify(0, "A")).toBe(true);
  expect(notify(1_500, "B")).toBe(false);
  expect(notify(3_500, "A")).toBe(false);
  expect(notify(1_000, "B")).toBe(true);
  expect(notify(11_000, "B")).toBe(true);
  expect(notify(-3_600_000, "B")).toBe(true);
  shell.shown[0]?.onClick?.();
  expect(shell.created[0]?.scripts).toEqual([
    'location.hash = "/projects/p1/work/w1"; dispatchEvent(new Event("hashchange"))',
  ]);
  expect(integrate({ notifications: false }).os.notify({ title: "A", body: "" })).toEqual({ shown: false });
});

test.each([
  ["win32", true],
  ["linux", false],
])("launch at login on %s: %s", (platform, supported) => {
  let openAtLogin = false;
  const loginItems = {
    get: () => ({ openAtLogin }),
    set: (items: { openAtLogin: boolean }) => {
      openAtLogin = items.openAtLogin;
    },
  };
  const { os } = integrate({ loginItems }, { platform });
  expect(os.setLaunchAtLogin({ enabled: true })).toEqual({ supported, enabled: supported });
  expect(openAtLogin).toBe(supported);
});
