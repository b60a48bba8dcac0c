/** What the window shows when it can't start, and when drawing it has failed. */
import { Component, type ErrorInfo, type ReactNode } from "react";
import { Button, Reveal } from "../../../ui/index.ts";
import { desktopBridge } from "../lib/bridge/index.ts";

function FailureScreen({
  title,
  text,
  action,
  onAction,
  diagnostics,
}: {
  title: string;
  text: string;
  action: string;
  onAction(): void;
  diagnostics: ReactNode;
}) {
  return (
    <main className="failure-screen">
      <div className="pane-empty-state" role="alert">
        <h1 className="title">{title}</h1>
        <p className="pane-empty-state__text">{text}</p>
        <Button look="primary" className="pane-empty-state__action" onClick={onAction}>
          {action}
        </Button>
        <Reveal summary="Diagnostics">{diagnostics}</Reveal>
      </div>
    </main>
  );
}

export interface BootFailure {
  message: string;
  code?: string;
}

export function BridgeErrorScreen({ error, onRetry }: { error: BootFailure | undefined; onRetry(): void }) {
  const present = desktopBridge() !== undefined;
  return (
    <FailureScreen
      title="Corvane Desktop's app engine isn't responding"
      text={
        present
          ? "The desktop application's native bridge answered with an error instead of your identity status."
          : "The renderer couldn't reach the desktop application's native bridge. This usually means the app process didn't finish starting."
      }
      action="Retry"
      onAction={onRetry}
      diagnostics={
        <>
          <p>window.corvaneDesktop: {present ? "present" : "not present"}</p>
          {error && <pre>{error.code ? `${error.message}\ncode: ${error.code}` : error.message}</pre>}
        </>
      }
    />
  );
}

/** Replaces the whole window once anything below it fails to draw. */
export class RendererErrorBoundary extends Component<{ children: ReactNode }, { failure: unknown }> {
  override state: { failure: unknown } = { failure: undefined };

  static getDerivedStateFromError(failure: unknown) {
    return { failure: failure ?? new Error("Unknown failure") };
  }

  override componentDidCatch(failure: unknown, context: ErrorInfo) {
    console.error("[corvane-desktop] renderer crashed", failure, context);
  }

  override render() {
    const { failure } = this.state;
    if (failure === undefined) return this.props.children;
    const { message, stack } = failure instanceof Error ? failure : new Error(String(failure));
    return (
      <FailureScreen
        title="Something went wrong"
        text="Corvane Desktop ran into an error it couldn't recover from on its own. Reloading usually fixes it."
        action="Reload Corvane Desktop"
        onAction={() => window.location.reload()}
        diagnostics={<pre>{stack ? `${message}\n\n${stack}` : message}</pre>}
      />
    );
  }
}
