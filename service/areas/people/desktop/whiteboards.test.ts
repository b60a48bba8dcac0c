/*
 * Drives a whiteboard through its HTTP commands with real Yjs documents, and checks that opening
 * it brings the stored updates together without losing content. `openBoard` sets up the cloud and
 * the senders, and `readContent` rebuilds the board from the stream as a window would. The last
 * two tests make that work fail, once in the thread and once on the disk, and expect the board to
 * open from its stored updates.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import * as Y from "yjs";
import { refuse } from "../../../errors.ts";
import { createHeavyWork } from "../../../services/heavyWork/heavyWork.ts";
import { fillDisk } from "../../../testing/fullDisk.ts";
import { register, startTestCloud, WEB } from "../../../testing/testCloud.ts";

const toBase64 = (bytes: Uint8Array) => Buffer.from(bytes).toString("base64");

async function openBoard() {
  const cloud = startTestCloud({
    heavyThread: new URL("../../../services/heavyWork/thread.ts", import.meta.url),
  });
  onTestFinished(() => cloud.close());
  const user = await register(cloud, "ada@example.org");
  const { id: boardId } = (await user.post("/v1/people/CREATE_WHITEBOARD", { title: "Plan" })).body
    .whiteboard;
  const send = (update: Uint8Array) =>
    user.post("/v1/people/SEND_WHITEBOARD_UPDATE", { boardId, updateBase64: toBase64(update) });
  const subscribe = () =>
    cloud.request(`${WEB}/v1/people/SUBSCRIBE_WHITEBOARD`, {
      method: "POST",
      headers: { cookie: user.cookieHeader(), "content-type": "application/json" },
      body: JSON.stringify({ boardId }),
    });
  const countStored = () => cloud.db.prepare("SELECT count(*) FROM whiteboard_updates").pluck().get();
  return { cloud, send, subscribe, countStored };
}

/** What a window shows that opens the board now. */
async function readContent(response: Response, updates: number): Promise<Record<string, unknown>> {
  const document = new Y.Doc();
  let text = "";
  for await (const piece of response.body as unknown as AsyncIterable<Uint8Array>) {
    text += Buffer.from(piece).toString();
    // Splitting gives one part more than there are matches, so two updates need three parts. The
    // line break at the end makes sure that the last line is whole before it is parsed.
    if (text.split("WHITEBOARD_UPDATE").length > updates && text.endsWith("\n")) break;
  }
  for (const line of text.split("\n").filter(Boolean))
    Y.applyUpdate(document, Buffer.from(JSON.parse(line).updateBase64, "base64"));
  return document.getMap("blocks").toJSON();
}

test("two people's changes are brought together in a thread, and what they write meanwhile stays", async () => {
  const { cloud, send, subscribe, countStored } = await openBoard();
  const [ada, ben] = [new Y.Doc(), new Y.Doc()];
  const updates: Uint8Array[] = [];
  for (const [person, other] of [
    [ada, ben],
    [ben, ada],
  ] as const)
    person.on("update", (update, origin) => {
      // An update that came from the other document is neither recorded again nor sent back.
      if (origin === "remote") return;
      updates.push(update);
      Y.applyUpdate(other, update, "remote");
    });
  // Odd numbers are Ada's and even ones Ben's, over three notes: 0 is Ben's `note 0` and 3 is
  // Ada's. Both thus keep overwriting the same notes, and however many writes there are, three
  // notes remain.
  const write = (at: number) =>
    (at % 2 ? ada : ben).getMap("blocks").set(`note ${at % 3}`, `${at} ${"word ".repeat(200)}`);
  for (let at = 0; at < 60; at++) write(at);
  // `splice(0)` empties the list as it hands it over, so the later round sends only its own
  // updates.
  for (const update of updates.splice(0)) await send(update);
  expect(countStored()).toBe(60);

  const heavyWork = cloud.use(createHeavyWork);
  const { run } = heavyWork;
  // The task was put together before these ten writes, so its result cannot contain them. They are
  // stored before the thread starts, and must survive when the updates it merged are replaced.
  const runLate = async (...task: Parameters<typeof run<"compactBoard">>) => {
    for (let at = 60; at < 70; at++) write(at);
    for (const update of updates.splice(0)) expect((await send(update)).status).toBe(200);
    return run(...task);
  };
  // Only the first call is held up like this; later ones reach the real `run`.
  vi.spyOn(heavyWork, "run").mockImplementationOnce(runLate as typeof run);
  for (const response of await Promise.all([subscribe(), subscribe()])) {
    // A proxy in front would keep the board to itself.
    expect(response.headers.get("x-accel-buffering")).toBe("no");
    await response.body?.cancel();
  }
  // One merged update and the ten late ones make 11, where 70 were sent.
  expect(countStored()).toBeLessThan(12);
  const content = await readContent(await subscribe(), 1);
  // Ada's document can stand for both, since each update was applied to the other one at once.
  expect(content).toEqual(ada.getMap("blocks").toJSON());
  expect(Object.keys(content)).toHaveLength(3);
});

/** Long enough to be brought together in a thread. Answers what the board then holds. */
async function writeTwice(send: (update: Uint8Array) => Promise<unknown>): Promise<Record<string, unknown>> {
  const document = new Y.Doc();
  const updates: Uint8Array[] = [];
  document.on("update", (update) => updates.push(update));
  // Two updates of about 15,000 characters each to the same note. The second replaces the first,
  // so the board ends with one note that starts with 2.
  for (const at of [1, 2]) document.getMap("blocks").set("note", `${at} ${"word ".repeat(3_000)}`);
  for (const update of updates) await send(update);
  return document.getMap("blocks").toJSON();
}

test("a whiteboard that takes too long to bring together opens as it was stored", async () => {
  const { cloud, send, subscribe, countStored } = await openBoard();
  const run = vi.spyOn(cloud.use(createHeavyWork), "run").mockRejectedValue(refuse(422, "too_slow", ""));
  const written = await writeTwice(send);
  expect(await readContent(await subscribe(), 2)).toEqual(written);
  // Shows that bringing together was tried and failed, and was not just skipped for a small board.
  expect(run).toHaveBeenCalledOnce();
  expect(countStored()).toBe(2);
});

test("on a full disk a whiteboard opens as it was stored", async () => {
  const { cloud, send, subscribe } = await openBoard();
  const written = await writeTwice(send);
  // Comes after both updates are stored, so that the trouble begins only when the board is opened.
  fillDisk(cloud.db, "DELETE ON whiteboard_updates");
  expect(await readContent(await subscribe(), 2)).toEqual(written);
});
