/** Which of the user's facts a vendor receives: those that bear on the question, as they hold now. */

import { expect, onTestFinished, test } from "vitest";
import { CUT_NOTES } from "#common/chat/cutNotes.ts";
import { BLANK_STRATEGY, buildStrategyYaml, createNode } from "#common/dwp/strategyYaml.ts";
import { createAccountPeople } from "../../../services/people.ts";
import { createRecall } from "../../../services/recall/recall.ts";
import { fillDisk } from "../../../testing/fullDisk.ts";
import { uploadConversation } from "../../history/testing/conversations.ts";
import { assertMemory, remember } from "../../memory/testing/memories.ts";
import { type ChatUser, setUpChatScene } from "../testing/chatScene.ts";

const scene = setUpChatScene();
const MEMORY = "/v1/tesk/memory";
/**
 * The whole last question as JSON, so a fact is found wherever it stands in it. Quotation marks
 * and line breaks are escaped there, so a text to look for must contain neither; accents and
 * Cyrillic letters stay as they are.
 */
const sent = () => JSON.stringify(scene.lastQuestion());

test.each([
  [
    "Meine Tochter ist allergisch gegen Nüsse.",
    "Was ist die Hauptstadt von Peru?",
    "Darf meine Tochter Nüsse essen?",
  ],
  [
    "Ma fille est allergique aux noix.",
    "Quelle est la capitale du Pérou ?",
    "Ma fille peut-elle manger des noix ?",
  ],
  ["Mi hija es alérgica a las nueces.", "¿Cuál es la capital de Perú?", "¿Puede mi hija comer nueces?"],
  ["Моя дочь страдает аллергией на орехи.", "Какая столица у Перу?", "Можно ли моей дочери орехи?"],
  [
    "My daughter is allergic to nuts.",
    "What should I know about the capital of Peru?",
    "Are nuts safe for my daughter?",
  ],
])("%s leaves with a question about it alone", async (fact, unrelated, related) => {
  const user = await scene.newUser();
  await remember(user, fact, { sensitive_consent: true });
  // The fact is stored twice, as a memory and as an earlier chat. For the unrelated question both
  // must stay out, while for the related one either is enough.
  await uploadConversation(user, { id: "letter", tool: "claude", title: fact, answer: fact });
  const isSent = async (prompt: string) => {
    await user.ask({ prompt });
    return sent().includes(fact);
  };
  expect(await isSent(unrelated)).toBe(false);
  expect(await isSent(related)).toBe(true);
});

test("an allergy that was told in another chat counts as long as the chat about a meal goes on", async () => {
  const user = await scene.newUser();
  const question = "My son Theo is allergic to peanuts. What do I tell his school?";
  await uploadConversation(user, { id: "school", tool: "claude", question });
  const context = [
    { role: "user", content: "What could I cook for dinner?" },
    { role: "assistant", content: "First a soup, then a risotto." },
  ];
  const isTold = async (turn: object) => {
    await user.ask(turn);
    return sent().includes("allergic to peanuts");
  };
  // The question shares no word with the allergy, so it has to be recognised as being about a
  // meal.
  expect(await isTold({ prompt: "What could I cook for dinner?" })).toBe(true);
  expect(await isTold({ prompt: "Something quicker, please", context })).toBe(true);
  // The same words as in the line before, without the messages about dinner. This shows that the
  // earlier messages bring the allergy in, not the prompt itself.
  expect(await isTold({ prompt: "Something quicker, please" })).toBe(false);
});

test("a text that was translated in an earlier chat is not told as its user's own words", async () => {
  const user = await scene.newUser();
  const question = "Translate into German: I am allergic to peanuts and live in Lyon.";
  await uploadConversation(user, { id: "letter", tool: "claude", question });
  await user.ask({ prompt: "What could I cook for dinner?" });
  // The text is not held back: it goes along with a remark that the words are mostly somebody
  // else's. Both halves are needed, or the model might take the allergy for the user's own.
  expect(sent()).toContain("live in Lyon");
  expect(sent()).toContain("mostly somebody else");
});

