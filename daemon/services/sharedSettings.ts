/**
 * The vendor, model and strategy that the user's devices share: the account's while signed in, this computer's
 * otherwise. The vendor and model that they name become the selected model.
 */
import { asRecord, cutText } from "#common/normalise.ts";
import { isVendorId } from "#common/vendors.ts";
import { createSharedSettings, type SettingsCommand, type SharedState } from "#node/models/sharedSettings.ts";
import { sharePending } from "#node/queue.ts";
import type { ModelRef } from "#node/vendors/catalogue.ts";
import { firstModelOf } from "#node/vendors/chatModels.ts";
import type { AccountService } from "./accountService.ts";
import type { Choices } from "./choices.ts";
import type { ChoicesSync } from "./choicesSync.ts";
import type { Documents } from "./documents.ts";
import { createListeners } from "./listeners.ts";
import type { Session } from "./session.ts";

type Command = Omit<SettingsCommand, "surface">;

const SURFACE = "desktop";
const WATCH_EVERY_MS = 15_000;
/**
 * Six minutes; a chat that is open and seen reads the settings more often. Counted in looks and not by the clock,
 * which goes on while the computer sleeps and the chat's timer stands still.
 */
const LOOKS_AFTER_READING = 24;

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

const choosesModel = ({ change }: Command, result: { status: unknown; replayed: unknown }): boolean =>
  change.vendor !== undefined && result.status === "completed" && !result.replayed;

export type SharedSettings = ReturnType<typeof createDaemonSharedSettings>;

export function createDaemonSharedSettings(options: {
  documents: Documents;
  session: Session;
  accountService: AccountService;
  choices: Choices;
  choicesSync: ChoicesSync;
  now: () => number;
}) {
  const { documents, session, accountService, choices, choicesSync, now } = options;
  const own = createSharedSettings(documents, now);
  let seenRevision: number | undefined;
  session.onChange(() => {
    seenRevision = undefined;
  });

  /** The account's selected model is that of its shared settings, so a new revision may have changed it. */
  async function followRevision({ revision }: SharedState): Promise<void> {
    if (revision === seenRevision) return;
    seenRevision = revision;
    await choicesSync.refresh();
  }

  function executeOwn(command: Command) {
    const result = own.execute({ ...command, surface: SURFACE });
    const { vendor, model } = result.state;
    // A vendor alone leaves one of its models selected.
    const keepsModel = !model && choices.selected()?.vendor === vendor;
    if (choosesModel(command, result) && isVendorId(vendor) && !keepsModel)
      choices.selectOwn({ vendor, modelId: model ?? firstModelOf({ vendor }) });
    return result;
  }

  async function fetchSettings() {
    if (!(await choicesSync.followsAccount())) return { state: own.state(), events: own.events() };
    const reply = await accountService.ask("GET /v1/commands/state");
    const state = parseState(reply.state);
    await followRevision(state);
    return { state, events: reply.events };
  }

  const changes = createListeners();
  let announced: string | undefined;
  let watch: NodeJS.Timeout | undefined;
  let looksLeft = 0;

  const readAndAnnounce = async () => {
    const settings = await fetchSettings();
    const text = JSON.stringify(settings.state);
    if (text !== announced) changes.notify();
    announced = text;
    return settings;
  };
  const look = sharePending(readAndAnnounce);

  function stopWatching(): void {
    clearInterval(watch);
    watch = undefined;
  }

  /** The daemon polls in the window's place, which then wakes for a change only. */
  function keepWatching(): void {
    looksLeft = LOOKS_AFTER_READING;
    watch ??= setInterval(() => {
      if (looksLeft-- === 0) stopWatching();
      else look().catch(() => {});
    }, WATCH_EVERY_MS).unref();
  }

  return {
    /** Also when it fails, the settings are watched for a while afterwards. */
    read() {
      keepWatching();
      return readAndAnnounce().catch((failure) => {
        // The reader has nothing now, so the next answer is news.
        announced = undefined;
        throw failure;
      });
    },
    /** Hears of a change while the settings are watched. */
    onChange: changes.add,
    stopWatching,

    /** Fails while the account's service is out of reach or "Local only" is on: no other device would hear of it. */
    async execute(command: Command) {
      if (!(await choicesSync.followsAccount())) return executeOwn(command);
      if (command.change.vendor !== undefined) await choicesSync.waitForChanges();
      const { change: args, ...guards } = command;
      const envelope = {
        protocolVersion: 1,
        commandId: "settings.update",
        confirmed: true,
        surface: SURFACE,
      };
      const reply = await accountService.ask("POST /v1/commands/execute", {
        body: { ...envelope, args, ...guards },
      });
      const state = parseState(reply.state);
      const result = { status: reply.status, changed: reply.changed, replayed: reply.replayed, state };
      if (choosesModel(command, result)) choicesSync.dropUnsentModel();
      await followRevision(state);
      return result;
    },

    /** Without an account. Settings that name a vendor would otherwise go on naming one that no longer answers. */
    selectOwnModel(model: ModelRef | null): void {
      if (own.state().vendor)
        own.execute({ change: { vendor: model?.vendor, model: model?.modelId }, surface: SURFACE });
      choices.selectOwn(model);
    },
  };
}
