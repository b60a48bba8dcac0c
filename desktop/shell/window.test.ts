/*
 * Drives a real shell from outside: a packaged page, a web app framed in it and a small HTTP
 * service, with most checks made by scripts evaluated in the page. One shell and one window are
 * made before the first test and shared by nearly all, so a test that loads another page or
 * crashes this one brings the packaged page back before it ends. What the core process hears
 * gathers in the arrays `senders`, `opened` and `navigations`, which are emptied before each test,
 * while `answer` decides what a call returns. Handlers set on the session last beyond their test
 * unless they are taken away.
 */
import { readFile } from "node:fs/promises";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { pathToFileURL } from "node:url";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import type { OutgoingRequest, Sender } from "#core/shell/types.ts";
import { startTestShell, type TestShell, until, WINDOW } from "./testing/testShell.ts";
import type { WindowControl } from "./window.ts";

const POLICY =
  "default-src 'self'; connect-src 'self' http://127.0.0.1:* ws://127.0.0.1:*; frame-src 'self' https://web.corvane.example";
/**
 * The framed app first tells its parent what it can reach and where it is. After that it takes
 * orders by message: an address is fetched with credentials and the reply posted back, and any
 * other text is the id of an element to click. Its `/app.js` lies in `vendor-spa`, which is the
 * root of the app's own origin.
 */
const pages = {
  "index.html": `<!doctype html><title>Window</title><script type="module" src="./main.js"></script>
    <a id="docs" href="https://docs.example/">Docs</a>
    <iframe id="app" src="./vendor-spa/desktop.html?path=%2Fapp%2Fwork"></iframe>`,
  "main.js": "document.title = 'Window, ready'; document.body.append('made by a module')",
  "vendor-spa/desktop.html": `<!doctype html><title>App</title><script src="/app.js"></script>
    <a id="login" href="https://app.corvane.example/login?next=x">Sign in</a>`,
  "vendor-spa/app.js": `
    let above;
    try { above = typeof parent.corvaneDesktop } catch (failure) { above = failure.name }
    history.replaceState({}, "", "/app/work");
    parent.postMessage({ above, own: typeof corvaneDesktop, at: location.href }, "*");
    addEventListener("message", async ({ data }) => {
      if (!data.startsWith("http")) return document.getElementById(data).click();
      const reply = await fetch(data, { credentials: "include" }).then((r) => r.json(), (e) => e.name);
      parent.postMessage(reply, "*");
    });`,
};

let made: TestShell;
let window: WindowControl;
let api: Server;
const senders: Sender[] = [];
const opened: string[] = [];
const navigations: { url: string; isMainFrame: boolean }[] = [];
/**
 * Returns the payload unchanged by default; a test replaces it to return other values or to throw.
 */
let answer: (payload: unknown) => unknown = (payload) => payload;

beforeAll(async () => {
  api = createServer((request, response) => {
    response.setHeader("x-from", "service");
    const { authorization } = request.headers;
    // Writes a beginning and never ends the response, so a page loading this address stays in
    // loading.
    if (request.url === "/endless") return void response.write("<p>".repeat(1_000));
    // JSON leaves out an undefined `authorization`, so a reply with `method` alone proves that no
    // such header arrived.
    response.end(JSON.stringify({ method: request.method, authorization }));
  });
  await new Promise<void>((resolve) => api.listen(0, "127.0.0.1", resolve));
  const apiOrigin = `http://127.0.0.1:${(api.address() as AddressInfo).port}`;
  made = await startTestShell(pages, { apiOrigin, flags: ["--use-fake-device-for-media-stream"] });
  const { shell } = made;
  // Adds the policy to the headers already there, as the core process would for its own page.
  shell.session().onResponseHeaders((_url, headers) => [...headers, ["content-security-policy", POLICY]]);
  // Media is granted only when the kinds are known and none is video: ["audio"] passes, while
  // ["audio", "video"] and an empty list don't. Every other permission is granted.
  void shell
    .session()
    .setPermissions((name, media) => name !== "media" || (media.length > 0 && !media.includes("video")));
  shell.handle("call", (sender, payload) => {
    // Noted before the check, so that refused calls can be looked at too.
    senders.push(sender);
    if (!sender.isMainFrame) throw new Error("Unauthorized renderer frame");
    return answer(payload);
  });
  window = shell.createWindow(WINDOW) as WindowControl;
  window.onWindowOpen((url) => void opened.push(url));
  window.onNavigate((e) => {
    navigations.push(e);
    // Lets only frames move, and only to files. Each attempt of the window's own page to leave is
    // noted and refused; `window.load` is how the tests change the page.
    return e.url.startsWith("file:") && !e.isMainFrame;
  });
  await window.load({ file: made.page });
});

