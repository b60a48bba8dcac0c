/**
 * Whoever sends a text decides what stands in it: nothing that reads one may take more than its length's share of time.
 * This finds every regular expression and every function that reads a text by itself, and names those that do.
 */
/// <reference types="vite/client" />
import { readdirSync, readFileSync } from "node:fs";
import { parseAst } from "vite";
import { holdBackTricks } from "#common/knownTricks.ts";
import { mergeEdits } from "#common/people/edits.ts";
import { createPseudonyms, createStreamRevealer } from "#common/redaction/pseudonyms.ts";
import { quotePassages } from "#node/recall/passages.ts";
import { mergeCounts } from "#node/vendors/counts.ts";
import { createThoughtFilter } from "#node/vendors/thoughts.ts";
import { createHeldStream } from "#service/services/assistant/rules/heldStream.ts";
import { findGrowth, type HostileText, listHostile, writeHostile } from "./hostileTexts.ts";

const ROOT = new URL("../../", import.meta.url);
const NOT_SHIPPED = /\.test\.|\.config\.|\/testing\//;
const MODULES = import.meta.glob<Record<string, unknown>>([
  "../../{common,core,daemon,node,service}/**/*.ts",
  "!**/{*.test,*.config,*.d}.ts",
  "!**/testing/**",
]);

interface Node {
  readonly type: string;
  readonly start: number;
  readonly [field: string]: unknown;
}
const isNode = (value: unknown): value is Node => typeof value === "object" && value !== null;

/** Which of how many parts of the files this process looks through. */
export interface Share {
  readonly part: number;
  readonly parts: number;
}

const readFiles = ({ part, parts }: Share) =>
  ["common", "core", "daemon", "node", "service"]
    .flatMap((folder) =>
      readdirSync(new URL(folder, ROOT), { recursive: true, encoding: "utf8" }).map(
        (file) => `${folder}/${file}`,
      ),
    )
    .filter((file) => file.endsWith(".ts") && !NOT_SHIPPED.test(file))
    .filter((_, at) => at % parts === part)
    .map((file) => {
      const source = readFileSync(new URL(file, ROOT), "utf8");
      return { file, source, program: parseAst(source, { lang: "ts" }) as unknown as Node };
    });

function* listPatterns(node: unknown): Generator<{ start: number; pattern: RegExp }> {
  if (!isNode(node)) return;
  if (node.regex) {
    const { pattern, flags } = node.regex as { pattern: string; flags: string };
    yield { start: node.start, pattern: new RegExp(pattern, flags) };
  } else for (const part of Object.values(node)) yield* listPatterns(part);
}

type Files = ReturnType<typeof readFiles>;

function findSlowPatterns(files: Files): string[] {
  const slow: string[] = [];
  for (const { file, source, program } of files)
    for (const { start, pattern } of listPatterns(program)) {
      const { flags } = pattern;
      const search = new RegExp(pattern.source, /[gy]/.test(flags) ? flags : `${flags}g`);
      const hostile = listHostile(pattern).find((text) => findGrowth((it) => it.replace(search, ""), text));
      const line = source.slice(0, start).split("\n").length;
      if (hostile) slow.push(`${file}:${line} takes too long for many ${JSON.stringify(hostile)}`);
    }
  return slow;
}

/** What a function calls the text that somebody else has written. */
const TEXT =
  /^(?:text|question|prompt|markup|html|markdown|source|message|written|answer|yaml|json|xml|wording|query|content|original|reply|script|title|value|document)$/;

/** The names of a module's functions that take a text, and at most numbers and texts besides. */
function* listReaders({ body }: Node): Generator<{ name: string; types: string[] }> {
  for (const { declaration } of body as Node[]) {
    if (!isNode(declaration)) continue;
    const functions = declaration.declarations
      ? (declaration.declarations as Node[]).map(({ id, init }) => ({
          id: id as Node,
          made: init as Node | null,
        }))
      : [{ id: declaration.id as Node, made: declaration }];
    for (const { id, made } of functions) {
      if (!made || !/Function/.test(made.type) || made.async) continue;
      const parameters = (made.params as Node[]).filter(
        ({ type, optional }) => type !== "AssignmentPattern" && !optional,
      );
      const types = parameters.map(
        ({ typeAnnotation }) =>
          (typeAnnotation as { typeAnnotation?: Node } | undefined)?.typeAnnotation?.type ?? "",
      );
      const reads = TEXT.test(String(parameters[0]?.name)) && /String|Unknown/.test(types[0] ?? "");
      if (reads && types.every((type) => /^TS(?:String|Number|Unknown)Keyword$/.test(type)))
        yield { name: String(id.name), types };
    }
  }
}

