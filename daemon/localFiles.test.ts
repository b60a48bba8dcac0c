/*
 * Indexes two real folders through the core's files provider, then removes one and checks what
 * retrieval still counts. Both providers share one client, so they look at the same index in the
 * daemon. The counts are exact: a file too many or too few changes them.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createFilesProvider } from "#core/files/filesProvider.ts";
import { createRetrievalProvider } from "#core/retrieval/provider.ts";
import { startTestDaemon } from "./testing/testDaemon.ts";

test("a folder that leaves the local memory leaves the daemon's index with all its files", async () => {
  const { client, folder, stop, logged } = await startTestDaemon();
  // In an SQL LIKE pattern % and _ match other characters, and the first path is also the
  // beginning of the second. Removing by a careless pattern or prefix would take the neighbour's
  // files too.
  const [project, neighbour] = [join(folder, "100%_app"), join(folder, "100%_apple")];
  for (const path of [project, neighbour]) {
    mkdirSync(join(path, "lib"), { recursive: true });
    writeFileSync(join(path, "a.ts"), "export const geese = 1;\nfunction fly() {}\n");
    writeFileSync(join(path, "lib/b.py"), "def swim():\n  pass\n");
  }
  // The loop below assigns this very variable, so the folder dialog answers with the folder of
  // that round.
  let chosen = project;
  const files = createFilesProvider({ choosePath: async () => chosen, userDataPath: folder, client });
  const retrieval = createRetrievalProvider({ client });
  for (chosen of [project, neighbour]) {
    await files.choosePath({ sourceType: "folder" });
    await files.addToIndex({ path: chosen });
  }
  // The three symbols are geese, fly and swim.
  expect((await files.listIndexed()).entries).toMatchObject([{ fileCount: 2, symbolCount: 3 }, {}]);
  expect(await retrieval.getIndexStatus()).toMatchObject({ chunkCount: 6 });
  await files.removeFromIndex({ path: project });
  expect(await retrieval.getIndexStatus()).toMatchObject({ chunkCount: 3 });
  await stop();
  expect(logged).toEqual([]);
});
