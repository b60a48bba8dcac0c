/** Two people in two browsers: a team, a room with its canvas, a live whiteboard, connections and groups. */
import type { Page, WebSocketRoute } from "@playwright/test";
import { TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { untilFreeToLeave } from "../cloudService.ts";
import { button } from "../locators.ts";
import { callApi, expect, findBarriers, test } from "./fixtures.ts";

/**
 * The part before the @ is the name that later checks look for, as in "Role of ben".
 */
const BEN = "ben@example.org";
/**
 * The name matches as a part of the tab's label and regardless of case, as `exact` is not set.
 */
const tab = (page: Page, name: string) => page.getByRole("tab", { name });

test("a member asks in the team's room, on the team's key and with its memory", async ({
  page,
  signUp,
  openBrowser,
  service,
  vendors,
}) => {
  const ben = await openBrowser();
  await signUp(page);
  await signUp(ben, { email: BEN });
  await page.goto("/app/team");
  await page.getByLabel("Team name").fill("Harbour Library");
  await button(page, "Create team").click();
  await page.getByLabel("Email").fill(BEN);
  await button(page, "Invite").click();
  await expect(page.getByText(`${BEN} is invited.`)).toBeVisible();
  await tab(page, "Keys").click();
  // The suffix makes the team's key differ from `TEST_KEY` itself, so the recorded question can
  // show which key paid for it.
  await page.getByLabel("API key").fill(`${TEST_KEY}-team`);
  await button(page, "Save key").click();
  await expect(page.getByText(/^Updated/)).toBeVisible();
  await tab(page, "Memory").click();
  await page.getByLabel("Fact").fill("The floor is oak");
  await button(page, "Add").click();
  await expect(button(page, "Remove")).toBeVisible();
  await tab(page, "Policies").click();
  await page.getByRole("checkbox", { name: "Max tokens per response" }).check();
  await page.getByRole("spinbutton").fill("333");
  await button(page, "Save all").click();
  await expect(button(page, "Saved!")).toBeVisible();
  expect(await findBarriers(page)).toEqual([]);

  // The last segment of the mailed link is the invite's token. The invite is accepted through the
  // API with this browser's session, without opening the link.
  await callApi(ben, "POST", `/v1/invites/${service.mailedLink(BEN).split("/").at(-1)}/accept`);
  for (const person of [page, ben]) {
    await person.goto("/app/rooms");
    await person.getByRole("link", { name: /Harbour Library/ }).click();
    await person.getByRole("link", { name: "General" }).click();
  }
  await button(page, "Aside").click();
  await page.getByText("Live room activity").click();
  // The live connection must stand before the other member asks; otherwise the event could pass
  // before this page listens.
  await expect(page.getByText("● Live")).toBeVisible();
  await ben.getByLabel("Message").fill("What is the floor? [[say: Oak.]]");
  await button(ben, "Ask AI").click();
  await expect(ben.getByRole("log")).toContainText("Oak.");
  // What the model thinks counts towards the limit, and comes on top.
  const asked = vendors.questions.find(({ system }) => system.includes("The floor is oak"));
  // The policy set above allows 333 tokens; the remaining 32,000 of the 32,333 are the part for
  // thinking.
  expect(asked).toMatchObject({ key: `${TEST_KEY}-team`, body: { max_tokens: 32_333 } });
  await expect(page.getByText("AI answered")).toBeVisible();
  // The other member's page shows it too, without a reload, and says who asked.
  await expect(page.getByRole("log", { name: "Entries" })).toContainText("Synthesis · AI, asked by ben");
  await expect(page.getByRole("log", { name: "Entries" })).toContainText("Oak.");
  await button(page, "Members").click();
  await expect(page.getByLabel("Role of ben")).toBeVisible();
  expect(await findBarriers(page)).toEqual([]);
});

test("the canvas loads when shown, from this site alone, and keeps a moved note", async ({
  page,
  signUp,
  service,
}) => {
  await signUp(page);
  const { space } = await callApi(page, "POST", "/v1/rooms/spaces", { name: "Library" });
  const { room } = await callApi(page, "POST", `/v1/rooms/spaces/${space.id}/rooms`, {
    name: "Plan",
    mode: "planning",
  });
  // Listening starts before the first navigation, so the list covers the whole load. It serves
  // twice: the panel's code must be absent until it is shown, and at the end no foreign address
  // may be in it.
  const requests: string[] = [];
  page.on("request", (request) => requests.push(request.url()));
  await page.goto(`/app/rooms/${space.id}/${room.id}`);
  await page.getByLabel("Message").fill("Sand the floor");
  await page.keyboard.press("Enter");
  await expect(page.getByRole("log")).toContainText("Sand the floor");
  expect(requests.join()).not.toContain("WhiteboardPanel");

  await button(page, "Whiteboard").click();
  // The panel exists before the canvas in it is ready; `aria-busy=false` marks the point from
  // which mouse input counts.
  await page.locator(".room-panel--canvas[aria-busy=false]").waitFor();
  const canvas = page.locator("canvas.interactive");
  const { x = 0, y = 0, width = 0, height = 0 } = (await canvas.boundingBox()) ?? {};
  // `hover` puts the pointer on the middle of the canvas, where the room's only note stands, so
  // the button goes down on the note. The move then ends 100 pixels further right and down, in
  // five steps so that it registers as a drag.
  await canvas.hover();
  await page.mouse.down();
  await page.mouse.move(x + width / 2 + 100, y + height / 2 + 100, { steps: 5 });
  await page.mouse.up();
  // Closing sends the save that is still waiting.
  await button(page, "Whiteboard").click();
  // The room has a single entry, so index 0 is the note that was dragged.
  const readPlace = async () =>
    (await callApi(page, "GET", `/v1/rooms/room/${room.id}/entries`)).entries[0].metadata.canvas;
  // A precision of -1 allows a difference below 10 / 2 = 5, so each coordinate may lie between 111
  // and 121.
  await expect.poll(readPlace).toEqual({ x: expect.closeTo(116, -1), y: expect.closeTo(116, -1) });

  await button(page, "Whiteboard").click();
  await page.locator(".room-panel--canvas[aria-busy=false]").waitFor();
  // The only note stands in the middle.
  await canvas.dblclick();
  await page.keyboard.press("End");
  await page.keyboard.type(" soon");
  await page.keyboard.press("Escape");
  // The wait is set up before the double click, as the font may be requested as soon as the text
  // editor opens.
  const font = page.waitForResponse(/excalidraw\/fonts/);
  // This spot near the top left corner is away from the note in the middle, so the double click
  // starts a new text and does not edit the old one.
  await canvas.dblclick({ position: { x: 80, y: 140 } });
  await page.keyboard.type("By hand, soon");
  expect((await font).headers()["content-type"]).toContain("font");
  await page.keyboard.press("Escape");
  // Both texts must be saved before the reload, since the search afterwards can find only what was
  // kept.
  await untilFreeToLeave(page);
  await page.reload();
  await button(page, "Whiteboard").click();
  await page.locator(".room-panel--canvas[aria-busy=false]").waitFor();
  // The click gives the canvas the keyboard, so that the shortcut opens its own search.
  await canvas.click();
  await page.keyboard.press("ControlOrMeta+f");
  await page.getByPlaceholder("Find text on canvas...").fill("soon");
  // "soon" stands in two texts: the note, now "Sand the floor soon", and "By hand, soon".
  await expect(page.getByText(/\/ 2 results?/)).toBeVisible();
  // Addresses such as `data:` and `blob:` do not start with "http" and are left out, as are those
  // containing "huggingface". Whatever remains must come from the service's origin.
  expect(
    requests.filter(
      (url) => url.startsWith("http") && !url.startsWith(service.origin) && !url.includes("huggingface"),
    ),
  ).toEqual([]);
});

test("a picture on a room's canvas is there again after a look at another panel, and after a reload", async ({
  page,
  signUp,
}) => {
  await signUp(page);
  const { space } = await callApi(page, "POST", "/v1/rooms/spaces", { name: "Class" });
  const { room } = await callApi(page, "POST", `/v1/rooms/spaces/${space.id}/rooms`, {
    name: "Lesson",
    mode: "planning",
  });
  await page.goto(`/app/rooms/${space.id}/${room.id}`);
  // Pressing the button toggles the panel, so call this only while the canvas is not shown.
  const openCanvas = async () => {
    await button(page, "Whiteboard").click();
    await page.locator(".room-panel--canvas[aria-busy=false]").waitFor();
  };
  // Counts the pixels that are clearly red on the layer that shows the drawn elements. The data
  // holds four bytes for each pixel, hence the step of 4; alpha is ignored. The limits are loose
  // because JPEG does not return an exact 255, 0, 0. Without a context the count is 0.
  const countRed = () =>
    page.locator("canvas.static").evaluate((canvas: HTMLCanvasElement) => {
      const pixels = canvas.getContext("2d")?.getImageData(0, 0, canvas.width, canvas.height).data ?? [];
      let count = 0;
      for (let at = 0; at < pixels.length; at += 4) {
        const [red = 0, green = 0, blue = 0] = pixels.slice(at, at + 3);
        if (red > 200 && green < 60 && blue < 60) count++;
      }
      return count;
    });

  await openCanvas();
  // The picture is made inside the page and dropped with a synthetic event at the middle of the
  // canvas, so no file on disk is needed. `toBlob` reports through a callback, which the promise
  // wraps.
  await page.locator("canvas.interactive").evaluate(async (canvas) => {
    const picture = Object.assign(document.createElement("canvas"), { width: 100, height: 100 });
    const pen = picture.getContext("2d");
    if (pen) pen.fillStyle = "#f00";
    pen?.fillRect(0, 0, 100, 100);
    const photo = await new Promise<Blob | null>((resolve) => picture.toBlob(resolve, "image/jpeg"));
    const dataTransfer = new DataTransfer();
    if (photo) dataTransfer.items.add(new File([photo], "worksheet.jpg", { type: photo.type }));
    const { x, y, width, height } = canvas.getBoundingClientRect();
    const place = { clientX: x + width / 2, clientY: y + height / 2 };
    canvas.dispatchEvent(new DragEvent("drop", { bubbles: true, cancelable: true, dataTransfer, ...place }));
  });
  // The picture has 100 × 100 = 10,000 pixels; asking for more than half leaves room for scaling
  // and soft edges.
  await expect.poll(countRed).toBeGreaterThan(5_000);

  // Another panel takes the canvas's place, so the picture has to be drawn anew when it is opened
  // again.
  await button(page, "Aside").click();
  await openCanvas();
  await expect.poll(countRed).toBeGreaterThan(5_000);

  // The picture must have been saved by now, because after the reload it can no longer come from
  // the page's memory.
  await untilFreeToLeave(page);
  await page.reload();
  await openCanvas();
  await expect.poll(countRed).toBeGreaterThan(5_000);
});

test("a new room appears in a space with none open, what a hidden page has missed when it is seen again, and all of it on paper", async ({
  page,
  signUp,
}) => {
  await signUp(page);
  const { space } = await callApi(page, "POST", "/v1/rooms/spaces", { name: "Library" });
  const rooms = `/v1/rooms/spaces/${space.id}/rooms`;
  // Rooms are added through the API and not through the form, so the open page has to learn of
  // them by itself.
  const addRoom = (name: string) => callApi(page, "POST", rooms, { name, mode: "chat" });
  // An own property on the document overrides the browser's `hidden`, and the event tells the page
  // to look at it. `configurable` lets the second call define the property again.
  // `visibilityState` keeps its real value.
  const setHidden = (isHidden: boolean) =>
    page.evaluate((hidden) => {
      Object.defineProperty(document, "hidden", { value: hidden, configurable: true });
      document.dispatchEvent(new Event("visibilitychange"));
    }, isHidden);
  await addRoom("Plan");
  // Set up before the navigation and awaited after it: "Lamps" may be added only when the page's
  // stream is open, or its arrival would prove nothing about the stream.
  const streamed = page.waitForResponse(/\/stream$/);
  await page.goto(`/app/rooms/${space.id}`);
  await streamed;
  await addRoom("Lamps");
  await page.getByRole("link", { name: "Lamps" }).click();
  await expect(page.getByText("No entries yet.")).toBeVisible();

  // The room is added while the page believes it is hidden; the link has to appear after the
  // return, without a reload.
  await setHidden(true);
  await addRoom("Candles");
  await setHidden(false);
  await expect(page.getByRole("link", { name: "Candles" })).toBeVisible();

  // On the screen the room scrolls by itself; on paper all of it is there.
  await page.getByLabel("Message", { exact: true }).fill("Wick\n".repeat(100));
  await page.getByRole("button", { name: "Send" }).click();
  await expect(page.getByRole("log")).toContainText("Wick");
  // Compares the whole document with the window: false while the room scrolls inside its own box,
  // true when print styles let the content run on.
  const isTallerThanWindow = () => page.evaluate(() => document.documentElement.scrollHeight > innerHeight);
  expect(await isTallerThanWindow()).toBe(false);
  await page.emulateMedia({ media: "print" });
  expect(await isTallerThanWindow()).toBe(true);
});

test("two browsers end equal after edits at once, a cut line and a restart", async ({
  page,
  signUp,
  openBrowser,
  service,
}) => {
  const ben = await openBrowser();
  let line: WebSocketRoute | undefined;
  let isCut = false;
  // Installed before the browser opens its socket, since a route affects only connections made
  // later. `line` holds the newest connection so that the test can cut it. While `isCut` is set,
  // each new attempt is closed at once; ordinary requests still get through.
  await ben.routeWebSocket(/\/ws\//, (route) => {
    line = route;
    if (isCut) void route.close();
    else route.connectToServer();
  });
  await signUp(page, { vendors: ["openai"] });
  await signUp(ben, { email: BEN });
  await page.goto("/app/whiteboards");
  await button(page, "Create your first whiteboard").click();
  await page.getByLabel("Title").fill("Opening day");
  await button(page, "Create").click();
  await page
    .getByRole("complementary", { name: "Participants" })
    .getByRole("button", { name: "Invite" })
    .click();
  await ben.goto(await page.getByText(/\/join\//).innerText());
  await expect(ben.getByText("live", { exact: true })).toBeVisible();

  const texts = (person: Page) => person.locator(".board-block .board-text");
  // `fill` replaces the whole text, unlike the typing further down, which edits around what others
  // write. The blur ends the edit.
  async function write(person: Page, name: string, text: string) {
    await person.getByRole("textbox", { name }).fill(text);
    await person.getByRole("textbox", { name }).blur();
  }
  // Blocks added at the same time may land in either order, so the first check sorts both sides.
  // The second compares without sorting: whatever order came out, both browsers must show the same
  // one.
  async function expectBoth(...expected: string[]) {
    await expect.poll(async () => (await texts(page).allInnerTexts()).sort()).toEqual(expected.sort());
    await expect(texts(ben)).toHaveText(await texts(page).allInnerTexts());
  }
  // Both add a block at the same moment, and then both write, so that the changes really cross.
  await Promise.all([button(page, "Sticky").click(), button(ben, "Code").click()]);
  await Promise.all([write(page, "Sticky note", "Lamps"), write(ben, "Code", "span = 4")]);
  await expectBoth("Lamps", "span = 4");
  await expect(page.getByText("1 other")).toBeVisible();

  // One person types at the start while the other adds at the end. When the remote text arrives,
  // the caret must stay behind "Bra": the "ss " typed next then completes "Brass Lamps and
  // candles".
  await ben.getByRole("textbox", { name: "Sticky note" }).focus();
  await ben.keyboard.press("Home");
  await ben.keyboard.type("Bra");
  await page.getByRole("textbox", { name: "Sticky note" }).focus();
  await page.keyboard.press("End");
  // `insertText` enters the words as one input and not key by key, so a single undo can take back
  // all of " and candles".
  await page.keyboard.insertText(" and candles");
  await expect(ben.getByText("BraLamps and candles")).toBeVisible();
  await ben.keyboard.type("ss ");
  await write(page, "Code", "span = 5");
  await expectBoth("Brass Lamps and candles", "span = 5");
  // One's own last change, and not what others have written since.
  await page.getByRole("textbox", { name: "Sticky note" }).press("Control+z");
  await expectBoth("Brass Lamps", "span = 5");
  await page.getByRole("textbox", { name: "Sticky note" }).press("Control+Shift+z");
  await expectBoth("Brass Lamps and candles", "span = 5");

  await button(ben, "Bullets").click();
  await ben.keyboard.type("Lamps");
  await expect(page.getByText("Lamps", { exact: true })).toBeVisible();
  // At this point the list has one item, so the locator is unambiguous. Home and Enter split off a
  // second item for "Torches"; the other person's caret must remain in "Lamps", where " and oil"
  // is typed next.
  await page.getByRole("textbox", { name: "List item" }).focus();
  await page.keyboard.press("Home");
  await page.keyboard.press("Enter");
  await page.keyboard.type("Torches");
  await expect(ben.getByText("Torches", { exact: true })).toBeVisible();
  await ben.keyboard.type(" and oil");
  await expectBoth("Brass Lamps and candles", "span = 5", "Lamps and oil", "Torches");
  // What was typed just before a reload is there after it.
  await ben.keyboard.type(" for the lanterns");
  await ben.reload();
  await expectBoth("Brass Lamps and candles", "span = 5", "Lamps and oil for the lanterns", "Torches");
  for (const item of await ben.getByRole("textbox", { name: "List item" }).all()) await item.hover();
  await ben.getByRole("button", { name: "Delete block: Bullets" }).click();

  // Set before the close, because the page reconnects by itself and an early attempt would still
  // get through.
  isCut = true;
  await line?.close();
  await expect(ben.getByText("reconnecting…")).toBeVisible();
  await write(ben, "Sticky note", "Offline");
  // Leaving through the app's link and coming back keeps the document alive, so the unsent text
  // must survive a change of page before it has to survive a reload.
  await ben.getByRole("link", { name: "Chat", exact: true }).first().click();
  await ben.waitForURL(/chat/);
  await ben.goBack();
  await expect(ben.getByText("Offline", { exact: true })).toBeVisible();
  // The handler has to be in place before the reload, so that a question whether to leave the page
  // is answered with yes.
  ben.once("dialog", (dialog) => dialog.accept());
  await ben.reload();
  // Changed while the other line is still cut. Once it is let through, both edits must be there:
  // "Offline" from one side and "span = 6" from the other.
  await write(page, "Code", "span = 6");
  isCut = false;
  await expectBoth("Offline", "span = 6");

  // Written directly before the stop, so this change too has to outlast the restart, together with
  // the list that the other browser makes while there is no service.
  await write(page, "Code", "span = 7");
  await service.stop();
  await button(ben, "Bullets").click();
  await ben.getByRole("textbox", { name: "List item" }).pressSequentially("one");
  await ben.keyboard.press("Enter");
  await ben.keyboard.type("two");
  await ben.keyboard.press("Tab");
  await service.start();
  await expectBoth("Offline", "span = 7", "one", "two");

  await button(page, "Ask AI").click();
  await page.getByLabel("Question").fill("[[say: Open at nine.]]");
  await button(page, "Ask").click();
  await expect(ben.getByText("Open at nine.", { exact: true })).toBeVisible();
  await page.reload();
  // Still four texts: the AI's answer is on the board but not among those that `texts` selects.
  await expectBoth("Offline", "span = 7", "one", "two");
  expect(await findBarriers(page)).toEqual([]);

  // The removal has to reach the other browser's open board without any action there.
  await page.getByRole("button", { name: /ben Editor/ }).click();
  await button(page, "Remove from session").click();
  await expect(ben.getByText("Whiteboard not found")).toBeVisible();
});

test("people connect, meet in a group, and see it in the feed", async ({ page, signUp, openBrowser }) => {
  const ben = await openBrowser();
  await signUp(page);
  await signUp(ben, { email: BEN });
  await page.goto("/app/connections");
  // Two letters are enough to find "ben", so the search matches the beginning of a name.
  await page.getByPlaceholder("Search by handle or name...").fill("be");
  await button(page, "Connect").click();
  // The count appears on both sides, for the one who asked and for the one who has to accept.
  await expect(tab(page, "Pending (1)")).toBeVisible();
  await ben.goto("/app/connections");
  await tab(ben, "Pending (1)").click();
  expect(await findBarriers(ben)).toEqual([]);
  await button(ben, "Accept").click();

  await page.goto("/app/groups");
  await button(page, "Create group").first().click();
  await page.getByLabel("Name").fill("Readers");
  await button(page, "Create").click();
  await page.getByRole("link", { name: /Readers/ }).click();
  await button(page, "New thread").click();
  await page.getByLabel("Title").fill("Autumn list");
  await page.getByPlaceholder("What's on your mind?").fill("What shall we read?");
  await button(page, "Post").click();
  await expect(page.getByRole("listitem").filter({ hasText: "What shall we read?" })).toBeVisible();
  await tab(page, "Members").click();
  await page.getByPlaceholder("Add member by handle or name...").fill("ben");
  await button(page, "Add").click();
  // The person who created the group counts as a member, so one addition makes two.
  await expect(page.getByText("2 members")).toBeVisible();
  expect(await findBarriers(page)).toEqual([]);

  await ben.goto("/app/feed");
  // An array demands exactly these items in this order, the newest first. The connection was made
  // first and stands last; the member was added after the thread was posted and stands on top.
  await expect(ben.getByRole("main").getByRole("listitem")).toHaveText([
    /@ada added somebody to a group/,
    /@ada posted a thread.*Autumn list/,
    /@ada made a new connection/,
  ]);

  const [{ id }] = (await callApi(page, "GET", "/v1/social/groups")).groups;
  await ben.goto(`/app/groups/${id}`);
  await expect(ben.getByText("What shall we read?")).toBeVisible();
  // Posted through the API while the other browser already shows the group, so the new thread has
  // to appear there without a reload.
  await callApi(page, "POST", `/v1/social/groups/${id}/threads`, { title: "Winter list", content: "Next?" });
  await expect(ben.getByText("Winter list")).toBeVisible();
});
