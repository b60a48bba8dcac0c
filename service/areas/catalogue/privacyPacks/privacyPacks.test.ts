import { createPublicKey, verify } from "node:crypto";
import { expect, test } from "vitest";
import type { PseudonymizerPattern } from "#common/catalogue/manifest.ts";
import { VALIDATORS } from "../../../services/privacyPacks/validators.ts";
import { setUpChatScene } from "../../chat/testing/chatScene.ts";
import { approve, sampleManifest, submitFile } from "../marketplace/testing/submissions.ts";

const scene = setUpChatScene();

async function publish(slug: string, pattern: Partial<PseudonymizerPattern> = {}) {
  const user = await scene.newUser();
  approve(scene.cloud, await submitFile(user, sampleManifest(pattern, slug)));
  await user.post("/v1/account/preferences", { pseudonymizer_mode: "strict" });
  await user.post(`/v1/pseudonymize/packs/${slug}/install`);
  return user;
}

test("a match is hidden whole where a built-in rule takes its middle, and comes back in the answer", async () => {
  const user = await publish("overlap");
  const prompt = "Record MRN-12345678-OSLO";
  scene.vendors.answerNext("Seen: [RECORD_1][NUMBER_1][RECORD_2]");
  expect((await user.ask({ prompt })).text).toContain("Seen: MRN-12345678-OSLO");
  expect(scene.lastQuestion().raw).toContain("Record [RECORD_1][NUMBER_1][RECORD_2]");
  expect((await user.post("/v1/pseudonymize/preview-prompt", { prompt })).body.spans[0].source).toBe(
    "pack:overlap",
  );
});

test("a pack applies in every mode, also with redaction off", async () => {
  const user = await publish("always");
  for (const pseudonymizer_mode of ["balanced", "off"]) {
    await user.post("/v1/account/preferences", { pseudonymizer_mode });
    await user.ask({ prompt: "Record MRN-1-OSLO" });
    expect(scene.lastQuestion().raw).toMatch(/^(?!.*OSLO).*Record \[RECORD_1\]/s);
  }
});

test("a pack cannot uncover a credential by matching a part of it", async () => {
  const user = await publish("greedy", { regex: "key AKIA" });
  await user.ask({ prompt: "My key AKIAIOSFODNN7EXAMPLE" });
  expect(scene.lastQuestion().raw).not.toContain("IOSFODNN7EXAMPLE");
});

test("a pattern that would take a backtracking engine for ever is harmless", async () => {
  const user = await publish("nested", { regex: "(a+)+$" });
  const { body } = await user.post("/v1/pseudonymize/packs/nested/test", { text: `${"a".repeat(200)}! aa` });
  expect(body).toMatchObject({ spans_redacted: 1, redacted_text: expect.stringMatching(/! \[RECORD_1\]$/) });
});

test.each([
  [{ regex: String.raw`a\-b`, flags: "u" }, /^Pattern 1: Invalid regular expression/],
  [{ regex: String.raw`(a)\1` }, /^Pattern 1: .*back-references/],
  [{ prefix: "EMAIL" }, /is reserved/],
  [{ flags: "gs" }, /^patterns.0.flags/],
])("a manifest with %o is refused, also when it is published without the check", async (pattern, message) => {
  const [user, manifest] = [await scene.newUser(), sampleManifest(pattern)];
  expect((await user.post("/v1/pseudonymize/packs/validate-manifest", { manifest })).body).toEqual({
    valid: false,
    errors: [expect.stringMatching(message)],
  });
  await expect(submitFile(user, manifest)).rejects.toThrow("invalid_request");
});

test("a signature is Ed25519, and counts only for unchanged content from the key's account", async () => {
  const [author, thief] = [await scene.newUser(), await scene.newUser()];
  const sign = async (manifest: object, private_key_base64: string) =>
    (await author.post("/v1/pseudonymize/packs/sign-manifest", { manifest, private_key_base64 })).body;

  // The first key pair of RFC 8032, section 7.1.
  const seed = Buffer.from("9d61b19deffd5a60ba844af492ec2cc44449c5697b326919703bac031cae7f60", "hex");
  const x = Buffer.from("d75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a", "hex").toString(
    "base64url",
  );
  const { signature: known } = await sign({ b: [1], a: "é" }, seed.toString("base64"));
  const publicKey = createPublicKey({ key: { kty: "OKP", crv: "Ed25519", x }, format: "jwk" });
  expect(verify(null, Buffer.from('{"a":"é","b":[1]}'), publicKey, Buffer.from(known, "base64"))).toBe(true);
  expect(await sign({}, "   ")).toEqual({ error: expect.any(String) });

  const { private_key_base64: key } = (
    await author.post("/v1/pseudonymize/keys/generate", { confirmed: true })
  ).body;
  async function isValid(slug: string, sender: typeof author, change: object = {}) {
    const manifest = sampleManifest({}, slug);
    const yaml_text = JSON.stringify({ ...manifest, ...(await sign(manifest, key)), ...change });
    return (await sender.post("/v1/marketplace/publish", { yaml_text })).body.signature_valid;
  }
  expect([
    await isValid("signed", author),
    await isValid("changed", author, { name: "Other" }),
    await isValid("garbled", author, { signature: "x" }),
    await isValid("stolen", thief),
  ]).toEqual([true, false, false, false]);
  expect((await author.get("/v1/auth/export")).text).not.toContain(key);
});

test.each([
  ["luhn", "4111 1111 1111 1111", "4111 1111 1111 1112"],
  ["iban_check", "GB82 WEST 1234 5698 7654 32", "GB82 WEST 1234 5698 7654 33"],
  ["aba_routing", "021000021", "021000022"],
  ["ein_prefix", "12-3456789", "07-3456789"],
  ["dl_state_match", "D1234567", "DRIVER"],
] as const)("the validator %s", (id, right, wrong) => {
  expect([VALIDATORS[id](right), VALIDATORS[id](wrong)]).toEqual([true, false]);
});