afterAll(async () => {
  await made.end();
  // The endless response would otherwise keep its connection open, and `close` waits for open
  // connections.
  api.closeAllConnections();
  api.close();
});

beforeEach(() => {
  // Emptied in place, because the handlers set up once in `beforeAll` hold these same arrays.
  senders.length = opened.length = navigations.length = 0;
  answer = (payload) => payload;
});

test("shows the packaged page under its policy, known to the core process by its file address", async () => {
  expect(window.url()).toBe(pathToFileURL(made.page).href);
  expect(window.title()).toBe("Window, ready");
  expect(window.loading()).toBe(false);
  expect(await window.evaluate("document.body.textContent")).toContain("made by a module");
  expect(await window.evaluate("typeof globalThis.injected")).toBe("undefined");
  // The URL parser reads `%2e%2e` as `..`, so this aims at the `data` folder beside `renderer`.
  // Only what lies in `renderer` may be served.
  expect(await window.evaluate("fetch('./%2e%2e/data/instance.key').then((r) => r.status)")).toBe(404);
  // An inline script runs at the moment it is inserted, so the `typeof` right after it already
  // shows whether the policy stopped it.
  const inline =
    "const s = document.createElement('script'); s.text = 'globalThis.injected = 1'; document.head.append(s); typeof injected";
  expect(await window.evaluate(inline)).toBe("undefined");
});

test("carries calls with their values and tells who made them", async () => {
  // Changes the address without a load, to show below that a sender's address is the current one,
  // with its fragment.
  await window.evaluate("void (location.hash = '/chat')");
  // Values that plain JSON would lose or change: undefined, NaN, a Map and negative zero.
  answer = (payload) => ({
    payload,
    absent: undefined,
    nothing: null,
    never: Number.NaN,
    deep: [new Map([[1, -0]])],
  });
  // Compared inside the page, so that only the bridge's way of carrying values is tested and not
  // that of `evaluate`. The call without an argument must also come back with `payload` present
  // and undefined.
  const result = await window.evaluate(`corvaneDesktop.call().then((r) => [
    "payload" in r && r.payload === undefined, "absent" in r, r.nothing === null, Number.isNaN(r.never),
    Object.is(r.deep[0].get(1), -0),
  ])`);
  expect(result).toEqual([true, true, true, true, true]);
  expect(senders).toEqual([
    { pageId: window.pageId, isMainFrame: true, url: `${pathToFileURL(made.page)}#/chat` },
  ]);
  answer = () => {
    throw new Error("No such thing");
  };
  await expect(window.evaluate("corvaneDesktop.call(null)")).rejects.toThrow("No such thing");
  // A function can't be carried, so the call must fail and not arrive without it.
  await expect(window.evaluate("corvaneDesktop.call({ f() {} })")).rejects.toThrow();
  expect(await window.evaluate("Object.isFrozen(corvaneDesktop) && delete globalThis.corvaneDesktop")).toBe(
    false,
  );
});

test("delivers events to each listener until it is removed", async () => {
  // The same function is registered twice and must count as two listeners. The final 0 gives
  // `evaluate` a plain result in place of the functions.
  await window.evaluate(
    "globalThis.heard = []; globalThis.hear = (e) => heard.push(e); globalThis.off = [corvaneDesktop.onEvent(hear), corvaneDesktop.onEvent(hear)]; 0",
  );
  window.send("event", { count: 1 });
  expect(await until(() => window.evaluate("heard.length === 2 && heard[0].count"))).toBe(1);
  // Calling the first remover twice must not take away the second registration. Event 1 was heard
  // twice, and events 2 and 3 once each, which gives 1, 1, 2, 3. Had both listeners stayed, the
  // fourth entry would be a second 2.
  await window.evaluate("off[0](); off[0](); 0");
  window.send("event", { count: 2 });
  window.send("event", { count: 3 });
  expect(await until(() => window.evaluate("heard.length === 4 && heard.map((e) => e.count)"))).toEqual([
    1, 1, 2, 3,
  ]);
});

