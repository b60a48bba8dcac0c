/** What other AI tools can do with the user's memory. The protocol's endpoint and the actions serve the same list. */

import { z } from "zod";
import type { MemoryRight } from "#common/api/mcp.ts";
import { holdBackTricks } from "#common/knownTricks.ts";
import { startOfDay } from "#common/periods.ts";
import { pickTimeZone } from "#common/preferences.ts";
import { indentLines } from "#common/text.ts";
import { noteUse } from "#node/errors.ts";
import { wrapInTag } from "#node/models/wrapInTag.ts";
import { describeDays } from "#node/recall/passages.ts";
import { isSensitiveText, isSensitiveTopic, subjectsOf } from "#node/recall/topics.ts";
import { takeWithinLength } from "#node/takeWithinLength.ts";
import { SAVED_MATERIAL } from "#node/toolServer.ts";
import type { ServiceContext } from "../../context.ts";
import { forbidden } from "../../errors.ts";
import { parseInput } from "../../requests.ts";
import { createAccounts } from "../../services/accounts.ts";
import { createLastingPlaceholders } from "../../services/assistant/lastingPlaceholders.ts";
import { createTurnResolver } from "../../services/assistant/resolveTurn.ts";
import { rewriteStrings } from "../../services/assistant/screening/jsonText.ts";
import { classify } from "../../services/assistant/steps/classify.ts";
import { createPolicyPre } from "../../services/assistant/steps/policyPre.ts";
import { createStandingInstructions } from "../../services/assistant/steps/standingInstructions.ts";
import { ASKED_ELSEWHERE } from "../../services/assistant/types.ts";
import { createAudit } from "../../services/audit.ts";
import { createConversations } from "../../services/conversations/conversations.ts";
import { createLocalConversations } from "../../services/conversations/localConversations.ts";
import { createAssertions } from "../../services/memories/assertions.ts";
import { createKnownMemories } from "../../services/memories/learning/knownMemories.ts";
import { createRetiredWordings } from "../../services/memories/retiredWordings.ts";
import { createMemoryReviews } from "../../services/memories/reviews.ts";
import { createMemoryScopes } from "../../services/memories/scopes.ts";
import { createMemorySearch } from "../../services/memories/search.ts";
import { createMemoryStore, type MemoryRow, textOfMemory } from "../../services/memories/store.ts";
import { createMemoryTellers } from "../../services/memories/tellers.ts";
import { createTopicPolicies } from "../../services/memories/topicPolicies.ts";
import { createPreferences } from "../../services/preferences.ts";
import { createProjects } from "../../services/projects.ts";
import { createRecall, type Recalled } from "../../services/recall/recall.ts";

/**
 * The tools look up and write by accountId alone. The program's name only labels: it goes along
 * with a remembered fact, becomes the tool of a saved conversation and stands in the audit.
 */
export interface Caller {
  readonly accountId: string;
  /** The program, as the user knows it. */
  readonly program: string;
}

/**
 * A tool as the table holds it. Its input is unknown here because run parses it against the tool's
 * own schema, so callers hand over what the program sent without checking it first.
 */
export interface MemoryTool {
  readonly title: string;
  readonly description: string;
  readonly right: MemoryRight;
  readonly input: z.ZodObject;
  run(caller: Caller, input: unknown): Promise<string>;
}

/** What hosted assistants accept of one result, with room for their own words. */
const MOST_CHARACTERS = 40_000;
/**
 * Rows asked of the search, before anything is dropped: held-back ones, those beyond the character
 * budget and those of a topic set to never can leave fewer to tell.
 */
const STANDING_MEMORIES = 30;
/**
 * Also counted before the filters of read_context. If 100 rows come and 15 are sensitive, at most
 * 85 are told, since no others are fetched in their place.
 */
const KNOWN_MEMORIES = 100;
/**
 * The titles are cut to this number first and filtered afterwards, so 20 titles with one sensitive
 * among them become 19.
 */
const LISTED_PROJECTS = 20;

