/**
 * The vendor, model and strategy that the user's devices share: the account's while signed in, this computer's
 * otherwise. The vendor and model that they name become the selected model.
 */
import { asRecord, cutText } from "../../../common/normalise.ts";
import { refuse } from "../../commands.ts";
import type { ModelRef } from "../../models/catalogue.ts";
import { createSharedSettings, type SettingsCommand, type SharedState } from "../../models/sharedSettings.ts";
import { isVendorId } from "../../models/vendors.ts";
import type { AccountService, ServiceRequest } from "./accountService.ts";
import type { Choices } from "./choices.ts";
import type { Documents } from "./documents.ts";
import type { Session } from "./session.ts";

type Command = Omit<SettingsCommand, "surface">;

const LAST_SEEN = "account-shared-settings";
const SURFACE = "desktop";
/** The window waits a second and a half for a model to be selected. */
const SELECT_TIMEOUT_MS = 1_000;

function parseState(value: unknown): SharedState {
  const state = asRecord(value);
  const vendor = cutText(state.vendor, 64);
  // The service names a model as "vendor:model".
  const model = cutText(state.model, 300).slice(vendor.length + 1);
  const updatedBy = cutText(state.updatedBy, 32);
  return {
    ...(vendor && { vendor }),
    ...(model && { model }),
    strategy: cutText(state.strategy, 64),
    revision: Number(state.revision) || 0,
    ...(updatedBy && { updatedBy }),
  };
}

export type SharedSettings = ReturnType<typeof createDaemonSharedSettings>;

export function createDaemonSharedSettings(options: {
  documents: Documents;
  session: Session;
  accountService: AccountService;
  choices: Choices;
  now: () => number;
}) {
  const { documents, session, accountService, choices, now } = options;
  const own = createSharedSettings(documents, now);
  const isSignedIn = async () => (await session.status()).authenticated;
  const lastSeen = () => documents.get<SharedState | null>(LAST_SEEN, null);
  let sessionChanges = 0;
  session.onChange(() => {
    sessionChanges++;
    if (lastSeen()) documents.set(LAST_SEEN, null);
  });

  /** Without a model named, the vendor's first answers, unless one of its models is selected already. */
  function selectModelOf({ vendor, model }: SharedState): void {
    if (!isVendorId(vendor) || (!model && choices.selected()?.vendor === vendor)) return;
    const first = choices.models().find((known) => known.vendor === vendor && !known.deprecated);
    // Azure has no model before it is connected; its turns are then refused with that reason.
    choices.select({ vendor, modelId: model ?? first?.modelId ?? "deployment" });
  }

  /** A vendor or model from elsewhere is selected once, so that a poll undoes no later choice made here. */
  function adopt(state: SharedState): void {
    const before = lastSeen();
    if (before && state.revision <= before.revision) return;
    documents.set(LAST_SEEN, state);
    if (state.vendor !== before?.vendor || state.model !== before?.model) selectModelOf(state);
  }

  async function askAccount(path: string, request: ServiceRequest) {
    const changesBefore = sessionChanges;
    const reply = await accountService.ask(`/v1/commands/${path}`, request);
    if (sessionChanges !== changesBefore) throw refuse("SIGNED_OUT", "Sign in to Corvane first.");
    const state = parseState(reply.state);
    adopt(state);
    return { reply, state };
  }

  async function read(request: ServiceRequest = {}) {
    if (!(await isSignedIn())) return { state: own.state(), events: own.events() };
    const { reply, state } = await askAccount("state", request);
    return { state, events: reply.events };
  }

  async function write({ change, ...guards }: Command, request: ServiceRequest = {}) {
    if (!(await isSignedIn())) return own.execute({ change, ...guards, surface: SURFACE });
    const command = { protocolVersion: 1, commandId: "settings.update", confirmed: true, surface: SURFACE };
    const body = { ...command, args: change, ...guards };
    const { reply, state } = await askAccount("execute", { ...request, method: "POST", body });
    return { status: reply.status, changed: reply.changed, replayed: reply.replayed, state };
  }

  return {
    read,

    /** Fails while the account's service is out of reach or "Local only" is on: no other device would hear of it. */
    async execute(command: Command) {
      const result = await write(command);
      if (command.change.vendor && result.status === "completed" && !result.replayed)
        selectModelOf(result.state);
      return result;
    },

    /** Settings that name a vendor would otherwise go on naming one that no longer answers. */
    async announceSelection({ vendor, modelId }: ModelRef): Promise<void> {
      const request = { signal: AbortSignal.timeout(SELECT_TIMEOUT_MS) };
      if ((await read(request)).state.vendor) await write({ change: { vendor, model: modelId } }, request);
    },
  };
}
