/** Which of the composer's three layouts shows: the phone's, the simple one, or the full one. */
import { useComposerView } from "../../../lib/preferences/composerView.ts";
import { useIsMobile } from "../../../lib/preferences/useBrowser.ts";
import { useUserMode } from "../../../lib/preferences/userMode.tsx";

export function useComposerLayout() {
  const isMobile = useIsMobile();
  const [view] = useComposerView();
  const { showAdvanced: isExpert } = useUserMode();
  return { isMobile, isExpert, focused: isMobile || view === "focused" };
}
