/**
 * One history on all of the user's devices. A recorded turn goes into the personal vault, which the devices keep
 * equal; turns of other devices go from there into the daemon's history of this one. What is removed on one device
 * stays on the others. A turn is a bundle of its own, so that two devices can go on with one conversation.
 * What was said in private mode stays in the vault. A turn that goes to the account never comes here.
 */

import { randomUUID } from "node:crypto";
import { appendFile, mkdir, readFile } from "node:fs/promises";
import { dirname } from "node:path";
import { answerIdOf, timeAfter } from "#common/chat/mergeMessages.ts";
import { RECORDING_TOOL } from "#common/desktopChats.ts";
import { groupBy } from "#common/figures.ts";
import { asRecord, capList } from "#common/normalise.ts";
import { cutBeforeSecret } from "#common/redaction/cutBeforeSecret.ts";
import { NO_VENDOR } from "#common/vocabulary.ts";
import { CodedError } from "#node/errors.ts";
import { isMissing } from "#node/ownerFiles.ts";
import { createKeyedQueue } from "#node/queue.ts";
import type { IdentityStore } from "../../identity/types.ts";
import type { TeskConversation } from "../../vault/tesk.ts";
import type { VaultStore } from "../../vault/types.ts";
import type { IpcClient } from "../driftwellIpcClient.ts";
import {
  compareBundles,
  conversationsOf,
  PROJECT,
  type PrivateConversation,
  projectOf,
} from "./privateConversations.ts";
import {
  type AnsweredTurn,
  createTurnRecord,
  explainUnsaved,
  type TurnKeeper,
  type TurnMode,
} from "./turnRecord.ts";

const SESSION = "example.corvane.session";
const OWNER = "example.corvane.owner";
const OWNER_ADDRESS = "example.corvane.owner-address";
/** Before an id in the list of known turns: the turn was removed here, and is new if it ever comes back. */
const FORGOTTEN = "-";
/** Before an id as well: the turn's conversation was removed by itself, so an older export is not to bring it back. */
const UNWANTED = "~";
const TITLE_MAX = 80;
const PAGE = 100;

/** One damaged turn hides no other. The sync status reports it, and another device's copy replaces it. */
const SOUND_ONLY = { skipDamaged: true };

interface Selection {
  id?: string;
  tool?: string;
}

export interface SharedHistory extends TurnKeeper {
  /** Fails when `remove` could not open the vault now. Asked first, so that nothing is deleted by halves. */
  checkRemovable(which: Selection): Promise<void>;
  /**
   * Takes a conversation of the daemon's history, or all of one tool, out of this device's vault too. The other
   * devices keep theirs, and other accounts what was said with them in private. Answers how many were private, of which
   * the daemon does not know.
   */
  remove(which: Selection): Promise<number>;
  /** With those of other accounts, which are marked. */
  privateConversations(): Promise<PrivateConversation[]>;
  /** The ids under which the history lists what lies in the vault. One of the same tool may have been imported. */
  listShared(): Promise<Set<string>>;
  /**
   * Takes in an exported vault, without the conversations that were removed here one by one. Undefined for another kind
   * of file.
   */
  restoreExport(
    path: string,
    candidateRecoveryPhrase?: string,
  ): Promise<{ conversations: number; messages: number; keptOut: number } | undefined>;
  /** Brings the daemon's history up to what the vault says. */
  catchUp(): Promise<void>;
}

/** Empty for what was not said in this window. */
export const sessionOf = ({ metadata }: TeskConversation): string => String(metadata?.[SESSION] ?? "");
/** Whose account was signed in. Empty for nobody's, and for what was said before owners were noted. */
export const ownerOf = ({ metadata }: TeskConversation): string => String(metadata?.[OWNER] ?? "");
/**
 * The ids of all accounts with this address. Each computer can run the account's service itself, and the same person then
 * has another id on each. One turn that names the address tells it for all with its id.
 */
export const listIdsOf = (address: string | undefined, turns: readonly TeskConversation[]): Set<string> =>
  new Set(address ? turns.filter(({ metadata }) => metadata?.[OWNER_ADDRESS] === address).map(ownerOf) : []);
/** Other tools may use the tag in a sense of their own. */
const isPrivate = (bundle: TeskConversation) =>
  sessionOf(bundle) !== "" && bundle.tags?.includes("private") === true;
const modelOf = ({ messages }: TeskConversation) =>
  Object(messages.at(-1)?.model) as { id?: string; provider?: string };
/** No model is told that none was there. What was said in private mode is recalled in private mode alone, which this index serves. */
export const isForModels = (bundle: TeskConversation): boolean => modelOf(bundle).provider !== NO_VENDOR;
/** A turn's conversation as the history names it. */
export const conversationOf = (bundle: TeskConversation): string =>
  `${isPrivate(bundle) ? "private" : RECORDING_TOOL}:${sessionOf(bundle)}`;

