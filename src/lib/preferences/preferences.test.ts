/*
 * Runs the preference hooks and helpers against the browser's storage and, where they need one, a
 * fake service. `fakeService` takes a table of replies by method and path, in which a number such
 * as 500 makes the call fail. Some tests change that table midway, so that the same hook meets
 * first a failure and then an answer, or the reverse. The service's recorded calls and bodies show
 * what was sent, and what was rightly held back.
 */
import { act, renderHook, waitFor } from "@testing-library/react";
import { beforeEach, expect, it, vi } from "vitest";
import { fakeService } from "#tests/fakeService.ts";
import { authStore } from "../stores/auth.ts";
import { clearVendorKeys, setVendorKey } from "../vault/vendorKeys.ts";
import { requestFirstRunChecklist, useFirstRun } from "./firstRun.ts";
import { FREE_AUTO_MODEL, filterAvailableModels } from "./modelFilter.ts";
import { readPromptPrefs, savePromptPrefs, usePromptPrefsListener } from "./promptPrefs.ts";
import { useModelPreferences } from "./useModelPreferences.ts";
import { readUserMode, UserModeProvider, useUserMode } from "./userMode.tsx";

// A key left from another test would count in the checklist, whose test expects two steps done
// before it sets a key itself.
beforeEach(() => {
  vi.restoreAllMocks();
  clearVendorKeys();
});

// In the second row the present key holds no valid mode, so the older key decides: "true" gives
// advanced.
it.each([
  [{ dw_user_mode: "simple", dw_show_advanced: "true" }, "simple"],
  [{ dw_user_mode: "nonsense", dw_show_advanced: "true" }, "advanced"],
  [{ dw_ui_level: "intermediate" }, "advanced"],
  [{ dw_ui_level: "novice" }, "standard"],
  [{}, "standard"],
])("starts with the mode stored as %j", (stored, mode) => {
  for (const [key, value] of Object.entries(stored)) localStorage.setItem(key, value);
  expect(readUserMode()).toBe(mode);
  // The first read may have moved an older key to the present one. The second must find the same
  // mode there.
  expect(readUserMode()).toBe(mode);
});

it("announces only the run settings that others follow", () => {
  const heard = vi.fn();
  renderHook(() => usePromptPrefsListener(heard));
  savePromptPrefs({ showCost: true });
  savePromptPrefs({ temperature: 0.4, budget: 2 });
  // One call, not two: `showCost` is not among the announced keys, so the first save is silent,
  // and `budget` is left out of the second.
  expect(heard.mock.calls).toEqual([[{ temperature: 0.4 }]]);
  expect(readPromptPrefs()).toEqual({ showCost: true, temperature: 0.4, budget: 2 });
});

it("offers the models that this browser can use", () => {
  const keyless = { vendor: "corvane", model_id: "small", keyless_allowed: true };
  const keyed = { vendor: "openai", model_id: "large" };
  const other = { vendor: "google", model_id: "other" };
  expect(filterAvailableModels([keyed, other], new Set())).toEqual([FREE_AUTO_MODEL]);
  expect(filterAvailableModels([keyless, keyed, other], new Set())).toEqual([keyless]);
  const vendors = new Set(["openai", "openrouter"]);
  // The shared free model drops out although openrouter has a key here; it is the fallback for a
  // browser without keys. The google model drops out for want of one.
  expect(filterAvailableModels([keyless, keyed, other, FREE_AUTO_MODEL], vendors)).toEqual([keyless, keyed]);
});

it("does not replace favourites that it has not loaded", async () => {
  const stored = [{ vendor: "a", model_id: "1", display_name: "One" }];
  const service = fakeService({ "GET /v1/account/preferences": 500 });
  const { result } = renderHook(() => useModelPreferences());
  await waitFor(() => expect(result.current.loading).toBe(false));
  const model = { vendor: "b", model_id: "2", display_name: "Two" };
  await act(() => result.current.toggle(model));
  // The toggle tries to load the choices once more, fails again and sends nothing. A list built on
  // nothing would overwrite the stored one.
  expect(service.calls).not.toContain("POST /v1/account/preferences");

  service.answers["GET /v1/account/preferences"] = { favorite_models: stored };
  service.answers["POST /v1/account/preferences"] = {};
  await act(() => result.current.toggle(model));
  // `base` holds the lists as they were before this change, and the new favourite takes its label
  // from `display_name`.
  expect(service.bodies.at(-1)).toEqual({
    favorite_models: [...stored, { vendor: "b", model_id: "2", label: "Two" }],
    base: { favorite_models: stored, favorite_vendors: [] },
  });
  expect(result.current.favorites[0]).toMatchObject({ label: "One" });

  service.answers["POST /v1/account/preferences"] = 500;
  await act(() => result.current.toggle({ vendor: "c", model_id: "3" }));
  // Two favourites were known, the third showed at once, and the refusal made the hook load again.
  // The fake service still answers with the one in `stored`.
  expect(result.current.favorites).toHaveLength(1);
});

it("has its models as soon as the service runs, also on a page that was open before", async () => {
  const service = fakeService({ "GET /v1/models": 503, "GET /v1/account/preferences": {} });
  const { result } = renderHook(() => useModelPreferences());
  await waitFor(() => expect(result.current.loading).toBe(false));
  expect(result.current.availableModels).toEqual([]);
  service.answers["GET /v1/models"] = { models: [{ vendor: "ollama", model_id: "small" }] };
  // The event alone brings the second load. `void` keeps `act` from being handed the boolean that
  // `dispatchEvent` returns.
  act(() => void window.dispatchEvent(new Event("online")));
  await waitFor(() => expect(result.current.availableModels).toHaveLength(1));
});

it("takes the account's mode on a browser that has made no choice of its own", async () => {
  authStore.setState({ user: null });
  const service = fakeService({ "GET /v1/prefs": { prefs: { user_mode: "advanced" } } });
  const open = () => renderHook(useUserMode, { wrapper: UserModeProvider });
  const { result } = open();
  expect(result.current.showAdvanced).toBe(false);
  act(() => authStore.getState().login({ id: "m" }));
  await waitFor(() => expect(result.current.showAdvanced).toBe(true));

  // This stores "standard" as the browser's own choice. The provider opened next starts from it
  // and does not ask the account, hence the single GET below.
  act(() => result.current.setShowAdvanced(false));
  expect(open().result.current.showAdvanced).toBe(false);
  expect(service.calls.filter((call) => call === "GET /v1/prefs")).toHaveLength(1);
});

it("leads an older account through its first steps only on request, and says once that all is set", async () => {
  fakeService({
    "GET /v1/sync/delta": { conversations: [{}] },
    "GET /v1/me/migration-status": { import_complete: true },
  });
  authStore.getState().login({ id: "m", created_at: "2024-01-01T00:00:00Z" });
  const { result } = renderHook(() => useFirstRun());
  await waitFor(() => expect(result.current.doneCount).toBe(2));
  expect(result.current.checklistVisible).toBe(false);
  act(requestFirstRunChecklist);
  expect(result.current.checklistVisible).toBe(true);
  act(() => setVendorKey("openai", "sk-1"));
  // Setting the key completes the third step, and the checklist stays in view to say so. When the
  // hook is opened anew with all three done, it shows nothing.
  expect(result.current).toMatchObject({ allSet: true, checklistVisible: true });

  const reopened = renderHook(() => useFirstRun());
  await waitFor(() => expect(reopened.result.current.doneCount).toBe(3));
  expect(reopened.result.current.showing).toBe(false);
});