test("what was said in private, or is encrypted end to end, goes along with no later question", async () => {
  const user = await scene.newUser();
  const said = { role: "user", content: "The walrus is called Ermintrude." };
  const messages = [
    { ...said, _privacy: "private" },
    { role: "user", content: "Walrus food?" },
  ];
  await uploadConversation(user, { id: "decrypted", title: "Walrus", record: { messages } });
  // The blob is readable JSON although it is uploaded as "e2e". The name could thus be found in
  // it, and it is the storage mode that has to keep it out.
  const blob = JSON.stringify({ messages: [said] });
  await user.post("/v1/sync/upload", { conversationId: "e2e", tool: "dw-web", storageMode: "e2e", blob });
  await user.ask({ prompt: "What is the walrus called?" });
  // The open message of the same conversation has to arrive. Otherwise the next line would also
  // pass if the search had found nothing at all.
  expect(sent()).toContain("Walrus food?");
  expect(sent()).not.toContain("Ermintrude");
});

test("nor does a later answer that names it, once its conversation is no longer encrypted", async () => {
  const user = await scene.newUser();
  // The last answer is not marked private, but repeats the name from a message that is. The mark
  // on single messages is therefore not enough: what they contain has to be kept out of later ones
  // too.
  const messages = [
    { role: "user", content: "My walrus is called Ermintrude.", _privacy: "private" },
    { role: "assistant", content: "Good to know.", _privacy: "private" },
    { role: "user", content: "Walrus food?" },
    { role: "assistant", content: "Your walrus Ermintrude eats clams." },
  ];
  await uploadConversation(user, { id: "decrypted", title: "Walrus", record: { messages } });
  await user.ask({ prompt: "What is the walrus called?" });
  expect(sent()).toContain("Walrus food?");
  expect(sent()).not.toContain("Ermintrude");
});

const ADDRESS = "For the geese, write to mara@example.org.";
// Each case puts the address somewhere else and returns what the turn needs to reach it. The first
// returns undefined, which adds nothing when it is spread into the request.
test.each<[string, (user: ChatUser) => Promise<object | undefined>]>([
  [
    "an earlier chat",
    async (user) => {
      await uploadConversation(user, { id: "geese", tool: "claude", title: "Geese", answer: ADDRESS });
      return undefined;
    },
  ],
  [
    "a memory that was withdrawn",
    async (user) => {
      const id = await remember(user, ADDRESS);
      await user.post(`${MEMORY}/${id}/withdraw`, { rationale: "Wrong" });
      // The withdrawn memory is named as used in this chat, and so its text still reaches the
      // model. The address in it has to be hidden there as well.
      return {
        context: [{ role: "assistant", content: "Mara has the geese." }],
        prompt_options: { used_memory_ids: [id] },
      };
    },
  ],
  [
    "a team's memory",
    async (user) => {
      const { team } = (await user.post("/v1/teams", { name: "Farm" })).body;
      await user.post(`/v1/teams/${team.id}/memory`, { content: ADDRESS });
      const { project } = (await user.post(`/v1/teams/${team.id}/projects`, { name: "Pond" })).body;
      // The turn names a project of the team, and through it the team's memory comes into play.
      return { prompt_options: { project_id: project.id } };
    },
  ],
  [
    "a memory, for a strategy of one's own",
    async (user) => {
      await remember(user, ADDRESS);
      const yaml = buildStrategyYaml({ ...BLANK_STRATEGY, nodes: [createNode("out", "generate", "openai")] });
      return { strategy_id: (await user.post("/v1/dwp/import", { yaml })).body.id };
    },
  ],
])("an address in %s is hidden where a question quotes it, and stands in the answer", async (_, tell) => {
  const user = await scene.newUser();
  const turn = await tell(user);
  // The vendor sees the placeholder alone and answers with it. The real address is put back on the
  // way to the user, so the question and the answer are checked separately.
  scene.vendors.answerNext("Write to [EMAIL_ADDRESS_1].");
  const { body } = await user.ask({ prompt: "Whom do I write to for the geese?", ...turn });
  expect(sent()).toContain("write to [EMAIL_ADDRESS_1]");
  expect(sent()).not.toContain("mara@example.org");
  expect(body.answer).toBe("Write to mara@example.org.");
});