test("says of a call from a frame that it is one, whatever the frame claims", async () => {
  const { session } = await window.target;
  await window.evaluate("document.body.append(document.createElement('iframe')); 0");
  const { frameTree } = await session.send("Page.getFrameTree");
  // The frame was appended last, so it is the last child.
  const frameId = frameTree.childFrames?.at(-1)?.frame.id ?? "";
  // Enters the world in which the bridge's own script runs, to speak to the core process without
  // the functions the bridge offers.
  const { executionContextId: contextId } = await session.send("Page.createIsolatedWorld", {
    frameId,
    worldName: "isolation",
  });
  // Finds the raw channel by the form of its name, puts itself in the place that receives replies,
  // and sends a message that claims to come from the main frame. The claim must have no effect,
  // since the sender is known from where the call was made.
  const expression = `new Promise((resolve) => {
    const channel = Object.getOwnPropertyNames(globalThis).find((name) => /^k[0-9a-f]{32}$/.test(name));
    globalThis[channel + "In"] = resolve;
    globalThis[channel](JSON.stringify({ id: 1, channel: "call", isMainFrame: true }));
  })`;
  const { result } = await session.send("Runtime.evaluate", { expression, contextId, awaitPromise: true });
  expect(result.value).toContain("Unauthorized renderer frame");
  expect(senders[0]?.isMainFrame).toBe(false);
});

test("keeps the framed web app away from the bridge, on an origin where it may change its path", async () => {
  // Not awaited yet: the listener must be in place before the frame is loaded again and posts its
  // message.
  const told = window.evaluate(
    "new Promise((resolve) => addEventListener('message', (e) => resolve(e.data), { once: true }))",
  );
  // Assigning the same address again makes the frame load anew.
  await window.evaluate("void (document.getElementById('app').src += '')");
  // Reading a property of a parent on another origin throws a SecurityError. The changed path in
  // `at` shows that `history.replaceState` worked, which needs a proper web origin.
  expect(await told).toEqual({
    above: "SecurityError",
    own: "undefined",
    at: "https://web.corvane.example/app/work",
  });
});

// Three spellings that lead to `vendor-spa` without beginning with the plain `/vendor-spa`: a
// doubled slash, an encoded "v" and an encoded slash after `..`. In each case the app must end up
// on its own origin.
test.each(["//vendor-spa", "/%76endor-spa", "/x/..%2fvendor-spa"])(
  "the framed web app can't move into the window's origin by %s",
  async (folder) => {
    const told = await window.evaluate(`new Promise((resolve) => {
    addEventListener("message", (e) => resolve(e.data), { once: true });
    document.getElementById("app").src = "https://desktop.corvane.example${folder}/desktop.html";
  })`);
    expect(told).toMatchObject({ above: "SecurityError", at: "https://web.corvane.example/app/work" });
  },
);

test("no frame loads a document of the window's origin", async () => {
  // `load` fires for a refused document too, so the test looks at `contentDocument`, which is null
  // unless the frame shares the window's origin.
  const isReadable = await window.evaluate(`new Promise((resolve) => {
    const frame = Object.assign(document.createElement("iframe"), { src: "./main.js" });
    frame.onload = () => { resolve(frame.contentDocument !== null); frame.remove(); };
    document.body.append(frame);
  })`);
  expect(isReadable).toBe(false);
});

