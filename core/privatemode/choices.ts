/** Which vendor answers in which context of the window. */

import { asRecord, isRecord } from "#common/normalise.ts";
import { isKeyVendorId } from "#common/vendors.ts";
import { readJsonFileSync, writeOwnerFileSync } from "#node/ownerFiles.ts";
import type { Provider } from "../bridge/providers.ts";
import type { ProviderKeyring } from "./keyring.ts";

export const DEFAULT_CONTEXT = "default";

export interface ProviderChoice {
  readonly vendor: string;
  /** The vendor's default model when left out. */
  readonly model?: string;
}

export interface ChoiceStore {
  /** The context's own choice, else that of the default context. */
  get(contextId?: string): ProviderChoice | undefined;
  set(contextId: string | undefined, choice: ProviderChoice): void;
  /** Those that have refused their key, or an account without credit, since they last answered. */
  readonly refusing: Set<string>;
}

function storedChoices(filePath: string): [string, ProviderChoice][] {
  return Object.entries(asRecord(asRecord(readJsonFileSync(filePath)).contexts)).flatMap(
    ([contextId, choice]) => {
      if (!isRecord(choice) || typeof choice.vendor !== "string") return [];
      const { vendor, model } = choice;
      return [[contextId, { vendor, ...(typeof model === "string" && { model }) }]];
    },
  );
}

/** For what lies on this computer alone: who is answered here in Private mode wants no vendor to read it. */
export const tellAnsweredHere = ({ vendor, model }: Partial<ProviderChoice> = {}) =>
  vendor === "ollama" ? { answeredHere: { ...(model && { model }) } } : {};

/** Without a file the choices last as long as the process. */
export function createChoiceStore({ filePath }: { filePath?: string } = {}): ChoiceStore {
  // A map, since a context may have any name.
  const choices = new Map(filePath === undefined ? [] : storedChoices(filePath));
  return {
    refusing: new Set(),
    get: (contextId = DEFAULT_CONTEXT) => choices.get(contextId) ?? choices.get(DEFAULT_CONTEXT),
    set(contextId = DEFAULT_CONTEXT, choice) {
      choices.set(contextId, choice);
      if (filePath !== undefined)
        writeOwnerFileSync(filePath, JSON.stringify({ contexts: Object.fromEntries(choices) }));
    },
  };
}

/**
 * A request in words chooses for all modes. But one that was made in Smart mode takes no private chat from a model on this
 * computer to a vendor.
 */
export const followingCommands =
  (choices: ChoiceStore) =>
  (choice: ProviderChoice, isForPrivateMode: boolean): void => {
    const wouldLeave = choices.get()?.vendor === "ollama" && choice.vendor !== "ollama";
    if (isForPrivateMode || !wouldLeave) choices.set(undefined, choice);
  };

interface Answering {
  readonly choices: ChoiceStore;
  readonly keyring: Pick<ProviderKeyring, "get">;
  readonly findLocalModels: () => Promise<readonly unknown[]>;
}

/**
 * While nobody can answer in private mode, the vendor that gets a key does. Without this, a user who has just
 * connected a vendor would still have to find out where to choose it. Who is answered on this computer stays there:
 * a private chat must not begin to leave it because of a key.
 */
export function choosingFirstConnected(
  connections: Provider<"connections">,
  { choices, keyring, findLocalModels }: Answering,
): Provider<"connections"> {
  async function chooseAnswering(
    chosen: ProviderChoice | undefined,
    newVendor: string,
  ): Promise<ProviderChoice> {
    const isHere = chosen ? chosen.vendor === "ollama" : (await findLocalModels()).length > 0;
    if (isHere) return chosen ?? { vendor: "ollama" };
    // Who picks a model and then reads that it needs a key wants that model.
    if (chosen?.vendor === newVendor) return chosen;
    // The first vendor was never picked. Whoever connects another one after its refusal wants that one.
    const isRefusing = chosen && !chosen.model && choices.refusing.has(chosen.vendor);
    // A locked keyring has lost no key, and private chats must not go to another vendor for it.
    const hasKey =
      chosen &&
      isKeyVendorId(chosen.vendor) &&
      (await keyring.get(chosen.vendor).catch(() => undefined)) !== null;
    return hasKey && !isRefusing ? chosen : { vendor: newVendor };
  }
  return {
    ...connections,
    async set(input) {
      const chosen = choices.get();
      const answering = await chooseAnswering(chosen, input.vendor);
      const result = await connections.set(input);
      choices.refusing.delete(input.vendor);
      // A choice that stays is not written again: the user may have made another while the key was tried.
      if (answering !== chosen) choices.set(undefined, answering);
      return result;
    },
  };
}
