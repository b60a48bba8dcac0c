/*
 * Runs sample exports through detection and reading, and compares the outcome with short lines of
 * role and content. Small builders make the documents, so that a sample shows little beyond what
 * it is about. A row of the table takes two paths: `detectExportVendor` must name its vendor, and
 * that vendor's reader, called directly through `read`, must give its text. The tests after the
 * table check what it can't show: failures, long chains, notes, HTML, and `readExport`, which
 * joins detection and reading and passes over damage.
 */
import { describe, expect, it } from "vitest";
import type { ExportVendor } from "./conversation.ts";
import { htmlToText } from "./htmlToText.ts";
import { detectExportVendor, EXPORT_READERS, readExport } from "./readExport.ts";

/**
 * Visible signs stand in the samples for the private-use characters U+E200 to U+E202, which an
 * editor may not show. U+E204 has no sign here, so the sample that needs it writes the escape
 * itself.
 */
const marked = (text: string) =>
  text.replaceAll("⟦", "\uE200").replaceAll("⟧", "\uE201").replaceAll("¦", "\uE202");
/**
 * `parent` is the key of another node in the same mapping; left out, the node is a root. `more` is
 * spread last into the message, not into the node, which is where `recipient` and `metadata`
 * belong.
 */
const node = (role: string, parts: unknown[], create_time?: number, parent?: string, more = {}) => ({
  parent,
  message: { author: { role }, content: { parts }, create_time, ...more },
});
const tree = (mapping: object) => [{ id: "g", title: "T", mapping }];
const claude = (...chat_messages: object[]) => [{ uuid: "c", name: "T", chat_messages }];
const TIME = "2026-01-02T10:00:00.000Z";

/**
 * Calls the reader without `readExport`, so an error reaches the test instead of being caught by
 * `readEach`. The result has one inner list for each conversation; titles, times and notes are not
 * compared.
 */
const read = (vendor: ExportVendor, document: unknown) =>
  EXPORT_READERS[vendor](document).map(({ messages }) =>
    messages.map(({ role, content }) => `${role}: ${content}`),
  );

/**
 * A row holds its title, the vendor, the document and the expected lines. In the row with the
 * early answer, the question has time 100.7 and the answer 100: `allMessages` places the answer at
 * its parent's 100.7 with depth 2, after the question's depth 1. The perplexity row with
 * `question` and `answer` has no `entries`, so no delivered shape of that vendor fits and the name
 * has to come from `detectByFirstConversation`.
 */
