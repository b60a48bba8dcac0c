/** What goes along with a message: memory, a place in the history, a check of the answer. */

import { Button, Checkbox, cx, Select } from "#ui/index.ts";
import { countPinned } from "../../app/projects.ts";
import type { Project } from "../../lib/bridge/index.ts";
import type { VerifyLevel } from "./chatState.ts";
import { planeToChatMode } from "./preferences.ts";
import { useChat, useWorkbench } from "./useChat.ts";

/**
 * Whether the X-Ray is open belongs to the parent; the ribbon only shows it and asks for the
 * change.
 */
interface ContextRibbonInput {
  project: Project | undefined;
  xrayOpen: boolean;
  onToggleXray(): void;
}

/**
 * Each pair is the value that goes to the store and the label that the select shows for it.
 */
const LEVELS: readonly [VerifyLevel, string][] = [
  ["off", "Off"],
  ["basic", "Basic"],
  ["full", "Full"],
];

/**
 * Gives the bold title and the small note below it. A project "Barn" with 2 pinned items gives
 * "Barn" and "2 pinned, relevant files and memory"; in private mode the note ends in "files and
 * earlier chats" instead.
 */
function contextWords(
  enabled: boolean,
  isPrivate: boolean,
  project: Project | undefined,
): [title: string, note: string] {
  // This comes first, so an active project is not named while context is off.
  if (!enabled) return ["Raw prompt", "No project or memory context will be sent"];
  // Instructions go along too, the project's and the account's, so these are not all.
  const found = isPrivate ? "files and earlier chats" : "files and memory";
  if (!project) return ["Personal context", `Relevant ${found} go along`];
  const pinned = countPinned(project);
  // With nothing pinned the count is left out, as "0 pinned" would say nothing: the note is then
  // "Relevant files and memory go along".
  return [project.title, pinned > 0 ? `${pinned} pinned, relevant ${found}` : `Relevant ${found} go along`];
}

/**
 * Reads single fields of the chat state and writes changes straight back with store.setState, from
 * where they return through useChat. Only the X-Ray button goes by the parent's callback.
 */
export function ContextRibbon({ project, xrayOpen, onToggleXray }: ContextRibbonInput) {
  const { store } = useWorkbench();
  const contextEnabled = useChat((state) => state.contextEnabled);
  // In Incognito the checkbox shows unchecked and is disabled whatever this holds; the stored
  // value is not changed by that.
  const saveHistory = useChat((state) => state.saveHistory);
  const verifyLevel = useChat((state) => state.verifyLevel);
  // The state keeps a plane, and the controls are locked by mode: Incognito locks context and
  // saving, private mode locks verification.
  const mode = useChat((state) => planeToChatMode(state.contextPlane));
  // Also makes the select show "Off" without writing it to verifyLevel, so the ribbon itself
  // leaves the chosen level as it was.
  const isPrivate = mode === "private";
  const [title, note] = contextWords(contextEnabled, isPrivate, project);

  return (
    <div className="chat-context-ribbon">
      <span className={cx("status-dot", !contextEnabled && "status-dot--muted")} aria-hidden="true" />
      <div className="chat-context-ribbon__what">
        <strong title={title}>{title}</strong>
        <small title={note}>{note}</small>
      </div>
      <Button
        variant="quiet"
        small
        aria-pressed={contextEnabled}
        disabled={mode === "incognito"}
        title={mode === "incognito" ? "Memory is not used in Incognito" : undefined}
        onClick={() => store.setState({ contextEnabled: !contextEnabled })}
      >
        {contextEnabled ? "Context on" : "Raw"}
      </Button>
      <Checkbox
        checked={saveHistory && mode !== "incognito"}
        disabled={mode === "incognito"}
        title={mode === "incognito" ? "Nothing is saved in Incognito" : undefined}
        onChange={(event) => store.setState({ saveHistory: event.target.checked })}
      >
        Save
      </Checkbox>
      <span className="checkbox">
        Verify
        <Select
          quiet
          aria-label="Verification level"
          value={isPrivate ? "off" : verifyLevel}
          disabled={isPrivate}
          title={isPrivate ? "Private mode asks one model once, and checks nothing" : undefined}
          options={LEVELS}
          onPick={(level) => store.setState({ verifyLevel: level })}
        />
      </span>
      <Button variant="quiet" small aria-pressed={xrayOpen} onClick={onToggleXray}>
        {xrayOpen ? (
          "Hide Wire X-Ray"
        ) : (
          <span>
            Wire X-Ray <span className="aside">(Alt+X)</span>
          </span>
        )}
      </Button>
    </div>
  );
}
