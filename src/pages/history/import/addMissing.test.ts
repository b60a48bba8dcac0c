/*
 * Checks that addMissing rejects, without merging or replacing anything, when the stored copy
 * names an earlier salt.
 */
import { expect, it } from "vitest";
import { addMissing, type Stored } from "./addMissing.ts";

it("leaves a conversation alone that another passphrase opens: it may have gone on since", async () => {
  // The cast allows for giving only the fields that this case needs.
  const stored = { id: "shed", encrypted: true, earlier_salt: "c2FsdA==", blob: "", revision: "2" } as Stored;
  const record = { tool: "dw-web", title: "Shed", created_at: "", updated_at: "", messages: [] };
  await expect(addMissing({ record }, stored.id, stored)).rejects.toThrow("under an earlier passphrase");
});