test.each([
  ["in a very long conversation, what no longer fits", 40, {}],
  ["what a small model on this computer can't read", 12, { endpoints: {} }],
])("%s is found again where the question is about it", async (_, length, given) => {
  const user = await scene.newUser();
  // This model holds 16,384 tokens. The second case gives no keys and has 11 long messages of
  // 5,400 characters, 59,400 together; the first has 39 of them, 210,600 characters.
  scene.vendors.localModels.push({ name: "small", contextLength: 16_384 });
  const messages = Array.from({ length }, (_, at) => ({
    role: at % 2 ? "assistant" : "user",
    content: at === 0 ? "The orchard belongs to aunt Rosa." : "Beans and corn need water. ".repeat(200),
  }));
  // These two messages are the newest, so they fit even where the opening does not. They speak of
  // the orchard as well, which makes them a candidate for being sent twice.
  messages.push(
    { role: "user", content: "Prune the orchard in March." },
    { role: "assistant", content: "Yes." },
  );
  // The conversation is stored under the id that the turn names as its session. What no longer
  // fits in the context can so be looked up in the stored copy.
  await uploadConversation(user, { id: "long", title: "Garden", record: { messages } });
  await scene.cloud.use(createRecall).settle();
  const turn = { session_id: "long", context: messages, ...given };
  await user.ask({ ...turn, prompt: "Who owns the orchard?" });
  expect(sent()).toContain("aunt Rosa");
  // Two parts after the split mean exactly one occurrence. The recent message is in the context
  // and in the stored conversation, and must not be repeated by the search.
  expect(scene.lastQuestion()?.raw.split("Prune the orchard")).toHaveLength(2);
  // The context is the same, but the question is about something else. The opening has to stay
  // out, so it was the search that brought it in before and not spare room.
  await user.ask({ ...turn, prompt: "What is the capital of Peru?" });
  expect(sent()).not.toContain("aunt Rosa");
});

test.each([
  "You are the game master. I have three lives.",
  "Let's play: I have three lives.",
  "Du bist der Spielleiter. I have three lives.",
])("how a very long conversation was begun holds to its end: %s", async (opening) => {
  const user = await scene.newUser();
  // After the opening come 39 messages of 5,200 characters, 202,800 in all. The three openings
  // differ in how they set up the game but share one sentence, which is what the test looks for.
  const context = Array.from({ length: 40 }, (_, at) => ({
    role: at % 2 ? "assistant" : "user",
    content: at === 0 ? opening : "The cave is dark and wet. ".repeat(200),
  }));
  const ask = async (context_strategy: string) => {
    await user.ask({ context, prompt: "I open the door.", prompt_options: { context_strategy } });
    return sent().includes("I have three lives.");
  };
  // "recent" is the counter-check: it loses the opening, so the conversation really is too long to
  // go along whole. The calls are awaited one after the other because `sent` reads the latest
  // question of the scene.
  expect([await ask("smart"), await ask("recent")]).toEqual([true, false]);
});

