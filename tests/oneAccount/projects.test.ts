/** The account's projects, changed in the desktop window and in the web app at once. */
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { createServer, type IncomingMessage, request } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import type { Payload } from "#core/bridge/contract.ts";
import { createChatRuntimeProvider } from "#core/runtime/models/chatRuntime.ts";
import { createProjectWorkspaceProvider } from "#core/runtime/projectWorkspace.ts";
import { desktopTokens } from "#service/testing/testCloud.ts";
import { startComputer, startService, startSignedIn } from "./testing/computers.ts";

test("the window's changes of a project keep those of the web app, and never write over its instructions", async () => {
  const { daemon, browser } = await startSignedIn();
  const window = createProjectWorkspaceProvider(daemon.client);
  const { id } = await window.create({ title: "Geese", systemPrompt: "Count them.", memoryScopeIds: ["a"] });
  const path = `/v1/projects/${id}`;
  const read = async () =>
    (await browser.get("/v1/projects")).body.projects.find((project: { id: string }) => project.id === id);

  // The window last saw the scopes as ["a"]. The web app now adds "b" and new instructions behind
  // its back.
  await browser.patch(path, { system_prompt: "Count them twice.", memory_scope_ids: ["a", "b"] });
  // No systemPrompt is passed, so the instructions must stay as the web app left them. Against the
  // shared start ["a"] the window adds "c" and the web app "b", so the merged scopes are a, b and
  // c.
  await window.update({ id, title: "Grey geese", memoryScopeIds: ["a", "c"] });
  expect(await read()).toMatchObject({ title: "Grey geese", system_prompt: "Count them twice." });
  // Sorted first, because only the set of scopes counts here and not the order in which the merge
  // puts them.
  expect((await read()).memory_scope_ids.toSorted()).toEqual(["a", "b", "c"]);

  await browser.patch(path, { system_prompt: "Feed them." });
  // Two scope lists can be merged, but two texts can't, so the change must be refused with an
  // error.
  await expect(window.update({ id, systemPrompt: "Name them." })).rejects.toThrow("changed elsewhere");
  expect(await read()).toMatchObject({ system_prompt: "Feed them." });
  // The window has shown the other text by now.
  await window.update({ id, systemPrompt: "Name them." });
  expect(await read()).toMatchObject({ system_prompt: "Name them." });
});

/** All that the window can say of a project. What stops on the way to the account is lost without a word. */
const FIELDS: Required<Payload<"projects.create">> = {
  title: "Geese",
  systemPrompt: "Count them.",
  memoryScopeIds: ["a"],
  preferredVendors: ["mistral"],
};

test("each field that the window sets of a project is kept by the account, when it is made and when it changes", async () => {
  const { daemon } = await startSignedIn();
  const window = createProjectWorkspaceProvider(daemon.client);
  const read = async (id: string) => (await window.list()).projects.find((project) => project.id === id);
  const made = await window.create(FIELDS);
  expect(await read(made.id)).toMatchObject({ ...FIELDS, synced: true });
  // Made with a title alone, so the other fields can only come from the update that follows.
  const { id } = await window.create({ title: "Ducks" });
  await window.update({ ...FIELDS, id });
  expect(await read(id)).toMatchObject({ ...FIELDS, synced: true });
});

/** Another way to the service, on which some requests arrive and get no answer. Answers its address. */
async function startLossyWay(origin: string, isLost: (asked: IncomingMessage) => boolean): Promise<string> {
  // The request is passed on first, and only once the service has answered is the loss decided. A
  // lost request has therefore reached the service, and just its answer is missing. The predicate
  // is asked once for each answer, so it may keep state of its own.
  const way = createServer((asked, reply) => {
    const { method, headers } = asked;
    const passedOn = request(origin + asked.url, { method, headers }, (answer) => {
      // Destroying the reply closes the connection without a status, which the caller sees as a
      // network failure and not as an error from the service.
      if (isLost(asked)) reply.destroy();
      else answer.pipe(reply.writeHead(answer.statusCode ?? 0, answer.headers));
    });
    // This carries the body over and ends the forwarded request. Without it the service would wait
    // for the rest and never answer.
    asked.pipe(passedOn);
  });
  // Port 0 lets the system pick a free port, which address() can tell only after the server is
  // listening.
  await once(way.listen(0, "127.0.0.1"), "listening");
  // close() alone waits for open connections, and kept-alive ones could hold the server up, so
  // they are ended too. The hook needs a running test, so this helper can't be called outside one.
  onTestFinished(() => void way.close().closeAllConnections());
  const { port } = way.address() as AddressInfo;
  return `http://127.0.0.1:${port}`;
}

