/** Asserts a fact as the memory pages do, for tests and samples. */
import type { TestAccount } from "../../../testing/testCloud.ts";

export const assertMemory = (account: TestAccount, content: unknown, more: object = {}) =>
  account.post("/v1/tesk/memory/assert", {
    content,
    scope_type: "individual",
    scope_id: account.id,
    ...more,
  });

/** The id of the new memory. */
export const remember = async (account: TestAccount, content: unknown, more?: object): Promise<string> =>
  (await assertMemory(account, content, more)).body.memory_id;
