/** Send, and Stop for as long as there is a turn to stop. */
import { Square } from "lucide-react";
import { Button, SvgIcon } from "../../../../ui/index.ts";
import { offlineBannerId, useOnlineStatus } from "../../../lib/preferences/useBrowser.ts";
import { useChatPage, useConversationState, usePageState } from "../state/context.ts";
import { stopGeneration, submit } from "../turn/send.ts";

export function SendButton({ locked }: { locked: boolean }) {
  const page = useChatPage();
  const phase = useConversationState((state) => state.phase);
  const hasDraft = usePageState(({ input }) => /\S/.test(input));
  const isOnline = useOnlineStatus();
  const isRunning = phase === "loading" || phase === "streaming";

  return (
    <span className="composer__send">
      {(isRunning || phase === "preparing") && (
        <Button small aria-label="Stop generating" onClick={() => stopGeneration(page)}>
          <SvgIcon of={Square} small /> Stop
        </Button>
      )}
      {phase === "preparing" && (
        <Button small variant="send" disabled aria-busy>
          <span className="ring" /> Checking…
        </Button>
      )}
      {(phase === "idle" || phase === "opening") && (
        <Button
          small
          variant="send"
          disabled={!hasDraft || !isOnline || locked || phase === "opening"}
          {...(!isOnline && {
            title: "Sending is paused while you are offline",
            "aria-describedby": offlineBannerId,
          })}
          onClick={() => void submit(page)}
        >
          Send <span className="composer__key" data-drawn="⌘↵" aria-hidden="true" />
        </Button>
      )}
    </span>
  );
}
