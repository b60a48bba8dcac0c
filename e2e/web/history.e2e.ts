/** From another assistant's archive into the history. */
import { once } from "node:events";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import Database from "better-sqlite3";
import { createLocalHttp, LOCAL_PORT } from "#daemon/localHttp.ts";
import { createHistory } from "#node/history/history.ts";
import { press } from "../locators.ts";
import { packExport } from "./chatExport.ts";
import { callApi, expect, findBarriers, test } from "./fixtures.ts";

test("an export is imported twice, doubles nothing, and is found, read and deleted", async ({
  page,
  signUp,
}, info) => {
  await signUp(page);
  const archive = packExport(info.outputPath("export"));
  await page.goto("/app/import");
  // The archive is the same in both rounds, so the page finds 25 conversations each time, with a
  // question and an answer in each. Doubling would only show in the history, as 50 rows instead of
  // 25.
  for (let round = 0; round < 2; round++) {
    await page.getByLabel("Drop any export file here").setInputFiles(archive);
    await expect(page.getByText("Found 25 conversations, 50 messages")).toBeVisible();
    expect(await findBarriers(page)).toEqual([]);
    await press(page, "Add to my history");
    await expect(page.getByText("All done!")).toBeVisible();
    await press(page, "Import more");
  }

  await page.goto("/app/chats");
  const rows = page.getByRole("list", { name: "Conversations", exact: true }).getByRole("listitem");
  await expect(rows).toHaveCount(25);
  expect(await findBarriers(page)).toEqual([]);
  await press(page, "+ Search content");
  await page.getByLabel("Search message content").pressSequentially("night train");
  await expect(rows).toHaveText([/Chat 3/]);
  await rows.getByRole("link").click();
  // A list also checks the order. The export names the answer first and gives it the earlier time,
  // 1 against 2, so only its `parent` puts the question before it.
  await expect(page.getByRole("article")).toHaveText([/Question 3/, /Take the night train/]);
  expect(await findBarriers(page)).toEqual([]);

  await press(page, "← Back");
  // While the index is still reading the import, a search finds only the words themselves.
  const findByMeaning = () => callApi(page, "GET", "/v1/sync/semantic-search?q=sleeping+on+the+railway");
  // The query shares no word with "night train", so only a search by meaning can find it. Until
  // the index is ready there may be no hit, and the poll goes on.
  await expect.poll(async () => (await findByMeaning()).hits[0]?.title).toBe("Chat 3");
  await press(page, "Delete Chat 3");
  await press(page, "Confirm");
  // The content search still narrows the list to what it found, so no row is left although 24
  // conversations remain.
  await expect(rows).toHaveCount(0);
  // The pressed button has vanished with its row. The focus must land inside the main part, not
  // fall back to the body.
  await expect(page.locator("main :focus")).toBeVisible();
  const { hits } = await callApi(page, "GET", "/v1/sync/semantic-search?q=night+train");
  expect(JSON.stringify(hits)).not.toMatch(/Chat 3|night train/);
});

test("a picked folder goes to the daemon, or is offered as a command when none answers", async ({
  page,
  signUp,
  service,
}, info) => {
  const home = info.outputPath("home");
  // The space and the dollar sign are there for the command at the end, which has to quote them.
  const folder = join(home, "Downloads", "my $chats");
  packExport(folder);
  const history = createHistory(new Database(":memory:"));
  const daemon = createLocalHttp({ history, home, origins: [service.origin], log: console.error });
  // Port 0 lets the system choose a free one, and `unref` keeps the daemon from holding the
  // process open.
  await once(daemon.unref().listen(0, "127.0.0.1"), "listening");
  const { port } = daemon.address() as AddressInfo;
  // The daemon's own port may be taken, and a busy machine must not pass for a daemon that doesn't answer in time.
  await page.addInitScript(
    ({ usual, port }) => {
      // Keeps the browser's own function, as the replacement would otherwise call itself.
      const send = fetch;
      globalThis.fetch = (url, init) =>
        String(url).includes(usual)
          ? send(String(url).replace(usual, `:${port}/`), { ...init, signal: null })
          : send(url, init);
    },
    { usual: `:${LOCAL_PORT}/`, port },
  );
  async function pickFolder() {
    await page.goto("/app/import");
    await page.getByLabel("Choose a folder").setInputFiles(folder);
  }

  await signUp(page);
  await pickFolder();
  await press(page, "Import into Corvane Desktop");
  await expect(page.getByText("Imported 25 conversation(s)")).toBeVisible();
  expect(history.search({ query: "night train", limit: 5 }).total).toBe(1);

  // `close` only refuses new connections. Those kept open are cut as well, so that nothing answers
  // the second time.
  daemon.close().closeAllConnections();
  await pickFolder();
  await expect(page.getByText('dw import "my \\$chats"')).toBeVisible();
});
