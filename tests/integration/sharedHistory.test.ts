/*
 * Runs several computers in one process, each with its own daemon, device and vault store, and
 * checks what becomes of conversations that travel between them. A turn goes into the vault, and
 * unless it is private into the daemon's history too; `meet` carries vault changes between two
 * devices, and `catchUp` takes them over into the history. So after a `meet` the tests call
 * `titles`, which catches up first, before they read an ordinary conversation. Tests change the
 * signed-in account, the clock or the credential store's lock midway, so the order of steps within
 * a test matters.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { answerIdOf } from "#common/chat/mergeMessages.ts";
import { generateMnemonic } from "#core/identity/crypto.ts";
import { createIdentityStore } from "#core/identity/store.ts";
import { createConversationHistoryProvider } from "#core/runtime/history/conversationHistory.ts";
import { createDataPortabilityProvider } from "#core/runtime/history/dataPortability.ts";
import { createSharedHistory } from "#core/runtime/history/sharedHistory.ts";
import { createTurnRecord } from "#core/runtime/history/turnRecord.ts";
import { createTestDevice, removeTestDevice } from "#core/vault/testing/testDevice.ts";
import { startTestDaemon } from "#daemon/testing/testDaemon.ts";
import { dataFolderOf, openDatabase } from "#node/database.ts";
import { createHistory } from "#node/history/history.ts";
import { importHistory } from "#node/history/imports/importHistory.ts";
import { SELECT_OTHERS } from "#node/history/owners.ts";

/**
 * Everything returned works on the same daemon, store and `account` object. Tests sign somebody
 * else in by assigning to `account`, which the two finder callbacks read whenever they are asked,
 * so the change holds from the next call on without a new computer.
 */
async function startComputer() {
  const daemon = await startTestDaemon();
  const device = createTestDevice();
  onTestFinished(async () => {
    await daemon.stop();
    removeTestDevice(device);
  });
  const { client } = daemon;
  const failures: unknown[] = [];
  const identity = createIdentityStore();
  /** Who is signed in. */
  const account: { id?: string; address?: string } = { id: "ines" };
  const shared = createSharedHistory({
    vaultStore: device.store,
    getRecoveryKeys: identity.getRecoveryKeys,
    client,
    knownFile: join(daemon.folder, "known.txt"),
    // Failures are collected and not thrown. `titles` insists that the list is empty, so a test
    // that provokes failures has to take them out before it calls `titles` again.
    onFailure: (failure) => failures.push(failure),
    findOwner: () => account.id,
    findAddress: () => account.address,
  });
  const history = createConversationHistoryProvider(client, shared);
  const record = createTurnRecord(client, shared);
  // The prompt doubles as the turn's id and the answer is the prompt with "!" added. `read` relies
  // on both to work out the ids it expects. Two turns of one session therefore need different
  // prompts, or they would share an id.
  const say = (sessionId: string, prompt: string, projectId?: string) =>
    record({ ...secret(sessionId, prompt), turnId: prompt, projectId, content: `${prompt}!` });
  // Catches up with the vault before listing and sorts the result, so expectations are written in
  // alphabetical order whatever order the history has. No more than nine conversations are asked
  // for.
  const titles = async () => {
    await shared.catchUp();
    expect(failures).toEqual([]);
    return (await history.list({ limit: 9 })).conversations.map(({ title }) => title).sort();
  };
  // Fits only conversations made with `say`. For "Geese!" the last character is cut off, and the
  // id must be the answer id of the turn "Geese"; the user's message must have the id "Geese"
  // itself.
  const read = async (sessionId: string) => {
    const { messages } = (await history.get({ id: `corvane-desktop:${sessionId}` })).conversation;
    // By these an open chat knows what it has already.
    for (const { id, role, content } of messages)
      expect(id).toBe(role === "user" ? content : answerIdOf(content.slice(0, -1)));
    return messages.map(({ content }) => content);
  };
  /** As "Import file" reads what "Export" on the Memory page has written. */
  const importReadable = async (conversations: object[]) => {
    const path = join(device.dir, "conversations.json");
    writeFileSync(path, JSON.stringify(conversations));
    const db = openDatabase(dataFolderOf(daemon.tokenPath));
    // The import is asynchronous, so the connection is closed when its promise settles, whether it
    // succeeds or fails.
    await importHistory({ path, history: createHistory(db) }).finally(() => db.close());
  };
  // Lists the ids of conversations that belong to accounts other than `owner`. The query takes no
  // parameter, so `followAccount` must have named the account before it runs; `pluck` yields bare
  // ids in place of row objects.
  const listHiddenFrom = (owner: string) => {
    const db = openDatabase(dataFolderOf(daemon.tokenPath));
    createHistory(db).followAccount(owner);
    const ids = db.prepare(SELECT_OTHERS).pluck().all();
    db.close();
    return ids;
  };
  const told = { account, history, titles, read, listHiddenFrom, failures };
  return { ...device, ...told, identity, client, shared, say, importReadable };
}

