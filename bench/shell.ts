/** The desktop shell beside a bare one: what the bridge adds to its channel, and the shell to a first picture. */
import { existsSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { buildIsolationScript } from "#core/bridge/isolationScript.ts";
import { startBrowser } from "#desktop/shell/browser.ts";
import type { Session } from "#desktop/shell/client.ts";
import { createChromiumShell } from "#desktop/shell/index.ts";
import type { WindowControl } from "#desktop/shell/window.ts";
import { compare, compareReported, type Row } from "./row.ts";

/**
 * Measures the desktop shell against a plain counterpart in two ways. For the bridge, calls
 * through the isolation script and calls through a minimal binding run in the same window. For the
 * first picture, the shell with the built page is timed against a browser that shows an almost
 * empty one. Each start gets a temporary profile folder and hands back a function that ends the
 * browser and deletes the folder; whoever started it has to call it.
 */
const rendererFolder = join(import.meta.dirname, "../dist/renderer");
const page = join(rendererFolder, "index.html");
const size = { title: "Corvane Desktop", width: 1_280, height: 800, minWidth: 960, minHeight: 640 };

async function openShell() {
  const userData = mkdtempSync(join(tmpdir(), "corvane-bench-"));
  // A promise runs its function at once, so `exit` is already the real one when the shell is
  // created below.
  let exit = () => {};
  const ended = new Promise<void>((resolve) => {
    exit = resolve;
  });
  const shell = await createChromiumShell({
    application: rendererFolder,
    resources: rendererFolder,
    userData,
    packaged: true,
    developmentLaunch: false,
    rendererFolder,
    site: "corvane.example",
    headless: true,
    temporary: true,
    exit,
  });
  return {
    shell,
    // The order matters: `quit` only begins the end, `ended` waits until the shell reports its
    // exit, and only then is the folder deleted that the browser was using.
    async end() {
      shell.quit();
      await ended;
      rmSync(userData, { recursive: true, force: true });
    },
  };
}

/** The same channel with nothing on it: text out through a binding, text back through a script. */
async function openEcho(session: Session): Promise<void> {
  // The session reports calls of other bindings here too, so the name is checked first.
  session.on("Runtime.bindingCalled", ({ name, payload, executionContextId }) => {
    if (name !== "echoOut") return;
    // The payload is JSON already. Encoding it again makes a string literal of it, so `echoIn`
    // receives text and parses it once, as a real channel would have to.
    const expression = `echoIn(${JSON.stringify(payload)})`;
    // The answer goes to the context that made the call. Nothing waits for the result here,
    // because the page's own promise shows when it has arrived.
    void session.send("Runtime.evaluate", { expression, contextId: executionContextId, silent: true });
  });
  await session.send("Runtime.addBinding", { name: "echoOut" });
  // `echoIn` is replaced by each call, so only one echo may be under way at a time. The loop in
  // `repeat` keeps to that by awaiting every call. The id makes the message look like a real one
  // but is not compared.
  await session.send("Runtime.evaluate", {
    expression: `globalThis.echoCount = 0;
    globalThis.echo = (value) => new Promise((resolve) => {
      globalThis.echoIn = (text) => resolve(JSON.parse(text).value);
      echoOut(JSON.stringify({ id: ++echoCount, value }));
    })`,
  });
}

async function roundTrips(): Promise<Row[]> {
  const { shell, end } = await openShell();
  shell.handle("echo", (_sender, payload) => payload);
  const window = shell.createWindow({
    ...size,
    isolationScript: 'shell.expose("bench", { echo: (payload) => shell.invoke("echo", payload) });',
  }) as WindowControl;
  await window.load({ file: page });
  // Only after the page has loaded: a navigation would throw away the globals that this sets.
  await openEcho((await window.target).session);
  // The loop runs inside the page, so the cost of `evaluate` itself falls on a run once and not on
  // each of its 300 or 5 calls. The value is built there as well, once for each run.
  const repeat = (call: string, value: string, times: number) => () =>
    window.evaluate(`(async () => {
      const value = ${value};
      for (let i = 0; i < ${times}; i++) await ${call}(value);
    })()`);
  const small = '{ conversationId: "c1", text: "hello" }';
  const large = '{ update: "x".repeat(1_400_000) }';
  const rows = [
    await compare(
      "bridge call, small / bare echo",
      1.3,
      repeat("bench.echo", small, 300),
      repeat("echo", small, 300),
      15,
    ),
    await compare(
      "bridge call, 1.4 MB / bare echo",
      1.3,
      repeat("bench.echo", large, 5),
      repeat("echo", large, 5),
      15,
    ),
  ];
  await end();
  return rows;
}

/** Both resolve at the first picture, with what ends the browser again. */
async function paintOurs(): Promise<() => Promise<void>> {
  const { shell, end } = await openShell();
  const window = shell.createWindow({ ...size, isolationScript: buildIsolationScript() });
  // Listens before the load begins, so that the first frame cannot slip by.
  const painted = new Promise<void>((resolve) => window.onWindow("first-frame", resolve));
  // Not awaited yet, because the picture may come before the load is complete. The returned
  // function waits for it, so the shell is not ended in the middle of a load.
  const loaded = window.load({ file: page });
  await painted;
  return async () => {
    await loaded;
    await end();
  };
}

async function paintBare(): Promise<() => Promise<void>> {
  const userData = mkdtempSync(join(tmpdir(), "corvane-bench-"));
  const browser = await startBrowser({
    userData,
    profile: "bare",
    headless: true,
    flags: ["--app=data:text/html,<title>Bare</title>"],
  });
  const root = browser.browser;
  const { targetInfos } = await root.send("Target.getTargets");
  // The `--app` flag has opened a window already; its page is the one to attach to.
  const targetId = targetInfos.find(({ type }) => type === "page")?.targetId ?? "";
  const { sessionId } = await root.send("Target.attachToTarget", { targetId, flatten: true });
  const session = browser.session(sessionId);
  await session.send("Page.enable");
  // Has to be on before the navigation, or the page would report no first paint.
  await session.send("Page.setLifecycleEventsEnabled", { enabled: true });
  const { loaderId } = await session.send("Page.navigate", { url: "data:text/html,<p>Empty" });
  await new Promise<void>((resolve) => {
    session.on("Page.lifecycleEvent", (event) => {
      // The page that the browser opened with can report a paint of its own. The loader's id ties
      // the event to this navigation.
      if (event.name === "firstPaint" && event.loaderId === loaderId) resolve();
    });
  });
  return async () => {
    await browser.end();
    rmSync(userData, { recursive: true, force: true });
  };
}

/**
 * The time is taken before `end` is called, so closing the browser and deleting its folder do not
 * count. Starting the browser does, on both sides.
 */
function firstPaint(): Promise<Row> {
  const timed = (paint: typeof paintOurs) => async () => {
    const started = performance.now();
    const end = await paint();
    const taken = performance.now() - started;
    await end();
    return taken;
  };
  return compareReported("first paint / bare shell, empty page", 1.5, timed(paintOurs), timed(paintBare));
}

export async function run(): Promise<Row[]> {
  if (!existsSync(page)) throw new Error("Build the window's page first: npm run build");
  // One after the other: the window of the round trips is gone before the first start is timed.
  return [...(await roundTrips()), await firstPaint()];
}