test("an earlier chat that names a person whom memory is never to hold goes along with no question", async () => {
  const user = await scene.newUser();
  const messages = [{ role: "user", content: "Annika and I want a quiet hotel in Lisbon." }];
  await uploadConversation(user, { id: "lisbon", title: "Lisbon", record: { messages } });
  const prompt = "Which quiet hotel did I want in Lisbon?";
  await user.ask({ prompt });
  // The chat is found as long as no policy stands against it, so its absence below is due to the
  // policy.
  expect(sent()).toContain("Annika");
  // The policy is set for the name in lower case, while the chat writes it with a capital. It has
  // to apply all the same, and to a chat that was stored before the policy.
  await user.put(`${MEMORY}/preferences/annika`, { policy: "never" });
  await user.ask({ prompt });
  expect(sent()).not.toContain("Annika");
});

const OLD = "My dentist is Kim Osei.";
// `has` and `lacks` are read from the question after the change. A withdrawn fact is still quoted,
// in a list of what no longer holds, but not as a memory. A deleted one must not be quoted at all:
// the model learns that something was deleted, not what.
test.each<[string, (user: ChatUser, id: string) => Promise<unknown>, { has: string[]; lacks: string[] }]>([
  [
    "corrected",
    (user, id) =>
      assertMemory(user, "My dentist is Kim Lind.", { intent: "correction", target_memory_id: id }),
    { has: ["Kim Lind", "holds as it stands here"], lacks: [OLD] },
  ],
  [
    "withdrawn",
    (user, id) => user.post(`${MEMORY}/${id}/withdraw`, { rationale: "Wrong" }),
    { has: ["no longer holds", `- ${OLD}`], lacks: [`[Memory] ${OLD}`] },
  ],
  [
    "expired",
    (user, id) => user.patch(`${MEMORY}/${id}`, { action: "expire" }),
    { has: ["no longer holds"], lacks: [`[Memory] ${OLD}`] },
  ],
  [
    "deleted",
    (user, id) => user.delete(`${MEMORY}/${id}`, { rationale: "Secret" }),
    { has: ["has deleted a memory"], lacks: [OLD] },
  ],
])(
  "a fact that was %s is so from the next answer on, in the chat that used it",
  async (_, change, { has, lacks }) => {
    const user = await scene.newUser();
    const id = await remember(user, OLD);
    const { body } = await user.ask({ prompt: "Draft a note to my dentist." });
    expect(sent()).toContain(OLD);
    // The ids come from the reply, as a page would get them. The next turns hand them back as
    // `used_memory_ids`, which tells the service what the earlier answer was built on.
    const used = body.context_meta.sources.map(
      (source: { canonical_memory_id: string }) => source.canonical_memory_id,
    );
    expect(used).toEqual([id]);

    // The answer uses the name but not the sentence of the memory. If that sentence turns up in
    // the question, it has come from memory and not from the context.
    const context = [
      { role: "user", content: "Draft a note to my dentist." },
      { role: "assistant", content: "Dear Kim Osei, I shall be late." },
    ];
    const again = { prompt: "Write it again, shorter.", context, prompt_options: { used_memory_ids: used } };
    // The same turn is asked before and after the change, so the change is the only thing that can
    // alter what is sent.
    await user.ask(again);
    expect(sent()).toContain(OLD);
    // Who has just told of another dentist here must not be overruled by what memory still says.
    expect(sent()).not.toContain("holds as it stands here");
    await change(user, id);
    await user.ask(again);
    for (const text of has) expect(sent()).toContain(text);
    for (const text of lacks) expect(sent()).not.toContain(text);
  },
);

