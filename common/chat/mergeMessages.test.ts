/*
 * Plays random series of actions by several devices on one shared history and checks that merging
 * neither loses nor doubles a message. `createWorld` holds that history and, apart from it, a
 * record of everything said and taken out, from which the expected result is computed. Pages keep
 * a copy of the conversation and read before they write; the daemon only sends its own turns.
 * After the random steps, every device saves until all have seen everything, and only then are the
 * marks compared.
 */
import fc from "fast-check";
import { describe, expect, test } from "vitest";
import { addToHistory, answerIdOf, mergeMessages, nameUnstored, type Said } from "./mergeMessages.ts";

interface Message extends Said {
  /** What no merging may look at: which message it really is. */
  mark: number;
  /** Of an answer: the mark of its question. */
  answers?: number;
}
interface Copy {
  messages: readonly Message[];
  removed?: readonly string[];
}
type Action = (typeof ACTIONS)[number];

/**
 * The list gives both the type `Action` and the values that the generator draws from.
 * "saveWithoutReply" is a save that reaches the history while the device doesn't learn of it, so
 * that it later sends the same again.
 */
const ACTIONS = ["ask", "wait", "answer", "retry", "takeBack", "read", "save", "saveWithoutReply"] as const;
/**
 * With two questions and two answers, the same words come up again and again, which puts the
 * matching by words to the test.
 */
const WORDS = ["Go on", "Why?"];
const ANSWERS = ["Yes.", "Because."];

/** Devices that go on with one conversation, and what must be in it in the end. */
function createWorld(begin: readonly Message[], { isAlwaysAnsweredAnew = false } = {}) {
  let history: Copy = { messages: begin };
  // Far above the marks 0 to 6 of `EARLIER`, so that no new message gets a mark that is taken.
  let newest = 1_000;
  const said = new Map(begin.map((message) => [message.mark, message]));
  const gone = new Set<number>();

  // `more` is spread last, so that the daemon can put its own id in place of "m1001" and the like.
  const say = (role: string, content: string, more: Partial<Message> = {}): Message => {
    newest += 1;
    const message = { id: `m${newest}`, role, content, mark: newest, ...more };
    said.set(message.mark, message);
    return message;
  };

  function createPage() {
    let own: readonly Message[] = [];
    // Kept until a save is confirmed, and handed to each merge until then. Otherwise the next read
    // would bring the message back from the history.
    let removed: readonly Message[] = [];
    const remove = (message: Message) => {
      own = own.filter((one) => one !== message);
      removed = [...removed, message];
      gone.add(message.mark);
    };
    // Does nothing unless a question stands last. `newest` grows with each message, so adding it
    // makes every answer's words unique.
    const answer = (words: string) => {
      const last = own.at(-1);
      const content = isAlwaysAnsweredAnew ? `${words} ${newest}` : words;
      if (last?.role === "user") own = [...own, say("assistant", content, { answers: last.mark })];
    };
    const read = () => {
      const merged = mergeMessages({
        own,
        stored: history.messages,
        removed,
        removedIds: history.removed,
      });
      // The page's own object wins, so its id stays. A message stored without an id gets a name
      // for this page only, which `storedIdOf` doesn't accept; it is still matched by its words.
      own = merged.map(
        (entry) =>
          entry.own ?? { ...entry.stored, id: entry.stored.id ?? nameUnstored(String(Math.random())) },
      );
    };
    const write = () => {
      // Only ids made by `say` or derived from one begin with "m". The names that `read` made up
      // are left out of the history.
      const toStored = ({ id, ...message }: Message) => (id?.startsWith("m") ? { id, ...message } : message);
      history = addToHistory(history, { own: own.map(toStored), removed: removed.map(toStored) });
    };
    const actions: Record<Action, (word?: number) => void> = {
      ask(word = 0) {
        actions.wait(word);
        answer(ANSWERS[word] as string);
      },
      wait(word = 0) {
        own = [...own, say("user", WORDS[word] as string)];
      },
      answer: (word = 0) => answer(ANSWERS[word] as string),
      retry(word = 0) {
        const last = own.at(-1);
        // The chat offers it only for what this page has asked.
        if (last?.role !== "assistant" || !last.id?.startsWith("m")) return;
        // Must come before the new answer: only then is the question last again, as `answer` needs
        // it.
        remove(last);
        answer(ANSWERS[word] as string);
      },
      takeBack() {
        const last = own.at(-1);
        // Without an id, a device that still has the message can't be told.
        if (last?.role === "user" && last.id?.startsWith("m")) remove(last);
      },
      read,
      save() {
        read();
        write();
        // From here on, the history itself names these ids as removed.
        removed = [];
      },
      saveWithoutReply() {
        read();
        write();
      },
    };
    return { ...actions, list: () => own };
  }

  /** It holds no conversation, only the turns that history has not confirmed. */
  function createDaemon() {
    let waiting: { turn: Message[]; sentAt?: number }[] = [];
    const send = () => {
      for (const one of waiting) {
        // A repeated sending keeps the first number. If the history had 4 messages then, the turn
        // became the fifth and sixth; a fresh count of 6 would exclude them from the matching by
        // words.
        const from = one.sentAt ?? history.messages.length;
        history = addToHistory(history, { own: one.turn, from });
        one.sentAt = from;
      }
    };
    return {
      ask(word: number) {
        const question = say("user", WORDS[word] as string);
        const answer = say("assistant", ANSWERS[word] as string, {
          answers: question.mark,
          id: answerIdOf(question.id as string),
        });
        waiting.push({ turn: [question, answer] });
      },
      save() {
        send();
        waiting = [];
      },
      saveWithoutReply: send,
    };
  }

  return {
    say,
    createPage,
    createDaemon,
    read: () => history,
    write(copy: Copy): void {
      history = copy;
    },
    /** Everything that was said, but for what was taken out. A question stays with an answer that another device got. */
    expected: () => {
      const kept = [...said.values()].filter(({ mark }) => !gone.has(mark));
      // An answer that was kept brings in the mark of its question, even if that was taken out.
      // The set drops the double where both were kept.
      return [...new Set(kept.flatMap(({ mark, answers = mark }) => [answers, mark]))].sort((a, b) => a - b);
    },
  };
}

