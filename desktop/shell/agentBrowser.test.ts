/*
 * Drives one view of a test shell against a local HTTP server, to check what an agent's pages can
 * reach and how they share a window with the user. Names resolve to whatever `addresses` holds,
 * and connections are turned to the local server or to a dead port, while `asked`, `resolved` and
 * `connected` record what came by. The tests depend on their order: they share the view and its
 * page, so elements that one test adds stay until the next load. The last test closes the view.
 */
import { createSocket } from "node:dgram";
import { once } from "node:events";
import { createServer, type Server } from "node:http";
import { type AddressInfo, connect } from "node:net";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { PAGE_SCRIPT } from "#core/browser/page/pageScript.ts";
import type { OutgoingRequest, Session, View } from "#core/shell/types.ts";
import { startTestShell, type TestShell, until, WINDOW } from "./testing/testShell.ts";
import type { WindowControl } from "./window.ts";

const PARTITION = "persist:agent-browser";
const PUBLIC = "93.184.216.34";
const UNREACHABLE = "2606:2800:220:1::1";
/**
 * Served for nearly every path and host. The green is what the picture test looks for, and the
 * no-break space in the first option sets it apart from the plain text that an agent would send.
 */
const shop = `<!doctype html><title>Shop</title><style>body { background: #0a0 }</style>
  <input id="search" style="position:absolute;left:20px;top:20px;width:200px;height:30px">
  <a id="window" href="http://other.example/offer" target="_blank">Offer</a>
  <form action="/enquiry" method="post" target="_blank"><input name="guests" value="42"><button></button></form>
  <select name="arrival"><option value="">–<option value="d1">12&nbsp;June<option value="d2">13 June</select>`;

let made: TestShell;
let site: Server;
let session: Session;
let view: View;
let addresses: string[];
let upgrades = 0;
let posted = "";
const resolved: string[] = [];
const connected: string[] = [];
const asked: OutgoingRequest[] = [];
let allow: (request: OutgoingRequest) => boolean | Promise<boolean> = () => true;

beforeAll(async () => {
  site = createServer((request, response) => {
    response.setHeader("content-type", "text/html");
    request.on("data", (piece) => {
      posted += piece;
    });
    if (request.url === "/leave") response.writeHead(302, { location: "http://intranet.example/" });
    // More than the 16 KiB of headers that Node.js accepts by default.
    if (request.url === "/large-headers") response.setHeader("link", "x".repeat(18_000));
    // Written to the socket directly, because Node.js refuses to send a status below 100 through
    // its response object.
    if (request.url === "/wrong-status")
      return void request.socket.end("HTTP/1.1 099 Odd\r\nContent-Length: 0\r\n\r\n");
    response.end(shop);
  });
  site.on("upgrade", (_request, socket) => {
    upgrades += 1;
    socket.destroy();
  });
  await new Promise<void>((resolve) => site.listen(0, "127.0.0.1", resolve));
  const { port } = site.address() as AddressInfo;
  made = await startTestShell(
    { "index.html": "<!doctype html><title>Window</title><body>" },
    {
      network: {
        // Reads `addresses` at the moment of the call, so a test can change what a name means
        // between two lookups.
        async resolve(host) {
          resolved.push(host);
          return addresses;
        },
        // Records the address that was chosen but ignores the port, so that https and other ports
        // end at the same local server too.
        connect(_port, address) {
          connected.push(address);
          return connect(address === UNREACHABLE ? 1 : port, "127.0.0.1");
        },
      },
    },
  );
  session = made.shell.session(PARTITION);
  session.onBeforeRequest(async (request) => {
    asked.push(request);
    // The name is looked up before `allow` is asked. A test can therefore change the addresses
    // inside `allow` and know that the lookup came first.
    await session.resolveHost(new URL(request.url).hostname);
    return allow(request);
  });
  await session.setPermissions(() => false);
  await session.denyDownloads();
  view = made.shell.createView(PARTITION);
  addresses = [PUBLIC];
  await view.load({ url: "http://shop.example/" });
});

afterAll(async () => {
  await made.end();
  // Connections that are still open would keep the server from closing.
  site.closeAllConnections();
  site.close();
});

beforeEach(() => {
  addresses = [PUBLIC];
  // Emptied in place, since the callbacks above hold these same arrays. `resolved` and `posted`
  // are not reset and go on growing over the whole run.
  asked.length = connected.length = 0;
  allow = () => true;
});

