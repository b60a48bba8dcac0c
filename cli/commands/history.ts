/**
 * `dw history export` writes the whole local history to a file that people and other programs can read. `dump` and
 * `restore` pass on what lies on this computer alone, for the window's encrypted export.
 */
import { once } from "node:events";
import { createWriteStream } from "node:fs";
import { rename, rm, stat } from "node:fs/promises";
import { dirname, resolve } from "node:path";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { writeCsvRow } from "#common/csv.ts";
import { ACCOUNT_COPY_PREFIX, describeLack } from "#common/desktopChats.ts";
import { readLargeJson } from "#common/imports/largeJson.ts";
import { pluralize } from "#common/text.ts";
import { readPullState } from "#daemon/services/accountHistory/pullState.ts";
import { createDocuments } from "#daemon/services/documents.ts";
import type { Conversation, ConversationSummary, ExportedHead } from "#node/history/conversation.ts";
import { createHistory } from "#node/history/history.ts";
import { readLines, writeLines } from "#node/history/historyLines.ts";
import { followLink } from "#node/ownerFiles.ts";
import { type Command, type Invocation, readIds, withDatabase, withHistory } from "../command.ts";

/**
 * The model's name lies outside the summary, so it is joined to the conversation here. Of the
 * three formats, json alone passes it on.
 */
type Exported = Conversation & Pick<ExportedHead, "localModel">;
type Conversations = Iterable<Exported>;

const dateOf = (timestamp: number) => new Date(timestamp).toISOString();

/**
 * Each format is a generator that yields text piece by piece, so the history need not become one
 * string in memory. The keys are what --format accepts, and also fill the usage line and the error
 * message.
 */
const FORMATS: Record<string, (conversations: Conversations) => Iterable<string>> = {
  *json(conversations) {
    // The separator also tells whether anything was written. Two conversations give "[", the
    // first, a comma, the second and "]", whereas none leaves the separator untouched and gives
    // "[]", so the result parses as JSON either way.
    let separator = "[\n";
    for (const { summary, messages, localModel } of conversations) {
      const { id, tool, title, source } = summary;
      const timestamp = dateOf(summary.timestamp);
      yield separator + JSON.stringify({ id, tool, title, timestamp, source, localModel, messages });
      separator = ",\n";
    }
    yield separator === "[\n" ? "[]\n" : "\n]\n";
  },
  *csv(conversations) {
    yield "conversation,tool,title,conversation_time,role,time,content\r\n";
    for (const { summary, messages } of conversations)
      for (const { role, timestamp = "", content } of messages) {
        // One row stands for one message and repeats its conversation's cells, so a conversation
        // without messages has no row.
        const { id, tool, title } = summary;
        const cells = [id, tool, title, dateOf(summary.timestamp), role, timestamp, content];
        yield writeCsvRow(cells);
      }
  },
  *markdown(conversations) {
    for (const { summary, messages } of conversations) {
      // A line break in a title would end the heading early, so each run of white space becomes
      // one space.
      yield `# ${summary.title.replace(/\s+/g, " ")}\n\n${summary.tool}, ${dateOf(summary.timestamp)}\n\n`;
      for (const { role, content } of messages) yield `## ${role}\n\n${content}\n\n`;
    }
  },
};

/** Conversations that the history does not hold: a JSON list of summaries, each with its messages. */
async function readGiven(): Promise<Exported[]> {
  // The list is collected to its end before the export begins. What remains of an entry without
  // its messages and model is its summary.
  const given: Exported[] = [];
  for await (const group of readLargeJson(process.stdin))
    for (const { messages, localModel, ...summary } of group as (ConversationSummary &
      Omit<Exported, "summary">)[])
      given.push({ summary, messages, localModel });
  return given;
}

/**
 * The second list starts when the first is used up, so given conversations follow the history's
 * own.
 */
function* chain(...lists: Conversations[]): Conversations {
  for (const list of lists) yield* list;
}

/** Undefined where nothing lies. */
const look = (path: string) => stat(path).catch(() => undefined);