const EXPORTS: [string, ExportVendor, unknown, string[][]][] = [
  [
    "an account's own, without what is encrypted end to end or was deleted meanwhile",
    "corvane",
    {
      conversations: [
        null,
        { id: "a", encrypted: false, blob: JSON.stringify({ messages: [{ role: "user", content: "Hi" }] }) },
        { id: "b", encrypted: true, blob: "…" },
      ],
    },
    [["user: Hi"]],
  ],
  ["an account's own without a conversation", "corvane", { account: {}, conversations: [] }, []],
  [
    "an answer timed before its question",
    "chatgpt",
    tree({ b: node("assistant", ["Hel", "lo"], 100, "a"), a: node("user", ["Hi"], 100.7) }),
    [["user: Hi", "assistant: Hello"]],
  ],
  [
    "every branch, without system messages",
    "chatgpt",
    tree({
      s: node("system", ["x"]),
      a: node("user", ["Q"], 1, "s"),
      c: node("assistant", ["Two"], 3, "a"),
      b: node("assistant", ["One"], 2, "a"),
    }),
    [["user: Q", "assistant: One", "assistant: Two"]],
  ],
  ["a loop of parents", "chatgpt", tree({ a: node("user", ["A"], 1, "a") }), [["user: A"]]],
  [
    "speech, but no pictures",
    "chatgpt",
    tree({
      a: node("user", [{ content_type: "audio_transcription", text: "Good morning" }], 1),
      b: node("user", [{ asset_pointer: "x" }], 2),
    }),
    [["user: Good morning"]],
  ],
  [
    "no tool calls, but the canvas and its changes",
    "chatgpt",
    tree({
      a: node("assistant", ["Likes tea"], 1, undefined, { recipient: "bio" }),
      h: node("user", ["x"], 1, undefined, { metadata: { is_visually_hidden_from_conversation: true } }),
      b: node("assistant", ['{"name":"n","content":"Dear Sam"}'], 2, undefined, {
        recipient: "canmore.create_textdoc",
      }),
      c: node("assistant", ['{"updates":[{"pattern":".*","replacement":"Dearest Sam"}]}'], 3, "b", {
        recipient: "canmore.update_textdoc",
      }),
    }),
    [["assistant: Dear Sam", "assistant: Dearest Sam"]],
  ],
  [
    "private-use marks",
    "chatgpt",
    tree({
      a: node(
        "assistant",
        [
          marked('Visit ⟦entity¦["city","Oslo"]⟧.⟦cite¦turn0search0⟧ ⟦url¦Map¦https://example.com⟧\uE204'),
          marked(' ⟦product_entity¦["turn0product1","Oak stool"]⟧ ⟦url¦Shop¦turn0search1⟧'),
        ],
        1,
      ),
    }),
    [["assistant: Visit Oslo. [Map](https://example.com) Oak stool Shop"]],
  ],
  ["a list under data", "chatgpt", { data: tree({ a: node("user", ["A"]) }) }, [["user: A"]]],
  [
    "blocks and artifacts",
    "claude",
    claude({
      text: "",
      content: [
        { type: "thinking", thinking: "hm" },
        { type: "text", text: "Yes" },
        { type: "tool_use", name: "artifacts", input: { content: "Doc" } },
      ],
    }),
    [["assistant: Yes\n\nDoc"]],
  ],
  [
    "pasted text",
    "claude",
    claude(
      { sender: "human", text: "", attachments: [{ extracted_content: "My essay" }] },
      { sender: "bot", text: " " },
    ),
    [["user: My essay"]],
  ],
  [
    "Takeout",
    "gemini",
    [
      { header: "Gemini Apps", title: "Gave feedback", time: TIME },
      {
        header: "Gemini Apps",
        title: "Prompted Hi",
        time: TIME,
        safeHtmlItem: [{ html: "<p>A &amp; B</p>" }],
      },
    ],
    [["user: Hi", "assistant: A & B"]],
  ],
  [
    "turns",
    "gemini",
    {
      conversations: [
        { turns: [{ role: "user", parts: ["a", 1, "b"] }, { role: "model", content: 7 }, { content: {} }] },
      ],
    },
    [["user: ab", "assistant: 7"]],
  ],
  [
    "its own site",
    "grok",
    {
      conversations: [
        {
          conversation: { id: "c", title: "T" },
          responses: [{ response: { sender: "Human", message: "Hi" } }, { sender: "grok-3", message: "Yo" }],
        },
      ],
    },
    [["user: Hi", "assistant: Yo"]],
  ],
  [
    "a plain list",
    "grok",
    { conversations: [{ conversation: [{ sender: "human", text: "Hi" }] }] },
    [["user: Hi"]],
  ],
  [
    "fragments",
    "deepseek",
    [
      {
        id: "d",
        mapping: {
          root: { message: null },
          1: {
            parent: "root",
            message: {
              fragments: [
                { type: "THINK", content: "hm" },
                { type: "RESPONSE", content: "Yes" },
              ],
            },
          },
        },
      },
    ],
    [["assistant: Yes"]],
  ],
  [
    "plain messages",
    "deepseek",
    [{ model: "deepseek-chat", messages: [{ author: "user", content: ["a", "b"] }] }],
    [["user: ab"]],
  ],
  ["turns", "copilot", { conversations: [{ turns: [{ role: "human", message: "Hi" }] }] }, [["user: Hi"]]],
  [
    "entries",
    "perplexity",
    {
      conversations: [
        { context_uuid: "p", context_title: "T", entries: [{ query: "Why?", answer: "Because." }] },
      ],
    },
    [["user: Why?", "assistant: Because."]],
  ],
  [
    "question and answer",
    "perplexity",
    [{ question: "Why?", answer: "So." }],
    [["user: Why?", "assistant: So."]],
  ],
];

