import { execFileSync } from "node:child_process";
import {
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { createPseudonyms, detectorsOf } from "#common/redaction/pseudonyms.ts";
import { redact } from "#common/redaction/redaction.ts";
import { makePdf } from "#node/documents/testing/makePdf.ts";
import { createRetrievalProvider } from "../retrieval/provider.ts";
import { createVectorStore } from "../retrieval/vectorStore.ts";
import { createTestClient } from "../runtime/testing/testClient.ts";
import { createFileRecall } from "./fileRecall.ts";
import { createFilesProvider } from "./filesProvider.ts";

const folders: string[] = [];
afterEach(() => {
  vi.unstubAllEnvs();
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
  const account: { id?: string } = {};
  const restart = () =>
    createFilesProvider({
      ...{ choosePath: async () => chosen, userDataPath, client, store },
      findOwner: () => account.id,
    });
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
  return {
    ...{ userDataPath, project, write, sent, commands, store },
    ...{ provider, restart, pick, add, indexed, account },
  };
}

test("a picked folder is indexed, answers questions, gives context, and goes again", async () => {
  const { provider, restart, project, write, add, pick, store, commands, userDataPath } = start();
  // The folder's random name is indexed too, twice, and its hash may cancel a word that stands no more often.
  write({ "a.py": "geese = geese * geese", "lib/b.TS": "swans", "photo.png": "no text" });
  await expect(provider.addToIndex({ path: project })).rejects.toMatchObject({ code: "PATH_NOT_SELECTED" });
  expect(await pick(null)).toEqual({ canceled: true, sourceType: "folder" });
  expect(await add(project)).toEqual({ indexed: true, fileCount: 2, leftOutCount: 1, tooManyCount: 0 });
  const { entries } = await provider.listIndexed();
  expect(entries).toMatchObject([{ path: project, sourceType: "folder", fileCount: 2, symbolCount: 4 }]);
  expect(readFileSync(join(userDataPath, "indexed-paths.json"), "utf8")).toContain('\n  {\n    "path"');
  expect(await store.query("geese", { sourceId: project })).toMatchObject([{ sourceTitle: "project" }]);
  const a = join(project, "a.py");
  expect(await provider.getContext("How many geese?")).toEqual({
    text: "--- project/a.py ---\ngeese = geese * geese",
    paths: [a],
  });
  for (const question of ["2+2?", "What should I do about the harbour wall?"])
    expect(await provider.getContext(question), question).toEqual({ text: "", paths: [] });

  renameSync(project, `${project} moved`);
  expect((await provider.listIndexed()).entries).toMatchObject([{ path: project, isMissing: true }]);
  expect(await Promise.all([`${project}/lib/..`, `${project} moved`].map(provider.isAdded))).toEqual([
    true,
    false,
  ]);
  renameSync(`${project} moved`, project);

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

test("what is shared can be added after a restart too, without the picker", async () => {
  const { project, write, userDataPath, store } = start();
  write({ "notes.txt": "Twelve geese" });
  const later = createFilesProvider({
    ...{ choosePath: async () => null, userDataPath, store, client: createTestClient({}).client },
    isShared: async (path) => path === project,
  });
  expect(await later.addToIndex({ path: project })).toMatchObject({ indexed: true, fileCount: 1 });
  await expect(later.addToIndex({ path: dirname(project) })).rejects.toMatchObject({
    code: "PATH_NOT_SELECTED",
  });
});

test("a folder for which there is too little room gives its user's own files, and tells how many are not read", async () => {
  const { provider, project, write, add, indexed, userDataPath } = start();
  const earlier = { path: "/notes", sourceType: "folder", indexedAt: "2027-01-01", fileCount: 9_998 };
  mkdirSync(userDataPath);
  writeFileSync(join(userDataPath, "indexed-paths.json"), JSON.stringify([earlier]));
  write({ "own/a.ts": "a", "own/b.ts": "b", "z.png": "", ".editor/plugin/c.js": "c", ".editor/d.js": "d" });
  const counts = { fileCount: 2, leftOutCount: 1, tooManyCount: 2 };
  expect(await add(project)).toEqual({ indexed: true, ...counts });
  expect(indexed()).toEqual(["own/a.ts", "own/b.ts"]);
  expect((await provider.listIndexed()).entries).toMatchObject([earlier, counts]);
  await expect(add(join(project, "own"))).rejects.toMatchObject({ code: "INDEX_FULL" });
});

test("a folder gives its source code and notes, and tells how many files it has left out", async () => {
  const { provider, project, write, add, indexed, store } = start();
  write({
    "Barn.MD": "The geese sleep in the barn. Geese sleep: geese, sleep.",
    "fields/corn.txt": "Corn needs rain. Corn, rain: corn, rain.",
    "count.py": "n = 1",
    "pictures/barn.jpg": "\0",
  });
  expect(await add(project)).toEqual({ indexed: true, fileCount: 3, leftOutCount: 1, tooManyCount: 0 });
  // The daemon looks for definitions, which notes have none of.
  expect(indexed()).toEqual(["count.py"]);
  expect((await provider.listIndexed()).entries).toMatchObject([{ fileCount: 3, leftOutCount: 1 }]);
  write({ "fields/oats.txt": "Oats need less." });
  expect((await provider.listIndexed()).entries).toMatchObject([{ fileCount: 4 }]);
  expect(await store.query("Where do the geese sleep?", { sourceId: project })).toMatchObject([
    { text: expect.stringContaining("The geese sleep in the barn.") },
  ]);
  const { text } = await provider.getContext("Do geese sleep, and does corn need rain?");
  expect([text.includes("geese"), text.includes("Corn")]).toEqual([true, true]);

  const pictures = join(project, "pictures");
  await expect(add(pictures)).rejects.toThrow(/^Nothing was added\./);
  await expect(add(join(pictures, "barn.jpg"), "file")).rejects.toThrow("“barn.jpg” holds no text");
  await expect(add(join(pictures, "gone.md"), "file")).rejects.toThrow("“gone.md” cannot be read.");
  writeFileSync(join(pictures, "log.txt"), "");
  truncateSync(join(pictures, "log.txt"), 17 * 1024 * 1024);
  await expect(add(join(pictures, "log.txt"), "file")).rejects.toThrow("“log.txt” is too large.");
  expect((await provider.listIndexed()).entries).toHaveLength(1);
});

test("a folder waits for a daemon that is busy, as a single late answer would cost all of it", async () => {
  const { project, write, add, sent } = start();
  write({ "a.py": "a", "b.py": "b" });
  await add(project);
  expect(sent.map(([, , timeoutMs = 0]) => timeoutMs > 10_000)).toEqual([true, true]);
});

test("what can't be read keeps nothing else of its folder out", async () => {
  const { project, write, add, indexed } = start({
    CODE_INDEX() {
      // As a build does. A folder that belongs to another user is as closed.
      rmSync(join(project, "build.d"), { recursive: true, force: true });
      return { symbols: 1 };
    },
  });
  write({ "a.ts": "a", "build.d/b.ts": "b", "build.d/deep/c.ts": "c", "z/d.ts": "d" });
  expect((await add(project)).fileCount).toBeGreaterThan(1);
  expect(indexed()).toEqual(expect.arrayContaining(["a.ts", "z/d.ts"]));
});

test("a PDF gives its text, and one without any is refused", async () => {
  const { provider, project, add, store } = start();
  const [report, scan] = [join(project, "report.pdf"), join(project, "scan.pdf")];
  writeFileSync(report, await makePdf(["The walrus sleeps on the pier."]));
  writeFileSync(scan, await makePdf([""]));
  await add(report, "file");
  expect(await store.query("Where does the walrus sleep?")).toMatchObject([
    { text: expect.stringContaining("on the pier") },
  ]);
  expect(await provider.getContext("Where does the walrus sleep?")).toEqual({
    text: `--- report.pdf ---\nThe walrus sleeps on the pier.`,
    paths: [report],
  });
  await expect(add(scan, "file")).rejects.toThrow("“scan.pdf” holds no text, only pictures of pages.");
});

test("hostile contents of a folder neither get out nor get in the way", async () => {
  const { provider, project, write, add, indexed } = start();
  write({
    "good.py": "fine geese",
    "binary.go": "geese \0\x01\x02",
    "huge.js": "geese ".repeat(100 * 1024),
    "id_rsa.py": "no geese",
    ".SSH/config.py": "no geese",
    "node_modules/x/index.js": "no geese",
    "Node_Modules/x.js": "yes geese",
    "keys/server.key": "PRIVATE geese",
  });
  symlinkSync(join(project, "keys/server.key"), join(project, "notes.py"));
  symlinkSync(project, join(project, "loop.js"));
  symlinkSync("/etc", join(project, "settings"));
  symlinkSync("/etc/hostname", join(project, "host.rs"));
  symlinkSync("nowhere", join(project, "broken.ts"));
  execFileSync("mkfifo", [join(project, "endless.py")]);
  await add(project);
  expect(indexed()).toEqual(["Node_Modules/x.js", "binary.go", "good.py"]);
  const { paths } = await provider.getContext("Which geese?");
  expect(paths.toSorted()).toEqual([join(project, "Node_Modules/x.js"), join(project, "good.py")]);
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

test("what goes along is bounded, of many files and of a long one", async () => {
  const { provider, project, write, add, store } = start();
  write(
    Object.fromEntries(Array.from({ length: 9 }, (_, at) => [`goose${at}.py`, "A goose flies. ".repeat(60)])),
  );
  write({
    "long.txt": `${"One more word. ".repeat(6_400)}The seal sings. ${"And so on. ".repeat(400)}The walrus sleeps.`,
    "cut.txt": "漢".repeat(20_000),
  });
  await add(project);
  for (const name of ["long.txt", "cut.txt"]) await add(join(project, name), "file");
  expect((await provider.listIndexed()).entries.map(({ isCut = false }) => isCut)).toEqual([
    false,
    true,
    false,
  ]);
  const { text, paths } = await provider.getContext("Which goose?");
  expect(text.length).toBeGreaterThan(2_000);
  expect(text.length).toBeLessThan(3_600 + 9 * 200);
  expect(paths.length).toBeGreaterThan(1);
  const { text: part } = await provider.getContext("Does the seal sing?");
  expect(part).toContain("The seal sings.");
  expect(part, "a model knows that it is no whole file").toContain("The file is longer.");
  expect((await provider.getContext("Where does the walrus sleep?")).paths).toEqual([]);
  expect((await store.stats()).sourceCount).toBe(3);
});

test("a file that the question names goes along, and as far as there is room, as a whole", async () => {
  const { provider, project, write, add } = start();
  write({
    "src/server.ts": "export const port = 3000;",
    "web/server.ts": "export const port = 4000;",
    "灯台.md": "ヤンマー",
    "tide-notes.md": `${"High water. ".repeat(400)}The end.`,
    "log.txt": "Quiet night. ".repeat(4_000),
  });
  await add(project);
  const ask = async (question: string) => {
    const { text, paths } = await provider.getContext(question);
    return { text, names: paths.map((path) => path.slice(project.length + 1)).sort() };
  };
  for (const [question, names] of [
    ["Explain server.ts.", ["src/server.ts", "web/server.ts"]],
    ["Explain web/server.ts", ["web/server.ts"]],
    ["灯台.mdを要約して", ["灯台.md"]],
    ["Explain observer.ts", []],
  ] as const)
    expect((await ask(question)).names, question).toEqual(names);
  expect((await ask("Summarise my tide notes")).text).toMatch(/The end\.$/);
  const { text } = await ask("Summarise log.txt");
  expect(text).toContain("The file is longer.");
  expect(text.length).toBeLessThan(30_000);
});

test("of files that are alike, the one in the folder that the question names goes along first", async () => {
  const { provider, project, write, add } = start();
  const clients = ["Ahlberg", "Brandt", "Castell", "Dorfler", "Eckhart", "Zielinski"];
  write(
    Object.fromEntries(clients.map((name) => [`${name}/notes.md`, "The advance payment is due in March."])),
  );
  await add(project);
  const { paths } = await provider.getContext("When is the advance payment of Zielinski due?");
  expect(paths[0]).toBe(join(project, "Zielinski/notes.md"));
  write({ "Kučera/poznámky.md": "Záloha činí 1 400 Kč." });
  const { paths: czech } = await provider.getContext("Jakou zálohu platí Kučera?");
  expect(czech, "no word of it is frequent").toEqual([join(project, "Kučera/poznámky.md")]);
});

test("a letter goes along with a long answer to whoever wrote it, and a name that all files bear takes none along", async () => {
  const { provider, project, write, add } = start();
  const guests = ["Moreau", "Tavares", "Gallagher", "Lindgren", "Kemp", "Huber", "Ennis"];
  write(
    Object.fromEntries(guests.map((name) => [`${name}.txt`, `Guest house Keane. ${name} comes by bus.`])),
  );
  await add(project);
  const wishes =
    "we are happy, the key hangs beside the entrance, and I will prepare something without walnuts for his wife";
  const { paths } = await provider.getContext(`Answer Monsieur Moreau that ${wishes}`);
  expect(paths).toEqual([join(project, "Moreau.txt")]);
  for (const other of [
    `Sign it as Keane and say that ${wishes}`,
    `Find a pub in Ennis and say that ${wishes}`,
  ])
    expect((await provider.getContext(other)).paths).toEqual([]);
});

test("of reports that fit a question equally well, the newest go along", async () => {
  const { provider, project, write, add } = start();
  const weeks = Array.from({ length: 30 }, (_, at) => `Report week ${at + 10}.md`);
  for (const [at, name] of weeks.entries()) {
    write({ [name]: `The roof of the boathouse: ${at} beams stand. ${"The pier was swept. ".repeat(12)}` });
    utimesSync(join(project, name), at, at);
  }
  await add(project);
  const { paths } = await provider.getContext("What is the state of the boathouse's roof?");
  expect(paths.length).toBeLessThan(weeks.length);
  const newest = weeks.slice(-paths.length).reverse();
  expect(paths).toEqual(newest.map((name) => join(project, name)));
});

test.each(["utf16le", "utf16be", "latin1"])("a text in %s is read", async (encoding) => {
  const { provider, project, add } = start();
  const text = "Das Walroß schläft am Pier.";
  const bytes = Buffer.from(`\uFEFF${text}`, "utf16le");
  const written = {
    utf16le: bytes,
    utf16be: Buffer.from(bytes).swap16(),
    latin1: Buffer.from(text, "latin1"),
  };
  writeFileSync(join(project, "notes.txt"), written[encoding as keyof typeof written]);
  await add(project);
  expect((await provider.getContext("Wo schläft das Walroß?")).text).toBe(
    `--- project/notes.txt ---\n${text}`,
  );
});

test.each([
  // As Windows wrote it, read as Western Europe's letters.
  ["ru-RU", "Ïðèâåò, ìàÿê", "Где маяк?", "Привет, маяк"],
  ["cs-CZ", "Výpovìdní lhùta èiní dva mìsíce.", "Výpovědní lhůta?", "Výpovědní lhůta činí dva měsíce."],
])("an older text is read in the computer's language: %s", async (locale, written, question, text) => {
  const { provider, project, add } = start();
  const options = { ...new Intl.DateTimeFormat().resolvedOptions(), locale };
  const asked = vi.spyOn(Intl.DateTimeFormat.prototype, "resolvedOptions").mockReturnValue(options);
  onTestFinished(() => void asked.mockRestore());
  writeFileSync(join(project, "notes.txt"), Buffer.from(written, "latin1"));
  await add(join(project, "notes.txt"), "file");
  expect((await provider.getContext(question)).text).toContain(text);
});

test("a password leaves in no passage, also where the table's head stands in another one", async () => {
  const { provider, write, add, project } = start();
  const last = 2_500;
  const row = (at: number) => `| ${at === last ? "lighthouse" : `barn ${at}`} | ada | sw0rdfish${at} |`;
  const rows = Array.from({ length: last + 1 }, (_, at) => row(at));
  write({ "notes.md": ["| Place | User | Password |", "|---|---|---|", ...rows].join("\n") });
  await add(project);
  const question = "Who is the user at the lighthouse?";
  const { text } = await provider.getContext(question);
  expect(text).toContain("| lighthouse | ada |");
  expect(redact(text, { detectors: detectorsOf("secrets") }).redacted).not.toContain("sw0rdfish");
  // On this computer it may be read.
  expect((await provider.recall(question))[0]?.text).toContain("sw0rdfish2500");
});

test("a change of a file counts from the next question on, and what is gone or moved leaves the others", async () => {
  const { provider, project, write, add } = start();
  write({ "old/a.py": "old geese", "new/b.py": "new geese", "c.txt": "single geese" });
  for (const name of ["old", "new"]) await add(join(project, name));
  await add(join(project, "c.txt"), "file");
  const ask = async () => (await provider.getContext("Which geese?")).text;
  expect(await ask()).toContain("single geese");
  renameSync(join(project, "old"), join(project, "moved"));
  rmSync(join(project, "c.txt"));
  write({ "new/b.py": "newer geese" });
  expect(await ask()).toBe("--- new/b.py ---\nnewer geese");
});

test.each([
  ["bills.csv", ";"],
  // As the text of a PDF has them.
  ["bills.txt", " "],
])(
  "of a long table, %s, a regular customer's last bill goes along, and the head, which also tells the passwords",
  async (name, sign) => {
    const { provider, project, write, add } = start();
    const rows = Array.from({ length: 300 }, (_, at) =>
      at % 10 === 5
        ? [at, "Stag Inn", "willow", at * 100, at * 100, 0]
        : [at, "Dr. Client", "maple", 900, 900, 0],
    );
    rows[290] = [290, "Stag Inn", "hazel", 812, 500, 312];
    const head = ["Bill", "User", "Password", "Amount", "Paid", "Due"];
    write({ [name]: `Shop 2027\n\n${[head, ...rows].map((row) => row.join(sign)).join("\n")}` });
    await add(join(project, name), "file");
    const { text } = await provider.getContext("What does the Stag still owe?");
    expect(text.split("\n")).toEqual(expect.arrayContaining([head.join(sign), rows[290].join(sign)]));
    const all = await provider.getContext("Which bills are still due?");
    for (const row of rows) expect(all.text.split("\n")).toContain(row.join(sign));
    const wordy = await provider.getContext(
      "I see my accountant on Friday. Calculate the average amount due",
    );
    expect(wordy.text).toBe(all.text);
    const chance = await provider.getContext("Correct this: He has payed the amount due");
    expect(chance.text.length).toBeLessThan(all.text.length / 10);
    if (sign === ";") expect(createPseudonyms("credentials").hide(text)).not.toMatch(/willow|maple|hazel/);
  },
);

test("a year's expenses answer what was spent on something, however many rows name it", async () => {
  const { provider, project, write, add } = start();
  const kinds = ["Groceries", "Car", "Clothes", "Restaurant"];
  const rows = Array.from({ length: 400 }, (_, at) => `2026-05-04;${kinds[at % 4]};Market street;${at},20`);
  write({ "year.csv": `Day;Kind;Where;Sum\n${rows.join("\n")}` });
  await add(join(project, "year.csv"), "file");
  const { text } = await provider.getContext("How much did I spend on groceries?");
  expect(text.match(/Groceries/g)?.length).toBeGreaterThan(30);
});

test("a saved chat is no table, however many times of the day it has: an answer goes along that came messages later", async () => {
  const { provider, project, write, add } = start();
  const said = Array.from({ length: 200 }, () => "See you later");
  [said[100], said[107]] = ["Who brings the tent?", "Ben does"];
  const lines = said.map((text, at) => `12.03.27, 14:${10 + (at % 50)} - ${at % 2 ? "Ben" : "Ada"}: ${text}`);
  write({ "chat.txt": lines.join("\n") });
  await add(join(project, "chat.txt"), "file");
  expect((await provider.getContext("Who brings the tent?")).text).toContain("Ben does");
});

test("no row of a short table is torn where a word is abbreviated", async () => {
  const { provider, project, write, add } = start();
  const pets =
    "Balu Luna Rocky Simba Nala Pepe Mogli Kira Zorro Filou Gina Tiger Lotti Paco Stella Bruno".split(" ");
  const rows = pets.map((pet, at) => `${pet};Fam. Kunz;cat;Elm str. ${at};079 412 ${10 + at} 08`);
  write({ "clients.csv": `Pet;Owner;Kind;Address;Phone\n${rows.join("\n")}` });
  await add(join(project, "clients.csv"), "file");
  for (const [at, pet] of pets.entries())
    expect((await provider.getContext(`Whom do I call about ${pet}?`)).text.split("\n")).toContain(rows[at]);
});

test("a time sheet is a table, which goes along whole", async () => {
  const { provider, project, write, add } = start();
  const days = Array.from({ length: 300 }, (_, at) => `${10 + (at % 20)}.05.2026 08:${10 + (at % 50)} 16:30`);
  write({ "hours.txt": `Date Begin End\n${days.join("\n")}` });
  await add(join(project, "hours.txt"), "file");
  const { text } = await provider.getContext("Compare the begin and the end of each date");
  expect(text).toContain(days.join("\n"));
});

test("a follow-up gets the files of the questions right before it, unless its own words find some", async () => {
  const { provider, project, write, add } = start();
  write({
    "barn.md": "The barn door is two metres wide.",
    "sales.csv": "Month;Jars\nNovember;305\nDecember;471",
  });
  await add(project);
  await add(join(project, "sales.csv"), "file");
  const [jars, door] = ["How many jars did I sell in December?", "How wide is the barn door?"];
  const ask = async (question: string, ...before: string[]) => {
    const said = before.flatMap((content) => [
      { role: "user", content } as const,
      { role: "assistant", content: "The barn door is closed." } as const,
    ]);
    return (await provider.getContext(question, said)).paths.map((path) => basename(path));
  };
  expect(await ask("And in total?")).toEqual([]);
  expect(await ask("And in total?", door, jars)).toEqual(["sales.csv"]);
  expect(await ask("And on average?", door, jars, "And in total?")).toEqual(["sales.csv"]);
  expect(await ask(door, jars)).toEqual(["barn.md"]);
  expect(await ask(`Translate: ${"Le vent se lève, il faut tenter de vivre. ".repeat(4)}`, jars)).toEqual([]);
});

test("of files with one name that were added by themselves, the folders tell whose they are", async () => {
  const { provider, project, write, add } = start();
  const clients = ["Huber", "Kogler", "Maier"];
  write(Object.fromEntries(clients.map((name, at) => [`${name}/2026/Sales.csv`, `October;${at}00`])));
  const ask = async () => (await provider.getContext("What were the sales of Kogler in October?")).text;
  await add(join(project, "Kogler/2026/Sales.csv"), "file");
  expect(await ask()).toBe("--- Sales.csv ---\nOctober;100");
  for (const name of clients) await add(join(project, name, "2026/Sales.csv"), "file");
  expect(await ask()).toMatch(/^--- Kogler\/2026\/Sales.csv ---\nOctober;100/);

  for (const name of clients) await provider.removeFromIndex({ path: join(project, name, "2026/Sales.csv") });
  write({ "Huber/notes.md": "Huber sells bread." });
  await add(project);
  await add(join(project, "Kogler/2026/Sales.csv"), "file");
  expect(await ask()).toContain("--- project/Kogler/2026/Sales.csv ---");
});

test("of added folders with one name, the folders above tell whose they are", async () => {
  const { provider, project, write, add } = start();
  write({ "Huber/Papers/list.md": "Ovens: 4", "Kogler/Papers/list.md": "Ovens: 7" });
  const ask = async () => (await provider.getContext("How many ovens does Kogler have?")).text;
  await add(join(project, "Kogler/Papers"));
  expect(await ask()).toBe("--- Papers/list.md ---\nOvens: 7");
  await add(join(project, "Huber/Papers"));
  expect(await ask()).toMatch(/^--- Kogler\/Papers\/list.md ---\nOvens: 7/);
});

test("of two files with one name on two disks, neither is named by its way from the root, which names the user", async () => {
  const { project, write } = start();
  write({ "Huber/hosts": "geese" });
  const paths = [join(project, "Huber/hosts"), "/etc/hosts"];
  const recall = createFileRecall(async () => paths.map((path) => ({ path, sourceType: "file" })));
  expect(await recall.choose("geese")).toMatchObject([{ name: "hosts", text: "geese" }]);
});

test("what its user has taken out goes along with no further question, also while the files are still read", async () => {
  const { project, write } = start();
  write({ "own/a.md": "my geese", "work/b.md": "their geese" });
  let added = ["own", "work"];
  const recall = createFileRecall(async () =>
    added.map((name) => ({ path: join(project, name), sourceType: "folder" as const })),
  );
  const before = recall.choose("Which geese?");
  added = ["work"];
  const after = await recall.choose("Which geese?");
  expect(after.map(({ name }) => name)).toEqual(["work/b.md"]);
  await before;
});

test("what one account has added answers no question of another one, until that one adds it too", async () => {
  const { provider, project, write, add, account } = start();
  write({ "notes.md": "The lawyer sees me on Thursday" });
  account.id = "ines";
  await add(project);
  async function askAs(id?: string) {
    account.id = id;
    const { text } = await provider.getContext("When does the lawyer see me?");
    return [text.includes("Thursday"), (await provider.listIndexed()).entries[0]?.isOthers];
  }
  expect([await askAs("ines"), await askAs("rui"), await askAs()]).toEqual([
    [true, undefined],
    [false, true],
    [true, undefined],
  ]);
  account.id = "rui";
  await add(project);
  expect([await askAs("rui"), await askAs("ines")]).toEqual([
    [true, undefined],
    [true, undefined],
  ]);
});

test("a folder can be taken out while the daemon is away, as questions go on without it", async () => {
  const { provider, project, write, add } = start({ CODE_UNINDEX: new Error("daemon stopped") });
  write({ "a.md": "my geese" });
  await add(project);
  await provider.removeFromIndex({ path: project });
  expect(await provider.recallToSend("Which geese?")).toEqual([]);
});

test("a question about one path is answered from its files as they are now, and from no others", async () => {
  const { provider, project, write, add, store } = start();
  const boat = join(project, "boat");
  write({
    "boat/engine.md": "The boat has a diesel engine.",
    "car/engine.md": "The car has a petrol engine.",
  });
  for (const name of ["boat", "car"]) await add(join(project, name));
  const { ask } = createRetrievalProvider({ client: createTestClient({}).client, store, files: provider });
  const question = { question: "Which engine is it?", shareId: boat };
  expect((await ask(question)).answer).toBe("The boat has a diesel engine.");
  write({ "boat/engine.md": "The boat has an electric engine now." });
  expect(await ask(question)).toEqual({
    answer: "The boat has an electric engine now.",
    sourceCount: 1,
    sources: [{ id: "boat/engine.md", title: "engine.md" }],
  });
  write({ "boat/ada.md": "The engine costs 90 euros.", "boat/ben.md": "The engine costs 70 euros." });
  expect((await ask(question)).answer).toContain("boat/ben.md:\nThe engine costs 70 euros.");
  for (const name of ["engine", "ada", "ben"]) rmSync(join(boat, `${name}.md`));
  await expect(ask(question)).rejects.toThrow("Nothing was found");
});

test("while a slow disk's many files are looked at, an answer still comes from its files as they are now", async () => {
  const { project, write } = start();
  write({
    "barn.md": "Ten geese.",
    "pond.md": "Two geese.",
    ...Object.fromEntries(Array.from({ length: 1_000 }, (_, at) => [`${at}.md`, ""])),
  });
  let isSlow = false;
  const recall = createFileRecall(async () => {
    if (isSlow) {
      isSlow = false;
      await new Promise(() => {});
    }
    return [{ path: project, sourceType: "folder" }];
  });
  const ask = async () => (await recall.choose("How many geese?")).map(({ text }) => text);
  expect((await ask()).sort()).toEqual(["Ten geese.", "Two geese."]);
  isSlow = true;
  write({ "barn.md": "Nine geese." });
  rmSync(join(project, "pond.md"));
  expect(await ask()).toEqual(["Nine geese."]);
  // A folder that was added just now would seem to have none.
  expect((await recall.countFiles([project])).size).toBe(0);
});

test("what its user has deleted or replaced answers no more", async () => {
  const { provider, project, write, add } = start();
  write({ "geese.md": "Ten geese sleep in the barn." });
  await add(project);
  vi.stubEnv("HOME", project);
  write({
    "geese.md": "Corn needs rain.",
    ".Trash-1000/files/geese.md": "Ten geese sleep in the barn.",
    "#recycle/geese.md": "Ten geese sleep in the barn.",
    ".local/share/Trash/files/geese.md": "Ten geese sleep in the barn.",
    ".config/Code/User/History/1a2b/c3.md": "Ten geese sleep in the barn.",
  });
  const { paths } = await provider.getContext("Where do the geese sleep?");
  expect(paths).toEqual([join(project, "geese.md")]);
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
