/*
 * Plays out pairing between devices on one in-memory network, from the request and its code to the
 * approval and the grant that brings the vaults. Network, identity and time are made anew before
 * each test, and a test moves time by assigning to `now`. Messages arrive in later turns, so tests
 * wait for a request to be pending before they approve it. Altered messages are built from the
 * last packet on the network, signed again where the signature is not the point, and given
 * straight to `handle`.
 */
import { join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import type { IdentityFacade } from "../identity/types.ts";
import { conversation } from "../vault/testing/testDevice.ts";
import { canonicalJson } from "./canonicalJson.ts";
import { createPairing, formatPairingCode, type Pairing, pairingCode } from "./pairing.ts";
import { createMemoryNetwork, type MemoryNetwork } from "./testing/memoryNetwork.ts";
import { createDevice, createTestIdentity } from "./testing/testDevice.ts";

const MINUTE = 60_000;
let network: MemoryNetwork;
let identity: IdentityFacade;
/**
 * The devices read this through closures, so one assignment moves all their clocks together.
 */
let now: number;
beforeEach(() => {
  network = createMemoryNetwork();
  identity = createTestIdentity();
  now = Date.parse("2027-03-01T10:00:00Z");
});

/**
 * `clockIsOffBy` shifts only the clock that pairing reads; the one handed to `createDevice` stays
 * right.
 */
async function connect(label: string, own = identity, clockIsOffBy = 0) {
  const device = await createDevice(network, label, () => now);
  const events: [string, unknown][] = [];
  // Calling this again acts out a restart: the pairing object is new, while store, transport and
  // requests file stay the same.
  const start = () => {
    const pairing = createPairing({
      ...device,
      identity: own,
      emit: (...event) => events.push(event),
      now: () => now + clockIsOffBy,
      requestsFile: join(device.dir, "requests.json"),
    });
    // `end` only stops the listening. The pairing object can still send afterwards, which several
    // tests rely on.
    const end = device.transport.onMessage((message) => pairing.handle(message).catch(() => undefined));
    return { pairing, end };
  };
  return { ...device, events, start, ...start() };
}

/** Messages pass in later turns of the event loop, and vault files are written in between. */
const settled = (check: () => unknown) => expect.poll(check);
const pending = (pairing: Pairing, count: number) => settled(() => pairing.pendingCount()).toBe(count);
/**
 * Matches by code alone, so the wording of a message can change without breaking a test.
 */
const refusal = (code: string) => expect.objectContaining({ code });

test("the code from the new device's screen brings the vaults over and replaces its empty one", async () => {
  const old = await connect("Desk");
  const { vaultId } = await old.vaultStore.createVault({ name: "Personal", kind: "personal" });
  const team = await old.vaultStore.createVault({ name: "Team" });
  await old.vaultStore.addBundle(vaultId, conversation("c1", "from the desk"));
  // The label has 90 characters, and the event on the other device shows it cut to 80.
  const fresh = await connect("L".repeat(90));
  await fresh.vaultStore.ensurePersonalVault();

  const request = await fresh.pairing.requestPairing();
  expect(request.pairingCode).toMatch(/^\d{8}$/);
  expect(request.expiresAt).toBe("2027-03-01T10:10:00.000Z");
  await pending(old.pairing, 1);
  expect(old.events).toEqual([
    ["sync.pairingRequested", { label: "L".repeat(80), requestedAt: "2027-03-01T10:00:00.000Z" }],
  ]);
  // The code goes in as it is displayed, with a tab and a line break around it, so `approve` has
  // to accept more than the bare eight digits.
  expect(await old.pairing.approve(`\t${formatPairingCode(request.pairingCode)}\n`)).toEqual({
    deviceId: fresh.id,
  });
  await settled(() => fresh.events).toEqual([["sync.pairingCompleted", { vaultCount: 2 }]]);
  // The laptop's own empty personal vault must be missing here; only the two vaults of the desk
  // remain.
  expect((await fresh.vaultStore.listVaults()).map((vault) => vault.vaultId)).toEqual([
    vaultId,
    team.vaultId,
  ]);
  expect(await fresh.vaultStore.readBundles(vaultId)).toEqual([conversation("c1", "from the desk")]);
  expect(old.pairing.pendingCount()).toBe(0);
});

test("a new device that ended before its vaults were there gets them after its restart, unless it was removed", async () => {
  const old = await connect("Desk");
  const { vaultId } = await old.vaultStore.ensurePersonalVault();
  const fresh = await connect("Laptop");
  const { pairingCode: code } = await fresh.pairing.requestPairing();
  await pending(old.pairing, 1);
  // From here on the laptop hears nothing, so the approval succeeds while its grant goes unheard.
  fresh.end();
  await old.pairing.approve(code);
  // `resume` has to come first, since the new pairing object knows of no earlier request until
  // then; `repeatRequests` then asks the desk again, which brings the grant.
  const restart = async () => {
    const { pairing, end } = fresh.start();
    await pairing.resume();
    await pairing.repeatRequests();
    return end;
  };
  const endAgain = await restart();
  await settled(() => fresh.events).toEqual([["sync.pairingCompleted", { vaultCount: 1 }]]);
  expect((await fresh.vaultStore.listVaults()).map((vault) => vault.vaultId)).toEqual([vaultId]);
  endAgain();

  const lost = await connect("Tablet");
  const { pairingCode: next } = await lost.pairing.requestPairing();
  await pending(old.pairing, 1);
  lost.end();
  await old.pairing.approve(next);
  // The removal comes after the approval, so the repeated request must no longer be answered with
  // a grant.
  await old.vaultStore.removeHolder(vaultId, lost.id);
  const grants = () => network.packets.filter((packet) => packet.includes("pair-grant")).length;
  const before = grants();
  const { pairing } = lost.start();
  await pairing.resume();
  await pairing.repeatRequests();
  // Asking anew is heard, and after what was asked before.
  await pairing.requestPairing();
  // One pending request means that only the new one waits for approval. As it was sent last, a
  // grant for the repeated one would show in the count below.
  await pending(old.pairing, 1);
  expect(grants()).toBe(before);
});

test("a code counts also when another one was shown after it", async () => {
  const old = await connect("Desk");
  await old.vaultStore.ensurePersonalVault();
  const fresh = await connect("Laptop");
  const { pairingCode: code } = await fresh.pairing.requestPairing();
  // The second request must not displace the first: both stay pending, and the older code is the
  // one approved.
  await fresh.pairing.requestPairing();
  await pending(old.pairing, 2);
  await old.pairing.approve(code);
  await settled(() => fresh.events).toEqual([["sync.pairingCompleted", { vaultCount: 1 }]]);
});

test("five wrong codes lock approval for a minute, also for the right one", async () => {
  const old = await connect("Desk");
  const fresh = await connect("Laptop");
  const { pairingCode: code } = await fresh.pairing.requestPairing();
  await pending(old.pairing, 1);
  // Keeps the wrong code wrong even if the real one happens to be all zeros.
  const wrong = code === "00000000" ? "00000001" : "00000000";
  for (let attempt = 0; attempt < 5; attempt++)
    await expect(old.pairing.approve(wrong)).rejects.toEqual(refusal("PAIRING_CODE_UNKNOWN"));
  // The right code gets another refusal than the wrong ones did, which shows that the lock is
  // checked before the code.
  await expect(old.pairing.approve(code)).rejects.toEqual(refusal("PAIRING_LOCKED"));
  now += MINUTE;
  // The count starts again after the lock: four more wrong codes stay one short of five, so the
  // right one still passes.
  for (let attempt = 0; attempt < 4; attempt++) await expect(old.pairing.approve(wrong)).rejects.toThrow();
  await old.pairing.approve(code);
});

test("a request counts once, for ten minutes, and only from the same identity", async () => {
  const old = await connect("Desk");
  const fresh = await connect("Laptop");
  const foreign = await connect("Foreign", createTestIdentity());
  // Sent before the laptop's request, so it would show in the count of one if it were accepted.
  await foreign.pairing.requestPairing();
  const { pairingCode: code } = await fresh.pairing.requestPairing();
  await pending(old.pairing, 1);

  const request = JSON.parse(network.packets.at(-1) as string);
  // The new nonce keeps an altered request from passing for a repeat, so only the changed field
  // can be the reason to ignore it.
  const signed = async (changes: object) => {
    const body = { ...request.body, nonce: "ab".repeat(16), ...changes };
    return { ...request, body, sig: (await identity.signChallenge(canonicalJson(body))).signature };
  };
  // In order: an exact repeat, a body that no longer fits its signature, a malformed signature, a
  // time that is no number, the receiver's own device id, and a key that is no string.
  const ignored = [
    request,
    { ...request, body: { ...request.body, nonce: "cd".repeat(16) } },
    { ...request, sig: "zz" },
    await signed({ issuedAt: "soon" }),
    await signed({ deviceId: old.id }),
    await signed({ devicePublicKey: 7 }),
  ];
  for (const message of ignored) await old.pairing.handle(message).catch(() => undefined);
  expect([old.pairing.pendingCount(), old.events.length]).toEqual([1, 1]);
  // One millisecond past the ten minutes for which the request counts.
  now += 10 * MINUTE + 1;
  await expect(old.pairing.approve(code)).rejects.toEqual(refusal("PAIRING_CODE_UNKNOWN"));
});

// Eleven minutes is just beyond the ten allowed, once behind and once ahead of the desk's clock.
test.each([-11, 11])("a request whose clock is %i minutes off is refused for that", async (minutes) => {
  const old = await connect("Desk");
  const fresh = await connect("Laptop", identity, minutes * MINUTE);
  const { pairingCode: code } = await fresh.pairing.requestPairing();
  await settled(() => old.pairing.openRequests()).toMatchObject([{ label: "Laptop", clocksDiffer: true }]);
  await expect(old.pairing.approve(code)).rejects.toEqual(refusal("CLOCKS_DIFFER"));

  // Once the clocks are set, it asks with a new code.
  const { type, body } = JSON.parse(network.packets.at(-1) as string);
  const anew = { ...body, nonce: "ab".repeat(16), issuedAt: now };
  const { signature: sig } = await identity.signChallenge(canonicalJson(anew));
  await old.pairing.handle({ type, body: anew, sig });
  // The list must have exactly one entry, so the new request has taken the place of the one with
  // the wrong time.
  expect(old.pairing.openRequests()).toMatchObject([{ label: "Laptop", clocksDiffer: false }]);
});

test("two requests made up to have the same code let neither device in", async () => {
  const old = await connect("Desk");
  const fresh = await connect("Laptop");
  await fresh.pairing.requestPairing();
  await pending(old.pairing, 1);
  const { type, body } = JSON.parse(network.packets.at(-1) as string);
  // Joined by a colon, both pairs read n:x:y, and so they come to the same code.
  for (const [nonce, devicePublicKey] of [
    ["n", "x:y"],
    ["n:x", "y"],
  ]) {
    const made = { ...body, nonce, devicePublicKey };
    await old.pairing.handle({
      type,
      body: made,
      sig: (await identity.signChallenge(canonicalJson(made))).signature,
    });
  }
  // Three are pending, the laptop's and the two made here. The equal codes are checked first, so
  // the refusal below comes from the ambiguity and not from a mistyped code.
  expect([old.pairing.pendingCount(), pairingCode("n", "x:y")]).toEqual([3, pairingCode("n:x", "y")]);
  await expect(old.pairing.approve(pairingCode("n", "x:y"))).rejects.toEqual(refusal("PAIRING_CODE_UNKNOWN"));
});

test("a copy of a request with another device's key lets neither device in", async () => {
  const old = await connect("Desk");
  await old.vaultStore.ensurePersonalVault();
  const fresh = await connect("Laptop");
  // With both ends deaf, the test alone decides what the desk gets and in which order.
  fresh.end();
  old.end();
  const { pairingCode: code } = await fresh.pairing.requestPairing();
  const request = JSON.parse(network.packets.at(-1) as string);
  // The nonce and `devicePublicKey` stay, and with them the code, while the device id and
  // `kemPublicKey` become another device's.
  const body = { ...request.body, deviceId: "other", kemPublicKey: "other" };
  const { signature: sig } = await identity.signChallenge(canonicalJson(body));
  // The copy comes first and the genuine request twice. The repeat adds nothing, hence two
  // pending, and arriving first gives the copy no advantage.
  for (const message of [{ ...request, body, sig }, request, request]) await old.pairing.handle(message);
  expect(old.pairing.pendingCount()).toBe(2);
  await expect(old.pairing.approve(code)).rejects.toEqual(refusal("PAIRING_CODE_UNKNOWN"));
});

test("an approval that cannot be sent can be repeated with the same code", async () => {
  const old = await connect("Desk");
  const { vaultId } = await old.vaultStore.ensurePersonalVault();
  const fresh = await connect("Laptop");
  const { pairingCode: code } = await fresh.pairing.requestPairing();
  await pending(old.pairing, 1);
  network.setOnline(fresh.id, false);
  await expect(old.pairing.approve(code)).rejects.toEqual(refusal("TRANSPORT_UNAVAILABLE"));
  // It still counts as connected, and does not answer.
  const send = vi.spyOn(old.transport, "send").mockRejectedValueOnce(new Error("The peer did not answer."));
  // A plain error from `send` comes out under the same code as an unreachable device, and the
  // request stays pending.
  await expect(old.pairing.approve(code)).rejects.toEqual(refusal("TRANSPORT_UNAVAILABLE"));
  send.mockRestore();
  network.setOnline(fresh.id, true);
  await old.pairing.approve(code);
  await settled(async () => (await fresh.vaultStore.listVaults()).map((vault) => vault.vaultId)).toEqual([
    vaultId,
  ]);
});

test("a grant that comes too late, or that the identity did not sign, is ignored", async () => {
  const old = await connect("Desk");
  await old.vaultStore.ensurePersonalVault();
  const fresh = await connect("Laptop");
  const { pairingCode: code } = await fresh.pairing.requestPairing();
  await pending(old.pairing, 1);
  network.setOnline(fresh.id, false);
  // The failed send still leaves the grant among the network's packets, so the test can deliver it
  // by hand when it likes.
  await old.pairing.approve(code).catch(() => undefined);
  const grant = JSON.parse(network.packets.at(-1) as string);
  expect(grant.type).toBe("pair-grant");
  // The envelopes are changed without signing again, so the signature no longer fits the body.
  await fresh.pairing.handle({ ...grant, body: { ...grant.body, envelopes: [] } });
  now += 10 * MINUTE + 1;
  await fresh.pairing.handle(grant);
  expect([fresh.events, await fresh.vaultStore.listVaults()]).toEqual([[], []]);
  // Back to one millisecond after the request. The untouched grant is now accepted, so neither
  // ignored one has used the request up.
  now -= 10 * MINUTE;
  await fresh.pairing.handle(grant);
  expect(fresh.events).toEqual([["sync.pairingCompleted", { vaultCount: 1 }]]);
});

test("one vault that does not open does not keep the others back", async () => {
  const old = await connect("Desk");
  await old.vaultStore.ensurePersonalVault();
  const fresh = await connect("Laptop");
  const { pairingCode: code } = await fresh.pairing.requestPairing();
  await pending(old.pairing, 1);
  network.setOnline(fresh.id, false);
  await old.pairing.approve(code).catch(() => undefined);
  const { type, body } = JSON.parse(network.packets.at(-1) as string);
  // The envelope without keys stands first, so giving up at the first failure would lose the good
  // one behind it.
  const mixed = { ...body, envelopes: [{ ...body.envelopes[0], wrappedKeys: [] }, ...body.envelopes] };
  const { signature } = await identity.signChallenge(canonicalJson(mixed));
  await fresh.pairing.handle({ type, body: mixed, sig: signature });
  // Two envelopes came, and only the one that opened is counted.
  expect(fresh.events).toEqual([["sync.pairingCompleted", { vaultCount: 1 }]]);
});
