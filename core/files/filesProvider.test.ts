import { execFileSync } from "node:child_process";
import {
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, expect, test } from "vitest";
import { createVectorStore } from "../retrieval/vectorStore.ts";
import { createTestClient } from "../runtime/testing/testClient.ts";
import { createFilesProvider } from "./filesProvider.ts";

const folders: string[] = [];
afterEach(() => {
  for (const folder of folders.splice(0)) rmSync(folder, { recursive: true, force: true });
});

function start(replies: Parameters<typeof createTestClient>[0] = { CODE_INDEX: { symbols: 2 } }) {
  const folder = mkdtempSync(join(tmpdir(), "files-"));
  folders.push(folder);
  const userDataPath = join(folder, "data");
  const project = join(folder, "project");
  const write = (files: Record<string, string>) => {
    for (const [name, text] of Object.entries(files)) {
      mkdirSync(dirname(join(project, name)), { recursive: true });
      writeFileSync(join(project, name), text);
    }
  };
  mkdirSync(project);
  const { client, sent, commands } = createTestClient(replies);
  const store = createVectorStore();
  let chosen: string | null = project;
  const restart = () => createFilesProvider({ choosePath: async () => chosen, userDataPath, client, store });
  const provider = restart();
  const pick = (path: string | null, sourceType: "file" | "folder" = "folder") => {
    chosen = path;
    return provider.choosePath({ sourceType });
  };
  const add = async (path: string, sourceType: "file" | "folder" = "folder") => {
    await pick(path, sourceType);
    return provider.addToIndex({ path });
  };
  const indexed = () =>
    sent.flatMap(([, { file_path }]) => String(file_path).slice(project.length + 1)).sort();
  return { userDataPath, project, write, sent, commands, store, provider, restart, pick, add, indexed };
}

test("a picked folder is indexed, answers questions, gives context, and goes again", async () => {
  const { provider, restart, project, write, add, pick, store, commands, userDataPath } = start();
  // The folder's random name is indexed too, twice, and its hash may cancel a word that stands no more often.
  write({ "a.py": "geese = geese * geese", "lib/b.TS": "swans", "photo.png": "no text" });
  await expect(provider.addToIndex({ path: project })).rejects.toMatchObject({ code: "PATH_NOT_SELECTED" });
  expect(await pick(null)).toEqual({ canceled: true, sourceType: "folder" });
  expect(await add(project)).toEqual({ indexed: true });
  const { entries } = await provider.listIndexed();
  expect(entries).toMatchObject([{ path: project, sourceType: "folder", fileCount: 2, symbolCount: 4 }]);
  expect(readFileSync(join(userDataPath, "indexed-paths.json"), "utf8")).toContain('\n  {\n    "path"');
  expect(await store.query("geese", { sourceId: project })).toMatchObject([{ sourceTitle: "project" }]);
  expect((await provider.getContext()).text.split("\n\n").sort()).toEqual([
    `--- ${join(project, "a.py")} ---\ngeese = geese * geese`,
    `--- ${join(project, "lib/b.TS")} ---\nswans`,
  ]);

  const later = restart();
  expect(later.isPathPicked(project)).toBe(false);
  expect(provider.isPathPicked(`${project}/lib/..`)).toBe(true);
  await store.removeDocument({ sourceId: project });
  await later.restoreDocuments();
  expect(await store.query("geese")).toHaveLength(1);
  expect(await later.removeFromIndex({ path: project })).toEqual({ indexed: false });
  expect(commands().at(-1)).toBe("CODE_UNINDEX");
  expect([await later.listIndexed(), await store.listSources()]).toEqual([{ entries: [] }, []]);
});

test("a folder gives its source files alone; a note counts when it is added by itself", async () => {
  const { provider, project, write, add, indexed, store } = start();
  write({
    "Barn.MD": "The geese sleep in the barn.",
    "fields/corn.txt": "Corn needs rain.",
    "count.py": "n = 1",
  });
  await add(project);
  expect(indexed()).toEqual(["count.py"]);
  expect((await provider.listIndexed()).entries).toMatchObject([{ fileCount: 1, symbolCount: 2 }]);
  const note = join(project, "Barn.MD");
  await add(note, "file");
  expect(await store.query("Where do the geese sleep?", { sourceId: note })).toMatchObject([
    { text: expect.stringContaining("The geese sleep in the barn.") },
  ]);
  const { text } = await provider.getContext();
  expect([text.includes("geese"), text.includes("Corn")]).toEqual([true, false]);
});

