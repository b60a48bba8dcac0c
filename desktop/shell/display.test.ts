/*
 * Plays the user of a real window: xdotool sends keys and sizes through the display, and the tests
 * compare what the screen shows with what the shell reports. One shell and one window serve nearly
 * all tests, which therefore depend on their order: the page is loaded and shown first, later
 * tests expect the window visible and focused, and the last one closes it. Results arrive from
 * other processes at their own pace, so most steps poll with `until` instead of checking once.
 */
import { execFile, execFileSync, spawn } from "node:child_process";
import { promisify } from "node:util";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { ShellWindow } from "#core/shell/types.ts";
import { startDisplay, startTestShell, type TestShell, until, WINDOW } from "./testing/testShell.ts";
import type { WindowControl } from "./window.ts";
import { connectDisplay } from "./x11.ts";

const run = promisify(execFile);
/**
 * A failed run counts as empty output. A search that finds no window therefore gives "", which
 * tests compare with directly and which keeps `until` polling.
 */
const xdotool = async (...args: string[]) =>
  (await run("xdotool", args).catch(() => ({ stdout: "" }))).stdout.trim();
/** Numbers of the windows on the screen with this title. */
const onScreen = (title: string) => xdotool("search", "--onlyvisible", "--name", title);

/**
 * Gives a dialog its keys until it has answered: a program is told of its focus, and listens to keys, some
 * time after it shows.
 */
async function answerDialog<T>(title: string, answer: Promise<T>, press: () => Promise<unknown>): Promise<T> {
  let answered = false;
  void answer.then(() => {
    answered = true;
  });
  await until(async () => (await xdotool("getactivewindow", "getwindowname")).includes(title));
  // Presses again about every 400 ms, since early keys may be lost. `answered` is checked just
  // before each press, so that no key goes to whatever has the focus after the dialog; the last
  // 100 ms give the answer time to arrive.
  await until(async () => {
    await new Promise((resolve) => setTimeout(resolve, 300));
    if (!answered) await press();
    await new Promise((resolve) => setTimeout(resolve, 100));
    return answered;
  });
  return answer;
}

let display: Awaited<ReturnType<typeof startDisplay>>;
let made: TestShell;
let window: ShellWindow;

beforeAll(async () => {
  display = await startDisplay();
  // `onScreen` finds the window by this title, and the focused field receives the text typed in
  // the test of the browser's keys.
  made = await startTestShell(
    { "index.html": "<!doctype html><title>Corvane window</title><input autofocus>" },
    { headless: false },
  );
  window = made.shell.createWindow(WINDOW);
});

afterAll(async () => {
  // The shell ends first, while the display it is connected to still exists.
  await made.end();
  await display.end();
});

test("finds a window that had appeared before anybody could look", async () => {
  const { adopt, close } = await connectDisplay();
  const program = spawn("zenity", ["--info", "--text=Early"], { stdio: "ignore" });
  // Not awaited yet: the search must have begun before the next call blocks the event loop for two
  // seconds, in which no event of the display can be handled.
  const found = adopt(program.pid as number);
  // Holds up this whole process, as a busy computer does.
  execFileSync("sleep", ["2"]);
  expect((await found).id).toBeGreaterThan(0);
  program.kill();
  close();
});

test("shows the window only when it is told to, with its first picture ready", async () => {
  // Listens before the load starts, or the first frame could come and go unheard.
  const painted = new Promise<void>((resolve) => window.onWindow("first-frame", resolve));
  await Promise.all([window.load({ file: made.page }), painted]);
  expect(await onScreen("Corvane window")).toBe("");
  expect(window.visible()).toBe(false);
  window.show();
  await until(() => onScreen("Corvane window"));
  await until(() => window.focused());
});

test("stays at least as large as asked and tells of each new size", async () => {
  const id = await onScreen("Corvane window");
  let resizes = 0;
  window.onWindow("resize", () => {
    resizes += 1;
  });
  await xdotool("windowsize", id, "1100", "700");
  await until(() => window.contentSize().width === 1_100);
  expect(resizes).toBeGreaterThan(0);
  await xdotool("windowsize", id, "300", "200");
  // The new size arrives later than the command returns. 300 by 200 was asked, and the window
  // stops at 960 by 640.
  await until(() => window.contentSize().width < 1_100);
  expect(window.contentSize()).toEqual({ width: 960, height: 640 });
});

test("minimises and comes back", async () => {
  await xdotool("windowminimize", await onScreen("Corvane window"));
  await until(() => window.minimised());
  window.restore();
  window.focus();
  await until(() => !window.minimised() && window.focused());
});

test("keeps the browser's own keys from opening, closing or leaving anything", async () => {
  const windows = () => xdotool("search", "--onlyvisible", "--class", "corvane-desktop");
  const before = await windows();
  for (const key of [
    "ctrl+n",
    "ctrl+t",
    "ctrl+shift+n",
    "ctrl+j",
    "ctrl+shift+i",
    "F12",
    "F1",
    "ctrl+shift+Delete",
    "alt+Left",
    "ctrl+w",
  ])
    await xdotool("key", key);
  // Shows that editing keys still reach the page: ctrl+a selects "tea" and "cup" replaces it.
  // Without the selection the field would hold "teacup". Waiting for this text also gives the
  // earlier keys time to act before the windows are counted.
  await xdotool("type", "tea");
  await xdotool("key", "ctrl+a");
  await xdotool("type", "cup");
  await until(() => window.evaluate("document.querySelector('input').value === 'cup'"));
  expect(await windows()).toBe(before);
  expect(window.url()).toContain("index.html");
});

