/*
 * Stores an OpenAI key envelope labelled with the given secret, then returns its path, its id and
 * a differing envelope.
 */
import type { CreateAccessFixture } from "../../../testing/areaFixtures.ts";

export default (async ({ owner, secret }) => {
  await owner.post("/v1/byok/openai", { key_blob: '{"iv":"00","ciphertext":"00"}', label: secret });
  return {
    paths: ["/v1/byok"],
    ids: ["openai"],
    fields: () => ({ key_blob: '{"iv":"11","ciphertext":"11"}' }),
  };
}) satisfies CreateAccessFixture;