/**
 * Matches the collection itself, for GET and POST alike, but not paths such as
 * /v1/projects/ID/activate. A query string after the path would not match either.
 */
const isForList = ({ url }: IncomingMessage): boolean => url?.endsWith("/v1/projects") === true;

test("a project whose first answer was lost on the way is there once when its user tries again", async () => {
  const { daemon, browser, line } = await startComputer(startService());
  let isLost = true;
  const origin = await startLossyWay(line.origin, (asked) => {
    const isFirst = isLost && asked.method === "POST" && isForList(asked);
    // Turns false with the first POST to the collection and stays so. Other requests before it
    // leave the flag true, so sign-in traffic doesn't use up the one loss.
    isLost &&= !isFirst;
    return isFirst;
  });
  await daemon.signIn(origin, await desktopTokens(browser));

  const window = createProjectWorkspaceProvider(daemon.client);
  const geese = { title: "Geese", systemPrompt: "", memoryScopeIds: [], preferredVendors: [] };
  await expect(window.create(geese)).rejects.toThrow("can't be reached");
  const { id } = await window.create(geese);
  // An array in toMatchObject must also match in length, so a second "Geese" left over from the
  // lost attempt would fail here.
  expect((await browser.get("/v1/projects")).body.projects).toMatchObject([{ id }]);
});

test("a project that is made, chosen, changed, left or deleted is so at once, also where the list that follows does not arrive", async () => {
  const { daemon, browser, line } = await startComputer(startService());
  let areListsLost = false;
  const origin = await startLossyWay(
    line.origin,
    (asked) => areListsLost && asked.method === "GET" && isForList(asked),
  );
  await daemon.signIn(origin, await desktopTokens(browser));
  const window = createProjectWorkspaceProvider(daemon.client);
  const readActive = async () => (await window.list()).projects.find(({ active }) => active);
  const [geese, taxes] = [await window.create({ title: "Geese" }), await window.create({ title: "Taxes" })];
  // Geese is active beforehand, so the later choice of Taxes has to replace something.
  await window.activate({ id: geese.id });

  // From here on only reads of the list are lost. Changes still get their answers, so the right
  // state has to come from those.
  areListsLost = true;
  await window.activate({ id: taxes.id });
  expect(await readActive()).toMatchObject({ title: "Taxes" });
  // Two changes in a row, as the second starts from "Round up.", a text that no fetched list has
  // confirmed.
  for (const systemPrompt of ["Round up.", "Round down."])
    await window.update({ id: taxes.id, systemPrompt });
  expect(await readActive()).toMatchObject({ systemPrompt: "Round down." });
  await window.deactivate({ id: taxes.id });
  expect(await readActive()).toBeUndefined();

  const kites = await window.create({ title: "Kites" });
  await window.activate({ id: kites.id });
  expect(await readActive()).toMatchObject({ title: "Kites" });
  // Removed while it is still active, so the choice has to go along with the project.
  await window.remove({ id: kites.id });
  expect(await readActive()).toBeUndefined();
});

