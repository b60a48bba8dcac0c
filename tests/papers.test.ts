/**
 * Holds what the papers and the help name: a newcomer finds each file and each command of the repository, and each setting
 * in them, and a user finds each label on a screen.
 */
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";

const ROOT = join(import.meta.dirname, "..");
const PAPERS = [
  "README.md",
  "CONTRIBUTING.md",
  ...readdirSync(join(ROOT, "docs")).map((file) => `docs/${file}`),
];
const papers = PAPERS.filter((file) => file.endsWith(".md")).map((file) => ({
  file,
  text: readFileSync(join(ROOT, file), "utf8"),
}));
const FOLDERS = readdirSync(ROOT, { withFileTypes: true })
  .filter((entry) => entry.isDirectory())
  .map(({ name }) => name);

const NO_PROGRAMS = ["build", "dist", "node_modules", "docs", "public", "tests", "e2e", "bench"];
/** An environment variable where it is read, also as `{ CORVANE_LISTEN: listen } = env`, or named for `env[INNER_HOSTS]`. */
const SETTING = /(?:\benv\.|[{,] ?|")((?:CORVANE|DRIFTWELL|VITE)_[A-Z_]*[A-Z])\b/g;

test("every file that a paper names is there", () => {
  const named = papers.flatMap(({ file, text }) =>
    Array.from(text.matchAll(/`#?([\w.-]+\/[\w./-]*)`/g), ([, path = ""]) => ({ file, path })),
  );
  // What the build makes is missing in a fresh clone, and a path without its first folder belongs to the text around it.
  const inRepository = named.filter(({ path }) => {
    const [folder = ""] = path.split("/");
    return FOLDERS.includes(folder) && !["build", "dist"].includes(folder);
  });
  expect(inRepository.length).toBeGreaterThan(80);
  expect(inRepository.filter(({ path }) => !existsSync(join(ROOT, path)))).toEqual([]);
});

test("every setting that a program reads is in a paper", () => {
  const read = FOLDERS.filter((folder) => /^[a-z]+$/.test(folder) && !NO_PROGRAMS.includes(folder)).flatMap(
    (folder) =>
      readdirSync(join(ROOT, folder), { recursive: true, encoding: "utf8" })
        .filter((file) => /\.(?:ts|tsx|mjs)$/.test(file) && !/\.test\.|\btesting\//.test(file))
        .flatMap((file) =>
          Array.from(
            readFileSync(join(ROOT, folder, file), "utf8").matchAll(SETTING),
            ([, name = ""]) => `${name} in ${folder}/${file}`,
          ),
        ),
  );
  const all = papers.map(({ text }) => text).join();
  expect(read.length).toBeGreaterThan(40);
  expect(read.filter((place) => !all.includes(`\`${place.split(" ")[0]}\``))).toEqual([]);
});

test("every command that a paper names is there", () => {
  const { scripts } = JSON.parse(readFileSync(join(ROOT, "package.json"), "utf8"));
  const named = papers.flatMap(({ file, text }) =>
    Array.from(text.matchAll(/\bnpm (?:run ([\w:-]+)|(start|test)\b)/g), ([, run, own]) => ({
      file,
      name: run ?? own ?? "",
    })),
  );
  expect(named.length).toBeGreaterThan(10);
  expect(named.filter(({ name }) => !Object.hasOwn(scripts, name))).toEqual([]);
});

/** Labels that a screen puts together. */
const COMPOSED = ["Model: Automatic", "Local (Ollama)"];

test("every label that the help names is on a screen", () => {
  const read = (folder: string, isWanted: RegExp) =>
    readdirSync(join(ROOT, folder), { recursive: true, encoding: "utf8" })
      .filter((file) => isWanted.test(file) && !/\.test\.|\btesting\//.test(file))
      .map((file) => readFileSync(join(ROOT, folder, file), "utf8").replace(/\s+/g, " "));
  const screens = ["common", "renderer/src", "src", "ui"]
    .flatMap((folder) => read(folder, /\.tsx?$/))
    .join("\n");
  const help = read("common/help/articles", /\.md$/).join("\n");
  const named = Array.from(help.matchAll(/\*\*([^*]+)\*\*(:?)/g), ([, words = "", colon]) => ({
    words,
    colon,
  }))
    // These say what their paragraph is about.
    .filter(({ words, colon }) => !colon && !/[.?]$/.test(words))
    .map(({ words }) => words);
  expect(named.length).toBeGreaterThan(300);
  expect(
    [...new Set(named)].filter((label) => !screens.includes(label) && !COMPOSED.includes(label)),
  ).toEqual([]);
});
