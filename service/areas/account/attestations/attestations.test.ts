/*
 * Signs claims with newly made device identities and sends them, from browsers without a session,
 * to the endpoint that binds them to an account. Both tests share one service, closed at the end,
 * so each registers an account of its own.
 */
import { afterAll, expect, test } from "vitest";
import { createDeviceAttestationClaim } from "#core/identity/attestation.ts";
import { generateMnemonic, identityFromMnemonic } from "#core/identity/crypto.ts";
import { register, startTestCloud } from "../../../testing/testCloud.ts";

const cloud = startTestCloud();
afterAll(() => cloud.close());

test("a device's claim counts once, while it is fresh, and only as it was signed", async () => {
  const accountId = "Zoë@example.org";
  await register(cloud, accountId);
  const { publicKey, secretKey: secretKeyHex } = identityFromMnemonic(generateMnemonic());
  const claimAt = (time: number, account = accountId) =>
    createDeviceAttestationClaim({ accountId: account, publicKey, secretKeyHex, clock: () => time });
  const bind = async (claim: object) => (await cloud.browser().post("/v1/attestations/bind", claim)).status;

  const claim = claimAt(cloud.clock.now);
  // The altered copy comes before the genuine claim: had a refusal stored anything, the same claim
  // could not be accepted below. Sent a second time, it is no longer newer than the stored one.
  expect(await bind({ ...claim, accountId: "other@example.org" })).toBe(403);
  expect(await bind(claimAt(cloud.clock.now - 3_600_000))).toBe(403);
  expect(await bind(claimAt(cloud.clock.now, "nobody@example.org"))).toBe(404);
  expect(await bind(claim)).toBe(200);
  expect(await bind(claim)).toBe(403);
});

test("made-up devices flood nobody with mails", async () => {
  const accountId = "ben@example.org";
  await register(cloud, accountId);
  const bindNew = async () => {
    const { publicKey, secretKey: secretKeyHex } = identityFromMnemonic(generateMnemonic());
    const claim = createDeviceAttestationClaim({
      ...{ accountId, publicKey, secretKeyHex },
      clock: () => cloud.clock.now,
    });
    return (await cloud.browser().post("/v1/attestations/bind", claim)).status;
  };
  const statuses: number[] = [];
  // Each device has a new key, so each would cause a mail. The sixth is refused.
  for (let device = 0; device < 6; device++) statuses.push(await bindNew());
  expect(statuses).toEqual([200, 200, 200, 200, 200, 429]);
});