/** What is found is from before, and its program would tell it as the latest. */
const SEALED =
  "The user's end-to-end encrypted conversations can't be searched here. They may say something newer. Say so where they may hold the answer.";

/**
 * Only the two sides of a chat are accepted: a message with another role, or with empty content,
 * fails the parse, and with it the entire call to save_conversation.
 */
const message = z.object({ role: z.enum(["user", "assistant"]), content: z.string().min(1).max(200_000) });

/**
 * Makes one tagged block of a found item, with a heading that says what it is and from when. A
 * piece of a long conversation begins "[only parts of a longer conversation of …]", a source
 * "[source, added on …]".
 */
const show = (
  { kind, isPart, title, text, saidAt, begunAt }: Recalled,
  { teller, dispute = "", timeZone }: { teller: string; dispute?: string; timeZone: string },
) => {
  // The space before "of" is part of this string while the comma follows the teller directly,
  // because the heading joins the teller and this part without a space of its own.
  const when = `${kind === "source" ? ", added on" : " of"} ${describeDays(saidAt, begunAt, timeZone)}`;
  const heading = `[${isPart ? "only parts of a longer " : ""}${teller}${when}]`;
  // Only a source's text passes through holdBackTricks. Conversations and memories go on in their
  // stored words.
  const told = kind === "source" ? holdBackTricks(text, []) : text;
  // A memory's title is its own beginning. Cut in the middle of a phone number, nothing would hide that.
  return wrapInTag("saved_text", `${heading} ${kind === "memory" ? "" : `${title}\n`}${told}${dispute}`);
};
/**
 * With no lines the result is an empty string, which read_context filters out, so that no heading
 * stands above nothing. Lines of a text with several are indented, so that they stay within their
 * own list item.
 */
const list = (heading: string, lines: readonly string[]) =>
  lines.length > 0 ? `${heading}:\n${lines.map((line) => `- ${indentLines(line)}`).join("\n")}` : "";

/**
 * Fetches its services once and gives back the table of tools together with call, which runs one
 * by its name. Going through call rather than run adds the audit entry and the limit on length.
 */
