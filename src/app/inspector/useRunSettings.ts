/** The Run settings: this browser's values under the account's, and the user's edits over both. */
import { useEffect, useRef, useState } from "react";
import { useLoad } from "#ui/index.ts";
import { modelOfPin, pinOf } from "../../lib/chat/models.ts";
import {
  readPromptPrefs,
  savePromptPrefs,
  usePromptPrefsListener,
} from "../../lib/preferences/promptPrefs.ts";
import { useWindowEvent } from "../../lib/useWindowEvent.ts";
import { loadRunPreferences, saveRunPreferences } from "./api.ts";

const DEFAULT_RUN_SETTINGS = {
  modelPin: "auto",
  temperature: 0.7,
  temperatureAuto: true,
  maxTokens: 2048,
  webSearch: false,
  systemPrompt: "",
};

type RunSettings = typeof DEFAULT_RUN_SETTINGS;

const TYPING_PAUSE_MS = 600;

/** The last save. A panel that opens again waits for it, or it would show the text from before. */
let lastSave: Promise<unknown> = Promise.resolve();

function saveToAccount(change: Parameters<typeof saveRunPreferences>[0]): void {
  lastSave = lastSave.then(() => saveRunPreferences(change)).catch(() => {});
}

async function loadAccountSettings(): Promise<Partial<RunSettings>> {
  await lastSave;
  const { system_prompt, default_model, prompt_defaults } = await loadRunPreferences();
  return {
    ...prompt_defaults,
    ...(system_prompt != null && { systemPrompt: system_prompt }),
    ...(default_model && { modelPin: pinOf(default_model) }),
  };
}

/** Posts the instructions when the typing pauses, and at once when the panel or the page goes. */
function useInstructionsSaver(): (text: string) => void {
  const waiting = useRef<{ text: string; timer: ReturnType<typeof setTimeout> } | null>(null);
  const [flush] = useState(() => () => {
    if (!waiting.current) return;
    clearTimeout(waiting.current.timer);
    saveToAccount({ system_prompt: waiting.current.text });
    waiting.current = null;
  });
  useEffect(() => flush, [flush]);
  useWindowEvent("pagehide", flush);
  return (text) => {
    clearTimeout(waiting.current?.timer);
    waiting.current = { text, timer: setTimeout(flush, TYPING_PAUSE_MS) };
  };
}

export function useRunSettings() {
  const [stored] = useState(readPromptPrefs);
  const { data: ofAccount } = useLoad(loadAccountSettings);
  const [edits, setEdits] = useState<Partial<RunSettings>>({});
  usePromptPrefsListener((changed) => setEdits((earlier) => ({ ...earlier, ...changed })));
  const saveInstructions = useInstructionsSaver();

  return {
    settings: { ...DEFAULT_RUN_SETTINGS, ...stored, ...ofAccount, ...edits },
    change: (change: Partial<RunSettings>) => void savePromptPrefs(change),
    chooseModel(modelPin: string) {
      savePromptPrefs({ modelPin, modelPinExplicit: true });
      const [vendor = ""] = modelPin.split(":");
      saveToAccount({
        default_model: modelPin === "auto" ? null : { vendor, model_id: modelOfPin(modelPin) },
      });
    },
    writeInstructions(systemPrompt: string) {
      savePromptPrefs({ systemPrompt });
      saveInstructions(systemPrompt);
    },
  };
}
