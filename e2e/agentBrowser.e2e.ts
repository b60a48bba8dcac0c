/** The agent browser in the real window: the user answers, watches, takes over and stops, all in its pane. */
import { mkdtempSync, rmSync } from "node:fs";
import { createServer } from "node:http";
import { type AddressInfo, connect } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { expect, test } from "@playwright/test";
import { createBridgeEventBus } from "../core/bridge/eventBus.ts";
import { buildIsolationScript } from "../core/bridge/isolationScript.ts";
import { createBridgeRegistration } from "../core/bridge/registration.ts";
import { createAgentBrowser } from "../core/browser/agentBrowser.ts";
import { AGENT_BROWSER_PARTITION, createPageViewFactory } from "../core/browser/pageViews.ts";
import { settings } from "../core/settings.ts";
import { createChromiumShell } from "../platform/shell/index.ts";
import type { WindowControl } from "../platform/shell/window.ts";

const application = join(import.meta.dirname, "..");
const file = join(application, "dist/renderer/index.html");
/**
 * The title follows the input, so typed text can be read from the page state. The field covers 20
 * to 320 across and 20 to 60 down, so the click below, 60 across and 40 down within the page,
 * lands inside it.
 */
const PAGE = `<title>Shop</title><body style="margin:0"><input aria-label="Wish" oninput="document.title = value"
  style="position:absolute;left:20px;top:20px;width:300px;height:40px">`;

test("the user answers, takes over, hands back and stops in the pane", async () => {
  const userData = mkdtempSync(join(tmpdir(), "corvane-e2e-"));
  const site = createServer((_request, response) => {
    response.setHeader("content-type", "text/html");
    response.end(PAGE);
  });
  await new Promise<void>((resolve) => site.listen(0, "127.0.0.1", resolve));
  const { port } = site.address() as AddressInfo;
  // A promise runs its function at once, so `exit` is already the real resolver when the shell
  // receives it.
  let exit = () => {};
  const ended = new Promise<void>((resolve) => {
    exit = resolve;
  });
  // The `network` option answers any host name with one fixed address and leads each connection to
  // the local server. This lets the test visit a made-up shop name without leaving the machine.
  const shell = await createChromiumShell({
    application,
    resources: application,
    userData,
    packaged: true,
    developmentLaunch: false,
    rendererFolder: join(application, "dist/renderer"),
    site: settings.site,
    headless: true,
    temporary: true,
    exit,
    network: { resolve: async () => ["93.184.216.34"], connect: () => connect(port, "127.0.0.1") },
  });

  const eventBus = createBridgeEventBus();
  // The agent's session and the views it drives use the same partition, so both belong to one
  // browser profile.
  const session = shell.session(AGENT_BROWSER_PARTITION);
  const views = createPageViewFactory({
    createView: () => shell.createView(AGENT_BROWSER_PARTITION),
    getWindow: () => shell.windows().at(-1),
  });
  // `host` is the agent's side, which the test calls directly. `provider` goes to the window's
  // bridge and serves the pane where the user answers.
  const { host, provider } = createAgentBrowser({
    session,
    createView: views.create,
    resolveHost: session.resolveHost,
    approvalsPath: join(userData, "sites.json"),
    emit: eventBus.emit,
  });
  const window = shell.createWindow({
    title: "Corvane Desktop",
    width: 1_280,
    height: 800,
    minWidth: 960,
    minHeight: 640,
    isolationScript: buildIsolationScript(),
  }) as WindowControl;
  createBridgeRegistration({ shell, countCall: () => {} })(window, {
    eventBus,
    rendererEntry: pathToFileURL(file).href,
    browserProvider: provider,
    // The shell opens only where there is an identity.
    identityStore: { getStatus: () => ({ configured: true }) } as never,
  });

  const { session: page } = await window.target;
  // Sends input to the window as the browser would receive it from a mouse, so a button that is
  // covered or misplaced is not pressed.
  const click = async (x: number, y: number) => {
    const at = { x, y, button: "left" as const, clickCount: 1 };
    await page.send("Input.dispatchMouseEvent", { type: "mousePressed", ...at });
    await page.send("Input.dispatchMouseEvent", { type: "mouseReleased", ...at });
  };
  /** The middle of a button once it is there, as the user would find it. */
  const press = async (name: string) => {
    // Gives null until an enabled button with exactly this text is in the pane. `JSON.stringify`
    // quotes the name for the script that runs in the window.
    const find = () =>
      window.evaluate<[number, number] | null>(`(() => {
        const button = [...document.querySelectorAll(".browser-pane button:enabled")]
          .find(({ textContent }) => textContent === ${JSON.stringify(name)});
        if (!button) return null;
        const { x, y, width, height } = button.getBoundingClientRect();
        return [x + width / 2, y + height / 2];
      })()`);
    await expect.poll(find, { message: name }).not.toBeNull();
    // The poll does not hand back its value, so the position is read once more. The fallback only
    // satisfies the type.
    await click(...((await find()) ?? [0, 0]));
  };
  // An absent pane gives an empty string, which is what the test expects after "Stop".
  const pane = () => window.evaluate<string>('document.querySelector(".browser-pane")?.innerText ?? ""');
  const call = (action: string, args: object = {}) =>
    host.execute({ runId: "r1", agentId: "agent", command: { action, args }, flagged: false });

  try {
    await window.load({ file });
    // Not awaited yet: the navigation waits for the user's permission, so awaiting it before the
    // button is pressed would block the test.
    const opened = call("navigate", { url: "http://shop.example/" });
    await press("Allow once");
    expect(await opened).toMatchObject({ ok: true, state: { title: "Shop" } });
    await expect.poll(pane).toContain("Done");

    await press("Take over");
    await expect.poll(pane).toContain("You are in control");
    // Asked while the user is in control, so it stays open. It is answered after the hand-back and
    // then sees the title "tea", typed in the meantime.
    const waiting = call("read");
    // The page lies between the pane's header and its footer.
    await click(720 + 60, 96 + 40);
    for (const key of "tea") {
      // The `text` field is what enters the character; a key event without it would leave the
      // input unchanged.
      await page.send("Input.dispatchKeyEvent", { type: "keyDown", key, text: key });
      await page.send("Input.dispatchKeyEvent", { type: "keyUp", key });
    }
    await press("Hand back to the agent");
    expect(await waiting).toMatchObject({ ok: true, state: { title: "tea" } });

    await press("Stop");
    await expect.poll(pane).toBe("");
    // After the stop a command resolves with `ok: false` and a reason instead of rejecting.
    expect(await call("read")).toEqual({ ok: false, error: "browser_stopped_by_user" });
  } finally {
    // `quit` only starts the shutdown. The folder is removed after `ended`, when the shell has
    // reported its exit and no longer needs it.
    shell.quit();
    await ended;
    site.close();
    rmSync(userData, { recursive: true, force: true });
  }
});
