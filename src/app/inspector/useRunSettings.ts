/** The Run settings: this browser's values under the account's, and the user's edits over both. */
import { useEffect, useEffectEvent, useState } from "react";
import type { AccountPreferences } from "#common/preferences.ts";
import { useLoad } from "#ui/index.ts";
import { modelOfPin, pinOf } from "../../lib/chat/models.ts";
import { useRecordForm } from "../../lib/drafts/useRecordForm.ts";
import {
  readPromptPrefs,
  savePromptPrefs,
  usePromptPrefsListener,
} from "../../lib/preferences/promptPrefs.ts";
import { useWindowEvent } from "../../lib/useWindowEvent.ts";
import { loadPreferences, savePreferences } from "./api.ts";

/**
 * Lies beneath all other sources, so each setting has a value even in a new browser with no
 * account answer yet.
 */
const DEFAULT_RUN_SETTINGS = {
  modelPin: "auto",
  temperature: 0.7,
  temperatureAuto: true,
  maxTokens: 0,
  webSearch: false,
  systemPrompt: "",
};

type RunSettings = typeof DEFAULT_RUN_SETTINGS;

/**
 * A single object for all renders; a literal {} as the default would hand the form a new record
 * each time until the account has answered.
 */
const NOT_LOADED = {};
const TYPING_PAUSE_MS = 600;

/** The last save. A panel that opens again waits for it, or it would show what stood there before. */
let lastSave: Promise<unknown> = Promise.resolve();

/**
 * The caller gets the promise that can fail and must deal with it. lastSave gets one that cannot,
 * so a failed save does not keep the settings from loading.
 */
function save(change: Parameters<typeof savePreferences>[0]): Promise<unknown> {
  const saving = savePreferences(change);
  lastSave = saving.catch(() => {});
  return saving;
}

async function loadAccountSettings() {
  await lastSave;
  return loadPreferences();
}

/**
 * The account's instructions, saved when the typing pauses, and at once when the panel or the page goes. What could not
 * be saved is a draft until it can.
 */
function useInstructions(ofAccount: Partial<AccountPreferences> = NOT_LOADED) {
  const form = useRecordForm<Pick<Partial<AccountPreferences>, "system_prompt">>(
    "run-instructions",
    ofAccount,
    save,
  );
  const { busy, error } = form.save;
  const text = form.hasChanges ? form.values.system_prompt : undefined;
  // An error or a conflict stops the automatic saving until the user acts. While a save is running
  // this is false; if changes remain afterwards it turns true again and starts a new pause.
  const isWaiting = text !== undefined && !busy && !error && !form.conflict;
  // An effect event reads the values of the latest render, so the effect below with no
  // dependencies does not save the text of the first one.
  const flush = useEffectEvent(() => {
    if (isWaiting) void form.submit("The instructions are not saved.");
  });
  // Each change of text clears the running timer: keys at 0 and 400 ms lead to one save at 1000
  // ms.
  useEffect(() => {
    if (text === undefined || !isWaiting) return;
    const timer = setTimeout(() => flush(), TYPING_PAUSE_MS);
    return () => clearTimeout(timer);
  }, [text, isWaiting]);
  useEffect(() => () => flush(), []);
  // Leaving the page does not unmount the panel, so the cleanup above would not run then.
  useWindowEvent("pagehide", () => flush());

  const { conflict } = form;
  return {
    ...form,
    conflict: conflict && {
      ...conflict,
      takeTheirs() {
        // The chat sends this browser's copy.
        savePromptPrefs({ systemPrompt: conflict.conflicts[0]?.theirs });
        return conflict.takeTheirs();
      },
    },
  };
}

export function useRunSettings() {
  const [stored] = useState(() => ({ ...DEFAULT_RUN_SETTINGS, ...readPromptPrefs() }) as RunSettings);
  const { data: ofAccount } = useLoad(loadAccountSettings);
  const [edits, setEdits] = useState<Partial<RunSettings>>({});
  // This is the one place where edits are set. change and chooseModel only write the browser's
  // copy, and what they wrote comes back through this listener.
  usePromptPrefsListener((changed) => setEdits((earlier) => ({ ...earlier, ...changed })));
  const instructions = useInstructions(ofAccount);

  // Later lines win: with a temperature of 0.7 stored, 0.2 in the account and 0.9 edited, 0.9 is
  // shown. The instructions come from their form instead, and from the browser's copy only while
  // the form has none.
  return {
    settings: {
      ...stored,
      ...ofAccount?.prompt_defaults,
      ...(ofAccount?.default_model && { modelPin: pinOf(ofAccount.default_model) }),
      ...edits,
      systemPrompt: instructions.values.system_prompt ?? stored.systemPrompt,
    },
    change: (change: Partial<RunSettings>) => void savePromptPrefs(change),
    // "auto" is saved as null, which clears the account's default. A failed save is passed over,
    // since the browser's copy already holds the choice.
    chooseModel(modelPin: string) {
      savePromptPrefs({ modelPin, modelPinExplicit: true });
      const [vendor = ""] = modelPin.split(":");
      const default_model = modelPin === "auto" ? null : { vendor, model_id: modelOfPin(modelPin) };
      save({ default_model }).catch(() => {});
    },
    instructions,
    // Clearing the error lets the automatic saving start again after a failure; without it,
    // further typing would only be kept as a draft.
    writeInstructions(systemPrompt: string) {
      savePromptPrefs({ systemPrompt });
      instructions.save.clearError();
      instructions.change({ system_prompt: systemPrompt });
    },
  };
}