type Computer = Awaited<ReturnType<typeof startComputer>>;

/**
 * The guest has to be added before the vault is serialized, or the envelope it receives would not
 * count it among the holders. The guest must also be told which device the envelope comes from.
 */
async function letIn(host: Computer, guest: Computer, vaultId: string) {
  await host.store.addHolder(vaultId, await guest.asHolder());
  const { id } = await host.asHolder();
  await guest.store.importEnvelope(host.store.serialize(vaultId), { from: id });
}

async function startPair() {
  const [desk, laptop] = [await startComputer(), await startComputer()];
  const { vaultId } = await desk.store.ensurePersonalVault();
  await letIn(desk, laptop, vaultId);
  // Goes both ways, desk to laptop first. Each delta is made against the receiver's digest of that
  // moment, so it carries what the receiver lacks, and there may be none at all. Nothing reaches
  // the daemon's history by this alone.
  const meet = async () => {
    for (const [from, to] of [
      [desk, laptop],
      [laptop, desk],
    ] as const) {
      const delta = await from.store.makeDelta(vaultId, await to.store.digest(vaultId));
      if (delta) await to.store.applyDelta(delta);
    }
  };
  return { desk, laptop, vaultId, meet };
}

test("a conversation made on one device is on the other, goes on there, and leaves only the one that removes it", async () => {
  const { desk, laptop, vaultId, meet } = await startPair();

  await desk.say("s1", "Geese");
  await desk.say("s2", "Oaks");
  expect(await desk.titles()).toEqual(["Geese", "Oaks"]);
  await meet();
  // Asked twice, since catching up a second time must not bring anything in double.
  for (let time = 0; time < 2; time++) expect(await laptop.titles()).toEqual(["Geese", "Oaks"]);

  await laptop.say("s1", "And ducks");
  await laptop.titles();
  await meet();
  await desk.titles();
  for (const device of [desk, laptop])
    expect(await device.read("s1")).toEqual(["Geese", "Geese!", "And ducks", "And ducks!"]);

  // What the other device wrote meanwhile was never removed, so it stays.
  await laptop.say("s1", "Later");
  await laptop.titles();
  // The desk removes both conversations before it has heard of "Later". After the meeting it
  // therefore shows that one turn alone, while the laptop keeps all three turns of the session,
  // which are 6 messages.
  for (const id of ["corvane-desktop:s1", "corvane-desktop:s2"]) await desk.history.retract({ id });
  expect(await desk.titles()).toEqual([]);
  expect(await desk.store.readBundles(vaultId)).toEqual([]);
  await meet();
  // A new key hands the whole vault over once more.
  for (let time = 0; time < 2; time++) {
    expect(await desk.titles()).toEqual(["Later"]);
    expect(await desk.read("s1")).toEqual(["Later", "Later!"]);
    expect(await laptop.titles()).toEqual(["Geese", "Oaks"]);
    expect(await laptop.read("s1")).toHaveLength(6);
    // In the second round the checks run after the laptop has changed the key and met the desk
    // again. "Geese" and "Oaks" must not reappear on the desk although the laptop still holds
    // them.
    await (time === 0 ? laptop : desk).store.rotateKey(vaultId);
    await meet();
  }
});

test("what was said on another device stays that account's", async () => {
  const { desk, laptop, meet } = await startPair();
  await desk.say("s1", "Geese");
  await meet();
  await laptop.titles();
  // Both computers start signed in as ines. So the conversation that came over is hidden from rui
  // on the laptop, but not from ines.
  expect([laptop.listHiddenFrom("ines"), laptop.listHiddenFrom("rui")]).toEqual([[], ["corvane-desktop:s1"]]);
});