/** The YAML library takes quadratic time. The service reads documents in a thread for heavy work, with a limit. */
const READS_YAML = /^(?:common\/dwp\/changeYaml|service\/services\/artifacts\/(?:yaml|validate))\.ts$/;

type Read = (text: string) => unknown;

/** For what reads an answer while it arrives. */
const inPieces =
  (open: () => (piece: string) => unknown): Read =>
  (text) => {
    const push = open();
    for (let at = 0; at < text.length; at += 20) push(text.slice(at, at + 20));
  };

const watchAnswer = (needsSentences: boolean) =>
  inPieces(() => {
    const rules = { phrases: ["secret"], needsSentences, findSpans: () => [], check: (text: string) => text };
    return createHeldStream(rules, () => {}).push;
  });

/** They take more than a text. */
const OTHER_READERS: Readonly<Record<string, Read>> = {
  holdBackTricks: (text) => holdBackTricks(text, []),
  "hide in strict mode": (text) => createPseudonyms("strict").hide(text),
  "reveal a stream": inPieces(() => {
    const revealer = createStreamRevealer(
      (piece) => piece,
      () => {},
    );
    return revealer.push;
  }),
  "show an answer that rules watch for a phrase": watchAnswer(false),
  "show an answer that rules watch for a pattern": watchAnswer(true),
  "leave out an answer's thoughts": inPieces(() => createThoughtFilter().push),
  "count what an answer has used": inPieces(() => {
    let [counts, events] = [{}, 0];
    return (piece) => {
      counts = mergeCounts(counts, { [`${piece}${events++}`]: 0 });
    };
  }),
  quotePassages: (text) => quotePassages([{ role: "user", content: text }]),
  mergeEdits: (text) => mergeEdits(text, [`${text} and`, `but ${text}`]),
};

/** These open long texts with nothing in them, which patterns say nothing about. */
const USUAL: readonly HostileText[] = " |a|0|a.|\n|1:a\r|[|{|<|<a>|\"|'|[[|- |> |é|語|\u0301|-----BEGIN A"
  .split("|")
  .map((unit) => ({ unit }));

/** The expressions that search while the text is read. */
function watchPatterns(read: Read, text: string, seen: Map<string, RegExp>): void {
  const { exec } = RegExp.prototype;
  RegExp.prototype.exec = function watched(searched) {
    seen.set(String(this), this);
    return exec.call(this, searched);
  };
  try {
    read(text);
  } catch {
    // It has refused the text.
  } finally {
    RegExp.prototype.exec = exec;
  }
}

/** Each expression was tried with all of them by itself. */
const pickSome = (texts: readonly HostileText[]) =>
  texts.filter((_, at) => at % Math.ceil(texts.length / 6) === 0);

const ORDINARY = `# Title\n\nDear Ada, my password is hunter2! Call +49 170 1234567 on 3 May 2026. "Quoted" <b>words</b>: ada@example.org\n`;

async function findSlowReaders(files: Files, { part, parts }: Share): Promise<string[]> {
  const others = Object.entries(OTHER_READERS).filter((_, at) => at % parts === part);
  const readers = new Map<string, Read>(others);
  for (const { file, program } of files) {
    const found = READS_YAML.test(file) ? [] : [...listReaders(program)];
    if (found.length === 0) continue;
    const module = await MODULES[`../../${file}`]?.();
    for (const { name, types } of found) {
      const read = module?.[name] as (...values: unknown[]) => unknown;
      readers.set(`${file} ${name}`, (text) => {
        const result = read(...types.map((type) => (type === "TSNumberKeyword" ? 1_000 : text)));
        if (isNode(result) && "next" in result) for (const _ of result as unknown as Iterable<unknown>);
      });
    }
  }
  const slow: string[] = [];
  for (const [name, read] of readers) {
    const seen = new Map<string, RegExp>();
    for (const text of [ORDINARY, ...USUAL.map((one) => writeHostile(one, 500))])
      watchPatterns(read, text, seen);
    const texts = [...USUAL, ...[...seen.values()].flatMap((pattern) => pickSome(listHostile(pattern)))];
    const refuseQuietly = (text: string) => {
      try {
        read(text);
      } catch {
        // Refusing takes time, too.
      }
    };
    const hostile = texts.find((text) => findGrowth(refuseQuietly, text, 15_360));
    if (hostile) slow.push(`${name} takes too long for many ${JSON.stringify(hostile)}`);
  }
  return slow;
}

/** What takes too long, by its kind. */
export async function findSlow(share: Share) {
  const files = readFiles(share);
  return {
    "regular expressions": findSlowPatterns(files),
    functions: await findSlowReaders(files, share),
  };
}
export type Slow = Awaited<ReturnType<typeof findSlow>>;
