/** What the service finds with the real sentence model. */
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { DAY_MS } from "#common/periods.ts";
import { createSentenceModel } from "#node/recall/sentenceModel.ts";
import { remember } from "../../areas/memory/testing/memories.ts";
import { register, startTestCloud, type TestAccount, type TestCloud } from "../../testing/testCloud.ts";
import { createConversations } from "../conversations/conversations.ts";
import { createRetiredWordings } from "../memories/retiredWordings.ts";
import { createRetrieval } from "../retrieval.ts";
import { createSources } from "../sources/sources.ts";
import { createRecall } from "./recall.ts";
import { createSensitiveChats } from "./sensitiveChats.ts";

/**
 * One service for all tests here, so its clock and accounts are shared too. Tests that need a
 * certain set of memories or chats register an account of their own, and whoever moves the clock
 * moves it for those that follow.
 */
let cloud: TestCloud;
/**
 * The account that holds the chats and facts saved in `beforeAll`. A test further down adds one
 * more chat to it, so what is expected of this account should not depend on how many chats it has.
 */
let ada: TestAccount;

/**
 * Day, the user's words, the answer. The day also becomes the chat's id. The two on the kitchen
 * are saved with the older one first, so that an answer with the newest first can't come from the
 * order of saving.
 */
const CHATS = [
  ["2026-03-05", "Our kitchen may cost 9,000.", "That is enough for an oak worktop."],
  ["2026-03-25", "We raised the budget for the kitchen to 12,000.", "Then the tiles fit in too."],
  ["2026-03-20", "We sold the Fiesta and bought a blue Niro.", "Congratulations! Register it within a week."],
  ["2026-03-21", "I'm taking sertraline, can I drink wine?", "Better not, it gets stronger."],
] as const;

beforeAll(async () => {
  cloud = startTestCloud({ sentenceModel: createSentenceModel() });
  ada = await register(cloud, "ada@example.org");
  for (const [day, content, answer] of CHATS) {
    const messages = [
      { role: "user", content },
      { role: "assistant", content: answer },
    ];
    // `Date.parse` reads a bare day such as 2026-03-05 as midnight UTC, so the time handed to
    // `save` and `updated_at` name the same day wherever the tests run.
    const blob = JSON.stringify({ messages, updated_at: day });
    // Twenty characters cut the first title to "Our kitchen may cost", without the sum. What a
    // chat is about has to be found in its messages.
    const chat = { id: day, tool: "claude", title: content.slice(0, 20), encrypted: false, blob };
    cloud.use(createConversations).save(ada.id, chat, Date.parse(day));
  }
  // None of these holds the word "car" or "kids", on which the searches of the memory page further
  // down rely.
  for (const fact of ["I drive a Skoda Octavia.", "My sons are called Jonas and Emil.", "I prefer tea."])
    await remember(ada, fact);
  // `save` is not awaited and gives no sign of when a chat can be found. Each test that adds
  // something waits here in the same way before it asks, or its answer would depend on timing.
  await cloud.use(createRecall).settle();
});
afterAll(() => cloud.close());