test("what one account says in private is listed and cleared with no other one, nor on a paired device", async () => {
  const { desk, laptop, meet } = await startPair();
  await desk.shared.keep(secret("s1", "My ring"), "private");
  desk.account.id = "rui";
  await desk.shared.keep(secret("s2", "My wages"), "private");
  await meet();
  expect([await desk.titles(), await laptop.titles()]).toEqual([["My wages"], ["My ring"]]);
  // The search does not show the hit but counts it under `others`, so the user can learn that
  // another account has something.
  expect(await laptop.history.search({ query: "wages" })).toMatchObject({ total: 0, others: 1 });
  // The account may also be one that its user has left.
  expect((await laptop.history.list({ withOthers: true })).total).toBe(2);

  // Signed in as rui, clearing the desk reaches one conversation, "My wages". The one of ines
  // shows again as soon as the desk is hers.
  expect(await removeAll(desk)).toEqual({ retracted: 1 });
  expect(await desk.titles()).toEqual([]);
  desk.account.id = "ines";
  expect(await desk.titles()).toEqual(["My ring"]);
  // With nobody signed in nothing is held back, so both are listed. The laptop still has "My
  // wages", as the desk's removal concerns the desk alone.
  laptop.account.id = undefined;
  expect(await laptop.titles()).toEqual(["My ring", "My wages"]);
});

test("who has an account at each computer's own service has their private chats on both, and goes on with them", async () => {
  const { desk, laptop, meet } = await startPair();
  const whisper = ({ shared }: Computer, prompt: string) => shared.keep(secret("s", prompt), "private");
  // Keeps the user's own words and drops the answers, which are the same "So." each time, and
  // whatever is marked as another account's.
  const listSeen = async ({ shared }: Computer) =>
    (await shared.privateConversations()).flatMap(({ isOthers, messages }) =>
      messages.flatMap(({ role, content }) => (isOthers || role !== "user" ? [] : content)),
    );
  // What was said before the address was noted is found by what is said now.
  await whisper(desk, "My debts");
  desk.account.address = "ines@example.org";
  await whisper(desk, "And my doctor");
  await meet();
  // The id differs from the one on the desk and the address is the same, so the address is what
  // joins the two accounts. The first message was kept without an address; it is found because the
  // second has the same id, ines, and carries the address.
  Object.assign(laptop.account, { id: "ines-on-the-laptop", address: "ines@example.org" });
  expect(await listSeen(laptop)).toEqual(["My debts", "And my doctor"]);
  await whisper(laptop, "And my will");
  await meet();
  for (const device of [desk, laptop])
    expect(await listSeen(device)).toEqual(["My debts", "And my doctor", "And my will"]);
  // Neither id nor address fits now, so nothing of the chat may be seen.
  Object.assign(laptop.account, { id: "rui", address: "rui@example.org" });
  expect(await listSeen(laptop)).toEqual([]);
});

test("a private chat from before the account stays its owner's when somebody else has gone on with it", async () => {
  const { account, history, shared, ...desk } = await startComputer();
  const say = async (id: string | undefined, prompt: string) => {
    account.id = id;
    await shared.keep(secret("s", prompt), "private");
  };
  // Signs in each named account in turn and compares the user's messages it can read. The reads
  // are awaited before the next account is set, because the account is looked up during the calls.
  // The id stands first in both arrays so that a failed comparison tells whose view was wrong.
  const expectSeen = async (by: Record<string, string[]>) => {
    for (const [id, seen] of Object.entries(by)) {
      account.id = id;
      const { conversations } = await history.list({});
      const read = conversations.map(
        async (one) => (await history.get({ id: one.id })).conversation.messages,
      );
      const said = (await Promise.all(read)).flat().filter(({ role }) => role === "user");
      expect([id, ...said.map(({ content }) => content)]).toEqual([id, ...seen]);
    }
  };
  await desk.store.ensurePersonalVault();
  await say(undefined, "Hive 20");
  await say("rui", "Hive 20 has eggs");
  // The first turn was said with nobody signed in, so either account sees it. What rui added is
  // hidden from ines as long as she has not gone on with the chat herself.
  await expectSeen({ ines: ["Hive 20"], rui: ["Hive 20", "Hive 20 has eggs"] });
  await say("ines", "My will");
  // Once ines has spoken she sees all three turns, but rui still does not see hers. The order of
  // the names matters: rui is checked last and so stays signed in for the removal below, which
  // takes the two turns rui sees and leaves "My will".
  await expectSeen({
    ines: ["Hive 20", "Hive 20 has eggs", "My will"],
    rui: ["Hive 20", "Hive 20 has eggs"],
  });
  // Now rui removes what rui sees of it.
  await history.retract({ id: "private:s" });
  await expectSeen({ rui: [], ines: ["My will"] });
});