/**
 * Sorted, so this compares which messages there are and how often, not their order.
 */
const marksOf = (messages: readonly Message[]) => messages.map(({ mark }) => mark).sort((a, b) => a - b);
const word = fc.nat(1);

/** Saved by an earlier version: the same words again and again, without ids. The last question has no answer. */
const EARLIER = Array.from({ length: 7 }, (_, at): Message => {
  // Even marks are questions and odd ones answers to the mark before, so mark 6 is left without
  // one.
  const role = at % 2 ? "assistant" : "user";
  return { role, content: at % 2 ? "Yes." : "Go on", mark: at, ...(at % 2 && { answers: at - 1 }) };
});

describe("whatever the order in which devices ask, retry, take back, read and save", () => {
  test.each([
    ["a new conversation", []],
    ["one of an earlier version", EARLIER],
  ])("%s loses no message and doubles none", (_, begin) => {
    // Devices 0 to 2 are the pages and 3 is the daemon, which skips the actions that it doesn't
    // have.
    const step = fc.tuple(fc.nat(3), fc.constantFrom(...ACTIONS), word);
    const run = fc.property(fc.array(step, { maxLength: 40 }), (steps) => {
      const world = createWorld(begin);
      const pages = [world.createPage(), world.createPage(), world.createPage()];
      for (const page of pages) page.read();
      const daemon = world.createDaemon();
      for (const [device, action, about] of steps) {
        if (device < 3) pages[device]?.[action](about);
        else if (action === "ask" || action === "save" || action === "saveWithoutReply")
          daemon[action](about);
      }
      daemon.save();
      // Twice, because the first page saves before the others have. The second round hands it what
      // they added.
      for (const page of [...pages, ...pages]) page.save();
      const { messages } = world.read();
      expect(marksOf(messages)).toEqual(world.expected());
      // Here the order counts too: each page must show the conversation as the history has it.
      for (const page of pages)
        expect(page.list().map(({ mark }) => mark)).toEqual(messages.map(({ mark }) => mark));
      for (const [at, { answers }] of messages.entries())
        if (answers !== undefined)
          expect(messages.slice(0, at).findLast(({ role }) => role === "user")?.mark).toBe(answers);
    });
    // Page 0 takes back its question 1001 without having seen that page 1 got the answer 1002.
    // Both must be there in the end.
    const answeredElsewhere = [
      [0, "wait", 0],
      [0, "save", 0],
      [1, "read", 0],
      [1, "answer", 0],
      [1, "save", 0],
      [0, "takeBack", 0],
    ] satisfies [number, Action, number][];
    fc.assert(run, { numRuns: 1_000, examples: [[answeredElsewhere]] });
  });

  // Without ids, nothing else tells a turn from another one with the same question and the same answer.
  test("an earlier version of the web app among them takes the ids away, and nothing else", () => {
    // Device 2 is the earlier web app. Retrying and taking back are not drawn, since a removal is
    // told to other devices by its id.
    const step = fc.tuple(fc.nat(2), fc.constantFrom("ask", "read", "save", "saveWithoutReply"), word);
    const run = fc.property(fc.array(step, { maxLength: 30 }), (steps) => {
      const world = createWorld([], { isAlwaysAnsweredAnew: true });
      const pages = [world.createPage(), world.createPage()];
      for (const [device, action, about] of steps) {
        if (device < 2) pages[device]?.[action as "ask"](about);
        else {
          const turn = [world.say("user", "Go on"), world.say("assistant", `Older ${Math.random()}`)];
          // Writes back the whole conversation, so messages of the other devices lose their ids as
          // well.
          const messages = [...world.read().messages, ...turn].map(({ id: _, ...message }) => message);
          world.write({ messages });
        }
      }
      for (const page of [...pages, ...pages]) page.save();
      expect(marksOf(world.read().messages)).toEqual(world.expected());
    });
    fc.assert(run, { numRuns: 1_000 });
  });
});
