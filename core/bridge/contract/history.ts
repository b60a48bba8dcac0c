/** The conversation history kept on this computer. */
import { IMPORT_VENDORS } from "#common/vocabulary.ts";
import { array, boolean, literal, number, object, optional, text } from "../schema.ts";
import { fileOrFolder, historyDetail, historySummary } from "./shapes.ts";

const exportFormat = literal("json", "csv", "markdown");
const historyFilter = {
  limit: optional(number()),
  tool: optional(text(1, 64)),
  source: optional(text(1, 32)),
  /** Milliseconds since 1970. */
  from: optional(number()),
  /** The last conversation of the page before. */
  after: optional(object({ id: text(1, 256), timestamp: number() })),
  /** Also the conversations of other accounts. */
  withOthers: optional(boolean()),
};
const historyListAnswer = object({
  conversations: array(historySummary, { maxLength: 100 }),
  /** Of all pages. */
  total: number(),
  /** Whose conversations there are, whatever the filters. */
  tools: optional(array(text(1, 64), { maxLength: 200 })),
  /** The private conversations are missing, because their vault can't be opened at this moment. */
  locked: optional(boolean()),
  /** So many conversations are left out, as another account was signed in then. */
  others: optional(number()),
});

export const history = {
  summary: "The conversation history kept on this computer.",
  methods: {
    list: {
      summary: "Recent conversations, without their messages.",
      params: object(historyFilter),
      result: historyListAnswer,
    },
    search: {
      summary: "Conversations that match a query.",
      params: object({ ...historyFilter, query: text(1, 500) }),
      result: historyListAnswer,
    },
    get: {
      summary: "One conversation with its messages: the first ones of a very long one, or the newest.",
      params: object({
        id: text(1, 256),
        newest: optional(boolean()),
        /** The account is asked first whether it has more of it. */
        fresh: optional(boolean()),
      }),
      result: object({ conversation: historyDetail }),
    },
    retract: {
      summary: "Takes a conversation out of search and context, and one of the account out of the account.",
      params: object({ id: text(1, 256) }),
      result: object({ retracted: boolean() }),
    },
    upload: {
      summary: "Sends the conversations that wait to the account now, also when its sync is manual.",
      params: null,
      result: object({}),
    },
    importHistory: {
      summary: "Imports an export of a vault or of another assistant, which the user picks.",
      params: object({
        sourceType: fileOrFolder,
        vendor: optional(literal(...IMPORT_VENDORS)),
        /** Opens the export that was picked last, which asked for it. */
        candidateRecoveryPhrase: optional(text(1)),
      }),
      result: object({
        canceled: boolean(),
        /** The encrypted vault belongs to another identity than this computer's. */
        needsPhrase: optional(boolean()),
        /** What was in the vault is there again, and so on the user's other devices. */
        fromVault: optional(boolean()),
        /** Conversations that were removed here since, and so were left out. */
        keptOut: optional(number()),
        /** A part of the vault's export could not be read. */
        damaged: optional(boolean()),
        vendor: optional(text(0, 40)),
        imported: number(),
        messageCount: number(),
        redactions: number(),
        indexed: number(),
        filename: optional(text(0, 180)),
        /** Files that were left out. */
        tooLarge: optional(array(text(1, 180), { maxLength: 20 })),
        unreadable: optional(array(text(1, 180), { maxLength: 20 })),
        vaults: optional(array(text(1, 180), { maxLength: 20 })),
        /** Conversations that were left out because they are encrypted end to end. */
        encrypted: optional(number()),
        /** An account's own export, whose memories and projects were left out. */
        fromAccount: optional(boolean()),
      }),
    },
    exportHistory: {
      summary: "Writes the whole history to a file that the user picks.",
      params: object({ format: exportFormat }),
      result: object({
        canceled: boolean(),
        exported: number(),
        format: exportFormat,
        filename: optional(text(0, 180)),
        /** Of how many the file lacks what was said. */
        encrypted: optional(number()),
        /** The file lacks what had not come from the account yet. */
        isFetching: optional(boolean()),
        /** So many conversations of other accounts were left out. */
        others: optional(number()),
      }),
    },
    retractAll: {
      summary:
        "Takes every conversation, or every one of a tool, out of search and context. Those of other accounts stay.",
      params: object({ tool: optional(text(1, 64)) }),
      result: object({ retracted: number() }),
    },
  },
};