test("a chat belongs on each device to the project in which it went on last, or to none, also one in private", async () => {
  const { desk, laptop, meet } = await startPair();
  // Catches up first, then reads the project of the ordinary and of the private conversation, in
  // this order.
  const projectsOn = async ({ titles, history }: Computer) => {
    await titles();
    const ids = ["corvane-desktop:s1", "private:s2"];
    return Promise.all(ids.map(async (id) => (await history.get({ id })).conversation.projectId));
  };
  // The empty string takes the chat out of any project, and must be read back as undefined and not
  // as the former "pond". Each round meets before it checks, so the latest turn decides on both
  // devices.
  for (const project of ["barn", "pond", ""]) {
    await desk.say("s1", `Geese in the ${project || "yard"}`, project);
    await desk.shared.keep({ ...secret("s2", "My debts"), projectId: project }, "private");
    await meet();
    const home = project || undefined;
    for (const device of [desk, laptop]) expect(await projectsOn(device)).toEqual([home, home]);
  }
});

test("what two devices say at the same time stands in one order on both, whatever their clocks say", async () => {
  const { desk, laptop, meet } = await startPair();
  const sync = async () => {
    await meet();
    for (const device of [desk, laptop]) await device.titles();
  };
  // Gives the turn an id, unlike a bare `secret`, so that `whispered` can compare ids: the prompt
  // for the question and `answerIdOf(prompt)` for the answer.
  const whisper = ({ shared }: Computer, prompt: string) =>
    shared.keep({ ...secret("s2", prompt), turnId: prompt }, "private");
  const whispered = async ({ shared }: Computer) =>
    (await shared.privateConversations()).flatMap(({ messages }) => messages.map(({ id }) => id));

  await desk.say("s1", "Geese");
  await whisper(desk, "My debts");
  await sync();
  // Neither device knows of the other's turn when it writes its own. Which one comes first is left
  // open; the test takes the desk's order and demands the same of the laptop, and checks by
  // sorting that all six messages are there.
  await Promise.all([desk.say("s1", "Ducks"), laptop.say("s1", "Swans")]);
  await sync();
  const order = await desk.read("s1");
  expect(order.toSorted()).toEqual(["Ducks", "Ducks!", "Geese", "Geese!", "Swans", "Swans!"]);
  expect(await laptop.read("s1")).toEqual(order);

  // Sets the clock back an hour (3,600,000 ms) for `Date` alone, so real timers go on working for
  // the calls in between. What is said now has an earlier time than "Geese" but must still stand
  // last, as it was said with the other turns already known.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() - 3_600_000 });
  onTestFinished(() => void vi.useRealTimers());
  await laptop.say("s1", "Later");
  await whisper(laptop, "And my doctor");
  await sync();
  for (const device of [desk, laptop]) {
    expect(await device.read("s1")).toEqual([...order, "Later", "Later!"]);
    expect(await whispered(device)).toEqual(
      ["My debts", "And my doctor"].flatMap((id) => [id, answerIdOf(id)]),
    );
  }
});

test("a removed computer that is cleared and let in again takes nothing from the others, and gets all back", async () => {
  const { desk, laptop, vaultId, meet } = await startPair();
  await desk.say("s1", "Geese");
  await desk.shared.keep(secret("s2", "My debts"), "private");
  await meet();
  const all = ["Geese", "My debts"];
  expect(await laptop.titles()).toEqual(all);

  // The laptop is shut out first and cleared afterwards. Its two removals must stay its own: once
  // it is let in again it gets both conversations back, and the desk has lost neither.
  await desk.store.removeHolder(vaultId, (await laptop.asHolder()).id);
  expect(await removeAll(laptop)).toEqual({ retracted: 2 });
  expect(await laptop.titles()).toEqual([]);
  await letIn(desk, laptop, vaultId);
  await meet();
  for (const device of [desk, laptop]) expect(await device.titles()).toEqual(all);

  // The other way round: the one that stayed is cleared, and asks the other for nothing.
  await removeAll(desk);
  await meet();
  expect([await desk.titles(), await laptop.titles()]).toEqual([[], all]);
  const phone = await startComputer();
  // The desk lets the phone in but has nothing left to give, so the phone starts empty. Its
  // conversations come straight from the laptop, which still has them.
  await letIn(desk, phone, vaultId);
  expect(await phone.titles()).toEqual([]);
  const delta = await laptop.store.makeDelta(vaultId, await phone.store.digest(vaultId));
  if (delta) await phone.store.applyDelta(delta);
  expect(await phone.titles()).toEqual(all);
});