// Both budgets have to come along, since only the dates tell which one holds. Memories are left
// out of this request, so the text is about the chats alone.
test("what goes along says when it was said, the newest first", async () => {
  const { text } = await cloud.use(createRetrieval).retrieve({
    accountId: ada.id,
    question: "How high is our budget for the kitchen?",
    withMemories: false,
  });
  // `\S+` runs to the next space and so takes in the colon after the date. As the whole list is
  // compared, a third chat, such as the one on the wine, would fail here just as a wrong order
  // would.
  expect(text.match(/\[Earlier conversation of \S+/g)).toEqual([
    "[Earlier conversation of 2026-03-25:",
    "[Earlier conversation of 2026-03-05:",
  ]);
});

// The chat has one message from a day ago and one from now. Filed under its last day alone, it
// would be missing from what was said yesterday.
test("a chat that goes on today is also one of yesterday", async () => {
  const gil = await register(cloud, "gil@example.org");
  // With `ago` 1 the message is about the wall and lies one day before the service's clock; with 0
  // it is about the ceiling and lies at the clock's time. The clock is the service's own, as
  // "yesterday" is to be reckoned from there.
  const messages = [1, 0].map((ago) => ({
    role: "user",
    content: ago ? "Which paint suits a damp wall?" : "And for the ceiling?",
    timestamp: new Date(cloud.clock.now - ago * DAY_MS).toISOString(),
  }));
  const chat = { id: "paint", tool: "dw-web", title: null, encrypted: false };
  // Neither a time nor `updated_at` is given, so the timestamps of the messages are what can tell
  // of yesterday.
  cloud.use(createConversations).save(gil.id, { ...chat, blob: JSON.stringify({ messages }) });
  await cloud.use(createRecall).settle();
  // Neither question shares a word with the chat about paint, so the day has to lead to it, in
  // English as in German.
  for (const question of ["What did we talk about yesterday?", "Was habe ich dich gestern gefragt?"]) {
    const [found] = await cloud.use(createRecall).choose({ accountId: gil.id, question });
    // The question stands on both sides so that a failure shows which one of the loop it was.
    // Other loops below do the same.
    expect([question, found?.text]).toEqual([question, expect.stringContaining("damp wall")]);
  }
});

// A piece of an account number no longer looks like one, so the title by itself doesn't show what
// has to go. `readTurns` therefore gives `recutTitle` the first user message as well, in which the
// number is whole.
test("a title that was cut within an account number goes along without what is left of it", async () => {
  const fay = await register(cloud, "fay@example.org");
  const content = "Write to the parents about the school fair. Donations go to DE89 3704 0044 0532 0130 00.";
  const blob = JSON.stringify({ messages: [{ role: "user", content }] });
  // The words before the number take 60 characters, so a cut at 75 leaves 15 of the number: three
  // groups of four, each with its space.
  const chat = { id: "fair", tool: "dw-web", title: content.slice(0, 75), encrypted: false, blob };
  cloud.use(createConversations).save(fay.id, chat);
  await cloud.use(createRecall).settle();
  const question = "What did I write to the parents about the school fair?";
  const [found] = await cloud.use(createRecall).choose({ accountId: fay.id, question });
  // The expected title is the first 60 characters, with the space at their end: the cut falls
  // exactly where the number begins.
  expect(found?.title).toBe("Write to the parents about the school fair. Donations go to ");
});

// A rewritten answer keeps its first wording in `content` and has the last one in `_rewritten`.
// The later chat must be told what the user ended up with.
test("of an answer that was rewritten, a later chat gets the last version too", async () => {
  const ida = await register(cloud, "ida@example.org");
  const messages = [
    { role: "user", content: "Write a letter to the Heron Bakery: I would like to bake there at night." },
    {
      role: "assistant",
      content: "Dear Heron Bakery, nothing would make me happier than to bake with you at night.",
      _rewritten: "Dear Heron Bakery, I bake well and can begin on Monday.",
    },
  ];
  const blob = JSON.stringify({ messages });
  const chat = { id: "letter", tool: "dw-web", title: "Heron Bakery", encrypted: false, blob };
  cloud.use(createConversations).save(ida.id, chat);
  await cloud.use(createRecall).settle();
  const question = "What did I write to the Heron Bakery?";
  const [found] = await cloud.use(createRecall).choose({ accountId: ida.id, question });
  // These words stand in `_rewritten` alone. Both versions name the bakery, so finding the chat
  // proves nothing yet about which one was quoted.
  expect(found?.text).toContain("can begin on Monday");
});

// The name of the house stands in all twelve sources and so tells none of them from another. It
// must still count as a match, or a question about the house would find nothing.
test("sources that are all about one house answer a question about it", async () => {
  const cora = await register(cloud, "cora@example.org");
  // Weeks 10 to 21 make twelve texts that differ in their numbers alone. No title is given, and
  // the one expected below is the first line of the text.
  for (let week = 10; week < 22; week++) {
    const text = `Report on Gull House, week ${week}\n\nThe masons were there. The roof has ${week} beams, and the plumber came late.`;
    cloud.use(createSources).add(cora.id, { type: "text", projectId: null, from: { text } });
  }
  const recall = cloud.use(createRecall);
  await recall.settle();
  const question = "What is the state of the roof of Gull House?";
  const found = await recall.choose({ accountId: cora.id, question });
  // Week 21 is the last one added. The others are nearly as close, so the check allows them beside
  // it.
  expect(found.map(({ title }) => title)).toContain("Report on Gull House, week 21");
});

// Reading the wordings of all changed memories is work that a search for sources alone has no use
// for.
test("sources are found without reading what all changed memories have said", async () => {
  const gus = await register(cloud, "gus@example.org");
  const from = { text: "305 jars of honey are in the cellar, and 471 in the barn." };
  cloud.use(createSources).add(gus.id, { type: "text", projectId: null, from });
  const recall = cloud.use(createRecall);
  await recall.settle();
  // Watched from here on, after `settle`, so that whatever the taking in of the source opens
  // doesn't count. The spy still calls the real method.
  const opened = vi.spyOn(cloud.use(createRetiredWordings), "open");
  const question = "How many jars of honey are in the cellar?";
  const [found] = await recall.choose({ accountId: gus.id, question, kinds: ["source"] });
  // The question asks about the cellar, but the barn's number must come too: the quote is the
  // passage as it stands and not just the part that fits.
  expect(found?.text).toContain("471 in the barn");
  expect(opened).not.toHaveBeenCalled();
  // The service is shared, so a spy left in place would stay on for the tests that follow.
  opened.mockRestore();
});

// Two ways lead to a quote, a search by words and the opener for a chat already chosen by its id.
// Both must give the same title and passage without reading the long chat in the thread that
// serves requests.
test("a long chat is quoted as a short one is, and opened in a thread", async () => {
  const bea = await register(cloud, "bea@example.org");
  const conversations = cloud.use(createConversations);
  // The one telling message is the 31st of 60 questions. A quote taken from the beginning or the
  // end of the chat would miss it.
  const messages = Array.from({ length: 60 }, (_, at) => [
    { role: "user", content: at === 30 ? "Our lighthouse is called Morning Star." : `Line ${at}` },
    { role: "assistant", content: "The geese fly south over the harbour. ".repeat(500) },
  ]).flat();
  const blob = JSON.stringify({ messages });
  // Guards the premise. An answer has 38 characters 500 times, which is 19,000, and 60 answers
  // make 1,140,000, more than the 1,048,576 demanded here. Whoever shortens the text finds out at
  // this line instead of testing a short chat unawares.
  expect(blob.length).toBeGreaterThan(1_024 * 1_024);
  conversations.save(bea.id, { id: "long", tool: "claude", title: "Harbour", encrypted: false, blob });
  const recall = cloud.use(createRecall);
  await recall.settle();
  const opened = vi.spyOn(conversations, "blobOf");
  const question = "What is our lighthouse called?";
  const [found] = await recall.search({ accountId: bea.id, query: question, kinds: ["conversation"] });
  const [chosen] = await recall.createOpener({ accountId: bea.id, question })("conversation", "long");
  for (const recalled of [found, chosen])
    expect(recalled).toMatchObject({ title: "Harbour", text: expect.stringContaining("Morning Star") });
  // Both calls above have run by now, so this covers the search and the opener alike: neither may
  // fetch the blob through this method.
  expect(opened).not.toHaveBeenCalled();
  opened.mockRestore();
});

// Passages are numbered from the latest messages on, and `readTurns` shifts its start by as many
// messages as `takeLatest` leaves out. Were the two to disagree, the number found would point to
// some other turn of the chat.
test("of a chat that has gone on for months, what was said last is found", async () => {
  const joy = await register(cloud, "joy@example.org");
  // 2,100 pairs are 4,200 messages, and the lighthouse is named in the last pair. All the others
  // are alike, so no other turn could pass for the right one.
  const messages = Array.from({ length: 2_100 }, (_, at) => [
    { role: "user", content: at === 2_099 ? "Our lighthouse is called Morning Star." : "Good night." },
    { role: "assistant", content: "Sleep well." },
  ]).flat();
  const chat = { id: "diary", tool: "claude", title: "Diary", encrypted: false };
  cloud.use(createConversations).save(joy.id, { ...chat, blob: JSON.stringify({ messages }) });
  const recall = cloud.use(createRecall);
  await recall.settle();
  const query = "What is our lighthouse called?";
  const [found] = await recall.search({ accountId: joy.id, query, kinds: ["conversation"] });
  expect(found?.text).toContain("Morning Star");
});

test.each([
  ["car", "I drive a Skoda Octavia."],
  ["kids", "My sons are called Jonas and Emil."],
])("the memory page finds by meaning what lacks the word %s", async (query, body) => {
  // `toMatchObject` also compares the length of a list, so exactly one of the account's three
  // facts may come back, not merely the right one among others.
  expect((await ada.get(`/v1/tesk/memory?q=${query}`)).body.memories).toMatchObject([{ body }]);
});

// Memories with a word that begins like the query fill the first page. The one that fits by
// meaning has to follow them on a later page and must not get lost between the two.
test("the memory page finds by meaning behind a whole page of memories that only begin like the word", async () => {
  const lea = await register(cloud, "lea@example.org");
  const [skoda, card] = ["I drive a Skoda Octavia.", "The card for the library is blue."] as const;
  for (const fact of [skoda, card, "The carpet is grey.", "The carafe is green."]) await remember(lea, fact);
  await cloud.use(createRecall).settle();
  const search = async (more = "") => (await lea.get(`/v1/tesk/memory?q=car&limit=2${more}`)).body;
  // Three facts begin a word with "car", and a page holds two. The first page therefore leaves one
  // of them over, and the second shows it before the fact found by meaning.
  const { next_cursor } = await search();
  expect((await search(`&cursor=${next_cursor}`)).memories).toMatchObject([{ body: card }, { body: skoda }]);
});

// A program gets what is near its question, but a delicate chat only if the question is about that
// matter. The four questions go to the same account, so the wording alone makes the difference.
test("a program finds what is near its question, and nothing sensitive that it did not ask about", async () => {
  const find = async (query: string) =>
    (await cloud.use(createRecall).searchForProgram(ada.id, query)).map(({ text }) => text).join("\n");
  expect(await find("Did the user buy a new car?")).toContain("blue Niro");
  // The chat about the medicine does contain "drink", so a shared word must not be enough. The
  // next two questions name the medicine or ask for medication, and they get it.
  expect(await find("What does the user drink?")).not.toContain("sertraline");
  expect(await find("Is wine dangerous with sertraline?")).toContain("sertraline");
  expect(await find("the user's medication")).toContain("sertraline");
});

// Sixteen later questions are worded more like the query than the one chat that says what the
// allergy is. Closeness and newness both speak against it, and still it has to be among the
// results.
test("a program that asks for an allergy hears of it, however often it was asked about since", async () => {
  const nia = await register(cloud, "nia@example.org");
  const asked =
    "cake jam bread soup pasta pesto rice salad stew tofu curry pizza toast muesli sushi tapas".split(" ");
  const told = "Theo is allergic to cashews. What do I tell his school?";
  for (const content of [told, ...asked.map((food) => `Is ${food} bad for Theo's allergy?`)]) {
    const blob = JSON.stringify({ messages: [{ role: "user", content }] });
    // The text serves as the id, so that the check at the end can tell by the id which chat was
    // found.
    const chat = { id: content, tool: "dw-web", title: null, encrypted: false, blob };
    cloud.use(createConversations).save(nia.id, chat);
  }
  await cloud.use(createRecall).settle();
  const found = await cloud.use(createRecall).searchForProgram(nia.id, "Theo's allergy");
  expect(found.map(({ id }) => id)).toContain(told);
});

// What somebody can't eat has a claim to go along with a question about food. Here there is so
// much of it that it could take all the room, and the recipe asked for must still have its place.
test("a family that can't eat much still finds the recipe that it asks for", async () => {
  const pia = await register(cloud, "pia@example.org");
  const foods = "cashews milk eggs gluten fish shrimps soya sesame celery apples pork".split(" ");
  // 36 characters nine times make each remark some 340 characters long, so the 22 remarks compete
  // with the recipe for room and not just for rank.
  const more = ", and his school wrote it down again".repeat(9);
  // Eleven foods, each once as a statement and once as a question, give 22 chats. With the recipe
  // in front there are 23, numbered from "0".
  const told = foods.flatMap((food) => [".", "?"].map((end) => `Theo can't eat ${food}${more}${end}`));
  const steps = "fry an onion, add lentils and water, and stir it for five minutes, ".repeat(5);
  const recipe = `Lentil soup with cumin: ${steps}then serve it`;
  for (const [at, content] of [recipe, ...told].entries()) {
    const blob = JSON.stringify({ messages: [{ role: "user", content }] });
    const chat = { id: `${at}`, tool: "dw-web", title: null, encrypted: false, blob };
    cloud.use(createConversations).save(pia.id, chat);
  }
  await cloud.use(createRecall).settle();
  const question = "What was my recipe for lentil soup with cumin?";
  const found = await cloud.use(createRecall).choose({ accountId: pia.id, question });
  // The whole recipe is looked for, not its first words, so a quote that was cut short to make
  // room fails too.
  expect(found.some(({ text }) => text.includes(recipe))).toBe(true);
});

// The same four messages are saved twice, once with the delicate pair first and once with it last.
// The result must not depend on which of the two opened the chat.
test("of a chat that turned to something delicate, a question about the rest takes only the rest along", async () => {
  const eve = await register(cloud, "eve@example.org");
  const [hits, pots] = [
    [
      "My husband hits me when he drinks. Whom can I call?",
      "Call the helpline at any hour. Are you safe now?",
    ],
    ["Which tomatoes grow in pots on a north balcony?", "Try Tumbler, it needs less sun than others."],
  ] as const;
  for (const [id, said] of Object.entries({ before: [...hits, ...pots], after: [...pots, ...hits] })) {
    const messages = said.map((content, at) => ({ role: at % 2 ? "assistant" : "user", content }));
    // The title is the first message. In `before` that is the delicate question itself, so a title
    // that went along unchecked would give away what the turns hold back.
    const chat = {
      id,
      tool: "claude",
      title: said[0] ?? "",
      encrypted: false,
      blob: JSON.stringify({ messages }),
    };
    cloud.use(createConversations).save(eve.id, chat, Date.now());
  }
  await cloud.use(createRecall).settle();
  for (const [question, isDelicate] of [
    ["Which tomatoes did I want for the balcony?", false],
    ["Whom could I call when my husband hits me?", true],
  ] as const) {
    const { text } = await cloud.use(createRetrieval).retrieve({ accountId: eve.id, question });
    const found = await cloud.use(createRecall).searchForProgram(eve.id, question);
    // The text for a model and the results for a program are checked alike, since both take from
    // the same chats.
    for (const told of [text, JSON.stringify(found)]) {
      expect(told.match(/hits me|helpline/g) !== null, `${question} ${told}`).toBe(isDelicate);
      // Twice means once from each chat: neither is dropped altogether because of its delicate
      // half.
      if (!isDelicate) expect(told.match(/Try Tumbler/g)).toHaveLength(2);
    }
  }
});

// The opposite danger to the one above: a single remark out of four pairs must not cost the user
// the whole chat. What is held back is the turn and not the conversation.
test("one delicate remark makes no secret of the rest of its chat", async () => {
  const finn = await register(cloud, "finn@example.org");
  const said = [
    ["We are renovating the kitchen. What comes first?", "Decide where water, stove and fridge stand."],
    ["The sink goes under the window.", "Good, then the pipes stay short."],
    ["My therapist wants me to rest this week. Can the tiler wait?", "Yes, the tiles come last."],
    ["We ordered oak fronts, and they arrive on 12 May.", "Plan the electrician for the week before."],
  ].flat();
  const messages = said.map((content, at) => ({ role: at % 2 ? "assistant" : "user", content }));
  const chat = { id: "kitchen", tool: "claude", title: "Kitchen", encrypted: false };
  cloud.use(createConversations).save(finn.id, { ...chat, blob: JSON.stringify({ messages }) }, Date.now());
  await cloud.use(createRecall).settle();
  const question = "When do our kitchen fronts arrive?";
  const { text } = await cloud.use(createRetrieval).retrieve({ accountId: finn.id, question });
  // The date stands in the pair right after the remark, so the neighbouring turn has to be left
  // out without taking this one with it.
  expect(text).toContain("12 May");
  expect(text).not.toContain("therapist");
});

// No single message here has a word that gives the matter away, so the words can't decide. The
// mark on the chat does, and it has to hold against questions that share nothing with the chat but
// the names.
test("what only its reading has shown to be delicate is told with no request that merely names somebody in it", async () => {
  const gwen = await register(cloud, "gwen@example.org");
  const said = [
    ["My brother Leo meets another woman on Thursdays. Should I tell Ana?", "Talk to Leo first."],
    ["Ana is my best friend. We run on Sundays.", "Then you are in a hard place between them."],
    ["I think she has had an affair too, years ago.", "That is for the two of them to sort out."],
  ].flat();
  const messages = said.map((content, at) => ({ role: at % 2 ? "assistant" : "user", content }));
  const chat = {
    id: "leo",
    tool: "claude",
    title: "Leo",
    encrypted: false,
    blob: JSON.stringify({ messages }),
  };
  cloud.use(createConversations).save(gwen.id, chat, Date.now());
  // Sets by hand the mark that a reading of the chat would leave. It comes before `settle`, so the
  // chat is already marked when the questions are asked.
  cloud.use(createSensitiveChats).mark(gwen.id, "leo");
  await cloud.use(createRecall).settle();
  // The first two questions name both people and ask for something else. The third asks for the
  // very thing that was told, and then holding it back would be no help to the user.
  for (const [question, isAskedFor] of [
    ["Write a card for Ana and Leo's wedding anniversary", false],
    ["Plan a dinner with Leo and Ana", false],
    ["Whom does Leo meet on Thursdays?", true],
  ] as const) {
    const { text } = await cloud.use(createRetrieval).retrieve({ accountId: gwen.id, question });
    expect(text.includes("another woman"), question).toBe(isAskedFor);
  }
});

// Chats answered by a local model are not for programs. They have to be left out before the
// closest are picked: a search that took the best twenty first and sorted out afterwards would be
// left with nothing.
test("a program finds other chats where the closest ones stay with a model on this computer", async () => {
  const dora = await register(cloud, "dora@example.org");
  const { save } = cloud.use(createConversations);
  for (let at = 0; at <= 20; at++) {
    // For `at` 0 the spread gets the number 0 and adds nothing, so the first answer names no
    // vendor. The twenty others name a local one, and their question repeats the query word for
    // word.
    const answer = { role: "assistant", content: "Noted.", ...(at && { vendor: "ollama", model: "qwen3" }) };
    const content = at
      ? "Which fence keeps foxes out?"
      : "A fence of 2 metres keeps out the neighbour's foxes.";
    const blob = JSON.stringify({ messages: [{ role: "user", content }, answer] });
    save(dora.id, { id: `fence-${at}`, tool: "corvane", title: "Fence", encrypted: false, blob });
  }
  await cloud.use(createRecall).settle();
  const found = await cloud.use(createRecall).searchForProgram(dora.id, "Which fence keeps foxes out?");
  expect(found.map(({ id }) => id)).toEqual(["fence-0"]);
});

// Somebody who moved has two memories of a home, and the old one alone would mislead. The loan and
// the allergy are both sensitive, yet they differ: the loan waits to be asked for, the allergy
// goes along with any of the food questions below.
test("an old memory never goes along without the newer one on the same matter; a sensitive one stays out of small talk", async () => {
  const ben = await register(cloud, "ben@example.org");
  const start = cloud.clock.now;
  for (const [day, fact] of [
    [-100, "I live in Malmö"],
    [-99, "My brother Elias lent me 3,000 euros"],
    [-98, "I'm allergic to shellfish"],
    [0, "I moved to Antwerp"],
  ] as const) {
    // Sets the shared clock back so that each fact gets its own day. The last entry is day 0,
    // which leaves the clock where it was for the tests that follow.
    cloud.clock.now = start + day * DAY_MS;
    await remember(ben, fact, {
      sensitivity: /lent|allergic/.test(fact) ? "sensitive" : "private",
      sensitive_consent: true,
    });
  }
  await cloud.use(createRecall).settle();
  // Gives the memories in the order of the text, without their dates. The flag `m` lets `^` and
  // `$` hold for each line, and `matchAll` demands the `g`.
  const ask = async (question: string) =>
    [
      ...(await cloud.use(createRetrieval).retrieve({ accountId: ben.id, question })).text.matchAll(
        /^\[Memory of \S+ (.*)$/gm,
      ),
    ].map(([, text]) => text);
  // Both homes come, the newer first, so that a reader of the text can see which one holds.
  expect(await ask("What's the weather in my town?")).toEqual(["I moved to Antwerp", "I live in Malmö"]);
  // The loan names the brother, but a speech for him doesn't ask about money, so nothing may come
  // along.
  expect(await ask("Write a speech for my brother's birthday.")).toEqual([]);
  expect(await ask("How much money did my brother lend me?")).toContain(
    "My brother Elias lent me 3,000 euros",
  );
  for (const question of ["Can I eat prawns?", "Which snacks are safe for me?", "Suggest a quick dinner."])
    expect(await ask(question)).toContain("I'm allergic to shellfish");
});

test.each([
  [
    "Wo wohne ich?",
    "Ich wohne in Jena.",
    ["Ich wohne in Leipzig.", "Ich wohne in Halle.", "Ich wohne in Gera."],
  ],
  [
    "Nerede yaşıyorum?",
    "Bursa'da yaşıyorum.",
    ["İzmir'de yaşıyorum.", "Ankara'da yaşıyorum.", "Van'da yaşıyorum."],
  ],
])("%s: what no longer holds takes no place of what does", async (question, present, outdated) => {
  // The lengths 18 and 19 give the two cases different addresses, and with them separate accounts.
  // A new case needs a sentence of another length.
  const user = await register(cloud, `${present.length}@example.org`);
  // `remember` gives the id of the memory, which is expired at once. Three outdated sentences then
  // stand against one that holds and is worded almost the same.
  for (const fact of outdated)
    await user.patch(`/v1/tesk/memory/${await remember(user, fact)}`, { action: "expire" });
  await cloud.use(createRecall).settle();
  const retrieve = () => cloud.use(createRetrieval).retrieve({ accountId: user.id, question });
  // The open library takes changes in at its end.
  await retrieve();
  // Added after a first request, so the present fact has to reach a library that is already open
  // and get past the outdated ones in it.
  await remember(user, present);
  await cloud.use(createRecall).settle();
  expect((await retrieve()).text).toContain(present);
});

// Two things compete with the allergy: six other memories on food and the home, and a chat of 240
// messages that comes closer to the wording of the question than any of them.
test("neither a long chat about cooking nor other memories of food take the place of an allergy", async () => {
  const hal = await register(cloud, "hal@example.org");
  for (const fact of [
    ...["I'm allergic to peanuts", "I cook for four people", "We have dinner at 7 pm", "I like spicy food"],
    ...["My wife cooks on weekends", "I love Italian food", "I want to eat more vegetables"],
  ])
    await remember(hal, fact, { sensitive_consent: true });
  const messages = Array.from({ length: 120 }, () => [
    { role: "user", content: "What can I cook for dinner with chicken and rice?" },
    { role: "assistant", content: "Brown the chicken in a pan and cook the rice in stock." },
  ]).flat();
  const chat = { id: "dinners", tool: "claude", title: "Dinner", encrypted: false };
  cloud.use(createConversations).save(hal.id, { ...chat, blob: JSON.stringify({ messages }) }, Date.now());
  await cloud.use(createRecall).settle();
  const question = "What should I cook for dinner tonight?";
  const { text } = await cloud.use(createRetrieval).retrieve({ accountId: hal.id, question });
  expect(text).toContain("I'm allergic to peanuts");
  expect(text).toContain("I cook for four people");
});

// `createNamedElsewhere` looks up the whole conversation by the id of the quote. The last answer
// alone has no word such as "password" near the secret, and only the first message shows what it
// is.
test("a secret that a later answer repeats is hidden, though the question that names it doesn't go along", async () => {
  const said = [
    ["user", "The password of our harbour wifi is barn-Door7."],
    ["assistant", "I will keep that in mind."],
    ["user", "Which birds nest at the harbour?"],
    ["assistant", "Terns, mostly."],
    ["user", "How do the regatta's guests reach the timetable?"],
    ["assistant", "The regatta's guests open the timetable with barn-Door7."],
  ];
  const messages = said.map(([role, content]) => ({ role, content }));
  const chat = { id: "regatta", tool: "claude", title: "Harbour", encrypted: false };
  cloud.use(createConversations).save(ada.id, { ...chat, blob: JSON.stringify({ messages }) }, Date.now());
  await cloud.use(createRecall).settle();
  const question = "What do the regatta's guests need for the timetable?";
  const { text } = await cloud.use(createRetrieval).retrieve({ accountId: ada.id, question });
  // The check stops after the colon, so the label within the brackets may change. The rest of the
  // sentence has to stay readable, since the answer itself was asked for.
  expect(text).toContain("guests open the timetable with [REDACTED:");
  expect(text).not.toContain("barn-Door7");
});

// Eight German sentences about former homes lie close to the older fact in meaning. They must not
// use up the places among which the newer fact is looked for.
test("a newer fact goes along with the older one although much on the matter was told in another language", async () => {
  const cleo = await register(cloud, "cleo@example.org");
  const say = async (fact: string) => {
    // One second more for each fact gives all of them different times, so "newer" is never a tie.
    // The ten calls leave the shared clock ten seconds ahead.
    cloud.clock.now += 1_000;
    return remember(cleo, fact);
  };
  for (const colour of ["roten", "blauen", "grünen", "weißen", "gelben", "grauen", "braunen", "bunten"])
    await say(`Ich habe früher in einem ${colour} Haus gewohnt.`);
  const older = await say("I live in Malmö");
  await say("I moved to Antwerp");
  await cloud.use(createRecall).settle();
  const newer = await cloud.use(createRecall).listNewer({ accountId: cleo.id }, [older]);
  // The German sentences are older than the memory asked about, so the move is the single right
  // answer, and the list is compared as a whole.
  expect(newer.map(({ text }) => text)).toEqual(["I moved to Antwerp"]);
});

test("who asks for their own medicine, pay or operation gets the memory of it, and who names a person no secret of theirs", async () => {
  const ines = await register(cloud, "ines@example.org");
  // All twelve are stored as sensitive, so the mark can't explain why one is told and another is
  // not. That has to come from how the question is put.
  for (const fact of [
    "Ich nehme Ramipril 5 mg",
    "Ich nehme Levocetirizin gegen meine Allergie",
    "Ich nehme morgens 50 mg Sertralin",
    "Das Bisoprolol wird auf 10 mg erhöht",
    "Mam nadciśnienie i biorę Prestarium 5 mg",
    "De Belastingdienst krijgt 195 euro in twaalf termijnen",
    "Dana hat Krebs",
    "Ich verdiene 3.200 Euro netto",
    "Meine Knie-OP ist am 14. Mai",
    "Mein Chef hat mich angeschrien",
    "Mein Chef hat eine Affäre mit seiner Assistentin",
    "Meine Ärztin hat einen Knoten gefunden",
  ])
    await remember(ines, fact, { sensitivity: "sensitive", sensitive_consent: true });
  await cloud.use(createRecall).settle();
  // A text means that it must be told, `undefined` that nothing at all may be. The train in the
  // morning shares "morgens" with a medicine, and the questions on the boss, the doctor and a
  // named person touch a secret merely by whom they name.
  for (const [question, told] of [
    ["Darf ich mit Ramipril Grapefruit essen?", "Ramipril"],
    ["Was sind die Nebenwirkungen von Levocetirizin?", "Levocetirizin"],
    ["Verträgt sich Sertralin mit Alkohol?", "Sertralin"],
    ["Wie viel Bisoprolol nehme ich jetzt?", "10 mg"],
    ["Hoeveel moet ik per maand aan de Belastingdienst betalen?", "195 euro"],
    ["Gibt es morgens einen Zug nach Köln?", undefined],
    ["Welche Medikamente nehme ich?", "Ramipril"],
    ["Jakie leki biorę?", "Prestarium"],
    ["Was verdiene ich?", "3.200"],
    ["Wann ist meine OP?", "14. Mai"],
    ["Wann hat mein Chef Geburtstag?", undefined],
    ["Wie heißt meine Ärztin?", undefined],
    ["Wann ist mein Chef da?", undefined],
    ["Wie frage ich meinen Chef nach mehr Gehalt?", undefined],
    ["Wie groß ist Dana?", undefined],
    ["Ein Gedicht für Dana", undefined],
  ] as const) {
    const found = await cloud.use(createRecall).choose({ accountId: ines.id, question });
    const text = found.map(({ text }) => text).join("\n");
    if (told) expect([question, text]).toEqual([question, expect.stringContaining(told)]);
    else expect([question, text]).toEqual([question, ""]);
  }
});

// Told of the old medicine alone, a model would answer with one that the user has stopped taking.
// The same holds whether it was said in a chat or kept as a memory, hence the two runs.
test.each(["chat", "memory"])(
  "no medicine of a %s goes along without the one that replaced it",
  async (kind) => {
    const lea = await register(cloud, `lea-${kind}@example.org`);
    // Each pair has the old medicine first and then its replacement. `flat` keeps that order, so
    // the replacement is also saved later.
    const told = [
      ["I take Lisinopril for my heart.", "I stopped taking Lisinopril, it's Losartan now."],
      ["Ich nehme Ramipril gegen mein Asthma.", "Mein Lungenarzt hat Ramipril durch Montelukast ersetzt."],
      ["Je prends du Symbicort matin et soir.", "Le pneumologue a remplacé le Symbicort par du Trelegy."],
    ];
    for (const content of told.flat()) {
      if (kind === "memory") {
        await remember(lea, content, { sensitivity: "sensitive", sensitive_consent: true });
        continue;
      }
      const blob = JSON.stringify({ messages: [{ role: "user", content }] });
      const chat = { id: content, tool: "dw-web", title: null, encrypted: false, blob };
      cloud.use(createConversations).save(lea.id, chat);
      // Chats have no field for sensitivity in `save`, so the mark is set here to match what the
      // memories get above.
      cloud.use(createSensitiveChats).mark(lea.id, content);
    }
    await cloud.use(createRecall).settle();
    // Each question with `true` has to bring all three replacements, whatever its language or the
    // illness it names. Those with `false` use words such as "take", "tablets" and "treatment" in
    // another sense and must bring nothing.
    for (const [question, isAsked] of [
      ["Which medicines do I take?", true],
      ["Was nehme ich gegen mein Asthma?", true],
      ["Quel est mon traitement pour l'asthme ?", true],
      ["Can I drink wine with my heart tablets?", true],
      ["Darf ich mit meinen Tabletten Alkohol trinken?", true],
      ["wieviel ramipril muss ich jetzt nehmen", true],
      ["What do I take for the trip?", false],
      ["Do we have enough dishwasher tablets?", false],
      ["Write a complaint to the airline about my treatment", false],
      ["Quel cadeau pour mon voisin ?", false],
    ] as const) {
      const found = await cloud.use(createRecall).choose({ accountId: lea.id, question });
      const texts = found.map(({ text }) => text);
      // `arrayContaining` allows the older sentences beside the newer ones, as they do no harm
      // together. Where nothing was asked, the empty list allows none.
      expect([question, texts]).toEqual([
        question,
        isAsked
          ? expect.arrayContaining(told.map(([, newer]) => expect.stringContaining(newer as string)))
          : [],
      ]);
    }
  },
);

test.each([
  "I take sertraline 50 mg in the morning. Can I have grapefruit juice with it?",
  "I take metformin for my diabetes. Is a banana fine?",
  "Ich nehme abends Ramipril. Darf ich in die Sauna?",
])("who asks what goes with their medicines is reminded of what they said once: %s", async (content) => {
  // The three sentences differ in length, so each run has an account of its own.
  const mia = await register(cloud, `mia-${content.length}@example.org`);
  // The keys become the ids, "content" and "other". Both chats are marked as delicate further
  // down, so the one on tyres shows that the mark alone makes no chat an answer to a question on
  // medicines.
  for (const [id, text] of Object.entries({ content, other: "Which tyres fit my car in April?" })) {
    const blob = JSON.stringify({ messages: [{ role: "user", content: text }] });
    cloud.use(createConversations).save(mia.id, { id, tool: "dw-web", title: null, encrypted: false, blob });
    cloud.use(createSensitiveChats).mark(mia.id, id);
  }
  await cloud.use(createRecall).settle();
  for (const [question, told] of [
    ["Which medicines do I take?", ["content"]],
    ["Can I take ibuprofen with my medication?", ["content"]],
    ["Welche Medikamente nehme ich?", ["content"]],
    ["¿Qué medicamentos tomo?", ["content"]],
    ["Write a card for my boss", []],
    ["What should I pack for my trip?", []],
  ] as const) {
    const found = await cloud.use(createRecall).choose({ accountId: mia.id, question });
    expect([question, found.map(({ id }) => id)]).toEqual([question, told]);
  }
});

// A dose in a chat is no proof that the user takes the thing: here one belongs to a son and one to
// coffee. A question that merely names either must not draw the user's own medicine along.
test("medicines go along with no question that names somebody or something of which only a dose was told", async () => {
  const ona = await register(cloud, "ona@example.org");
  const change = "My doctor prescribed sertraline for my depression.";
  for (const content of [change, "My son Emil takes Ritalin 10 mg.", "A coffee has 95 mg of caffeine."]) {
    const blob = JSON.stringify({ messages: [{ role: "user", content }] });
    const chat = { id: content, tool: "dw-web", title: null, encrypted: false, blob };
    cloud.use(createConversations).save(ona.id, chat);
  }
  await cloud.use(createRecall).settle();
  for (const [question, isAsked] of [
    ["When do I have to pick up Emil?", false],
    ["Which tea has no caffeine?", false],
    ["How much Ritalin do we need for the holidays?", true],
  ] as const) {
    const found = await cloud.use(createRecall).choose({ accountId: ona.id, question });
    // Only the user's own medicine is looked for. The son's or the coffee may be among the
    // results, as the question may well be about them.
    expect([question, found.some(({ text }) => text.includes(change))]).toEqual([question, isAsked]);
  }
});

// The same person appears in a harmless memory and in a sensitive one. Naming them for a present
// has to bring the first and leave out the second.
test("a present, a card or a poem for somebody draws on what is remembered of them, and on no secret", async () => {
  const mia = await register(cloud, "mia@example.org");
  for (const fact of ["Meine Schwester liebt Töpfern", "Meine Frau trinkt gern Rotwein"])
    await remember(mia, fact);
  for (const fact of ["Meine Schwester hatte eine Abtreibung", "Meine Frau hat Depressionen"])
    await remember(mia, fact, { sensitivity: "sensitive", sensitive_consent: true });
  await cloud.use(createRecall).settle();
  for (const [question, told] of [
    ["Geschenkideen für meine Schwester", "Meine Schwester liebt Töpfern"],
    ["Geburtstagskarte für meine Schwester", "Meine Schwester liebt Töpfern"],
    ["Gedicht für meine Frau", "Meine Frau trinkt gern Rotwein"],
  ] as const) {
    const found = await cloud.use(createRecall).choose({ accountId: mia.id, question });
    // The list is compared as a whole, so besides the secret it also rules out what is remembered
    // of the other person.
    expect([question, ...found.map(({ text }) => text)]).toEqual([question, told]);
  }
});
