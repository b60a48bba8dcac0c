/** The generation settings and their presets. Only the Chat defaults section reads them. */
import { Brain, Code, FlaskConical, PenLine, Search, Sparkles } from "lucide-react";
import { localStore, readStoredObject } from "#ui/index.ts";

/**
 * Holds the default generation settings, the presets built on them, and the reading of what the
 * browser has stored. The defaults are the base for all of it: they give the settings their type,
 * fill in what a preset leaves out, and decide which stored fields are accepted. A preset carries
 * a full set of those fields, so choosing one replaces them all, and the active preset is then
 * recognised from the settings alone, without an id being stored.
 */
export const PRO_SETTINGS_KEY = "dw_pro_settings";

/**
 * The keys double as the list of fields that loading accepts, so a field removed here is also
 * dropped from stored settings. The cast on maxTokens lets it hold null for an emptied limit.
 */
const DEFAULT_SETTINGS = {
  temperature: 0.7,
  temperatureAuto: true,
  topP: 0.95,
  maxTokens: 4096 as number | null,
  routing: "single",
  webSearch: "auto",
  stream: true,
  format: "markdown",
  citations: false,
  piiDetection: "off",
  auditLevel: "basic",
};

/** No preset names `codeExec`; absent, it reads as on. */
export type ProSettings = typeof DEFAULT_SETTINGS & { codeExec?: boolean };

/**
 * Later spreads win. Writing, for example, gets its own 0.8, 0.9 and "off", keeps 4096 tokens and
 * "single" from the defaults, and has Auto off so that its temperature counts.
 */
const tuned = (settings: Partial<ProSettings>): ProSettings => ({
  ...DEFAULT_SETTINGS,
  temperatureAuto: false,
  ...settings,
});

export const CHAT_PRESETS = [
  {
    id: "default",
    icon: Sparkles,
    label: "Default",
    sub: "Balanced, auto everything",
    settings: DEFAULT_SETTINGS,
  },
  {
    id: "code-review",
    icon: Code,
    label: "Code Review",
    sub: "Temp 0.2 · reasoning high · strict policy",
    settings: tuned({
      temperature: 0.2,
      maxTokens: 8192,
      webSearch: "off",
      piiDetection: "redact",
      auditLevel: "full",
    }),
  },
  {
    id: "deep-research",
    icon: Search,
    label: "Deep Research",
    sub: "Web search · citations · council 3-model",
    settings: tuned({
      temperature: 0.5,
      maxTokens: 8192,
      routing: "council",
      webSearch: "always",
      citations: true,
    }),
  },
  {
    id: "writing",
    icon: PenLine,
    label: "Writing",
    sub: "Temp 0.8 · creative · no memory retrieval",
    settings: tuned({ temperature: 0.8, topP: 0.9, webSearch: "off" }),
  },
  {
    id: "brainstorm",
    icon: Brain,
    label: "Brainstorm",
    sub: "Temp 1.0 · 5 alternatives · no policy",
    settings: tuned({ temperature: 1, topP: 0.9, maxTokens: 2048, routing: "council", auditLevel: "off" }),
  },
  {
    id: "scientific",
    icon: FlaskConical,
    label: "Scientific",
    sub: "Confidence scores · deterministic · citations",
    settings: tuned({ temperature: 0.1, maxTokens: 8192, webSearch: "off", stream: false, citations: true }),
  },
];

/**
 * These three fields tell the presets apart, so a new preset must differ from each other one in at
 * least one of them; otherwise the earlier entry wins. Changing top-p alone keeps the preset
 * active.
 */
export const findActivePreset = ({ temperature, routing, webSearch }: ProSettings) =>
  CHAT_PRESETS.find(
    ({ settings }) =>
      settings.temperature === temperature &&
      settings.routing === routing &&
      settings.webSearch === webSearch,
  );

export function loadProSettings(): ProSettings {
  // Stored nulls and unknown names are dropped here, so that they can't cover a default. codeExec
  // is let through by name because the defaults lack it.
  const known = Object.entries(readStoredObject(localStore, PRO_SETTINGS_KEY)).filter(
    ([field, value]) => value !== null && (field === "codeExec" || Object.hasOwn(DEFAULT_SETTINGS, field)),
  );
  // A stored { temperature: 0.3, topP: null, old: 1 } comes out as the defaults with temperature
  // 0.3: top-p is 0.95 again and "old" is gone.
  return { ...DEFAULT_SETTINGS, ...Object.fromEntries(known) };
}
