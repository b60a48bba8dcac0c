/** Records for as long as Control+Shift+M, or Command+Shift+M, is held down. */

import { useEffect, useRef } from "react";
import { shortcutKey } from "#ui/helpers/shortcutKey.ts";
import type { VoiceController } from "./voiceController.ts";
import { canStart } from "./voiceState.ts";

const CHORD = ["m", "control", "meta", "shift"];

export function usePushToTalk(controller: VoiceController | undefined, disabled: boolean): void {
  // A turn that begins or ends while the keys are down must not make the window miss that they are let go.
  const resting = useRef(disabled);
  resting.current = disabled;
  useEffect(() => {
    if (!controller) return;
    let held = false;
    const press = (event: KeyboardEvent) => {
      const chord =
        (event.ctrlKey || event.metaKey) && event.shiftKey && !event.altKey && shortcutKey(event) === "m";
      if (!chord || event.repeat || resting.current) return;
      event.preventDefault();
      if (!canStart(controller.state.status)) return;
      held = true;
      void controller.start("hotkey");
    };
    const end = () => {
      if (!held) return;
      held = false;
      if (controller.state.status === "recording") controller.stop();
    };
    const release = (event: KeyboardEvent) => {
      if (CHORD.includes(shortcutKey(event))) end();
    };
    window.addEventListener("keydown", press);
    window.addEventListener("keyup", release);
    // A window without the focus does not hear that the keys are let go.
    window.addEventListener("blur", end);
    return () => {
      window.removeEventListener("keydown", press);
      window.removeEventListener("keyup", release);
      window.removeEventListener("blur", end);
    };
  }, [controller]);
}
