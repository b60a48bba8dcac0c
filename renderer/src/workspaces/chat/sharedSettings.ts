/** The vendor, model and strategy that all of the user's devices share, and how they are changed in words. */
import { chatModeName } from "#common/chat/modeNames.ts";
import { vendorLabel } from "#common/vendors.ts";
import type { Payload, Result } from "../../lib/bridge/index.ts";

export type SharedSettings = Result<"commands.state">["state"];
export type SettingsChange = Payload<"commands.execute">["args"];

/** What follows "/ai", "" when nothing does, and null when the text is no command. */
export function parseAiSlashCommand(text: string): string | null {
  // Three outcomes must stay apart: no match gives null, a bare "/ai" leaves the group undefined
  // and ends as "", and otherwise the group holds the request. [\s\S] lets it run over several
  // lines.
  const [, request] = /^\/ai(?:\s+([\s\S]*))?$/i.exec(text) ?? [null, null];
  return request === null ? null : (request ?? "").trim();
}

/**
 * Gives a change only for a settings update that awaits the user's word; each other reply gives
 * null.
 */
export function settingsChangeFromResolution(reply: Result<"commands.resolve">): SettingsChange | null {
  if (reply.status !== "confirmation_required" || reply.commandId !== "settings.update" || !reply.args)
    return null;
  const { vendor, model, strategy } = reply.args;
  // Copies three known keys, so whatever else the reply's args hold is left behind, and drops
  // empty values, which would otherwise count as a change.
  const change = Object.entries({ vendor, model, strategy }).filter(([, value]) => value);
  return change.length > 0 ? Object.fromEntries(change) : null;
}

export const settingsChangeText = (change: SettingsChange): string =>
  Object.entries(change)
    .map(([key, value]) => `${key}: ${key === "strategy" ? chatModeName(value) : value}`)
    .join(" · ");

/** What the user is asked before a change in words holds. */
export function settingsQuestion({ vendor, model, strategy }: SettingsChange, onlyHere: boolean): string {
  // A model stands for its vendor too: with both given, only the model is named.
  const wanted = [
    model ?? (vendor && vendorLabel(vendor)),
    strategy && `the strategy ${chatModeName(strategy)}`,
  ];
  return `Use ${wanted.filter(Boolean).join(" and ")} on ${onlyHere ? "this computer" : "all devices"}?`;
}

export function sharedSettingsText(state: SharedSettings | null | undefined): string {
  if (!state) return "";
  // An empty vendor or model means that none is fixed, so words take its place.
  return `${state.vendor || "any vendor"} · ${state.model || "automatic model"} · ${chatModeName(state.strategy)}`;
}

export function sharedSettingsResultText({
  status,
  replayed,
  changed,
  state,
}: Result<"commands.execute">): string {
  const now = sharedSettingsText(state);
  // Comes before the other outcomes, because after a conflict the state is the other device's and
  // not what was asked for.
  if (status === "conflict")
    return `Another device changed these settings first, so nothing was overwritten. Current settings: ${now}.`;
  // Tested before "changed", so a repeated request is not told as newly applied.
  if (replayed) return `That change was already applied. Current settings: ${now}.`;
  return changed ? `Applied. Shared settings are now ${now}.` : `Already set. Shared settings are ${now}.`;
}