export function createMemoryTools({ now, use }: ServiceContext) {
  const [recall, assertions, conversations] = [
    use(createRecall),
    use(createAssertions),
    use(createConversations),
  ];
  const [scopes, search, store] = [use(createMemoryScopes), use(createMemorySearch), use(createMemoryStore)];
  const [preferences, projects] = [use(createPreferences), use(createProjects)];
  const [accounts, audit] = [use(createAccounts), use(createAudit)];
  const [resolveTurn, policyPre] = [use(createTurnResolver), use(createPolicyPre)];
  const [localConversations, reviews] = [use(createLocalConversations), use(createMemoryReviews)];
  const [policies, findTeller] = [use(createTopicPolicies), use(createMemoryTellers)];
  const [knownMemories, retiredWordings] = [use(createKnownMemories), use(createRetiredWordings)];
  const writeStandingInstructions = use(createStandingInstructions);
  const lastingPlaceholders = use(createLastingPlaceholders);

  /** Whether the account's conversations are end-to-end encrypted. */
  const isSealed = ({ accountId }: Pick<Caller, "accountId">) =>
    accounts.get(accountId).encryption_salt !== null;

  /** What the user calls "tomorrow" counts from the day that it was where they are. */
  const zoneOf = (accountId: string) => pickTimeZone(preferences.get(accountId).profile_timezone);

  /** The program hands what it gets to a vendor, so the account's rules and redaction hold as for a chat turn. */
  async function openScreen(
    { accountId }: Caller,
    prompt: string,
  ): Promise<(text: string) => Promise<string>> {
    // A program's call names no privacy mode, so the account's default one decides.
    const { default_privacy_mode: privacyMode } = preferences.get(accountId);
    const asked = { accountId, purpose: ASKED_ELSEWHERE, prompt, privacyMode };
    // The call is resolved like a turn, but belongs to no conversation of the account, hence the
    // explicit undefined.
    const turn = resolveTurn({ ...asked, conversationId: undefined });
    // The rules run over the prompt once, when the screen is opened. The function that is returned
    // can then hide any text under that same outcome.
    const screen = await policyPre.run(turn, classify(turn).classification);
    // The order matters: hide first takes out what must not leave, then writeForProgram gets that
    // text with the screen that did it, for this account. The reveal in define is the way back
    // when the program sends such a text in again.
    return async (text) => lastingPlaceholders.writeForProgram(accountId, await screen.hide(text), screen);
  }

  /** Many programs keep the same fact in each session. */
  function findRepeated(accountId: string, fact: string): "review" | "known" | undefined {
    // Both comparisons below, with what is remembered and with what waits for a decision, look
    // into this one list of scopes.
    const own = knownMemories.listScopes(accountId, null);
    const row = knownMemories.findRepeated(own, fact);
    // Nothing delicate is answered as known: a program that may only write could try out what its user has.
    if (!row || store.stateOf(row).sensitive)
      return knownMemories.findWaiting(own, fact).length > 0 ? "review" : undefined;
    // The new date is written at most once a day: a fact kept on Monday and sent twice on
    // Wednesday is revised by the first of those calls, while the second finds the same start of
    // day and writes nothing.
    const { authority, saidAt } = store.stateOf(row);
    // "In three weeks" counts from the day on which it was said last. What the user has said themselves keeps its own.
    if (authority === "program" && startOfDay(saidAt) < startOfDay(now()))
      store.revise(
        row,
        { saidAt: now() },
        { accountId, action: "evidence", rationale: "A program said it again" },
      );
    // remember_fact answers this just like a newly added fact, so the program doesn't learn from
    // the reply that it was there before.
    return "known";
  }

  // Lets each tool's run see the exact type of its own schema, then gives it back as a plain
  // MemoryTool, so that tools with different inputs fit into one table.
  function define<Input extends z.ZodObject>(
    tool: Omit<MemoryTool, "input" | "run"> & {
      input: Input;
      run(caller: Caller, input: z.output<Input>): Promise<string>;
    },
  ): MemoryTool {
    return {
      ...tool,
      // Being async, it turns a failed parse into a rejected promise, which call books as an error
      // like any other failure.
      async run(caller, input) {
        // The schema is applied to the text as the program sent it, so its trimming and its limits
        // count placeholders and not what they stand for. The parsed input becomes JSON because
        // rewriteStrings works on JSON text.
        const given = JSON.stringify(parseInput(tool.input, input));
        // What was hidden from the program belongs into the user's memory as it was.
        const revealed = rewriteStrings(given, (text) => lastingPlaceholders.reveal(caller.accountId, text));
        // The revealed input isn't parsed against the schema again, so a tool must not take a
        // length limit of its schema as a limit on what arrives here.
        return tool.run(caller, JSON.parse(revealed));
      },
    };
  }

  // The keys are the names by which call finds a tool, and the action under which the audit books
  // it. Renaming one changes both.
  const tools: Readonly<Record<string, MemoryTool>> = {
    search_history: define({
      title: "Search the user's history",
      description:
        "Finds what the user's earlier conversations, sources and memories say about a question, the closest first. What is sensitive comes only when the question is about it.",
      right: "memory.read",
      input: z.object({
        query: z.string().trim().min(1).max(2_000).describe("The question, in plain words"),
      }),
      // The question serves twice: as the prompt under which the screen is opened, and as what is
      // searched for.
      async run(caller, { query }) {
        const screen = await openScreen(caller, query);
        const found = await recall.searchForProgram(caller.accountId, query);
        // In a sealed account an empty result doesn't mean that nothing was ever said, so the
        // program is told why nothing could be found.
        if (found.length === 0)
          return isSealed(caller)
            ? "Nothing was found, but the user's conversations are end-to-end encrypted, so they can't be searched here."
            : "Nothing in the user's history bears on this.";
        // Read once for all results. It goes into describeDispute, so that a dispute is described
        // with regard to what must stay on this computer.
        const heldBack = localConversations.listTexts(caller.accountId);
        const timeZone = zoneOf(caller.accountId);
        const shown = found.map((one) => {
          // False for conversations and sources, and empty for a memory whose row can't be found
          // any more. Both are shown by their bare kind, without a teller or a dispute.
          const row = one.kind === "memory" && store.find(one.id);
          if (!row) return show(one, { teller: one.kind, timeZone });
          const teller = findTeller(store.stateOf(row)).heading.toLowerCase();
          const dispute = reviews.describeDispute(caller.accountId, one.id, heldBack, timeZone);
          return show(one, { teller, dispute, timeZone });
        });
        // The notes stand first because call cuts a long result at its end: however much was
        // found, the program still reads them.
        const notes = isSealed(caller) ? [SEALED, SAVED_MATERIAL] : [SAVED_MATERIAL];
        // Everything is joined before it is screened, so one pass covers headings, titles and
        // disputes as well as the texts.
        return screen([...notes, ...shown].join("\n\n---\n\n"));
      },
    }),

    read_context: define({
      title: "Read a summary of the user's context",
      description:
        "What the user wants every assistant to know: who they are, how they like answers, and what they are working on.",
      right: "memory.read",
      input: z.object({}),
      async run(caller) {
        const { accountId } = caller;
        // Includes the scopes of teams. The pinned memories below use only the others, whereas the
        // list of the newest memories reads them all.
        const readable = scopes.listForTurn(accountId, null);
        const timeZone = zoneOf(accountId);
        const heldBack = localConversations.listTexts(accountId);
        const isNever = policies.createNeverTest(accountId);
        // What colleagues have pinned, or wish of answers, holds in their team's projects alone.
        const own = readable.filter(({ type }) => type !== "team");
        // Reads a row's state once. The filters, the sorting and the telling below work on this
        // result and don't open the row again.
        const read = (row: MemoryRow) => {
          const state = store.stateOf(row);
          return { id: row.id, state, text: textOfMemory(state) };
        };
        const tell = ({ id, state, text }: ReturnType<typeof read>) => {
          const { said } = findTeller(state);
          const dispute = reviews.describeDispute(accountId, id, heldBack, timeZone);
          return `${text} (${said} on ${describeDays(state.saidAt, state.saidAt, timeZone)})${dispute}`;
        };
        // More has no room in the result, and to search it for topics would hold up everybody else.
        const standing = takeWithinLength(
          search
            .findStanding(own, STANDING_MEMORIES)
            .filter(({ id }) => !heldBack.has(id))
            .map(read),
          ({ text }) => text.length,
          MOST_CHARACTERS,
        ).filter(({ state, text }) => !isNever(text, state.words.topics));
        // A text that already stands among the pinned ones isn't told twice. A pinned one that the
        // never test has dropped is missing from that comparison, but the same test drops it again
        // from this list below.
        const newest = search
          .listInForce(readable, KNOWN_MEMORIES)
          .filter(({ id }) => !heldBack.has(id))
          .map(read)
          .filter(({ state }) => !state.sensitive)
          .sort((a, b) => b.state.saidAt - a.state.saidAt)
          .filter(({ text }) => !standing.some((one) => one.text === text));
        // The cut to the budget comes before the topics are tested, so that only text with a
        // chance of being told is examined. What the tests drop leaves its room unused.
        const known = takeWithinLength(newest, ({ text }) => text.length, MOST_CHARACTERS)
          // Earlier versions marked as sensitive what was said in English only.
          .filter(
            ({ state, text }) =>
              !isNever(text, state.words.topics) && !subjectsOf(text).some(isSensitiveTopic),
          )
          .map(tell);
        // Kept whole because the heading tells the full number. The slice takes the end of the
        // list, which the heading calls the newest.
        const allProjects = projects.list(accountId);
        // The order is also the order of what survives: each list of memories has a budget as
        // large as that of the entire result, so when call cuts, the project titles at the end go
        // first.
        const parts = [
          writeStandingInstructions(accountId),
          list("What always holds for the user", standing.map(tell)),
          list("What the user's memory says, the newest first", known),
          list(
            allProjects.length > LISTED_PROJECTS
              ? `The newest ${LISTED_PROJECTS} of the user's ${allProjects.length} projects`
              : "The user's projects",
            allProjects
              .slice(-LISTED_PROJECTS)
              .map(({ title }) => title)
              .filter((title) => !isNever(title) && !isSensitiveText(title)),
          ),
        ].filter(Boolean);
        // With nothing to tell, no screen is opened at all.
        if (parts.length === 0) return "The user has saved no context yet.";
        // This tool has no question, so a fixed word stands in as the prompt for the rules. What
        // is told is screened in the same way as for a search.
        const screen = await openScreen(caller, "context");
        return screen(parts.join("\n\n"));
      },
    }),

    remember_fact: define({
      title: "Remember a fact about the user",
      description:
        "Adds one lasting fact to the user's memory, in a sentence that stands alone. Use it only for what the user has said or asked to be kept.",
      right: "memory.write",
      input: z.object({ fact: z.string().trim().min(1).max(4_000) }),
      async run({ accountId, program }, { fact }) {
        // Only a fact that is neither known nor waiting gives undefined and reaches
        // assertions.remember. A repeated one therefore adds no second memory and no second
        // review.
        const action =
          findRepeated(accountId, fact) ??
          assertions.remember(accountId, {
            content: fact,
            origin: "program",
            tool: program,
            // A program that keeps it itself would bring it back in each session.
            doubt: retiredWordings.isPast(accountId, fact) ? "corrected_or_removed_before" : undefined,
          }).action;
        return action === "review"
          ? "The user decides about this fact first: it waits in the memory's review list."
          : "The fact is in the user's memory.";
      },
    }),

    save_conversation: define({
      title: "Save a conversation",
      description: "Puts this conversation into the user's history, where they find it again.",
      right: "memory.write",
      input: z.object({
        title: z.string().trim().min(1).max(300),
        messages: z.array(message).min(1).max(2_000).describe("All messages, the oldest first"),
      }),
      async run({ accountId, program }, { title, messages }) {
        // Checked before anything is written, since the blob below is plain text, which a sealed
        // history must not get.
        if (isSealed({ accountId }))
          throw forbidden("This account's history is end-to-end encrypted, so programs can't add to it.");
        // Other than title and messages it carries the service's own time, as the program isn't
        // asked for one.
        const blob = JSON.stringify({ title, messages, updated_at: new Date(now()).toISOString() });
        // The program's name takes the place of the tool and is cut to 64 characters. A longer
        // name is shortened and doesn't fail the call.
        conversations.save(accountId, { tool: program.slice(0, 64), title, encrypted: false, blob });
        return "The conversation is in the user's history.";
      },
    }),
  };

  return {
    tools,

    /** Books the call in the tool audit, whatever comes of it. */
    async call(name: string, caller: Caller, input: unknown): Promise<string> {
      const { accountId, program } = caller;
      // Holds the name of the tool but nothing of its input or result, so no words of the user get
      // into the audit from here.
      const event = { accountId, program, kind: "tool_call", action: name } as const;
      try {
        // The name must be a key of tools. With any other one this line throws inside the try, so
        // the attempt is booked as an error.
        const text = await (tools[name] as MemoryTool).run(caller, input);
        noteUse(() => audit.append(event));
        // Slicing counts UTF-16 units and can split an emoji in two; toWellFormed replaces the
        // half that is left. With the ellipsis, a cut result has at most 40,001 units.
        return text.length > MOST_CHARACTERS ? `${text.slice(0, MOST_CHARACTERS).toWellFormed()}…` : text;
      } catch (failure) {
        noteUse(() => audit.append({ ...event, status: "error" }));
        // Thrown on after it was booked, since the endpoint or the action has to answer the
        // failure.
        throw failure;
      }
    },
  };
}