test("opens no window and leaves the page for nothing that the core process refuses", async () => {
  expect(await window.evaluate("open('https://docs.example/a') === null")).toBe(true);
  // A click with Ctrl asks for a new tab, a way out of the page that doesn't go through `open`.
  await window.evaluate(
    "document.getElementById('docs').dispatchEvent(new MouseEvent('click', { ctrlKey: true, bubbles: true, cancelable: true })); 0",
  );
  await until(() => opened.length === 2);
  expect(opened).toEqual(["https://docs.example/a", "https://docs.example/"]);
  await window.evaluate("void (location.href = 'https://elsewhere.example/')");
  await window.evaluate("void (location.href = './main.js')");
  // The frame's own process asks apart from the page's.
  await until(() => navigations.length === 2);
  // Makes the framed app click its sign-in link. Each step waits for the one before it, so the
  // order of `navigations` is certain.
  await window.evaluate("document.getElementById('app').contentWindow.postMessage('login', '*'); 0");
  await until(() => navigations.length === 3);
  // The window's own address is reported as a file address, as the core process knows it, whatever
  // origin the page is served from. All three attempts are refused, so the page is still there
  // afterwards.
  const main = { isMainFrame: true };
  expect(navigations).toEqual([
    { ...main, url: "https://elsewhere.example/" },
    { ...main, url: pathToFileURL(made.page.replace("index.html", "main.js")).href },
    { isMainFrame: false, url: "https://app.corvane.example/login?next=x" },
  ]);
  expect(window.url()).toContain("index.html");
  expect(await window.evaluate("document.title")).toBe("Window, ready");
});

test("lets the page hear but not see", async () => {
  const media = (wanted: string) =>
    window.evaluate<string>(
      `navigator.mediaDevices.getUserMedia(${wanted}).then(() => "granted", (e) => e.name)`,
    );
  // The fake device given as a flag in `beforeAll` makes this work on a machine without a
  // microphone.
  expect(await media("{ audio: true }")).toBe("granted");
  expect(await media("{ video: true }")).toBe("NotAllowedError");
  // Asking for both is refused as a whole; sound isn't granted alone.
  expect(await media("{ audio: true, video: true }")).toBe("NotAllowedError");
  const { session } = await window.target;
  // Sharing the screen needs a gesture of the user. Without `userGesture` the call would fail for
  // that reason, and the refusal of the permission would go untested.
  const { result } = await session.send("Runtime.evaluate", {
    expression: "navigator.mediaDevices.getDisplayMedia().then(() => 'granted', (e) => e.name)",
    userGesture: true,
    awaitPromise: true,
  });
  expect(result.value).toBe("NotAllowedError");
  expect(
    await window.evaluate("navigator.permissions.query({ name: 'microphone' }).then((p) => p.state)"),
  ).toBe("granted");
});

test("asks before a request leaves, and lets the page read the service's answers", async () => {
  const seen: OutgoingRequest[] = [];
  const { port } = api.address() as AddressInfo;
  const url = `http://127.0.0.1:${port}/v1/things`;
  made.shell.session().onBeforeRequest((request) => {
    seen.push(request);
    return !request.url.endsWith("/refused");
  });
  // The method and the header of its own make the browser ask by a preflight first. The service
  // sends no CORS headers, so the page can read the reply only because the shell sees to it.
  const call = (address: string) =>
    window.evaluate(`fetch("${address}", { method: "PUT", credentials: "include", headers: { "x-mode": "smart" } })
      .then((r) => r.json(), (e) => e.name)`);
  expect(await call(url)).toEqual({ method: "PUT" });
  expect(await call(`${url}/refused`)).toBe("TypeError");
  // `isMainFrame` is false although the main page asks: a fetch doesn't load the main frame's
  // document.
  expect(seen).toContainEqual({ url, method: "PUT", pageId: window.pageId, isMainFrame: false });
  expect(await window.evaluate("fetch('https://other.example/').then(() => 1, (e) => e.name)")).toBe(
    "TypeError",
  );
  const socket = `ws://127.0.0.1:${port}/live`;
  // The service needn't accept the socket; what counts is that the request was put to the handler.
  await window.evaluate(`new WebSocket("${socket}"); 0`);
  await until(() => seen.some((request) => request.url === socket));
  // The handler would otherwise stay for the tests that follow.
  made.shell.session().onBeforeRequest(null);
});

