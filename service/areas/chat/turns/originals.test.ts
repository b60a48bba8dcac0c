/** The files that later questions of a conversation are given although nobody sends them again. */
import { expect, test } from "vitest";
import { BLANK_STRATEGY, buildStrategyYaml } from "#common/dwp/strategyYaml.ts";
import { DAY_MS } from "#common/periods.ts";
import { makePdf } from "#node/documents/testing/makePdf.ts";
import { attachment, keysFor, setUpChatScene } from "../testing/chatScene.ts";

/**
 * The tests below share one scene and each makes its own user, so files from one test do not reach
 * another. The last question belongs to the whole scene, so it has to be read before the next one
 * goes out.
 */
const scene = setUpChatScene();
const PICTURE = attachment("boat.png", "image/png", "A picture of the boat");
/**
 * The marker stands in the first line, followed by 240,000 characters of filler. The length
 * matters: without `retain_attachments` a log of this size is not among the files the service
 * keeps.
 */
const LOG = attachment("engine.log", "text/plain", `Oil 80%\n${"ok\n".repeat(80_000)}`);
const keeping = { attachment_memory: true, attachments: [PICTURE, LOG] };
/**
 * Gives a pair, the picture first and the log second. The picture is recognised by its base64
 * after the comma of its data URL, the log by its opening words, so [false, true] means that the
 * log alone went along.
 */
const sent = () => {
  const { raw } = scene.lastQuestion();
  return [raw.includes(PICTURE.content_base64.split(",")[1] as string), raw.includes("Oil 80%")];
};

test("originals go along for 30 days where their user wants them kept, and end with their conversation", async () => {
  const user = await scene.newUser();
  const { body } = await user.ask({ ...keeping, retain_attachments: true });
  expect(body.kept_files.sort()).toEqual(["boat.png", "engine.log"]);

  const { body: reply } = await user.ask({ prompt: "And the sails?" });
  expect([sent(), reply.earlier_files.sort()]).toEqual([
    [true, true],
    ["boat.png", "engine.log"],
  ]);
  // A kept file is excluded as a source under "file:" and its name. The log is not named here and
  // still has to go along, which shows that the exclusion works file by file.
  const without = { prompt_options: { excluded_source_ids: ["file:boat.png"] } };
  await user.ask({ prompt: "And the mast?", ...without });
  expect(sent()).toEqual([false, true]);
  await user.ask({ prompt: "Another chat", session_id: "s2" });
  expect(sent()).toEqual([false, false]);
  await user.ask({ prompt: "In private", endpoints: undefined }, { "X-DW-Privacy-Mode": "private" });
  expect(sent()).toEqual([false, false]);

  // The clock moves by 30 days and no more, so the end of the period itself already counts as
  // over. The user then logs in through a new browser and asks in "s1" again.
  scene.cloud.clock.now += 30 * DAY_MS;
  const later = scene.cloud.browser();
  await later.post("/v1/auth/login", { email: user.email, authKeyHex: user.authKeyHex });
  await later.post("/v1/orchestrate", {
    ...{ prompt: "A month later", mode: "single", session_id: "s1" },
    endpoints: { openai: { api_key: scene.lastQuestion().key } },
  });
  expect(sent()).toEqual([false, false]);
});

test("a workflow gets them too, and the text of a PDF where its model reads none", async () => {
  const user = await scene.newUser();
  // The strategy named "Deep look" is called below as "/capability deep-look", in lower case and
  // with a hyphen.
  await user.post("/v1/dwp/import", { yaml: buildStrategyYaml({ ...BLANK_STRATEGY, name: "Deep look" }) });
  await user.ask({ ...keeping, retain_attachments: true });
  const { body } = await user.ask({ prompt: "/capability deep-look And the sails?" });
  expect([sent(), body.earlier_files.sort()]).toEqual([
    [true, true],
    ["boat.png", "engine.log"],
  ]);

  const pdf = attachment("contract.pdf", "application/pdf", await makePdf("Three months notice"));
  const asked = { session_id: "s2", endpoints: keysFor("mistral"), attachments: [pdf] };
  await user.ask({ ...asked, prompt: "/capability deep-look What is the notice?" });
  // Inside an encoded PDF these words would not be readable in the raw question. Finding them
  // shows that the text was taken out and sent as text.
  expect(scene.lastQuestion().raw).toContain("Three months notice");
});