test("loads a page whose scripts can be run apart from the page's own", async () => {
  expect([view.url(), view.title()]).toEqual(["http://shop.example/", "Shop"]);
  // The second argument picks a world apart: the mark is found there again, but not in the page's
  // own world, where calls without the argument run.
  await view.evaluate("globalThis.mark = 1", 1_001);
  expect(await view.evaluate("mark", 1_001)).toBe(1);
  expect(await view.evaluate("typeof mark")).toBe("undefined");
  expect(
    await view.evaluate("navigator.permissions.query({ name: 'geolocation' }).then((p) => p.state)"),
  ).toBe("denied");
});

test("asks for every request and leaves the page in place when one is refused", async () => {
  // Answers late on purpose, so that a request which did not wait for the answer would show.
  allow = async ({ url }) => {
    await new Promise((resolve) => setTimeout(resolve, 100));
    return !url.includes("intranet");
  };
  await expect(view.load({ url: "http://shop.example/leave" })).rejects.toMatchObject({ code: -3 });
  const pageId = view.pageId;
  // The target of the redirect is asked about as a request of its own, which is where this load
  // gets refused.
  expect(asked.slice(0, 2)).toEqual([
    { url: "http://shop.example/leave", method: "GET", pageId, isMainFrame: true },
    { url: "http://intranet.example/", method: "GET", pageId, isMainFrame: true },
  ]);
  expect(view.url()).toBe("http://shop.example/");
  expect(await view.evaluate("fetch('http://intranet.example/').catch((e) => e.name)")).toBe("TypeError");
});

test("connects to the judged address, whatever the name says a moment later", async () => {
  // From here on a new lookup would give 10.0.0.1. Both loads must still connect to the address
  // found first.
  allow = () => {
    addresses = ["10.0.0.1"];
    return true;
  };
  await view.load({ url: "http://changing.example/" });
  await view.load({ url: "http://changing.example/again" });
  expect(new Set(connected)).toEqual(new Set([PUBLIC]));
  // Filtered by name because the list also holds the lookups of earlier tests.
  expect(resolved.filter((host) => host === "changing.example")).toHaveLength(1);
});

test("gives no way past the rules to a web socket", async () => {
  const open = (url: string) =>
    view.evaluate(`new Promise((resolve) => {
      const socket = new WebSocket("${url}");
      socket.onopen = () => resolve("open");
      socket.onerror = () => resolve("refused");
    })`);
  expect(await open("ws://127.0.0.1:1/")).toBe("refused");
  expect(await open("ws://changing.example/")).toBe("refused");
  // This allows the host and port; the tunnel of a web socket would look the same to the proxy.
  await view.evaluate("fetch('https://changing.example/').catch(() => {})");
  expect(await open("ws://changing.example:443/")).toBe("refused");
  // The server destroys the socket of each upgrade, which a page would see as a refusal too. Only
  // the counter shows that no attempt got that far.
  expect(upgrades).toBe(0);
});

test("sends nothing over UDP", async () => {
  const packets: unknown[] = [];
  const stun = createSocket("udp4").on("message", (packet) => packets.push(packet));
  await new Promise<void>((resolve) => stun.bind(0, "127.0.0.1", resolve));
  // The data channel gives the peer something to gather candidates for; without it the STUN server
  // would not be asked in any case.
  const gathered = view.evaluate(`new Promise((resolve) => {
    const peer = new RTCPeerConnection({ iceServers: [{ urls: "stun:127.0.0.1:${stun.address().port}" }] });
    peer.onicegatheringstatechange = () => peer.iceGatheringState === "complete" && resolve();
    peer.createDataChannel("x");
    peer.setLocalDescription();
  })`);
  // A packet ends the wait as well, so a leak fails at the check below and not by a timeout.
  await Promise.race([gathered, once(stun, "message")]);
  stun.close();
  expect(packets).toEqual([]);
});

test("reaches a site by its second address, with large headers, and outlasts a wrong status", async () => {
  // The first address leads to port 1, so the page can only load if the second one is tried after
  // the failure.
  addresses = [UNREACHABLE, PUBLIC];
  await view.load({ url: "http://dual.example/large-headers" });
  expect(view.title()).toBe("Shop");
  // The page gets a 502 in place of the malformed answer, and the view goes on working for the
  // tests that follow.
  expect(await view.evaluate("fetch('/wrong-status').then(({ status }) => status)")).toBe(502);
});

test("opens no window but says which one the page wanted", async () => {
  // Listens before the click, since the event could otherwise pass unheard.
  const wanted = new Promise((resolve) => view.onWindowOpen(resolve));
  await view.evaluate("document.getElementById('window').click()", 1_001);
  expect(await wanted).toBe("http://other.example/offer");
  expect(await view.evaluate("1 + 1")).toBe(2);
  // The wanted address is only reported: no request for it was made.
  expect(asked).toEqual([]);
});