async function exportAll({ options, print }: Invocation): Promise<void> {
  // A plain lookup would also find what objects inherit, such as "constructor", and treat it as a
  // format.
  const format = Object.hasOwn(FORMATS, String(options.format)) && FORMATS[String(options.format)];
  if (!format) throw new Error(`Choose a format: ${Object.keys(FORMATS).join(", ")}.`);
  if (typeof options.output !== "string") throw new Error("Name the file to write with --output.");
  const given = options.stdin ? await readGiven() : [];
  // Renaming onto a link would replace the link itself, so the file behind it becomes the target.
  const target = await followLink(resolve(options.output));
  const present = await look(target);
  // The final rename would put an ordinary file in the place of a pipe or device, so those are
  // refused along with folders.
  if (present && !present.isFile())
    throw new Error(
      `${target} is ${present.isDirectory() ? "a folder" : "no file"}. Name the file to write.`,
    );
  if (!(await look(dirname(target)))?.isDirectory())
    throw new Error(`There is no folder ${dirname(target)}.`);
  // Lying beside the target, the partial file can be renamed without crossing file systems. The
  // process id keeps two exports at once apart.
  const temporary = `${target}.${process.pid}.part`;
  const lack = { encrypted: 0, isFetching: false };
  let others = 0;
  try {
    await withDatabase(async (db) => {
      const history = createHistory(db);
      others = history.countOthers();
      lack.isFetching = readPullState(createDocuments(db))?.hasMore === true;
      // The file's pace sets how fast conversations are read. The mode lets the owner alone read
      // the file, and flush brings the data to disk before the rename.
      await pipeline(
        Readable.from(format(chain(history.everything(), given))),
        createWriteStream(temporary, { mode: 0o600, flush: true }),
      );
      // Ids of the account's copies minus those with readable messages: of two chats, one with its
      // title alone, this leaves 1.
      lack.encrypted =
        history.listIds(ACCOUNT_COPY_PREFIX).length - history.countReadable([ACCOUNT_COPY_PREFIX]);
    });
    // Until this step an earlier export stays whole under its name.
    await rename(temporary, target);
  } catch (failure) {
    // Force accepts that the partial file may not exist yet, as when the database fails to open.
    await rm(temporary, { force: true });
    throw failure;
  }
  if (options.json) return print(JSON.stringify(lack));
  const leftOut =
    others > 0
      ? ` Left out: ${pluralize(others, "conversation")} of another account. Sign out in Corvane's window to export all.`
      : "";
  // With --stdin the caller can hand over the private chats itself, so this hint is dropped.
  const sealed =
    " Chats in Private mode are encrypted and not in it. To have them too, export under Memory in Corvane's window.";
  print(`Wrote ${target}.${describeLack(lack)}${leftOut}${options.stdin ? "" : sealed}`);
}

/** To the standard output. The standard input may name conversations to leave out, as a JSON list of their ids. */
async function dump({ options }: Invocation): Promise<void> {
  const except = options.stdin ? await readIds() : new Set();
  await withHistory(async (history) => {
    // A false from write means that the buffer is full. Waiting for the drain keeps a slow reader
    // from piling up the history in memory.
    for (const line of writeLines(history, except))
      if (!process.stdout.write(line)) await once(process.stdout, "drain");
  });
}

const ACTIONS: Record<string, Command["run"]> = {
  export: exportAll,
  dump,
  restore: async ({ print }) =>
    print(JSON.stringify(await withHistory((history) => readLines(history, process.stdin)))),
};

export const historyCommand: Command = {
  usage: `history export --all --format ${Object.keys(FORMATS).join("|")} --output <file> [--stdin] [--json]
  dw history dump [--stdin] | dw history restore`,
  mostWords: 1,
  async run(invocation) {
    const action = String(invocation.words[0]);
    // Without a word the action is the text "undefined", which is no key here, so the error lists
    // the known actions.
    const run = Object.hasOwn(ACTIONS, action) ? ACTIONS[action] : undefined;
    if (!run) throw new Error(`The history knows ${Object.keys(ACTIONS).join(", ")}.`);
    await run(invocation);
  },
};