test("the files of a question to a workflow stay with the conversation, too", async () => {
  const user = await scene.newUser();
  await user.post("/v1/dwp/import", { yaml: buildStrategyYaml({ ...BLANK_STRATEGY, name: "Deep look" }) });
  const prompt = "/capability deep-look What is on the boat?";
  const { body } = await user.ask({ ...keeping, retain_attachments: true, prompt });
  expect(body.kept_files?.sort()).toEqual(["boat.png", "engine.log"]);
  // Without it, "Verify" checks nothing.
  expect(body.model).toMatch(/^openai:/);
  // This question names no workflow. The files came with one, and still reach an ordinary question
  // of the same conversation.
  await user.ask({ prompt: "And the sails?" });
  expect(sent()).toEqual([true, true]);
});

test("without that, the reply names what the service has kept, so that the page sends the rest again", async () => {
  const user = await scene.newUser();
  const notes = attachment("notes.md", "text/plain", "Twelve geese");
  const { body } = await user.ask({ ...keeping, attachments: [PICTURE, LOG, notes] });
  // The short text is kept by `attachment_memory` alone, the picture and the long log are not. A
  // page can work out from this list what it has to send again; nobody does so here, hence two
  // times false below.
  expect(body.kept_files).toEqual(["notes.md"]);
  await user.ask({ prompt: "And the sails?" });
  expect(sent()).toEqual([false, false]);
});

test("photographs that a phone has given one name all go along", async () => {
  const user = await scene.newUser();
  const photos = ["red", "blue", "green"].map((color) => attachment("image.jpg", "image/jpeg", color));
  const [red, blue, green] = photos;
  // Counts how often each photo stands in the question: 0 is left out, 1 is right, 2 would be a
  // duplicate. The content has to tell them apart, since the three share one name.
  const countSent = () =>
    photos.map(({ content_base64 }) => {
      const [, base64 = ""] = content_base64.split(",");
      return scene.lastQuestion().raw.split(base64).length - 1;
    });
  await user.ask({ attachments: [red, blue], retain_attachments: true });
  await user.ask({ prompt: "Which is larger?" });
  expect(countSent()).toEqual([1, 1, 0]);
  // Red is both kept from the first question and attached again, and must still go along once.
  // Blue comes from what was kept, green is new.
  await user.ask({ prompt: "And these?", attachments: [green, red], retain_attachments: true });
  expect(countSent()).toEqual([1, 1, 1]);
  await user.ask({ prompt: "Which is the largest?" });
  expect(countSent()).toEqual([1, 1, 1]);
  const decoded = scene.lastQuestion().files.map(({ base64 }) => Buffer.from(base64, "base64").toString());
  // Blue came last with the first question, green and then red with the third. Sending red again
  // has therefore moved it from the front to the end.
  expect(decoded, "in the order in which they came last").toEqual(["blue", "green", "red"]);
});

test("the texts of PDFs that a scanner has given one name all go along, and of a text file its newest version", async () => {
  const user = await scene.newUser();
  const scan = async (text: string) => attachment("scan.pdf", "application/pdf", await makePdf(text));
  const [contract, invoice] = [await scan("Three months notice"), await scan("Invoice for geese")];
  const notes = (text: string) => attachment("notes.txt", "text/plain", text);
  const countSent = () =>
    ["Three months notice", "Invoice for geese", "First notes", "Second notes"].map(
      (text) => scene.lastQuestion().raw.split(text).length - 1,
    );
  const remembering = { attachment_memory: true };
  await user.ask({ ...remembering, attachments: [contract, notes("First notes")] });
  await user.ask({ ...remembering, attachments: [invoice, notes("Second notes")] });
  // The invoice is attached to this very question, and its words do not stand there as plain text,
  // so it counts 0. The contract of the same name comes from memory as text. Of the notes, the
  // second version has replaced the first.
  expect(countSent()).toEqual([1, 0, 0, 1]);
  await user.ask({ ...remembering, attachments: [contract] });
  expect(countSent()).toEqual([0, 1, 0, 1]);
  await user.ask({ prompt: "What notice period does the contract have?" });
  expect(countSent()).toEqual([1, 1, 0, 1]);
  // The contract was sent again in the third question, which makes it newer than the invoice. The
  // `s` flag lets the pattern run across line breaks.
  expect(scene.lastQuestion().system).toMatch(/the newest first\..*Three months notice.*Invoice for geese/s);
});