test("hostile contents of a folder neither get out nor get in the way", async () => {
  const { provider, project, write, add, indexed } = start();
  write({
    "good.py": "fine",
    "binary.go": "\0\x01\x02",
    "huge.js": "x".repeat(512 * 1024 + 1),
    "id_rsa.py": "no",
    ".SSH/config.py": "no",
    "node_modules/x/index.js": "no",
    "Node_Modules/x.js": "yes",
    "keys/server.key": "PRIVATE",
  });
  symlinkSync(join(project, "keys/server.key"), join(project, "notes.py"));
  symlinkSync(project, join(project, "loop.js"));
  symlinkSync("/etc", join(project, "settings"));
  symlinkSync("/etc/hostname", join(project, "host.rs"));
  symlinkSync("nowhere", join(project, "broken.ts"));
  execFileSync("mkfifo", [join(project, "endless.py")]);
  await add(project);
  expect(indexed()).toEqual(["Node_Modules/x.js", "binary.go", "good.py"]);
  const context = (await provider.getContext()).text;
  expect(context).not.toMatch(/PRIVATE|\0|no$/);
  expect(context).toContain("fine");
});

test.each(["/etc/hosts", "/tmp/prod.key", "/tmp/.env.local", "/tmp/x/.aws/notes", "/root"])(
  "%s is refused at the picker",
  async (path) => {
    await expect(start().pick(path, "file")).rejects.toMatchObject({ code: "SENSITIVE_PATH" });
  },
);

test("a link to a refused place is refused, also when it only becomes one later", async () => {
  const { project, write, pick, provider } = start();
  symlinkSync("/etc", join(project, "link"));
  await expect(pick(join(project, "link"))).rejects.toMatchObject({ code: "SENSITIVE_PATH" });
  write({ "plain.txt": "x" });
  const path = join(project, "plain.txt");
  await pick(path, "file");
  rmSync(path);
  symlinkSync("/etc/hosts", path);
  await expect(provider.addToIndex({ path })).rejects.toMatchObject({ code: "SENSITIVE_PATH" });
});

test("a context is bounded by files, by characters and by bytes", async () => {
  const { provider, project, write, add, store } = start();
  write(Object.fromEntries(Array.from({ length: 70 }, (_, at) => [`small/${at}.py`, "x"])));
  await add(join(project, "small"));
  expect((await provider.getContext()).text.split("\n\n")).toHaveLength(60);
  await provider.removeFromIndex({ path: join(project, "small") });

  write({ "one.txt": `${"é".repeat(16_383)}🪿 and more` });
  for (let at = 0; at < 4; at++) write({ [`large${at}.txt`]: "漢".repeat(20_000) });
  for (const name of ["one", "large0", "large1", "large2", "large3"])
    await add(join(project, `${name}.txt`), "file");
  const context = (await provider.getContext()).text;
  expect(context).toContain(`é\ufffd\n\n`);
  expect(context.match(/---\n/g)).toHaveLength(2);
  expect(Buffer.byteLength(context)).toBeLessThanOrEqual(120 * 1024);
  expect((await store.stats()).sourceCount).toBe(5);
});

test("what is gone or moved leaves the other files in the context", async () => {
  const { provider, project, write, add } = start();
  write({ "old/a.py": "old", "new/b.py": "new", "c.txt": "single" });
  for (const name of ["old", "new"]) await add(join(project, name));
  await add(join(project, "c.txt"), "file");
  renameSync(join(project, "old"), join(project, "moved"));
  rmSync(join(project, "c.txt"));
  expect((await provider.getContext()).text).toBe(`--- ${join(project, "new/b.py")} ---\nnew`);
});

test("a hundred paths are the most; failures record nothing", async () => {
  const { provider, project, write, add, commands, userDataPath } = start({
    CODE_INDEX: [new Error("daemon stopped"), {}],
  });
  write({ "a.py": "a", "b.py": "b" });
  await expect(add(project)).rejects.toThrow("daemon stopped");
  expect(await provider.listIndexed()).toEqual({ entries: [] });
  const entry = { sourceType: "file", indexedAt: "2027-01-01", fileCount: 1, symbolCount: 0 };
  const entries = Array.from({ length: 99 }, (_, at) => ({ path: `/gone/${at}`, ...entry }));
  mkdirSync(userDataPath, { recursive: true });
  writeFileSync(join(userDataPath, "indexed-paths.json"), JSON.stringify(entries));
  const paths = [join(project, "a.py"), join(project, "b.py")];
  const results = await Promise.allSettled(paths.map((path) => add(path, "file")));
  // Either may come first.
  const refused = results.flatMap((result) => (result.status === "rejected" ? [result.reason.code] : []));
  expect(refused).toEqual(["INDEX_FULL"]);
  expect((await provider.listIndexed()).entries).toHaveLength(100);
  expect(commands()).toHaveLength(2);
});