test("a fact that was withdrawn by mistake holds again once its user says it in the chat", async () => {
  const user = await scene.newUser();
  const id = await remember(user, OLD);
  const context: { role: string; content: string }[] = [];
  async function ask(prompt: string) {
    // A minute passes before each question and before the withdrawal. What the user says and what
    // happens to the memory thus have different times, and it is clear which came later.
    scene.cloud.clock.now += 60_000;
    // The index is taken before the two new messages are added, so it runs 0, 2, 4, 6. The context
    // grows after the question has been sent, since the prompt is not part of its own history.
    const [turn_idx, prompt_options] = [context.length, { used_memory_ids: [id] }];
    await user.ask({ session_id: "mind", turn_idx, context, prompt, prompt_options });
    context.push({ role: "user", content: prompt }, { role: "assistant", content: "Kim Osei." });
    return sent();
  }
  await ask("Who is my dentist?");
  scene.cloud.clock.now += 60_000;
  await user.post(`${MEMORY}/${id}/withdraw`, { rationale: "Wrong" });
  // The user named the dentist here before the withdrawal, or not at all, so the withdrawal
  // stands.
  expect(await ask("Write to my dentist.")).toContain("no longer holds");
  await ask("No, my dentist is Kim Osei after all.");
  // The user's own sentence is now in the context and is later than the withdrawal. The note has
  // to go, or the model would be told to distrust what the user has just confirmed.
  expect(await ask("Write it again.")).not.toContain("no longer holds");
});

// `order` and `told` both mention the earlier state. The first merely asks for something about it,
// the second says that it holds again, and the test needs that difference.
test.each([
  {
    old: "Dad takes 5 mg of donepezil.",
    corrected: "Dad takes 10 mg of donepezil.",
    question: "Which donepezil does Dad take?",
    order: "List the side effects of 5 mg donepezil.",
    told: "His donepezil is back at 5 mg.",
  },
  {
    old: "My dentist is Eva Berg.",
    corrected: "My dentist is Kim Lind.",
    question: "Who is my dentist?",
    order: "Tell me about the practice of Eva Berg.",
    told: "I went back to Eva.",
  },
])("$told, told in a chat after a memory was corrected, holds over it", async (facts) => {
  const { old, corrected, question, order, told } = facts;
  const user = await scene.newUser();
  const id = await remember(user, old, { sensitive_consent: true });
  const context: { role: string; content: string }[] = [];
  async function ask(session_id: string, prompt: string, answer: string) {
    scene.cloud.clock.now += 60_000;
    scene.vendors.answerNext(answer);
    const turn_idx = context.length;
    await user.ask({ session_id, turn_idx, context, prompt, prompt_options: { used_memory_ids: [id] } });
    // The answer that the vendor was told to give is also what goes into the history, so the
    // context matches what was said in the scene.
    context.push({ role: "user", content: prompt }, { role: "assistant", content: answer });
    return sent();
  }
  await ask("old", question, old);
  scene.cloud.clock.now += 60_000;
  const correction = { intent: "correction", target_memory_id: id, sensitive_consent: true };
  await assertMemory(user, corrected, correction);
  await ask("old", question, corrected);
  await ask("old", order, "Certainly.");
  // The question and the order came after the correction, and the order even names the old value.
  // Neither claims that it is true again, so the corrected memory still takes precedence.
  expect(await ask("old", "Write it down.", corrected)).toContain("holds as it stands here");
  await ask("old", told, "Noted.");
  // Once the user has stated the old value as a fact, the memory must no longer overrule the chat.
  expect(await ask("old", "Write it down again.", old)).not.toContain("holds as it stands here");

  // The array is emptied in place because `ask` holds on to it. The next session starts without
  // history and at index 0.
  context.length = 0;
  await ask("new", `${told} Is that wise?`, "Yes.");
  const again = await ask("new", "Write it down.", old);
  // In a new chat the corrected memory goes along, since nobody has changed it there. It comes
  // without the claim to precedence, because the user said otherwise in this chat.
  expect(again).toContain(corrected);
  expect(again).not.toContain("holds as it stands here");
});

