/** Which persona answers. Switching shows at once and rolls back on failure; the other tabs follow. */
import { create } from "zustand";
import type { personasApi } from "#common/api/personas.ts";
import { clientFor } from "../api/clientFor.ts";
import { failureStatus, failureText } from "../api/errors.ts";
import { openChannel } from "../openChannel.ts";
import { onSignOut } from "./auth.ts";

export interface Persona {
  id: string;
  name?: string | null;
  emoji?: string | null;
  avatar_kind?: string | null;
  avatar_ref?: string | null;
  description?: string | null;
  profile_json?: { sample_greeting?: string | null } | null;
  is_default?: boolean;
  is_system?: boolean;
}

interface ActivePersona {
  activeId: string | null;
  activeName: string | null;
  activeEmoji: string | null;
  activeAvatarKind: string | null;
  activeAvatarRef: string | null;
  activeDescription: string | null;
  activeGreeting: string | null;
}

export interface PersonaFailure {
  code: "HYDRATE_FAILED" | "ACTIVATE_FAILED";
  message: string;
  action?: unknown;
}

export interface PersonaState extends ActivePersona {
  status: "idle" | "pending" | "confirmed" | "error";
  lastError: PersonaFailure | null;
  _personas: Persona[];
  /** Asked for before the list was loaded. */
  _pendingActivate: string | null;
  hydrate(): Promise<void>;
  activate(id: string): Promise<void>;
}

/** The built-in one, which adds nothing to an answer. */
export const DEFAULT_PERSONA_ID = "corvane-default";

const call = clientFor<typeof personasApi>();

const CHANNEL = "corvane:active-persona";
const RETRY = { primary: { label: "Retry", kind: "retry" } };

const nobody = {
  activeId: null,
  activeName: null,
  activeEmoji: null,
  activeAvatarKind: null,
  activeAvatarRef: null,
  activeDescription: null,
  activeGreeting: null,
  status: "idle",
  lastError: null,
  _personas: [],
  _pendingActivate: null,
} as const;

const activeFields = (persona: Persona | undefined): ActivePersona => ({
  activeId: persona?.id ?? null,
  activeName: persona?.name || "Corvane",
  activeEmoji: persona?.emoji ?? null,
  activeAvatarKind: persona?.avatar_kind ?? null,
  activeAvatarRef: persona?.avatar_ref ?? null,
  activeDescription: persona?.description ?? null,
  activeGreeting: persona?.profile_json?.sample_greeting ?? null,
});

const findActive = (personas: readonly Persona[], activeId: string | null | undefined): Persona | undefined =>
  personas.find(({ id }) => id === activeId) ?? personas.find(({ is_default }) => is_default);

export type ActivationResult =
  | { ok: true; activeId: string }
  | { ok: false; message: string; action?: unknown; status: number | undefined };

export async function activatePersona(id: string): Promise<ActivationResult> {
  try {
    const { active_id } = await call("POST /v1/corvane/personas/:id/activate", { params: { id } });
    return { ok: true, activeId: active_id ?? id };
  } catch (failure) {
    const message = failureText(failure, "Failed to switch persona");
    const status = failureStatus(failure);
    const isNetwork = (failure as Error | null)?.name === "AbortError" || message.includes("Network");
    return isNetwork
      ? { ok: false, message: "Network error — try again", action: RETRY, status }
      : { ok: false, message, status };
  }
}

const tabId = Math.random().toString(36).slice(2);

const channel = openChannel(CHANNEL);

function tellOtherTabs(persona: Persona): void {
  try {
    channel?.postMessage({
      type: "persona-changed",
      activeId: persona.id,
      activeName: persona.name,
      source: tabId,
    });
  } catch {
    // The other tabs keep their persona until they load again.
  }
}

/** Answers for an account that has signed out meanwhile are dropped. */
let session = 0;

export const personaStore = create<PersonaState>()((set, get) => ({
  ...nobody,
  _personas: [],

  async hydrate() {
    if (get().status === "pending") return;
    const mine = session;
    const before = get().activeId;
    set({ status: "pending", lastError: null });
    try {
      const { personas, active_id } = await call("GET /v1/corvane/personas");
      if (mine !== session) return;
      // The one that was chosen while the list was on its way is newer than the answer.
      if (get().activeId !== before) return set({ _personas: personas });
      const asked = get()._pendingActivate;
      set({
        ...activeFields(findActive(personas, active_id)),
        _personas: personas,
        _pendingActivate: null,
        status: "idle",
        lastError: null,
      });
      // Without any persona to activate, asking again would only load the empty list again.
      if (asked !== null && personas.length > 0) await get().activate(asked);
    } catch (failure) {
      if (mine !== session) return;
      const message = failureText(failure, "Failed to load personas");
      set({ status: "error", lastError: { code: "HYDRATE_FAILED", message } });
    }
  },

  async activate(id) {
    const before = get();
    if (id === before.activeId && before.status !== "error") return;
    if (before._personas.length === 0) {
      set({ _pendingActivate: id });
      await get().hydrate();
      return;
    }
    const mine = session;
    const findAsked = () => get()._personas.find((candidate) => candidate.id === id);
    if (!findAsked()) {
      // It was made elsewhere since the list was read, and would be chosen without any effect.
      const newer = await call("GET /v1/corvane/personas").catch(() => null);
      if (mine !== session) return;
      if (newer) set({ _personas: newer.personas });
    }
    const persona = findAsked();
    if (!persona) return;
    set({ ...activeFields(persona), status: "pending", lastError: null });
    const result = await activatePersona(id);
    if (mine !== session) return;
    if (result.ok) {
      set({ status: "confirmed" });
      tellOtherTabs(persona);
      return;
    }
    const { activeId, activeName, activeEmoji, activeAvatarKind, activeAvatarRef } = before;
    const { activeDescription, activeGreeting } = before;
    set({
      activeId,
      activeName,
      activeEmoji,
      activeAvatarKind,
      activeAvatarRef,
      activeDescription,
      activeGreeting,
      status: "error",
      lastError: { code: "ACTIVATE_FAILED", message: result.message, action: result.action ?? null },
    });
  },
}));

/** One that was chosen on another device, in another tab or in the window answers here too, so this page must name it. */
export async function followActivePersona(): Promise<void> {
  const before = personaStore.getState();
  if (before.status === "pending") return;
  const { personas, active_id } = await call("GET /v1/corvane/personas");
  // It may have been switched here meanwhile, or somebody else has signed in.
  if (personaStore.getState() !== before) return;
  personaStore.setState({ ...activeFields(findActive(personas, active_id)), _personas: personas });
}

channel?.addEventListener("message", ({ data }) => {
  if (data?.type !== "persona-changed" || data.source === tabId) return;
  const persona = personaStore.getState()._personas.find((candidate) => candidate.id === data.activeId);
  if (persona) personaStore.setState({ ...activeFields(persona), status: "confirmed" });
});

onSignOut(() => {
  session += 1;
  personaStore.setState({ ...nobody, _personas: [] });
});
