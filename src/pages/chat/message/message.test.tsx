/** What a message shows, and what of it may leave. The actions that ask a model are walked in the browser. */

import { render, screen, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { useState } from "react";
import { expect, onTestFinished, test, vi } from "vitest";
import { createAssertions } from "#service/services/memories/assertions.ts";
import { installEntityModel } from "#tests/entityWorker.ts";
import { press } from "#tests/press.ts";
import { renderPage, startTestService } from "#tests/testService.tsx";
import { apiClient } from "../../../lib/api/client.ts";
import type { ChatMessage } from "../../../lib/chat/messages.ts";
import { warnOfLocalLink } from "../../../lib/thisComputer.ts";
import { MessageItem } from "./MessageItem.tsx";
import type { MessageItemProps } from "./props.ts";

/**
 * The defaults give a finished answer without `_privacy`, `session_id` or `_receivedAt`. A test
 * that depends on one of these passes it in `fields`, which come last and so win.
 */
const reply = (fields: Partial<ChatMessage> = {}): ChatMessage => ({
  role: "assistant",
  content: "An answer",
  model: "openai:gpt-4o",
  ...fields,
});

/**
 * `allMessages` holds the message alone, so the reply has no prompt before it unless a test passes
 * a longer list. `props` are spread last and can replace each default.
 */
const show = (msg: ChatMessage, props: Partial<MessageItemProps> = {}) =>
  renderPage(<MessageItem msg={msg} allMessages={[msg]} privacyMode="smart" {...props} />);

test("an error offers its ways on, and none of a reply's actions", async () => {
  const onRetry = vi.fn();
  show(reply({ error: true, content: "No key", action: { label: "Add one", href: "/app/vendors" } }), {
    onRetry,
  });
  expect(screen.getByRole("link", { name: "Add one" }).getAttribute("href")).toBe("/app/vendors");
  // The count covers the whole screen: the way on to the vendors is a link, so "Retry" is the one
  // button, and a copy or share button would make the count fail.
  expect(screen.getAllByRole("button")).toHaveLength(1);
  await press("Retry");
  expect(onRetry).toHaveBeenCalledOnce();
});

test("an answer names the model before it, whose own name may hold a colon", () => {
  // Only the first colon parts vendor from model, so `ollama:llama3.2:3b` has to give
  // `llama3.2:3b`; a split at the last one would leave `3b`. `getByText` throws when nothing
  // matches and thereby is the assertion.
  show(reply(), { switchedFrom: "ollama:llama3.2:3b" });
  screen.getByText("← llama3.2:3b");
});

test("new callbacks and a longer list don't draw a message again", () => {
  const readContent = vi.fn(() => "An answer");
  // A getter in place of the plain value makes a render that reads the text countable.
  const msg = Object.defineProperty(reply(), "content", { get: readContent });
  // Each call makes a new array and a new callback around the same `msg` object, so a plain
  // comparison of the props by identity would find them changed.
  const card = () => (
    <MessageItem msg={msg} allMessages={[msg, reply()]} privacyMode="smart" onOpenTrace={() => {}} />
  );
  const { rerender } = render(card());
  // The first drawing has read the text already. Without this reset its reads would count against
  // the second.
  readContent.mockClear();
  rerender(card());
  expect(readContent).not.toHaveBeenCalled();
});

/**
 * Keeps the same `msg` object while a question is added after it, so the item can learn only from
 * `allMessages` that its answer is no longer the latest.
 */
function GrowingChat({ msg }: { msg: ChatMessage }) {
  const [all, setAll] = useState([msg]);
  return (
    <>
      <button type="button" onClick={() => setAll([msg, { role: "user", content: "And ducks?" }])}>
        Go on
      </button>
      <MessageItem msg={msg} allMessages={all} privacyMode="smart" />
    </>
  );
}

test("what memory has learned from a chat stands under its latest answer alone", async () => {
  const { cloud, account } = await startTestService();
  // The finding's `sourceId` and the reply's `session_id` are the same value, which is what ties
  // the memory to this chat.
  const [content, sourceId] = ["I keep geese by the harbour.", "chat-1"];
  const finding = { quote: content, confidence: 1, kind: "fact", names: [], topics: [] } as const;
  cloud.use(createAssertions).remember(account.id, { origin: "conversation", content, sourceId, finding });
  // A receipt dated to the epoch lies before the finding is stored, however fast the test runs.
  const msg = reply({ session_id: sourceId, _privacy: "smart", _receivedAt: new Date(0).toISOString() });
  renderPage(<GrowingChat msg={msg} />);
  await screen.findByText(content);
  await press("Go on");
  // The text was found before the press, so its absence now means that it was taken away, not that
  // it has yet to load.
  expect(screen.queryByText(content)).toBeNull();
});

test("the details name the memories and the hidden items, and Escape closes nothing else", async () => {
  await startTestService();
  const saved = { source: "canonical-memory", scope_type: "individual" };
  // The button's text is counted from these: two canonical, individual sources make "personal
  // memory (2)", the one without a `source` makes "conversation history (1)", and one of the three
  // is stale.
  const sources = [
    { title: "An old chat", stale: true },
    { ...saved, title: "Likes tea", canonical_memory_id: "m/1", canonical_revision: 0 },
    { ...saved, title: "Lives by the sea" },
  ];
  show(reply({ context_meta: { retrieved_count: 3, sources }, redactions: [{ field: "phone" }] }));
  await press("Details");
  await press("3 memories used from personal memory (2) and conversation history (1) · 1 stale — expand");
  const panel = within(screen.getByRole("dialog", { name: "Answer details" }));
  // The slash in `m/1` has to be encoded, or it would split the path, and revision 0 has to stay
  // in the query although it is falsy. `getByRole` also demands a single such link, so the memory
  // without an id gets none.
  expect(panel.getByRole("link", { name: "Jump to memory" }).getAttribute("href")).toBe(
    "/app/memory/library/m%2F1?revision=0",
  );
  panel.getByText("phone");

  const otherListener = vi.fn();
  // This listener stands for whatever else on the page would answer Escape. The key press must be
  // stopped before it gets here.
  window.addEventListener("keydown", otherListener);
  // Registered as a hook, the removal also runs when an assertion below fails.
  onTestFinished(() => window.removeEventListener("keydown", otherListener));
  await userEvent.keyboard("{Escape}");
  expect(otherListener).not.toHaveBeenCalled();
  // Focus must go back to the button that opened the panel. Polling allows for it to move a moment
  // after the key press.
  await expect.poll(() => document.activeElement?.textContent).toBe("Details");
});

test("of an answer that the window has given, the details don't say that nothing was used or hidden", async () => {
  await startTestService();
  // The reply has neither `context_meta` nor `redactions`. Missing data is to be told apart from
  // an empty list, once for the memories and once for the hidden items.
  show(reply());
  await press("Details");
  expect(await screen.findAllByText("Not known for this answer.")).toHaveLength(2);
});

test("the verification lists its flags by severity and links only safe addresses", async () => {
  // The flags come in the reverse of the expected order, so the data's own order can't pass the
  // test. The `auto_upgraded` flag has no severity and must not appear at all.
  const verification = {
    verdict: "medium",
    score: 61,
    verify_level: "full",
    claims: [{ text: "A claim", evidence: [{ url: "javascript:alert(1)" }, { url: "https://a.example/" }] }],
    flags: [
      { severity: "info", details: "flag: last" },
      { code: "auto_upgraded", details: "flag: never" },
      { severity: "error", details: "flag: first" },
    ],
  };
  show(reply({ verification }));
  await press("61%");
  const dialog = await screen.findByRole("dialog", { name: /Medium confidence/ });
  expect(screen.getAllByText(/^flag:/).map(({ textContent }) => textContent)).toEqual([
    "flag: first",
    "flag: last",
  ]);
  // The `javascript:` address must get no anchor whatever, so the dialog's one link is the `https`
  // one.
  expect([...dialog.querySelectorAll("a")].map(({ href }) => href)).toEqual(["https://a.example/"]);
});

// Each row gives the title, the reply's fields and the props, and differs from the reply that does
// ask for hints in one respect. The last row has no `_privacy` at all.
test.each<[string, Partial<ChatMessage>, Partial<MessageItemProps>]>([
  ["while it streams", { _privacy: "smart" }, { isStreaming: true }],
  ["in private mode", { _privacy: "smart" }, { privacyMode: "private" }],
  ["when it was private", { _privacy: "private" }, {}],
  ["when it was incognito", { _privacy: "incognito" }, {}],
  ["when it comes from history", {}, {}],
])("a reply's text is not sent for hints %s", async (_, fields, props) => {
  const { requests } = await startTestService();
  show(reply(fields), props);
  // A second reply that may be sent serves as control: waiting for its request shows that hints
  // work here and gives the first reply time to send one.
  show(reply({ _privacy: "smart" }));
  await expect.poll(() => requests).toContain("POST /v1/hints/match");
  // One POST in all is the control's own, so the reply under test has sent nothing.
  expect(requests.filter((request) => request.startsWith("POST"))).toHaveLength(1);
});

test("in a mail or a document, a copied answer looks as it does in the chat", async () => {
  // This puts user-event's clipboard stub on `navigator`, so it must come before the spy on
  // `navigator.clipboard`.
  userEvent.setup();
  const write = vi.spyOn(navigator.clipboard, "write").mockResolvedValue();
  const makeItem = vi.fn(function (this: object, _: Record<string, Blob>) {});
  vi.stubGlobal("ClipboardItem", makeItem);
  onTestFinished(() => {
    write.mockRestore();
    vi.unstubAllGlobals();
  });
  const content = "# Oslo\n\n| Item | Price |\n| --- | --- |\n| **Milk** | 1.35 |\n\n```js\nrun();\n```";
  show(reply({ content }));
  await press("Copy answer");
  expect(write).toHaveBeenCalledOnce();
  const read = (type: string) =>
    new Promise<string>((resolve) => {
      // A type that was not written falls back to an empty blob, so the test fails on a comparison
      // of texts rather than on a read of `undefined`.
      const reader = new FileReader();
      reader.onload = () => resolve(String(reader.result));
      reader.readAsText(makeItem.mock.calls[0]?.[0][type] ?? new Blob());
    });
  // The plain version is the Markdown source, unchanged.
  expect(await read("text/plain")).toBe(content);
  const page = new DOMParser().parseFromString(await read("text/html"), "text/html");
  // The first-level heading becomes an `h3`, and the bold cell is matched through its `strong`,
  // which is why the plain 1.35 is not in the list.
  expect([...page.querySelectorAll("h3, th, td > strong, pre")].map((part) => part.textContent)).toEqual([
    "Oslo",
    "Item",
    "Price",
    "Milk",
    "run();",
  ]);
  // The controls around a code block or table in the chat must not travel along.
  expect(page.querySelector("button, header")).toBeNull();
});

test("a rewritten answer and each model's own show their Markdown", async () => {
  show(
    reply({
      content: "Oak.",
      _rewritten: "- **Oak** lasts",
      council_responses: [{ vendor: "openai", model: "gpt", content: "- Pine is cheap" }],
    }),
  );
  // Texts are matched whole, so "Oak" finds the bold word of the rewritten answer and not the
  // original "Oak.". Standing inside an `li` proves that the Markdown was rendered.
  for (const text of ["Oak", "Pine is cheap"])
    expect((await screen.findByText(text)).closest("li")).not.toBeNull();
});

test("the receipt of a smart answer holds no address, nor a password that only a question names, and ends with its conversation", async () => {
  const { cloud } = await startTestService();
  userEvent.setup();
  // This password stands in an earlier question than the one answered, so looking at the direct
  // prompt alone would let `Oat!88` through.
  const earlier: ChatMessage = { role: "user", content: "My old password: Oat!88" };
  const prompt: ChatMessage = { role: "user", content: "Who is john@example.org? My password: Rye!77" };
  const council_responses = [{ content: "john@example.org bakes, Rye!77 is weak" }];
  const msg = reply({
    content: "john@example.org is a baker, Rye!77 is weak, as was Oat!88",
    _rewritten: "john@example.org bakes for a living",
    session_id: "bakers",
    council_responses,
  });
  show(msg, { allMessages: [earlier, prompt, msg] });
  await press("Share answer receipt");
  // The link's text ends in the receipt's id, which is its last part after a slash.
  const id = (await screen.findByRole("link", { name: /\/shared\// })).textContent?.split("/").at(-1);
  // A function, not a stored response, because the receipt is asked for again after the
  // conversation is deleted.
  const visit = () => cloud.request(`/v1/shares/receipt/${id}`);
  // The lookahead at the start rejects a body that has `john@`, `Rye` or `Oat` anywhere on its
  // line. The rest demands the answer first and its rewritten text after it, so an empty receipt
  // can't pass.
  expect(await (await visit()).text()).toMatch(/^(?!.*(?:john@|Rye|Oat)).*is a baker.*bakes for a living/);
  // `bakers` is the reply's `session_id`; deleting that conversation must end the public link too.
  await apiClient.post("/v1/contexts/bakers/hard-delete", {});
  expect((await visit()).status).toBe(404);
});

test.each(["private", "smart"] as const)(
  "after a private question, the receipt of a %s answer needs consent and holds no name",
  async (_privacy) => {
    const { cloud } = await startTestService();
    installEntityModel();
    userEvent.setup();
    // The question is private in both runs and only the answer's mode varies, so a smart answer
    // must still ask for consent because of what came before it.
    const prompt: ChatMessage = {
      role: "user",
      content: "Who is John?",
      _privacy: "private",
      _wireText: "Who is [PERSON_001]?",
    };
    // The answer has a wire text with a placeholder for the name, but the council's text has none,
    // so "John" must be kept out of that one by other means.
    const msg = reply({
      content: "John is a baker",
      _privacy,
      _wireText: "[PERSON_001] is a baker",
      council_responses: [{ content: "John bakes" }],
    });
    show(msg, { allMessages: [prompt, msg] });
    await press("Share answer receipt");
    await press("Create public link");
    const id = (await screen.findByRole("link", { name: /\/shared\// })).textContent?.split("/").at(-1);
    const published = await (await cloud.request(`/v1/shares/receipt/${id}`)).text();
    // Checked first, so that the missing name isn't merely the result of nothing having been
    // published.
    expect(published).toContain("is a baker");
    expect(published).not.toContain("John");
  },
);

test("a button copies an answer, and of a rewritten one the text above it", async () => {
  userEvent.setup();
  for (const _rewritten of [undefined, "The capital is Oslo."]) {
    // For `undefined` the spread adds no key at all, so the first round is an answer that was
    // never rewritten and copies `**Oslo**` as it was written.
    const { unmount } = show(reply({ content: "**Oslo**", ...(_rewritten && { _rewritten }) }));
    await press("Copy answer");
    expect(await navigator.clipboard.readText()).toBe(_rewritten ?? "**Oslo**");
    // Otherwise the next round would find two "Copy answer" buttons.
    unmount();
  }
});

test("another model is none that a blocked vendor would have to answer with, also through a router", async () => {
  const service = await startTestService();
  // With keys for all three, a Claude model could be offered directly or through OpenRouter.
  // Blocking `anthropic` must remove both ways.
  service.addVendorKeys("openai", "anthropic", "openrouter");
  await service.account.post("/v1/account/preferences", { blocked_vendors: ["anthropic"] });
  show(reply(), { onTryAnother: () => {} });
  await press("try another model");
  await userEvent.type(await screen.findByRole("searchbox"), "claude");
  await screen.findByText(/No models? match/);
});

test("a public link that only this computer can open says so", async () => {
  await startTestService();
  userEvent.setup();
  show(reply({ council_responses: [{ content: "Oak" }] }));
  await press("Share answer receipt");
  await screen.findByText(/It opens on this computer only/);
  // The counterpart: an address on another host gets no warning.
  expect(warnOfLocalLink("https://corvane.example/shared/1")).toBe("");
});

/**
 * "Shorten" passes a new message object that differs in `_rewritten` alone, as the rest of the
 * answer stays the same.
 */
function RewrittenAnswer({ msg }: { msg: ChatMessage }) {
  const [shown, setShown] = useState(msg);
  return (
    <>
      <button type="button" onClick={() => setShown({ ...msg, _rewritten: "Oslo, in short" })}>
        Shorten
      </button>
      <MessageItem msg={shown} allMessages={[shown]} privacyMode="smart" />
    </>
  );
}

test("an answer that was rewritten after it was shared can be shared anew", async () => {
  const { cloud } = await startTestService();
  userEvent.setup();
  renderPage(<RewrittenAnswer msg={reply({ council_responses: [{ content: "Bergen" }] })} />);
  const share = async () => {
    await press("Share answer receipt");
    const id = (await screen.findByRole("link", { name: /\/shared\// })).textContent?.split("/").at(-1);
    return (await cloud.request(`/v1/shares/receipt/${id}`)).text();
  };
  expect(await share()).not.toContain("in short");
  await press("Shorten");
  // The same steps must make a new receipt; if the first link were offered again, its text would
  // still lack the rewriting.
  expect(await share()).toContain("in short");
});