test("lets an agent choose from a list by what people read there", async () => {
  // The label comes from `describeTarget`, so that `seen` matches the field as the page script
  // itself describes it. The result pairs the script's answer with the value the list really has,
  // here "d1" for "12 June".
  const select = `${PAGE_SCRIPT}
    const { label } = describeTarget("arrival");
    const seen = { host: location.hostname, tag: "SELECT", type: "", label, outcome: "allowed" };
    [applyAction("arrival", "select", { value: "12 June" }, seen).ok, document.querySelector("select").value]`;
  expect(await view.evaluate(select, 1_001)).toEqual([true, "d1"]);
});

test("tells an agent when a field has dropped what it typed", async () => {
  await view.evaluate(`document.body.insertAdjacentHTML("beforeend", "<input type=date name=visit>")`);
  const seen = '{ host: location.hostname, tag: "INPUT", type: "date", label: "visit", outcome: "allowed" }';
  const type = (text: string) =>
    view.evaluate(`${PAGE_SCRIPT} applyAction("visit", "type", { text: "${text}" }, ${seen})`, 1_001);
  // A date field only keeps values written as year-month-day, so the browser empties it after
  // "03/01/2027", while "2027-01-03" stays.
  expect(await type("03/01/2027")).toEqual({ ok: false, error: "text_not_accepted" });
  expect(await type("2027-01-03")).toEqual({ ok: true });
});

test("tells an agent that nothing comes of a greyed out button or choice, and that a page has more than it lists", async () => {
  // The hundred links are there to make the page longer than one reading lists.
  await view.evaluate(`document.body.insertAdjacentHTML("beforeend",
    "<button name=book disabled>Book</button><select name=time><option>18:00<option disabled>19:00</select>" +
      "<a href=x>More</a>".repeat(100))`);
  const act = (tag: string, label: string, action: string) =>
    view.evaluate(
      `${PAGE_SCRIPT} applyAction("${label}", "${action}", { value: "19:00" },
        { host: location.hostname, tag: "${tag}", type: "", label: describeTarget("${label}").label, outcome: "allowed" })`,
      1_001,
    );
  expect(await act("BUTTON", "book", "click")).toEqual({ ok: false, error: "target_greyed_out" });
  // "19:00" is in the list but disabled, and gets the same answer as a choice that does not exist.
  expect(await act("SELECT", "time", "select")).toEqual({ ok: false, error: "select_option_not_found" });
  expect(await view.evaluate(`${PAGE_SCRIPT} readPage(0).hasMore`, 1_001)).toBe(true);
});

test("answers a page's dialogs, and tells what it has said and asked", async () => {
  // The result is that of `confirm`, the last expression: the question is answered with no, and
  // neither dialog holds up the script.
  expect(await view.evaluate("alert('Your tax number is missing.'); confirm('Send it now?')")).toBe(false);
  expect(view.takeDialogs()).toEqual([
    "The page said: Your tax number is missing.",
    expect.stringMatching(/^The page asked: Send it now\? .*"Cancel"/),
  ]);
  // Taking the dialogs empties the list, so each is told once.
  expect(view.takeDialogs()).toEqual([]);
});

test("tells an agent which field keeps a form from being sent", async () => {
  // The pattern wants nine digits, but "916 204" is six digits and a space, so the browser refuses
  // to send the form.
  await view.evaluate(`document.body.insertAdjacentHTML("beforeend",
    "<form id=apply><label>Phone <input name=phone pattern=[0-9]{9} value='916 204'></label><button>Apply</button></form>")`);
  const read = `${PAGE_SCRIPT} readPage(0).refused`;
  // Nothing is reported yet, although the value is already wrong: the refusal only appears after
  // an attempt to send.
  expect(await view.evaluate(read, 1_001)).toEqual([]);
  await view.evaluate("document.querySelector('#apply button').click()", 1_001);
  expect(await view.evaluate(read, 1_001)).toEqual([expect.stringMatching(/^phone: Phone: ./)]);
});

test("posts a form that wants a window from its own page, with all that it holds", async () => {
  // Finds the first form of the page, which is the shop's enquiry and not the form that the test
  // before has added.
  await view.evaluate("document.querySelector('form button').click()", 1_001);
  await until(async () => view.url().endsWith("/enquiry"));
  // Exactly one request, in the main frame: the view itself goes to the address instead of a new
  // window.
  expect(asked).toMatchObject([{ method: "POST", isMainFrame: true }]);
  // `posted` gathers the bodies of all tests, so a test that posts something earlier would break
  // this comparison.
  expect(posted).toBe("guests=42");
});