test("a field's menu ends with editing, not with the developer tools", async () => {
  // Empty output still splits into one entry, so the number is good only for comparing with an
  // earlier one.
  const listWindows = async () => (await xdotool("search", "--onlyvisible", "--name", "")).split("\n").length;
  const listTargets = async () => {
    const { connection } = await (window as WindowControl).target;
    return (await connection.browser.send("Target.getTargets")).targetInfos.map(({ url }) => url).join();
  };
  const before = await listWindows();
  await xdotool("key", "Menu");
  await until(async () => (await listWindows()) > before);
  // The last entry was "Inspect"; now it is "Writing Direction", which opens a second menu.
  await xdotool("key", "Up", "Return");
  // Waits for either outcome, a second menu or developer tools, so that a wrong last entry fails
  // at the next check and not by running out of time.
  await until(async () => (await listWindows()) > before + 1 || (await listTargets()).includes("devtools"));
  expect(await listTargets()).not.toContain("devtools");
  // One Escape for each open menu. The next test needs the keys to go to the window again.
  await xdotool("key", "Escape", "Escape");
  await until(async () => (await listWindows()) === before);
});

test("asks before the user's close, and may hide instead", async () => {
  // Returning false refuses the close. The page must live on behind the hidden window, which the
  // title read from it proves.
  window.onClose(() => {
    window.hide();
    return false;
  });
  await xdotool("key", "alt+F4");
  await until(async () => (await onScreen("Corvane window")) === "");
  expect(window.visible()).toBe(false);
  expect(await window.evaluate("document.title")).toBe("Corvane window");
  await window.reload();
  window.show();
  await until(() => window.focused());
});

test("hears its shortcut while another program has the focus", async () => {
  const { shortcuts } = made.shell;
  let pressed = 0;
  const count = () => {
    pressed += 1;
  };
  expect(await shortcuts.register("CommandOrControl+Shift+Space", count)).toBe(true);
  const other = spawn("zenity", ["--info", "--text=Another program", "--title=Another program"]);
  await until(() => onScreen("Another program"));
  // The shortcut proves something only once the window has lost the focus; before that, the keys
  // could have reached it the ordinary way.
  await until(() => !window.focused());
  await xdotool("key", "ctrl+shift+space");
  await until(() => pressed === 1);
  // A second shell on the same display meets the first one's grab and is refused. With Alt in
  // place of Shift the modifiers are 12 instead of 5, a combination that is still free.
  const taken = await startTestShell({}, { headless: false });
  expect(await taken.shell.shortcuts.register("CommandOrControl+Shift+Space", count)).toBe(false);
  expect(await taken.shell.shortcuts.register("CommandOrControl+Alt+Space", count)).toBe(true);
  await taken.end();
  shortcuts.release("CommandOrControl+Shift+Space");
  // After the release this press must not count, so `pressed` is still 1 once the other program is
  // gone and the window has the focus back.
  await xdotool("key", "ctrl+shift+space");
  other.kill();
  await until(() => window.focused());
  expect(pressed).toBe(1);
});

test("shows the system's dialogs, where only the second button means yes", async () => {
  const { shell } = made;
  const warning = {
    title: "Sure?",
    message: "Really <b>all</b>",
    detail: "It is gone.",
    buttons: ["Keep", "Erase"],
  };
  // Each call opens a new dialog, because one dialog gives one answer. The result is the button's
  // index: Return and Escape both give 0, "Keep", and only moving on with Tab reaches 1, "Erase".
  const warn = (...keys: string[]) =>
    answerDialog("Sure", shell.showWarning({ ...warning, buttons: ["Keep", "Erase"] }), () =>
      xdotool("key", "--delay", "50", ...keys),
    );
  expect(await warn("Return")).toBe(0);
  expect(await warn("Escape")).toBe(0);
  expect(await warn("Tab", "Return")).toBe(1);

  const filters = [{ name: "History", extensions: ["json"] }];
  const chosen = shell.showOpen({ title: "Choose a file", kind: "file", filters });
  expect(await answerDialog("Choose a file", chosen, () => xdotool("key", "Escape"))).toBeNull();
  const saved = shell.showSave({ title: "Save it", defaultName: "out.json" });
  expect(await answerDialog("Save it", saved, () => xdotool("key", "Escape"))).toBeNull();
});

test("closes when it may, and says that no window is left", async () => {
  window.onClose(() => true);
  // Registered before the key is pressed. The shell emits this after taking the closed window off
  // its list, so `windows()` is already empty when `left` resolves.
  const left = new Promise<void>((resolve) => made.shell.on("all-windows-closed", resolve));
  await until(() => window.focused());
  await xdotool("key", "alt+F4");
  await left;
  expect(window.destroyed()).toBe(true);
  expect(made.shell.windows()).toEqual([]);
  expect(() => window.send("event", 1)).toThrow("has ended");
  // The shell outlives its last window: a new one can still be made and loaded.
  const next = made.shell.createWindow(WINDOW) as WindowControl;
  await next.load({ file: made.page });
  expect(next.title()).toBe("Corvane window");
});
