/*
 * Runs a test service with a simulated amount of free disk and checks who is refused when room
 * runs short. One test has two accounts upload equally much and expects a refusal only for the one
 * whose stored data grew. The other leaves no room and expects the general error.
 */
import { randomBytes } from "node:crypto";
import { expect, onTestFinished, test, vi } from "vitest";
import { register, startTestCloud } from "../testing/testCloud.ts";
import { createAccounts } from "./accounts.ts";

const MB = 1_024 * 1_024;

// With true, a trigger ignores deletes from conversation_pieces, so replaced pieces stay in the
// table and must still not count against Ben.
test.each([
  ["at once", false],
  ["much later", true],
])(
  "when the disk is nearly full, whoever has filled it saves nothing more: earlier versions go %s",
  async (_when, areKept) => {
    let readFreeBytes = () => Number.POSITIVE_INFINITY;
    const log = vi.fn();
    const cloud = startTestCloud({
      webOrigin: "https://corvane.example.org",
      log,
      // The service takes this function once, so the wrapper lets the later assignment reach it.
      readFreeBytes: () => readFreeBytes(),
    });
    onTestFinished(() => cloud.close());
    if (areKept)
      cloud.db.exec(
        "CREATE TEMP TRIGGER kept BEFORE DELETE ON conversation_pieces BEGIN SELECT RAISE(IGNORE); END",
      );
    cloud.use(createAccounts).create({ email: "ada@example.org" });
    const [eve, ben] = [await register(cloud, "eve@example.org"), await register(cloud, "ben@example.org")];
    /** Asked twice: what is stored is counted anew meanwhile. */
    async function save(one: typeof eve): Promise<number> {
      // After ten seconds a count is stale. The first request starts the next one but is judged by
      // the old.
      cloud.clock.now += 10_000;
      await one.post("/v1/projects", { title: "Plan" });
      return (await one.post("/v1/projects", { title: "Plan" })).status;
    }
    const send = (one: typeof eve, id: string) =>
      one.post("/v1/sync/upload", {
        conversationId: id,
        tool: "corvane",
        storageMode: "e2e",
        encrypted: true,
        blob: randomBytes(MB).toString("hex"),
      });
    // Ben's client sends one conversation again and again, which takes the place of the old one.
    for (let round = 0; round < 8; round++) {
      expect((await send(eve, `new ${round}`)).status).toBe(200);
      expect((await send(ben, "same")).status).toBe(200);
    }
    expect([await save(eve), await save(ben)]).toEqual([200, 200]);

    // What the database has freed is room, too, whenever that is.
    readFreeBytes = () => 12 * MB - Number(cloud.db.pragma("freelist_count", { simple: true })) * 4_096;
    // The service adds free pages back to the reading, so 12 MB are left, above the 8 MB under
    // which nobody is singled out. Eve sent eight blobs of 2 MB in hex, 16 MB in all, while Ben's
    // replaced each other.
    expect([await save(eve), await save(ben)]).toEqual([507, 200]);
    expect(log.mock.calls.join("\n")).toContain("eve@example.org has added more");
    for (let round = 0; round < 8; round++) await eve.delete(`/v1/threads/new ${round}`);
    expect(await save(eve)).toBe(200);
  },
);

test("on a disk that others have filled, nobody is told to delete what they have written", async () => {
  const log = vi.fn();
  const cloud = startTestCloud({ webOrigin: "https://corvane.example.org", log, readFreeBytes: () => 0 });
  onTestFinished(() => cloud.close());
  cloud.use(createAccounts).create({ email: "olga@example.org" });
  const ada = await register(cloud, "ada@example.org");
  // The database can add no more pages, so saves succeed only until the space inside the present
  // ones is used up.
  cloud.db.pragma(`max_page_count = ${cloud.db.pragma("page_count", { simple: true })}`);
  /** What is stored is counted anew meanwhile. */
  function save() {
    cloud.clock.now += 10_000;
    return ada.post("/v1/whiteboards", { title: "x".repeat(200) });
  }
  let reply = await save();
  while (reply.status === 200) reply = await save();
  expect(reply.body).toMatchObject({ error: "disk_full" });
  expect(log.mock.calls.join("\n")).toMatch(/cloud\.sqlite is full/);
});