describe("exports", () => {
  it.each(EXPORTS)("%s (%s)", (_, vendor, document, expected) => {
    // Detection gets the same document as the reader, so a new shape that is tried earlier and
    // claims another vendor's sample fails here, even if the reader still works.
    expect(detectExportVendor(document)).toBe(vendor);
    expect(read(vendor, document)).toEqual(expected);
  });

  // A vendor added to `EXPORT_READERS` without a row in the table fails this test by name.
  it("are tried for every vendor", () => {
    const tried = new Set<string>(EXPORTS.map(([, vendor]) => vendor));
    expect(Object.keys(EXPORT_READERS).filter((vendor) => !tried.has(vendor))).toEqual([]);
  });

  // Vitest spreads an array row into arguments, so each document is wrapped once more: `[[]]`
  // passes an empty list, where a bare `[]` would pass nothing.
  it.each([[[]], [null], [{ other: 1 }]])("recognises nobody in %j", (document) => {
    expect(detectExportVendor(document)).toBeNull();
  });

  // `readEach` depends on these errors: only when a reader throws does it go on to try the items
  // one by one. A reader that returned an empty list instead would silently cost the sound
  // conversations beside a damaged one.
  it("fails on a list that is none, and on a null conversation", () => {
    expect(() => read("deepseek", { conversations: {} })).toThrow();
    expect(() => read("claude", [null])).toThrow();
  });

  // The first node listed is the deepest, so placing it means climbing the whole chain at once.
  // `allMessages` does that in a loop; a recursive climb of this length could exhaust the call
  // stack. All times are 1, which leaves the order to depth alone.
  it("orders a chain of 50,000 nodes listed from its end", () => {
    const ids = Array.from({ length: 50_000 }, (_, at) => 49_999 - at);
    // The `n` before the number matters: JavaScript lists integer-like keys in ascending order,
    // which would undo the reversed listing. The parent of `n0` is `n-1`, which is not in the
    // mapping, so the chain ends there.
    const mapping = Object.fromEntries(ids.map((id) => [`n${id}`, node("user", [`${id}`], 1, `n${id - 1}`)]));
    expect(read("chatgpt", tree(mapping))[0]?.slice(0, 2)).toEqual(["user: 0", "user: 1"]);
  });

  it("gives the last branch alone where that is wanted, and passes over a damaged conversation", () => {
    const mapping = {
      a: node("user", ["Q"], 1),
      b: node("assistant", ["One"], 2, "a"),
      c: node("assistant", ["Two"], 3, "a"),
    };
    const damaged = { id: "d", mapping: { a: node("user", ["x"]), b: null } };
    // If reading all three together throws, `readEach` reads each alone and turns the one that
    // throws again into an empty list. The second names `b` as its current node and gives Q, One.
    // The third names none, so `lastBranch` starts from the last node that is nobody's parent,
    // `c`, and gives Q, Two.
    const document = [damaged, { id: "g", current_node: "b", mapping }, { id: "h", mapping }];
    const found = readExport(document, { branches: "last" });
    expect(found?.conversations.map(({ messages }) => messages.map(({ content }) => content))).toEqual([
      ["Q", "One"],
      ["Q", "Two"],
    ]);
  });

  it("keeps what ChatGPT noted down about its user, once", () => {
    const bio = { recipient: "bio" };
    const [conversation] = EXPORT_READERS.chatgpt(
      tree({
        a: node("assistant", ["Likes tea."], 1, undefined, bio),
        b: node("assistant", ["Likes tea."], 2, "a", bio),
        c: node("tool", ["Model set context updated."], 3, "b"),
      }),
    );
    // `toMatchObject` passes over fields that are not named, such as the title, but arrays must
    // agree in length: a second note, or the tool's confirmation as a message, would fail.
    expect(conversation).toMatchObject({ messages: [], notes: ["Likes tea."] });
  });

  it("keeps lists, rows and code of an HTML answer on their own lines, and nothing that was never shown", () => {
    // The paragraph in the first item would bring blank lines, which the trim in `li` removes. The
    // non-breaking space counts as white space and becomes a plain one. The three line breaks in
    // `pre` survive because the code is put back only after longer runs of breaks have been cut to
    // two.
    const html =
      "<style>p { color: red }</style><ul><li><p>a</p></li><li>b</li></ul><table><tr><td>1</td><td>2 &times; 3&nbsp;&#8364;</td></tr></table><pre> x\n\n\n y</pre><script>no</script>";
    expect(htmlToText(html)).toBe("- a\n- b\n\n1 | 2 × 3 €\n\n```\n x\n\n\n y\n```");
  });
});

it("reads an account's own export, without what only its passphrase opens", () => {
  const messages = [
    { role: "user", content: "Hi" },
    { role: "assistant", content: "Hello", trace: "long", _privacy: "private" },
    { role: "user", content: "Hi", repeats: "q1" },
    { role: "assistant", content: "Hel", interrupted: "cut off", canceled: true, _rewritten: "Hello!" },
  ];
  const stored = { id: "c1", tool: "dw-web", title: "T", updated_at: TIME, encrypted: false };
  // A stored conversation carries its messages as JSON text in `blob`, with id, title and tool
  // beside it. `c0` is marked as encrypted and must be missing from the result.
  const document = {
    account: { email: "ada@example.org" },
    conversations: [
      { ...stored, id: "c0", encrypted: true, blob: "AAAA" },
      { ...stored, blob: JSON.stringify({ created_at: TIME, messages }) },
    ],
  };
  // `toEqual` fails on an extra field that has a value, so this also proves that `trace` is
  // dropped, while the marks for privacy, repeats, interruption and rewriting come through.
  expect(readExport(document)).toEqual({
    vendor: "corvane",
    conversations: [
      {
        ...{ tool: "dw-web", id: "c1", historyId: "c1", title: "T", created: TIME, updated: TIME },
        messages: [
          { role: "user", content: "Hi", timestamp: null },
          { role: "assistant", content: "Hello", timestamp: null, _privacy: "private" },
          { role: "user", content: "Hi", timestamp: null, repeats: "q1" },
          {
            ...{ role: "assistant", content: "Hel", timestamp: null },
            ...{ interrupted: "cut off", canceled: true, _rewritten: "Hello!" },
          },
        ],
      },
    ],
  });
});