test("the framed web app calls the service in the user's name, and the window's own page does not", async () => {
  const url = `http://127.0.0.1:${(api.address() as AddressInfo).port}/v1/auth/me`;
  const fromFrame = () =>
    window.evaluate(`new Promise((resolve) => {
      addEventListener("message", ({ data }) => resolve(data), { once: true });
      document.getElementById("app").contentWindow.postMessage("${url}", "*");
    })`);
  // Before access is set, the frame's request goes out without authorization.
  expect(await fromFrame()).toEqual({ method: "GET" });
  // From here on the shell adds the key itself, and only to requests of the framed app. The page's
  // own fetch of the same address, below, must still arrive without it.
  made.shell.session().setServiceAccess(async () => "key");
  expect(await fromFrame()).toEqual({ method: "GET", authorization: "Bearer key" });
  expect(await window.evaluate(`fetch("${url}").then((r) => r.json())`)).toEqual({ method: "GET" });
});

test("takes a picture, reloads, and brings a lost page back", async () => {
  const picture = await window.capture();
  expect([...picture.subarray(0, 4)]).toEqual([0x89, 0x50, 0x4e, 0x47]);
  const lost = new Promise((resolve) => made.shell.on("page-gone", resolve));
  const { session } = await window.target;
  // Never settles by itself, so its rejection can come only from the loss of the page.
  const asked = window.evaluate("new Promise(() => {})");
  // The crash takes the page away before it can answer, so the command's own failure is ignored.
  session.send("Page.crash").catch(() => {});
  await expect(asked).rejects.toMatchObject({ code: "PAGE_GONE" });
  expect(await lost).toEqual({ type: "renderer", reason: "crashed" });
  // Once the page is lost, new scripts fail at once with the same code until a reload or a load.
  await expect(window.evaluate("1")).rejects.toMatchObject({ code: "PAGE_GONE" });
  await window.reload();
  expect(await window.evaluate("corvaneDesktop.call('back')")).toBe("back");

  // The same loss in the middle of a load: the endless response keeps `loading` open until the
  // crash, which must then reject it.
  const loading = window.load({ url: `http://127.0.0.1:${(api.address() as AddressInfo).port}/endless` });
  const heard = new Promise<void>((resolve) => window.onWindow("page-gone", resolve));
  // Waits for the new document to be in place, so that the crash hits that one and not the page
  // before it.
  await until(() => window.url().endsWith("/endless"));
  session.send("Page.crash").catch(() => {});
  await expect(loading).rejects.toMatchObject({ code: "PAGE_GONE" });
  await heard;
  await window.load({ file: made.page });
  expect(await window.evaluate("corvaneDesktop.call('back')")).toBe("back");
});

test("keeps windows shut for a page of a development server too", async () => {
  await window.load({ url: `http://127.0.0.1:${(api.address() as AddressInfo).port}/` });
  // The bridge is there for a page loaded by address, not only for the packaged one.
  expect(await window.evaluate("typeof corvaneDesktop")).toBe("object");
  await window.evaluate("void open('https://docs.example/b')");
  await until(() => opened.length === 1);
  const { connection } = await window.target;
  // Polls, because a new window's page may exist for a moment before it is shut; in the end only
  // the shell's own may remain.
  await until(async () => {
    const { targetInfos } = await connection.browser.send("Target.getTargets");
    return targetInfos.filter(({ type }) => type === "page").length === 1;
  });
  expect(opened).toEqual(["https://docs.example/b"]);
  await window.load({ file: made.page });
});

test("says why a page did not load", async () => {
  // A file outside the `renderer` folder is refused, even if it exists.
  await expect(window.load({ file: "/etc/hostname" })).rejects.toMatchObject({
    code: -10,
    description: "ERR_ACCESS_DENIED",
  });
  // Nothing is expected to listen on port 1. The exact error may differ between systems, so only
  // its form is checked.
  await expect(window.load({ url: "http://127.0.0.1:1/" })).rejects.toMatchObject({
    description: expect.stringMatching(/^ERR_/),
  });
});

test("the application ends once it is prepared for that", async () => {
  // A shell of its own, without pages, since the shared one must live until `afterAll`.
  const { shell, end } = await startTestShell({});
  let isKept = false;
  shell.on("before-quit", async () => {
    // Any real wait would do here. `isKept` is true at the end only if the shell held back its
    // exit until this listener had finished.
    await readFile(import.meta.filename);
    isKept = true;
  });
  await end();
  expect(isKept).toBe(true);
});