test("passwords and codes of an earlier file stay hidden where an answer has repeated them", async () => {
  const user = await scene.newUser();
  const notes = "Wifi password: otter4Pond\nPIN of my card: 6614\n";
  await user.ask({ attachment_memory: true, attachments: [attachment("notes.txt", "text/plain", notes)] });
  // The digits of the PIN occur three times: as the code, as an amount in euros and inside a
  // decimal number. The first alone may be replaced, or the other figures would lose their
  // meaning.
  const answer = "For guests otter4Pond, for the shop 6614. That is 6614 € and 1.6614 in 1966.";
  scene.vendors.answerNext({ text: ["It is [PASSWORD_1]."] });
  const context = [
    { role: "user", content: "Sort my notes" },
    { role: "assistant", content: answer },
  ];
  const { body } = await user.ask({ prompt: "Shorter, please", context });
  const { raw } = scene.lastQuestion();
  expect(raw).toMatch(
    /For guests \[PASSWORD_1\], for the shop \[PIN_1\]\. That is 6614 € and 1\.6614 in 1966\./,
  );
  // The same check for the PIN would fail rightly, because 6614 stays in the amount. The pattern
  // above covers it instead.
  expect(raw).not.toContain("otter4Pond");
  expect(body.answer).toBe("It is otter4Pond.");
});

test("a model is told of earlier pictures that it no longer sees, and of no others", async () => {
  const user = await scene.newUser();
  const LOST = "1 picture that came with earlier messages of this chat can no longer be seen";
  // `earlier_pictures` says how many pictures came before. None is attached or kept here, so the
  // model has to be told of one. The two cases below send the same count, but the picture is
  // attached again or kept by the service.
  await user.ask({ prompt: "Who is on it?", earlier_pictures: 1 });
  expect(scene.lastQuestion().raw).toContain(LOST);
  await user.ask({ prompt: "And now?", earlier_pictures: 1, attachments: [{ ...PICTURE, earlier: true }] });
  expect(scene.lastQuestion().raw).not.toContain("no longer be seen");
  await user.ask({
    session_id: "s2",
    attachments: [PICTURE],
    retain_attachments: true,
    attachment_memory: true,
  });
  await user.ask({ session_id: "s2", prompt: "And the sails?", earlier_pictures: 1 });
  expect(scene.lastQuestion().raw, "the service has kept it").not.toContain("no longer be seen");
});

test("a model is told of a PDF without text, and of a file too long to keep, once they are gone", async () => {
  const user = await scene.newUser();
  const plan = attachment("plan.pdf", "application/pdf", await makePdf(""));
  // The look-behind and look-ahead cut out the bare file name from each note about a lost file.
  // Without a match the result would be null, hence the empty list.
  const listLost = () =>
    scene.lastQuestion().system.match(/(?<=Name: ).+(?=\n\n\(It came with an earlier message)/g) ?? [];
  await user.ask({ attachments: [plan, LOG], attachment_memory: true });
  const { body } = await user.ask({ prompt: "How wide is the hall?" });
  // The list is compared unsorted: the log comes first although the plan was attached first.
  // Neither file counts as a source of the answer.
  expect([listLost(), body.context_meta.sources]).toEqual([["engine.log", "plan.pdf"], []]);
  const again = [plan, LOG].map((file) => ({ ...file, earlier: true }));
  await user.ask({ prompt: "And the door?", attachments: again });
  expect(listLost(), "they go along").toEqual([]);
});