test("a deleted fact does not come back through an answer in another language that was given it", async () => {
  const user = await scene.newUser();
  const id = await remember(user, "Mi señora se llama Carolina y cumple años el 12 de enero");
  // The answer is in English and the memory in Spanish, so they share little more than a name and
  // the number 12. What ties them together is this record of the memory that the answer was given.
  const sources = [{ id, canonical_memory_id: id }];
  await uploadConversation(user, {
    id: "gift",
    record: {
      messages: [
        { role: "user", content: "What should I plan for my wife's birthday?" },
        { role: "assistant", content: "Carolina's birthday is January 12.", context_meta: { sources } },
      ],
    },
  });
  await user.ask({ prompt: "What did I plan for my wife's birthday?" });
  // Before the deletion the chat is found, so the last line tests the deletion and not a search
  // that fails.
  expect(sent()).toContain("January 12");
  await user.delete(`${MEMORY}/${id}`, { rationale: "Over" });
  await user.ask({ prompt: "What did I plan for my wife's birthday?" });
  expect(sent()).not.toContain("January 12");
});

test("a chat that tells what has changed stays, though its answer speaks of what was before", async () => {
  const user = await scene.newUser();
  const id = await remember(user, "We live in Bergen");
  const sources = [{ id, canonical_memory_id: id }];
  const [told, question] = ["We moved to Oslo", "What rent do we pay in Oslo?"];
  // The answer was built on the old memory, but the question already tells of the move and holds
  // the rent. Dropping the chat because of its source would lose what is newer than the
  // correction.
  const messages = [
    { role: "user", content: `${told}, and the rent is 12,000 a month. What now?` },
    { role: "assistant", content: "End the contracts in Bergen.", context_meta: { sources } },
  ];
  await uploadConversation(user, { id: "move", record: { messages } });
  await assertMemory(user, told, { intent: "correction", target_memory_id: id });
  await user.ask({ prompt: question });
  // The figure stands in the user's message alone. It can arrive only if that message is kept.
  expect(sent()).toContain("12,000");
});

test("a deleted fact stays out where an answer repeats the most of it; what else that person was named for does not", async () => {
  const user = await scene.newUser();
  const id = await remember(user, "My girlfriend Abby loves orchids");
  const chat = (name: string, question: string, answer: string) =>
    uploadConversation(user, { id: name, question, answer });
  // This answer repeats the heart of the deleted memory, "loves orchids", along with the name. The
  // other chat shares just the name and the word "girlfriend", which is too little to count as the
  // deleted fact.
  await chat("gift", "What could I give Abby?", "As Abby loves orchids, a rare one.");
  await chat("helmet", "Which helmet fits my girlfriend Abby?", "Size M.");
  await user.delete(`${MEMORY}/${id}`, { rationale: "Over" });
  await user.ask({ prompt: "What could I buy for Abby?" });
  expect(sent()).toContain("Size M.");
  expect(sent()).not.toContain("orchids");
});

// Each pair is a note that is removed and the one that follows it. The first two differ in a
// number, with three digits and with two; the third says something else about the same crane.
test.each([
  ["Renting the crane costs 480 euros.", "Renting the crane costs 520 euros."],
  ["Renting the crane costs 48 euros.", "Renting the crane costs 52 euros."],
  ["The crane is at the old house.", "The crane has a new driver."],
])("removed from a team's memory, “%s” comes back through no colleague's chat", async (removed, next) => {
  const [owner, colleague] = [await scene.newUser(), await scene.newUser()];
  const { team } = (await owner.post("/v1/teams", { name: "Crane" })).body;
  scene.cloud.use(createAccountPeople).members.add(team.id, colleague.id, "member");
  const question = "Where is the crane, and what does renting it cost?";
  const notes = `/v1/teams/${team.id}/memory`;
  const { memory } = (await owner.post(notes, { content: removed })).body;
  // The colleague's own chat holds the note word for word. Removing the note from the team's
  // memory therefore has to reach into what a member has stored privately.
  await uploadConversation(colleague, { id: "offer", question, answer: removed });
  await colleague.ask({ prompt: question });
  // The text could come from the note or from the chat here. After the removal the note is gone,
  // and the chat is what is left to test.
  expect(sent()).toContain(removed);
  expect((await owner.delete(`${notes}/${memory.id}`)).status).toBe(200);
  await colleague.ask({ prompt: question });
  expect(sent()).not.toContain(removed);
  // The next note about the same thing gives nothing of it back.
  await owner.post(notes, { content: next });
  // A new note on the subject must not lift the block on the old one, although it repeats much of
  // its wording.
  await colleague.ask({ prompt: question });
  expect(sent()).not.toContain(removed);
});