/** Imported and captured conversations never go into the vault. */
const mayBeInVault = ({ id, tool = RECORDING_TOOL }: Selection) =>
  tool === RECORDING_TOOL && (!id || id.startsWith("private:") || id.startsWith(`${RECORDING_TOOL}:`));

function toBundle(
  { turnId = randomUUID(), sessionId, projectId, vendor, model, prompt, content }: AnsweredTurn,
  mode: TurnMode,
  timestamp: string,
  owner: string | undefined,
  address: string | undefined,
): TeskConversation {
  return {
    tesk: "0.6.0",
    id: randomUUID(),
    tool: RECORDING_TOOL,
    title: cutBeforeSecret(prompt.trim().replace(/\s+/g, " "), TITLE_MAX) || "Untitled conversation",
    tags: [mode],
    created_at: timestamp,
    messages: [
      { id: turnId, role: "user", content: prompt, timestamp },
      {
        id: answerIdOf(turnId),
        role: "assistant",
        content,
        timestamp,
        model: { id: model.slice(0, 128), provider: vendor.slice(0, 64) },
      },
    ],
    metadata: {
      [SESSION]: sessionId,
      ...(projectId !== undefined && { [PROJECT]: projectId }),
      ...(owner && { [OWNER]: owner, ...(address && { [OWNER_ADDRESS]: address }) }),
    },
  };
}