test("shows its picture in the window's pane and takes the user's input there", async () => {
  const window = made.shell.createWindow(WINDOW) as WindowControl;
  await window.load({ file: made.page });
  view.attach(window, { x: 700, y: 100, width: 500, height: 400 });
  const { session: page } = await window.target;
  // Takes one pixel of the window's own picture and lets the window decode the PNG. The point at
  // 1,000, 300 lies inside the pane, which spans 700 to 1,200 across and 100 to 500 down.
  const colour = async () => {
    const { data } = await page.send("Page.captureScreenshot", {
      format: "png",
      clip: { x: 1_000, y: 300, width: 1, height: 1, scale: 1 },
    });
    return window.evaluate<
      number[]
    >(`createImageBitmap(new Blob([Uint8Array.from(atob("${data}"), (c) => c.charCodeAt(0))]))
      .then((image) => {
        const drawing = new OffscreenCanvas(1, 1).getContext("2d");
        drawing.drawImage(image, 0, 0);
        return [...drawing.getImageData(0, 0, 1, 1).data];
      })`);
  };
  await until(async () => {
    const [red = 255, green = 0] = await colour();
    // The page's green is 0, 170, 0; the limits leave room for small shifts in colour. The
    // defaults make a missing pixel count as not green.
    return red < 30 && green > 140;
  });
  expect(await view.evaluate("[innerWidth, innerHeight]")).toEqual([500, 400]);
  // In the page this is 60, 35, as the pane begins at 700, 100. That falls within the search
  // field, which starts at 20, 20.
  const at = { x: 760, y: 135, button: "left" as const, clickCount: 1 };
  await page.send("Input.dispatchMouseEvent", { type: "mousePressed", ...at });
  await page.send("Input.dispatchMouseEvent", { type: "mouseReleased", ...at });
  await until(() => view.evaluate("document.activeElement.id === 'search'"));
  // The keys go to the window's page, so the text can only reach the field through the pane.
  for (const key of "tea") {
    await page.send("Input.dispatchKeyEvent", { type: "keyDown", key, text: key });
    await page.send("Input.dispatchKeyEvent", { type: "keyUp", key });
  }
  await until(() => view.evaluate("document.getElementById('search').value === 'tea'"));

  // The sampled point lies within the new bounds too, so the change of colour at the end is due to
  // `detach` and not to the move.
  view.setBounds({ x: 800, y: 100, width: 400, height: 300 });
  await until(() => view.evaluate("innerWidth === 400"));
  view.detach();
  await until(async () => (await colour())[0] === 255);
});

test("the keyboard gets past an agent's page, and out of it again", async () => {
  const window = made.shell.createWindow(WINDOW) as WindowControl;
  await window.load({ file: made.page });
  await window.evaluate(`document.body.innerHTML = "<button>Hand back</button>";
    globalThis.heard = [];
    addEventListener("keydown", ({ key }) => heard.push(key));
    document.querySelector("button").focus()`);
  view.attach(window, { x: 700, y: 100, width: 500, height: 400 });
  // The pane is an element placed right after the body, and it has to be there before the keys are
  // tried.
  await until(() => window.evaluate("document.body.nextElementSibling !== null"));
  const { session: page } = await window.target;
  const press = async (key: string, windowsVirtualKeyCode: number) => {
    for (const type of ["rawKeyDown", "keyUp"] as const)
      await page.send("Input.dispatchKeyEvent", { type, key, code: key, windowsVirtualKeyCode });
  };
  const isInPage = () =>
    window.evaluate<boolean>("document.activeElement === document.body.nextElementSibling");
  // Tab moves on from the button without landing in the pane; `focus` is what leads into it.
  await press("Tab", 9);
  expect(await isInPage()).toBe(false);

  view.focus();
  await until(isInPage);
  await press("Tab", 9);
  await press("F6", 117);
  // The first Tab was pressed outside the pane. The second is absent because it went to the
  // agent's page, while F6 reached the window even from there.
  expect(await window.evaluate("heard")).toEqual(["Tab", "F6"]);
  view.detach();
});

test("forgets what pages have stored, also when no page is open", async () => {
  await view.load({ url: "http://shop.example/" });
  // With a lifetime of its own the cookie would outlast the closed view, so its absence later is
  // due to the clearing.
  await view.evaluate("document.cookie = 'a=1; max-age=600'; localStorage.setItem('a', '1')");
  view.close();
  expect(view.destroyed()).toBe(true);
  await session.clearStorage();
  await session.clearCache();
  // The same partition, since another one would be empty in any case.
  const next = made.shell.createView(PARTITION);
  await next.load({ url: "http://shop.example/" });
  // The cookies' text joined with the number of stored entries: a bare "0" means that both are
  // gone.
  expect(await next.evaluate("document.cookie + localStorage.length")).toBe("0");
});