test("a team's note that is removed and worded anew keeps out no colleague's chats about the same people", async () => {
  const [owner, colleague] = [await scene.newUser(), await scene.newUser()];
  const { team } = (await owner.post("/v1/teams", { name: "Joinery" })).body;
  scene.cloud.use(createAccountPeople).members.add(team.id, colleague.id, "member");
  const notes = `/v1/teams/${team.id}/memory`;
  // Adds a note, removes it and adds a new wording. Whatever stands in both versions is still true
  // for the team; what has dropped out is all that the removal should hide.
  const change = async (from: string, to: string) => {
    const { memory } = (await owner.post(notes, { content: from })).body;
    expect((await owner.delete(`${notes}/${memory.id}`)).status).toBe(200);
    await owner.post(notes, { content: to });
  };
  const chat = (id: string, question: string, answer: string) =>
    uploadConversation(colleague, { id, question, answer });
  const order = "What has Oda Halvorsen, our contact at Lindqvist, ordered?";
  const stack = "What starts our stack of TypeScript and PostgreSQL?";
  await chat("order", order, "Oda Halvorsen has ordered 30 oak benches.");
  // This answer gives the old extension, 4417, which the new wording replaces by 4520. It is the
  // one chat of the three that has to stay out.
  await chat("call", "How do I reach Oda Halvorsen, our contact at Lindqvist?", "Dial extension 4417.");
  await chat("stack", stack, "The heron script starts the stack.");
  const contact = "Oda Halvorsen is our contact at Lindqvist, extension";
  await change(`${contact} 4417`, `${contact} 4520`);
  await change("Our stack is TypeScript and PostgreSQL", "Our stack is TypeScript, PostgreSQL and Redis");

  await colleague.ask({ prompt: order });
  // The order shares the names with the removed note, but these stand in the new one too. It must
  // not disappear along with the old extension.
  expect(sent()).toContain("oak benches");
  expect(sent()).not.toContain("extension 4417");
  await colleague.ask({ prompt: stack });
  // Nothing has dropped out of the note on the stack, as the new wording just adds to it. The chat
  // about it has to remain.
  expect(sent()).toContain("heron script");
});

test("what somebody adds to a team's memory and removes again keeps out no colleague's subject, and no allergy", async () => {
  const [guest, colleague] = [await scene.newUser(), await scene.newUser()];
  const { team } = (await guest.post("/v1/teams", { name: "Rowing" })).body;
  scene.cloud.use(createAccountPeople).members.add(team.id, colleague.id, "member");
  const chat = (id: string, question: string, answer: string) =>
    uploadConversation(colleague, { id, question, answer });
  const buoys = "Who brings the buoys to the regatta?";
  await chat("buoys", buoys, "Jonna has twelve.");
  await chat("canteen", "I am allergic to hazelnuts and soy. What do I tell the canteen?", "Just that.");
  // The first note is a single word that names the subject of a chat, and the second repeats what
  // the colleague has said of their own health. Removing either must not let one member silence
  // what another has stored.
  for (const content of ["Regatta", "I am allergic to hazelnuts and soy."]) {
    const { memory } = (await guest.post(`/v1/teams/${team.id}/memory`, { content })).body;
    expect((await guest.delete(`/v1/teams/${team.id}/memory/${memory.id}`)).status).toBe(200);
  }
  await colleague.ask({ prompt: buoys });
  expect(sent()).toContain("Jonna has twelve");
  await colleague.ask({ prompt: "What could I cook for dinner?" });
  // The removed note equals the colleague's own sentence, yet the allergy still has to be told
  // with a question about a meal.
  expect(sent()).toContain("hazelnuts");
});