export function createSharedHistory({
  vaultStore,
  client,
  knownFile,
  getRecoveryKeys,
  onFailure,
  findOwner = () => undefined,
  findAddress = () => undefined,
}: {
  vaultStore: VaultStore;
  getRecoveryKeys: IdentityStore["getRecoveryKeys"];
  client: IpcClient;
  /** Ids of the turns that the daemon has, one a line. */
  knownFile: string;
  onFailure: (failure: unknown) => void;
  /** Whose account is signed in. */
  findOwner?: () => string | undefined;
  /** The address of that account. */
  findAddress?: () => string | undefined;
}): SharedHistory {
  const queue = createKeyedQueue();
  /** Behind the turns that are being kept. Those have a queue of their own: an answer waits for no catching up. */
  const inTurn = <T>(task: () => Promise<T>) =>
    queue.run("history", () => queue.run("keep", () => undefined).then(task));

  /** When each conversation last went on, in milliseconds since 1970. The vault is read after each of its changes. */
  const lastTimes = new Map<string, number>();
  function noteTime(sessionId: string, time = ""): void {
    const at = Date.parse(time);
    if (at > (lastTimes.get(sessionId) ?? 0)) lastTimes.set(sessionId, at);
  }
  function timeOf({ sessionId, recordedAt }: AnsweredTurn): string {
    const time = recordedAt ?? new Date(timeAfter(lastTimes.get(sessionId), Date.now())).toISOString();
    noteTime(sessionId, time);
    return time;
  }

  const personalVault = async () =>
    (await vaultStore.listVaults()).find(({ kind }) => kind === "personal")?.vaultId;
  /**
   * Each once: two devices may have read one readable export back, each under ids of its own. What the present user has said
   * with an account elsewhere bears the id that they have here.
   */
  const readTurns = async (vaultId: string) => {
    const turns = (await vaultStore.readBundles(vaultId, SOUND_ONLY)).filter(sessionOf);
    for (const turn of turns) noteTime(sessionOf(turn), turn.created_at);
    const present = findOwner();
    const own = listIdsOf(findAddress(), turns);
    const withOwnId = (turn: TeskConversation) =>
      present && ownerOf(turn) !== present && own.has(ownerOf(turn))
        ? { ...turn, metadata: { ...turn.metadata, [OWNER]: present } }
        : turn;
    return [...new Map(turns.map((turn) => [turn.id, withOwnId(turn)])).values()];
  };
  /**
   * Two people may use one window, or two that are paired: neither sees nor clears what the other one said. Who went on
   * with a private chat last sees all of it. The other one keeps what stood there before, such as what was said without an
   * account.
   */
  function pickSeen(turns: readonly TeskConversation[]): TeskConversation[] {
    const present = findOwner();
    const isOthers = (turn: TeskConversation) => !["", present].includes(ownerOf(turn));
    const conversations = groupBy([...turns].sort(compareBundles), conversationOf);
    return [...conversations.values()].flatMap((said) => {
      const owner = said.map(ownerOf).findLast(Boolean);
      if (!present || !owner || owner === present) return said;
      return said.slice(
        0,
        said.findIndex((turn) => !isPrivate(turn) || isOthers(turn)),
      );
    });
  }
  const hasDamage = async () => (await vaultStore.surveyVaults()).damagedFiles.length > 0;

  async function readKnown(): Promise<Set<string>> {
    try {
      const known = new Set<string>();
      for (const line of (await readFile(knownFile, "utf8")).split("\n")) {
        if (line.startsWith(FORGOTTEN)) known.delete(line.slice(FORGOTTEN.length));
        else known.add(line);
      }
      return known;
    } catch (failure) {
      if (isMissing(failure)) return new Set();
      throw failure;
    }
  }
  async function markKnown(...ids: string[]): Promise<void> {
    await mkdir(dirname(knownFile), { recursive: true, mode: 0o700 });
    await appendFile(knownFile, ids.map((id) => `${id}\n`).join(""), { mode: 0o600 });
  }

  async function record(turn: TeskConversation): Promise<void> {
    const [prompt, answer] = turn.messages;
    const { id = "", provider = "" } = modelOf(turn);
    // Names every field, so that a new one is not lost on the way to the other devices: `toBundle` has to send it.
    const whole: { [Field in keyof Required<AnsweredTurn>]: AnsweredTurn[Field] } = {
      turnId: prompt?.id,
      sessionId: sessionOf(turn),
      prompt: String(prompt?.content),
      content: String(answer?.content),
      vendor: provider,
      model: id,
      recordedAt: turn.created_at,
      projectId: projectOf(turn),
      owner: ownerOf(turn) || undefined,
    };
    await createTurnRecord(client)(whole);
    await markKnown(turn.id);
  }

  /** The vault in which the private chats were looked for that a readable export has put into the daemon's history. */
  let comparedVault: string | undefined;

  /** What was read back before the vault came would be listed twice, once of them unencrypted. */
  async function removeReadableCopies(turns: readonly TeskConversation[]): Promise<void> {
    const own = turns.filter(isPrivate);
    const ids = new Set<unknown>(own.flatMap(({ messages }) => messages.map(({ id }) => id)));
    const names = new Set(own.map((turn) => `${RECORDING_TOOL}:${sessionOf(turn)}`));
    const copies: string[] = [];
    for (let after: { id: string; timestamp: number } | undefined; names.size > 0; ) {
      const filter = {
        tool: RECORDING_TOOL,
        source: "local",
        limit: PAGE,
        withOthers: true,
        ...(after && { after }),
      };
      const { conversations } = await client.request("LIST_CONVERSATIONS", filter);
      const page = capList(conversations, PAGE, asRecord);
      copies.push(...page.map(({ id }) => String(id)).filter((id) => names.has(id)));
      const last = page[PAGE - 1];
      if (!last) break;
      after = { id: String(last.id), timestamp: Number(last.timestamp) };
    }
    for (const id of copies) {
      const { conversation } = await client.request("GET_CONVERSATION", { id });
      const { truncated, messages } = asRecord(conversation);
      const said = capList(messages, Number.POSITIVE_INFINITY, asRecord);
      // Nothing goes of which the vault does not have each message.
      const isInVault = said.every(({ isPrivate: isSealed, id }) => isSealed === true && id && ids.has(id));
      if (truncated === false && isInVault) await client.request("RETRACT_CONVERSATION", { id });
    }
  }

  async function bringUpToDate(): Promise<void> {
    const vaultId = await personalVault();
    if (!vaultId) return;
    const turns = await readTurns(vaultId);
    if (turns.length === 0) return;
    const known = await readKnown();
    // Another device has brought them back.
    const unwanted = turns.flatMap(({ id }) => (known.has(UNWANTED + id) ? UNWANTED + id : []));
    if (unwanted.length > 0) await markKnown(...unwanted.map((mark) => FORGOTTEN + mark));
    const fresh = turns.filter((turn) => !isPrivate(turn) && !known.has(turn.id));
    fresh.sort(compareBundles);
    for (const turn of fresh) await record(turn);
    if (comparedVault === vaultId) return;
    await removeReadableCopies(turns);
    comparedVault = vaultId;
  }

  /** False where this device has no vault, and never had one. */
  async function addTurn(turn: TeskConversation): Promise<boolean> {
    let vaultId = await personalVault();
    if (!vaultId && !(await hasDamage())) return false;
    vaultId ??= (await vaultStore.ensurePersonalVault()).vaultId;
    // First: the vault's news of the turn leads back here.
    await markKnown(turn.id);
    try {
      await vaultStore.addBundle(vaultId, turn);
    } catch (failure) {
      // Pairing may have put another vault in this one's place meanwhile.
      const successor = await personalVault();
      if (!successor || successor === vaultId) throw failure;
      await vaultStore.addBundle(successor, turn);
    }
    return true;
  }

  async function removeTurns(id: string | undefined): Promise<number> {
    const vaultId = await personalVault();
    if (!vaultId) return 0;
    const all = await readTurns(vaultId);
    const seen = pickSeen(all);
    const isMeant = (turn: TeskConversation) => !id || conversationOf(turn) === id;
    // One of another account is listed, and removed, as a whole.
    const turns = (id && !seen.some(isMeant) ? all : seen).filter(isMeant);
    if (turns.length === 0) return 0;
    const ids = new Set(turns.map((turn) => turn.id));
    await vaultStore.removeBundles(vaultId, (turn) => ids.has(turn.id));
    // Another device's turn may have come into the daemon's history since that was emptied.
    const listed = new Set(turns.filter((turn) => !isPrivate(turn)).map(conversationOf));
    for (const conversation of listed) await client.request("RETRACT_CONVERSATION", { id: conversation });
    await markKnown(...[...ids].flatMap((one) => [FORGOTTEN + one, ...(id ? [UNWANTED + one] : [])]));
    return new Set(turns.filter(isPrivate).map(conversationOf)).size;
  }

  /** Each change of the vault asks for this, and one run that has yet to begin serves them all. */
  let nextCatchUp: Promise<void> | undefined;

  return {
    async keep(turn, mode) {
      try {
        const isKept = await queue.run("keep", () =>
          addTurn(toBundle(turn, mode, timeOf(turn), findOwner(), findAddress())),
        );
        return isKept || mode === "smart" ? undefined : "history";
      } catch (failure) {
        onFailure(failure);
        return mode === "smart" ? "devices" : explainUnsaved(failure);
      }
    },

    async checkRemovable(which) {
      if (mayBeInVault(which)) await personalVault();
    },

    remove: (which) =>
      inTurn(async () => {
        if (!mayBeInVault(which)) return 0;
        const removed = await removeTurns(which.id);
        if (!which.id && (await hasDamage()))
          throw new CodedError(
            "VAULT_CORRUPT",
            "The conversations that could be opened were deleted. A damaged vault may hold more: see Settings, Vaults.",
          );
        return removed;
      }),

    privateConversations: () =>
      inTurn(async () => {
        const vaultId = await personalVault();
        const turns = vaultId ? (await readTurns(vaultId)).filter(isPrivate) : [];
        const seen = pickSeen(turns);
        const names = new Set(seen.map(conversationOf));
        const others = turns.filter((turn) => !names.has(conversationOf(turn)));
        return [
          ...conversationsOf(seen, conversationOf),
          ...conversationsOf(others, conversationOf).map((one) => ({ ...one, isOthers: true })),
        ];
      }),

    listShared: () =>
      inTurn(async () => {
        const vaultId = await personalVault();
        return new Set(vaultId ? (await readTurns(vaultId)).map(conversationOf) : []);
      }),

    restoreExport: (path, candidateRecoveryPhrase) =>
      inTurn(async () => {
        const known = await readKnown();
        const keptOut = new Set<string>();
        const prepare = (exported: readonly TeskConversation[]) => {
          const present = findOwner();
          const addresses = new Set<unknown>(
            exported.flatMap(({ metadata }) => metadata?.[OWNER_ADDRESS] ?? []),
          );
          // An account whose service was lost with the computer has a successor, which is to find them all.
          const isOwned =
            addresses.has(findAddress()) || exported.some((turn) => present && ownerOf(turn) === present);
          // Of people who shared that computer, each finds their own private chats by their address, once they sign in.
          const isOfSeveral = addresses.size > 1;
          return (turn: TeskConversation) => {
            if (known.has(UNWANTED + turn.id)) {
              keptOut.add(conversationOf(turn));
              return undefined;
            }
            if (isOwned || !ownerOf(turn) || (isOfSeveral && isPrivate(turn))) return turn;
            const owner = { [OWNER]: present, [OWNER_ADDRESS]: findAddress() };
            return { ...turn, metadata: { ...turn.metadata, ...owner } };
          };
        };
        const recovery = () => getRecoveryKeys(candidateRecoveryPhrase);
        const added = await vaultStore.restoreExport(path, recovery, prepare);
        if (!added) return undefined;
        comparedVault = undefined;
        await bringUpToDate();
        return {
          conversations: new Set(added.map(conversationOf)).size,
          messages: added.reduce((sum, { messages }) => sum + messages.length, 0),
          keptOut: keptOut.size,
        };
      }),

    catchUp() {
      nextCatchUp ??= inTurn(() => {
        nextCatchUp = undefined;
        return bringUpToDate();
      });
      return nextCatchUp;
    },
  };
}