test("what was said in private lies in the vault alone, and the history finds and removes it all the same", async () => {
  const { client, store, shared, history, say, titles, read } = await startComputer();
  await store.ensurePersonalVault();
  await say("s1", "Geese");
  // Uses the same session id as the ordinary chat on purpose: the private turns must form a
  // conversation of their own and not slip into "Geese".
  const whisper = (prompt: string) =>
    shared.keep({ sessionId: "s1", vendor: "openai", model: "m", prompt, content: `${prompt}!` }, "private");
  await whisper("My debts");
  await whisper("And my doctor");
  expect(await titles()).toEqual(["Geese", "My debts"]);
  // The daemon itself knows of one conversation only; the private one is added to the list from
  // the vault.
  expect((await client.request("LIST_CONVERSATIONS")).stats).toEqual({ total: 1 });
  expect(await read("s1")).toEqual(["Geese", "Geese!"]);

  // The words are matched without regard to case or order. "Doctor" occurs in the second turn
  // only, yet the hit is the whole conversation, listed once under the title of its first turn.
  const { conversations, total } = await history.search({ query: "DOCTOR my" });
  expect([conversations[0]?.title, total]).toEqual(["My debts", 1]);
  const id = conversations[0]?.id ?? "";
  const { conversation } = await history.get({ id });
  expect(conversation.messages.map(({ content }) => content)).toEqual([
    "My debts",
    "My debts!",
    "And my doctor",
    "And my doctor!",
  ]);
  expect(await history.retract({ id })).toEqual({ retracted: true });
  expect(await titles()).toEqual(["Geese"]);
});

test("after a theft the 24 words bring all back from an export, which no other words open", async () => {
  const [stolen, fresh, other] = [await startComputer(), await startComputer(), await startComputer()];
  await stolen.identity.createSilent();
  const words = (await stolen.identity.showRecoveryPhrase()).phraseWords.join(" ");
  const { vaultId } = await stolen.store.ensurePersonalVault();
  await stolen.say("s1", "Geese");
  for (const prompt of ["My debts", "And more"]) await stolen.shared.keep(secret("s2", prompt), "private");
  const all = ["Geese", "My debts"];
  const [sealed, readable] = [join(stolen.dir, "sealed.json"), join(stolen.dir, "readable.json")];
  // The recovery keys are passed along so that the 24 words can open this file later. The readable
  // one needs no key.
  await stolen.store.exportVault(vaultId, "encrypted", sealed, {
    recovery: await stolen.identity.getRecoveryKeys(),
  });
  await stolen.store.exportVault(vaultId, "plaintext", readable);

  await fresh.identity.restoreFromRecoveryPhrase({ candidateRecoveryPhrase: words });
  // One ordinary turn and two private ones, each with a prompt and an answer, make 6 messages in 2
  // conversations.
  const restored = { conversations: 2, messages: 6, keptOut: 0 };
  expect(await fresh.shared.restoreExport(sealed)).toEqual(restored);
  expect(await fresh.titles()).toEqual(all);
  // Reading either file again adds nothing, as the same turns are recognised in the sealed and in
  // the readable form.
  for (const again of [sealed, readable])
    expect(await fresh.shared.restoreExport(again)).toEqual({ conversations: 0, messages: 0, keptOut: 0 });
  // What was removed here is wanted again by whoever reads it back.
  await removeAll(fresh);
  expect(await fresh.shared.restoreExport(readable)).toEqual(restored);
  expect(await fresh.titles()).toEqual(all);

  await other.identity.createSilent();
  // Tried once without words and once with valid but foreign ones. This device is no holder of the
  // vault, so both must fail with the same code.
  for (const wrong of [undefined, generateMnemonic()])
    await expect(other.shared.restoreExport(sealed, wrong)).rejects.toMatchObject({
      code: "NOT_A_KEY_HOLDER",
    });
  expect(await other.shared.restoreExport(sealed, words)).toEqual(restored);
  expect(await other.shared.restoreExport(join(stolen.dir, "device.json"))).toBeUndefined();

  // An export from before the phrase opened them still comes back where its device is.
  await stolen.store.exportVault(vaultId, "encrypted", sealed);
  await expect(fresh.shared.restoreExport(sealed)).rejects.toMatchObject({ code: "NO_RECOVERY_KEY" });
  await removeAll(stolen);
  expect(await stolen.shared.restoreExport(sealed)).toEqual(restored);
  expect(await stolen.titles()).toEqual(all);
});

