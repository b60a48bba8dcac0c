/** Send, and Stop for as long as there is a turn to stop. */
import { Square } from "lucide-react";
import { Button, SvgIcon } from "#ui/index.ts";
import { offlineBannerId, useIsMobile, useOnlineStatus } from "../../../lib/preferences/useBrowser.ts";
import { useChatPage, useConversationState, usePageState } from "../state/context.ts";
import type { ChatPage } from "../state/page.ts";
import { stopGeneration, submit } from "../turn/send.ts";
import { focusMessageBox } from "./MessageBox.tsx";

export function SendButton({ locked }: { locked: boolean }) {
  const page = useChatPage();
  const phase = useConversationState((state) => (state.sendsOnceOpen ? "preparing" : state.phase));
  const hasDraft = usePageState(({ input }) => /\S/.test(input));
  const isOnline = useOnlineStatus();
  const isMobile = useIsMobile();
  const isRunning = phase === "loading" || phase === "streaming";

  /** The pressed button gives way to the other one, and the focus must not get lost with it. */
  const press = (action: (page: ChatPage) => unknown) => () => {
    action(page);
    if (!isMobile) focusMessageBox();
  };

  return (
    <span className="composer__send">
      {(isRunning || phase === "preparing") && (
        <Button
          small
          aria-label="Stop generating"
          // The second click of a double click on Send lands here.
          onClick={({ detail }) => detail < 2 && press(stopGeneration)()}
        >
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
          disabled={!hasDraft || !isOnline || locked}
          {...(!isOnline && {
            title: "Sending is paused while you are offline",
            "aria-describedby": offlineBannerId,
          })}
          onClick={press(submit)}
        >
          Send <span className="composer__key" data-drawn="↵" aria-hidden="true" />
        </Button>
      )}
    </span>
  );
}