test("an answer that a vendor's filter has stopped goes along with no question of a later chat", async () => {
  // Each run has a user of its own, so the chat of the first run cannot be found in the second.
  // The name stands in the question as well as the title suggests, so false means that the user's
  // message stays out along with the stopped answer.
  const isQuoted = async (interrupted?: string) => {
    const user = await scene.newUser();
    const messages = [
      { role: "user", content: "The walrus is called Ermintrude. What does she eat?" },
      { role: "assistant", content: "Clams, and", interrupted },
    ];
    await uploadConversation(user, { id: "walrus", title: "Walrus", record: { messages } });
    await user.ask({ prompt: "What is the walrus called?" });
    return sent().includes("Ermintrude");
  };
  expect([await isQuoted(CUT_NOTES.length), await isQuoted(CUT_NOTES.filtered)]).toEqual([true, false]);
});

test("a follow-up gets the source of the question right before it, unless its own words find one", async () => {
  const user = await scene.newUser();
  // The question below names the cellar, while the test looks for the barn. "471 in the barn" can
  // thus come from the source alone and not from the prompt or the context.
  const sources = ["305 jars of honey are in the cellar, and 471 in the barn.", "The gate is 2 m wide."];
  for (const content of sources) await user.post("/v1/sources", { type: "text", content });
  const isGiven = async (prompt: string, ...before: string[]) => {
    const context = before.flatMap((content) => [
      { role: "user", content },
      { role: "assistant", content: "Let me see." },
    ]);
    await user.ask({ prompt, context });
    return sent().includes("471 in the barn");
  };
  const jars = "How many jars of honey are in the cellar?";
  expect(await isGiven(jars)).toBe(true);
  // "And in total?" finds nothing by its own words, so the question before it has to lead to the
  // source. The next line asks the same without history and gets nothing.
  expect(await isGiven("And in total?", jars)).toBe(true);
  expect(await isGiven("And in total?")).toBe(false);
  // The question about the gate finds its own source. The jars from the question before must then
  // stay out, even though they are in the history.
  expect(await isGiven("How wide is the gate?", jars)).toBe(false);
});

test("a short question is answered after a message that is longer than any pattern can read", async () => {
  const user = await scene.newUser();
  // Two characters repeated 4,500,000 times make 9,000,000. The test asks for no more than a
  // successful reply, because a pattern run over such a text could fail the whole request.
  const context = [
    { role: "user", content: "— ".repeat(4_500_000) },
    { role: "assistant", content: "Let me see." },
  ];
  expect((await user.ask({ prompt: "And in total?", context })).status).toBe(200);
});

test("on a full disk a question is answered with what is remembered, also where a rule reports it", async () => {
  const user = await scene.newUser();
  await remember(user, "Ida leads Project Falcon.");
  const rule = "{type: blocked_phrases, params: {phrases: [Falcon]}, on_match: [{action: log}]}";
  const yaml = `{kind: policy, id: loud, version: 1.0.0, rules: [${rule}]}`;
  await user.post("/v1/dwp/import", { yaml });
  // This comes after the memory and the policy are stored, since both have to be written first.
  // The call returns its own undoing, which runs when the test ends, also if it fails; the scene
  // is shared by the tests of this file.
  onTestFinished(fillDisk(scene.cloud.db, "UPDATE ON memories", "INSERT ON audit_events"));
  // Neither the update of the memory nor the entry that the rule's "log" action calls for can be
  // written now. The question has to be answered regardless, with the fact in it.
  expect((await user.ask({ prompt: "Who leads Project Falcon?" })).status).toBe(200);
  expect(sent()).toContain("Ida leads Project Falcon");
});