test("whoever restores an export under a new account finds all of it, and a known one finds its own", async () => {
  const stolen = await startComputer();
  const { vaultId } = await stolen.store.ensurePersonalVault();
  await stolen.shared.keep(secret("s1", "My debts"), "private");
  stolen.account.id = "rui";
  await stolen.shared.keep(secret("s2", "My wages"), "private");
  const file = join(stolen.dir, "saved.json");
  await stolen.store.exportVault(vaultId, "plaintext", file);
  // Each row names who restores, who is signed in afterwards and what that account sees. The
  // export knows ines, so she finds her own chat alone. It does not know the successor, who gets
  // both, also when nobody was signed in during the restore.
  for (const [restoredBy, next, seen] of [
    ["ines", "ines", ["My debts"]],
    ["successor", "successor", ["My debts", "My wages"]],
    [undefined, "successor", ["My debts", "My wages"]],
  ] as const) {
    const fresh = await startComputer();
    fresh.account.id = restoredBy;
    await fresh.shared.restoreExport(file);
    fresh.account.id = next;
    expect([restoredBy, ...(await fresh.titles())]).toEqual([restoredBy, ...seen]);
  }
});

test("of two people who shared a window, each finds their own in its export, also under a new account", async () => {
  const left = await startComputer();
  const { vaultId } = await left.store.ensurePersonalVault();
  const secrets = { ines: "My debts", rui: "My wages" };
  // On the old computer id and name are the same; on the new one the id changes to "new ines"
  // while the address stays, so only the address can tell whose chat is whose.
  const signIn = ({ account }: Computer, name: string, id = name) =>
    Object.assign(account, { id, address: `${name}@example.org` });
  for (const [name, prompt] of Object.entries(secrets)) {
    signIn(left, name);
    await left.shared.keep(secret(name, prompt), "private");
  }
  const file = join(left.dir, "saved.json");
  await left.store.exportVault(vaultId, "plaintext", file);
  for (const restoredBy of ["ines", undefined]) {
    const fresh = await startComputer();
    // A new computer starts signed in as ines, so the second round has to clear the id to restore
    // with nobody signed in.
    if (restoredBy) signIn(fresh, restoredBy, "new ines");
    else fresh.account.id = undefined;
    await fresh.shared.restoreExport(file);
    for (const [name, prompt] of Object.entries(secrets)) {
      signIn(fresh, name, `new ${name}`);
      expect(await fresh.titles()).toEqual([prompt]);
    }
  }
});

test("a private chat that a readable export has brought is not listed twice once the vault is back", async () => {
  const [stolen, fresh] = [await startComputer(), await startComputer()];
  const { vaultId } = await stolen.store.ensurePersonalVault();
  const whisper = (prompt: string) =>
    stolen.shared.keep({ ...secret(prompt, prompt), turnId: prompt }, "private");
  for (const prompt of ["My debts", "My doctor"]) await whisper(prompt);
  await stolen.say("s1", "Geese");
  const sealed = join(stolen.dir, "sealed.json");
  await stolen.store.exportVault(vaultId, "plaintext", sealed);

  // Of one of them, the readable export has more than the vault.
  const texts = { "My debts": ["My debts"], "My doctor": ["My doctor", "Later"] };
  await fresh.importReadable(
    Object.entries(texts).map(([session, prompts]) => ({
      ...{ id: `private:${session}`, tool: "corvane-desktop", source: "local", title: session },
      timestamp: new Date().toISOString(),
      messages: prompts.map((id) => ({ id, role: "user", content: id })),
    })),
  );
  const { conversation: geese } = await stolen.history.get({ id: "corvane-desktop:s1" });
  // The provider gives the time in a form that is turned into an ISO string here, as in the other
  // conversations this helper writes.
  await fresh.importReadable([{ ...geese, timestamp: new Date(geese.timestamp).toISOString() }]);
  expect(await fresh.titles()).toEqual(["Geese", "My debts", "My doctor"]);
  await fresh.shared.restoreExport(sealed);
  expect(await fresh.titles()).toEqual(["Geese", "My debts", "My doctor", "My doctor"]);
  // The ordinary conversation came in by both ways too, and its messages must not be doubled.
  expect(await fresh.read("s1")).toEqual(["Geese", "Geese!"]);
});

