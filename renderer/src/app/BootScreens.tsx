/** What the window shows when it can't start, and when drawing it has failed. */
import { Component, type ErrorInfo, type ReactNode } from "react";
import { Button, Disclosure, LinkButton } from "#ui/index.ts";
import { desktopBridge } from "../lib/bridge/index.ts";

/**
 * The frame that the screens below share: one main action, with details or a second way on beneath
 * it.
 */
function FailureScreen({
  title,
  text,
  action,
  onAction,
  children,
}: {
  title: string;
  text: string;
  action: string;
  onAction(): void;
  /** What stands under the way out. */
  children: ReactNode;
}) {
  return (
    <main className="failure-screen">
      <div className="pane-empty-state" role="alert">
        <h1 className="title">{title}</h1>
        <p className="pane-empty-state__text">{text}</p>
        <Button variant="primary" className="pane-empty-state__action" onClick={onAction}>
          {action}
        </Button>
        {children}
      </div>
    </main>
  );
}

/**
 * The code is left out when the error has none. With a message "timed out" and a code "E1", the
 * diagnostics show "timed out" and, on the next line, "code: E1".
 */
export interface BootFailure {
  message: string;
  code?: string;
}

export function BridgeErrorScreen({ error, onRetry }: { error: BootFailure | undefined; onRetry(): void }) {
  // Looked up at each drawing, to tell two cases apart: without a bridge object the call never got
  // through, and with one it was answered by an error. The text and the diagnostics both follow
  // from it.
  const present = desktopBridge() !== undefined;
  return (
    <FailureScreen
      title="Corvane Desktop's app engine isn't responding"
      text={
        present
          ? "Corvane Desktop's native bridge answered with an error instead of your identity status."
          : "The renderer couldn't reach Corvane Desktop's native bridge. This usually means the app process didn't finish starting."
      }
      action="Retry"
      onAction={onRetry}
    >
      <Disclosure summary="Diagnostics">
        <p>window.corvaneDesktop: {present ? "present" : "not present"}</p>
        {error && <pre>{error.code ? `${error.message}\ncode: ${error.code}` : error.message}</pre>}
      </Disclosure>
    </FailureScreen>
  );
}

/** Nothing tells a locked credential store from one that has lost the key, so there is a way on for both. */
export function KeysOutOfReachScreen({ onRetry, onSetUp }: { onRetry(): void; onSetUp(): void }) {
  // In App, trying again reads the boot state anew, while the link goes straight to onboarding
  // without another read.
  return (
    <FailureScreen
      title="Corvane can't reach your keys"
      text="This computer has an identity, but the system's credential store didn't hand out its key. It is probably locked: unlock it and try again. If a second store was installed since, such as GNOME Keyring beside KDE's, remove that one and log in again. Nothing has been changed."
      action="Try again"
      onAction={onRetry}
    >
      <LinkButton onClick={onSetUp}>Lost the key? Restore it or start anew</LinkButton>
    </FailureScreen>
  );
}

/** Replaces the whole window once anything below it fails to draw. */
export class RendererErrorBoundary extends Component<{ children: ReactNode }, { failure: unknown }> {
  /**
   * Here undefined stands for "nothing has failed", so a stored failure must never be undefined.
   */
  override state: { failure: unknown } = { failure: undefined };

  /**
   * React calls this with whatever was thrown, and draws again with the state it returns. Code may
   * throw undefined or null; a bare undefined would look like no failure, and the broken children
   * would be drawn once more, so an Error takes its place.
   */
  static getDerivedStateFromError(failure: unknown) {
    return { failure: failure ?? new Error("Unknown failure") };
  }

  /**
   * Only logs, with the component stack that React passes along. The switch to the failure screen
   * has been made by the state above.
   */
  override componentDidCatch(failure: unknown, context: ErrorInfo) {
    console.error("[corvane-desktop] renderer crashed", failure, context);
  }

  override render() {
    const { failure } = this.state;
    // Nothing sets the failure back to undefined, so once it is set the children stay away until
    // the window is reloaded.
    if (failure === undefined) return this.props.children;
    // Something thrown that is no Error is turned into text: "offline" gives the message
    // "offline", and a stack that starts here and not where it was thrown.
    const { message, stack } = failure instanceof Error ? failure : new Error(String(failure));
    return (
      <FailureScreen
        title="Something went wrong"
        text="Corvane Desktop ran into an error it couldn't recover from on its own. Reloading usually fixes it."
        action="Reload Corvane Desktop"
        onAction={() => window.location.reload()}
      >
        <Disclosure summary="Diagnostics">
          <pre>{stack ? `${message}\n\n${stack}` : message}</pre>
        </Disclosure>
      </FailureScreen>
    );
  }
}