test("a turn stays in the project in which it was asked when another one is chosen before the answer is there", async () => {
  const { daemon, browser } = await startSignedIn();
  await daemon.connect();
  const window = createProjectWorkspaceProvider(daemon.client);
  const [geese, taxes] = [await window.create({ title: "Geese" }), await window.create({ title: "Taxes" })];
  const inVault: unknown[] = [];
  const chat = createChatRuntimeProvider(daemon.client, undefined, {
    keep: async ({ projectId }) => void inVault.push(projectId),
  });
  // Runs while the turn waits for its answer: the web app chooses Taxes, and the window then reads
  // the list, before "Twelve." is returned.
  daemon.answerWith(async () => {
    await browser.post(`/v1/projects/${taxes.id}/activate`);
    await window.list();
    return "Twelve.";
  });
  const ask = async () => {
    // Needed each time, because the answer to the turn before has left Taxes chosen.
    await window.activate({ id: geese.id });
    const question = { sessionId: randomUUID(), prompt: "How many?", messages: [], contextEnabled: true };
    await chat.send({ ...question, mode: "single", saveHistory: true });
    await daemon.syncAccount();
  };

  await ask();
  const { conversations } = (await browser.get("/v1/sync/delta")).body;
  expect(conversations).toMatchObject([{ project_id: geese.id }]);
  await daemon.client.request("SET_PRIVACY_SETTINGS", { cloudMode: "private" });
  await ask();
  // Just one entry: the first turn went to the account and not to keep, and the second, asked in
  // private mode, still carries Geese although Taxes was chosen meanwhile.
  expect(inVault).toEqual([geese.id]);
});

test("with local only, projects are chosen and left on this computer, and the account's choice holds afterwards", async () => {
  const { daemon } = await startSignedIn();
  const window = createProjectWorkspaceProvider(daemon.client);
  const setLocalOnly = (localPrivateMode: boolean) =>
    daemon.client.request("SET_PRIVACY_SETTINGS", { localPrivateMode });
  const readActive = async () => (await window.list()).projects.find(({ active }) => active)?.title;
  const geese = await window.create({ title: "Geese" });
  await window.activate(geese);

  await setLocalOnly(true);
  const health = await window.create({ title: "Health" });
  await window.activate(health);
  expect(await readActive()).toBe("Health");
  expect(await window.deactivate(health)).toEqual({ deactivated: true, synced: false });
  expect(await readActive()).toBeUndefined();
  await window.activate(geese);
  expect(await readActive()).toBe("Geese");
  // Leaves no project chosen on this computer, while the account's last choice is still Geese. Had
  // this step reached the account, the final check would find nothing active.
  await window.deactivate(geese);
  await setLocalOnly(false);
  expect(await readActive()).toBe("Geese");
});

test("what is said in a project that lies on this computer alone goes along with no question in another one", async () => {
  const { daemon, browser, signIn } = await startComputer(startService());
  await daemon.connect();
  const window = createProjectWorkspaceProvider(daemon.client);
  const switchTo = async (title: string) => window.activate({ id: (await window.create({ title })).id });
  const chat = createChatRuntimeProvider(daemon.client);
  const ask = (prompt: string) => {
    const question = { sessionId: randomUUID(), prompt, messages: [], contextEnabled: true };
    return chat.send({ ...question, mode: "single", saveHistory: true });
  };
  // Must come before signIn, since the project has to be made while there is no account to hold
  // it.
  await switchTo("House");
  await signIn();
  await daemon.syncAccount();
  await ask("The safe in my winter house stands behind the piano.");
  await daemon.syncAccount();
  const { conversations } = (await browser.get("/v1/sync/delta")).body;
  // The conversation must carry some project id, even though its project is only on this computer.
  // A null would not match any(String).
  expect(conversations, "the web app must not draw on it either").toMatchObject([
    { project_id: expect.any(String) },
  ]);

  // Each question opens a new session with no messages and doesn't say "piano" itself, so the word
  // can only come from what was remembered. If no question had arrived, the result would be
  // undefined and fail both checks.
  const isTold = async () => {
    await ask("Where does the safe in my winter house stand?");
    return daemon.questions.at(-1)?.raw.includes("piano");
  };
  // Shows that remembering works inside House. Without this the false below would prove nothing.
  expect(await isTold()).toBe(true);
  await switchTo("Work");
  expect(await isTold()).toBe(false);
});