/**
 * Gives no turn id; callers that compare ids add one. It stands below its users, which works
 * because they call it only when a test runs, after the whole module has been evaluated.
 */
const secret = (sessionId: string, prompt: string) => ({
  sessionId,
  vendor: "openai",
  model: "m",
  prompt,
  content: "So.",
});

/**
 * Clears the history and the vault's conversations on one computer through the same provider the
 * program uses. As it works with the computer's own `shared`, it reaches what the signed-in
 * account may see.
 */
const removeAll = ({ client, shared }: Computer) =>
  createDataPortabilityProvider({
    cliPath: "unused",
    chooseImport: async () => null,
    chooseExport: async () => null,
    client,
    sharedHistory: shared,
  }).retractAll({});

test("with a locked credential store nothing is deleted, and a turn that is not stored says so", async () => {
  const computer = await startComputer();
  const { store, shared, history, say, titles, setLocked, failures } = computer;
  await store.ensurePersonalVault();
  await say("s1", "Geese");
  // Undefined means that the turn was stored where it belongs; with the store locked the same call
  // names what went without it.
  expect(await shared.keep(secret("s2", "My debts"), "private")).toBeUndefined();

  setLocked(true);
  const locked = { code: "KEYCHAIN_UNAVAILABLE" };
  await expect(removeAll(computer)).rejects.toMatchObject(locked);
  await expect(history.retract({ id: "corvane-desktop:s1" })).rejects.toMatchObject(locked);
  // A private turn has no place but the vault, so "My doctor" is lost and the answer is "history".
  // An ordinary one still reaches the daemon's history and misses only the other devices, hence
  // "devices".
  expect(await shared.keep(secret("s3", "My doctor"), "private")).toBe("history");
  expect(await say("s4", "Oaks")).toBe("devices");
  // One failure for each of the two turns; the refused deletions were thrown to their callers and
  // are not in here. `splice(0)` also empties the list, without which `titles` would fail below.
  expect(failures.splice(0)).toMatchObject([locked, locked]);
  // The two ordinary chats are listed, and `locked` says that private ones may be missing. After
  // unlocking, "My debts" is back, which shows that the refused deletions removed nothing.
  expect(await history.list({ limit: 9 })).toMatchObject({ total: 2, locked: true });

  setLocked(false);
  expect(await titles()).toEqual(["Geese", "My debts", "Oaks"]);
  expect(await removeAll(computer)).toEqual({ retracted: 3 });
});

test("one damaged turn hides no other, and deleting all does not claim to have reached it", async () => {
  const computer = await startComputer();
  const { store, shared, titles, damage } = computer;
  const { vaultId } = await store.ensurePersonalVault();
  for (const prompt of ["My debts", "My doctor"]) await shared.keep(secret(prompt, prompt), "private");
  // Spoils one of the two stored turns, "My debts". As `titles` also checks for failures, skipping
  // the damaged turn must not be reported as one.
  damage(vaultId, "ciphertext");
  expect(await titles()).toEqual(["My doctor"]);
  // The deletion is refused only in its answer: the readable turn is gone afterwards, and the
  // error tells that something remained that could not be reached.
  await expect(removeAll(computer)).rejects.toMatchObject({ code: "VAULT_CORRUPT" });
  expect(await titles()).toEqual([]);
});

test("many changes of the vault in a row are taken over in one go, so that the history's page waits for one only", async () => {
  const { store, shared, say, titles } = await startComputer();
  await store.ensurePersonalVault();
  await say("s1", "Geese");
  // The spy still calls the real method and is set after `say`, so reads made for that turn do not
  // count.
  const read = vi.spyOn(store, "readBundles");
  await Promise.all(Array.from({ length: 50 }, () => shared.catchUp()));
  // Of 50 calls at once, the first may start a read and the others can share one more that begins
  // after it, which sees all that changed meanwhile. So two reads are the most allowed.
  expect(read.mock.calls.length).toBeLessThanOrEqual(2);
  expect(await titles()).toEqual(["Geese"]);
});
