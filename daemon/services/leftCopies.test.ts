/** What an account leaves on this computer when it signs out while the disk is full. */
import { expect, test, vi } from "vitest";
import { createAccountArtifacts } from "../library/accountArtifacts.ts";
import { createAccountChoicesCopy } from "./accountChoices.ts";
import type { Documents } from "./documents.ts";
import { createRetiredFacts } from "./retiredFacts.ts";

const REPLY = {
  revision: "1",
  facts: [{ wording: "Ada lives in Leeds", present: "" }],
  sensitive_chats: ["c1"],
  artifacts: [{ kind: "playbook", slug: "mine", name: "Mine" }],
};

test("a sign-out that a full disk has kept from deleting copies deletes them at the next try", async () => {
  const disk = new Map<string, string>();
  let isFull = false;
  const documents: Documents = {
    // Parsing the fallback as well gives each caller a fresh object, as a stored value would.
    get: (name, fallback) => JSON.parse(disk.get(name) ?? JSON.stringify(fallback)),
    set(name, value) {
      // Thrown before the map is touched, so the old value stays, as after a failed write.
      if (isFull) throw new Error("disk full");
      disk.set(name, JSON.stringify(value));
    },
  };
  const steps: { run(pass: unknown): Promise<void>; forget(): void }[] = [];
  const services = {
    documents,
    accountSync: { addStep: (step: never) => void steps.push(step) },
    accountService: { ask: vi.fn() },
    // The next tries come after the sign-out.
    session: { isSignedOut: () => false, isSigningOut: () => isFull },
    isFollowed: async () => true,
    emptyLog: vi.fn(),
  } as never;
  const retired = createRetiredFacts(services);
  void createAccountArtifacts(services);
  const choices = createAccountChoicesCopy(documents);
  for (const step of steps) await step.run({ ask: async () => REPLY });
  choices.write({ pulled: { default_model: "ada:model" } as never, unsent: {} });
  // The copy of the choices adds no step here, so its clearing is written out: a write without
  // `pulled` drops the account's model.
  const forgets = [...steps.map(({ forget }) => forget), () => choices.write({ unsent: {} })];
  // One match is enough: true means that at least one copy is there, false that all four are gone.
  const hasCopies = () => /Leeds|c1|Mine|ada:model/.test([...disk.values()].join());
  expect(hasCopies()).toBe(true);

  // From here on `isSigningOut` is true too, since it reads the same flag.
  isFull = true;
  for (const forget of forgets) expect(forget).toThrow("disk full");
  // The next user of the window gets none of them meanwhile.
  expect(retired.list().facts).toEqual([]);
  isFull = false;
  // The same functions run again after their failure. One that took its emptied memory for a
  // finished deletion would leave its copy on the disk.
  for (const forget of forgets) forget();
  expect(hasCopies()).toBe(false);
});
