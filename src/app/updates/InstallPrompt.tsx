/** Invites people on a phone to put the app on their home screen, once. */
import { Download, Share, X } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { localStore } from "#ui/helpers/storage.ts";
import { Button, IconButton, SvgIcon } from "#ui/index.ts";
import { useResponsive } from "../../lib/preferences/useBrowser.ts";

/**
 * Holds “1” once the invitation was closed or its install button used; either way it doesn't come
 * back.
 */
const DISMISSED_KEY = "dw_install_dismissed";
const PROMPT_DELAY_MS = 3000;
const IOS_HINT_DELAY_MS = 4000;

/**
 * Only the parts used here of an event that TypeScript's own DOM types lack.
 */
interface InstallPromptEvent extends Event {
  prompt(): Promise<unknown>;
  userChoice: Promise<unknown>;
}

/**
 * Safari on iOS has its own navigator.standalone, which the standard types don't know.
 */
export const isStandaloneDisplay = (): boolean =>
  Boolean(
    window.matchMedia?.("(display-mode: standalone)").matches ||
      (navigator as { standalone?: boolean }).standalone,
  );

/**
 * An iPad may call itself “MacIntel”, so several touch points tell it from a Mac. Other browsers
 * on iOS also name WebKit and are ruled out by their own marks.
 */
export function isIosSafari({ userAgent, platform, maxTouchPoints }: Navigator = navigator): boolean {
  const isIos = /iPhone|iPad|iPod/.test(userAgent) || (platform === "MacIntel" && maxTouchPoints > 1);
  return isIos && /WebKit/.test(userAgent) && !/CriOS|FxiOS|EdgiOS|OPiOS/.test(userAgent);
}

export function InstallPrompt() {
  const { isMobile } = useResponsive();
  const [shown, setShown] = useState<"prompt" | "ios" | null>(null);
  const stored = useRef<InstallPromptEvent | null>(null);

  useEffect(() => {
    if (isStandaloneDisplay() || localStore.get(DISMISSED_KEY) === "1") return;
    const timers: ReturnType<typeof setTimeout>[] = [];
    const onPrompt = (event: Event) => {
      // Holds back the browser's own invitation; the event is kept so that the button can open it
      // later.
      event.preventDefault();
      stored.current = event as InstallPromptEvent;
      timers.push(setTimeout(() => setShown("prompt"), PROMPT_DELAY_MS));
    };
    window.addEventListener("beforeinstallprompt", onPrompt);
    // Safari on iOS sends no such event, so only time can bring up the hint.
    if (isIosSafari()) timers.push(setTimeout(() => setShown("ios"), IOS_HINT_DELAY_MS));
    return () => {
      window.removeEventListener("beforeinstallprompt", onPrompt);
      for (const timer of timers) clearTimeout(timer);
    };
  }, []);

  // The width is judged at each render: a hint that fell due in a wide window appears once it is
  // narrow.
  if (!shown || !isMobile) return null;

  const dismiss = () => {
    setShown(null);
    localStore.set(DISMISSED_KEY, "1");
  };
  const install = async () => {
    try {
      await stored.current?.prompt();
      await stored.current?.userChoice;
    } catch {
      // The browser may refuse; the invitation has done its work either way.
    }
    // One event can prompt only once.
    stored.current = null;
    dismiss();
  };

  return (
    <div className="install-prompt sheet" role="dialog" aria-label="Install Corvane">
      {shown === "ios" ? (
        <p>
          Install Corvane: tap the Share <SvgIcon of={Share} small /> button, then “Add to Home Screen”.
        </p>
      ) : (
        <>
          <p>Install Corvane for a faster, app-like experience.</p>
          <Button variant="primary" small onClick={install}>
            <SvgIcon of={Download} small /> Install
          </Button>
        </>
      )}
      <IconButton label="Dismiss" icon={X} onClick={dismiss} />
    </div>
  );
}
