/** What a computer keeps of an account that it has left: nothing, also not in its database's log. */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { dataFolderOf } from "#node/database.ts";
import { startSignedIn } from "./testing/computers.ts";

test("no word of the account's library, routines, teams or projects stays in the daemon's files", async () => {
  const { daemon, browser, signOut } = await startSignedIn();
  const ask = daemon.client.request;
  await daemon.connect();
  await ask("CREATE_ARTIFACT", {
    slug: "a",
    version: "1.0.0",
    kind: "prompt",
    name: "A",
    description: "",
    tags: [],
    status: "published",
    content: "Heronword",
  });
  await ask("IMPORT_ROUTINE", {
    yaml: `meta: {kind: routine, id: "@me/a", name: Craneword}\nprompt: Storkword\n`,
  });
  // The run carries the prompt and its answer into the daemon's records, which sign-out then has
  // to clear as well.
  await ask("RUN_ROUTINE_NOW", { id: (await browser.get("/v1/routines")).body.routines[0].id });
  await ask("CREATE_TEAM", { name: "Swanword", teamType: "team" });
  await ask("CREATE_PROJECT", { title: "Gooseword" });
  await ask("LIST_PROJECTS");

  const folder = dataFolderOf(daemon.tokenPath);
  // The bytes are searched, not the tables, because SQLite can leave deleted text in free pages
  // and in its log. The prefix takes in the files that SQLite keeps beside the database.
  const findWords = () => {
    const files = readdirSync(folder).filter((name) => name.startsWith("runtime.sqlite"));
    const bytes = Buffer.concat(files.map((name) => readFileSync(join(folder, name))));
    return ["Heron", "Crane", "Stork", "Swan", "Goose"].filter((bird) => bytes.includes(`${bird}word`));
  };
  // This shows that the search finds what is there, without which the empty result below would
  // prove nothing. The team's name is not in the files even while signed in.
  expect(findWords()).toEqual(["Heron", "Crane", "Stork", "Goose"]);
  await signOut();
  await vi.waitFor(() => expect(findWords()).toEqual([]));
});
