import {
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { writeToolResult } from "#node/agents/toolResult.ts";
import { createRepositories, type PartlyRead, type Repositories } from "./repositories.ts";

let parent: string;
let repositories: Repositories;
const inRepo = (path: string) => join(parent, "repo", path);

beforeEach(() => {
  parent = realpathSync(mkdtempSync(join(tmpdir(), "repositories-")));
  mkdirSync(inRepo(".git/hooks"), { recursive: true });
  for (const name of [".env", ".netrc", ".git-credentials"]) writeFileSync(inRepo(name), "secret");
  symlinkSync(".env", inRepo("notes.txt"));
  symlinkSync(".git", inRepo("docs"));
  repositories = createRepositories();
  repositories.configure({ one: inRepo("").replace(/\/$/, "") }, true);
});
afterEach(() => rmSync(parent, { recursive: true }));

test.each([".env/.", ".env/x/..", "notes.txt", "docs/hooks/b", ".GIT/config", ".netrc", ".git-credentials"])(
  "%s can be neither read nor written",
  async (path) => {
    await expect(repositories.read(`repo/${path}`, 0, new Map())).rejects.toThrow(/out of reach/);
    await expect(repositories.write(`repo/${path}`, "x", new Map())).rejects.toThrow(/out of reach/);
  },
);

test("a long file comes in pieces that reach the model whole, and is not replaced before its end was seen", async () => {
  const text = 'say("line");\n'.repeat(2_200);
  writeFileSync(inRepo("long.js"), text);
  const partlyRead: PartlyRead = new Map();
  const replace = () => repositories.write("repo/long.js", "short", partlyRead);
  let seen = "";
  for (let offset: number | undefined = 0; offset !== undefined; ) {
    if (offset > 0) {
      await repositories.read("repo/long.js", text.length - 5, partlyRead);
      await expect(replace()).rejects.toThrow(`Read on from offset ${offset}`);
    }
    const piece = await repositories.read("repo/long.js", offset, partlyRead);
    seen += JSON.parse(writeToolResult(piece)).content;
    offset = piece.nextOffset;
  }
  expect(seen).toBe(text);
  await replace();
  expect(readFileSync(inRepo("long.js"), "utf8")).toBe("short");
});

test("a key on the end of a piece goes whole into the next, where redaction can find it", async () => {
  const key = `sk-proj-${"aB3dE5fG7h".repeat(4)}`;
  writeFileSync(inRepo("long.js"), "geese ".repeat(5_000));
  const { nextOffset: cut = 0 } = await repositories.read("repo/long.js", 0, new Map());
  writeFileSync(inRepo("long.js"), `${"x".repeat(cut - 21)} ${key} ${"geese ".repeat(500)}`);
  const first = await repositories.read("repo/long.js", 0, new Map());
  expect(first.content).not.toContain("sk-");
  expect((await repositories.read("repo/long.js", first.nextOffset, new Map())).content).toContain(key);
});

test("a file keeps its mode; new files and folders get the usual one", async () => {
  writeFileSync(inRepo("build.sh"), "", { mode: 0o700 });
  for (const path of ["build.sh", "a/b/new.txt"]) await repositories.write(`repo/${path}`, "x", new Map());
  const modes = ["build.sh", "a", "a/b", "a/b/new.txt"].map((path) => statSync(inRepo(path)).mode & 0o777);
  expect(modes).toEqual([0o700, 0o755, 0o755, 0o644]);
});
