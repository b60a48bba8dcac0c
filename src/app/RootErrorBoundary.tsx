/** The last stop for errors: a page that no longer loads, or an app that can't go on. */
import { Component, type ReactNode } from "react";
import { Button, LinkButton } from "#ui/index.ts";
import { ErrorDetails } from "./ErrorDetails.tsx";
import { isChunkLoadError, reloadForNewChunks } from "./staleModules.ts";

interface State {
  error: unknown;
  failed: boolean;
}

export class RootErrorBoundary extends Component<{ children: ReactNode }, State> {
  override state: State = { error: null, failed: false };

  static getDerivedStateFromError(error: unknown): State {
    return { error, failed: true };
  }

  override componentDidCatch(error: unknown): void {
    if (!isChunkLoadError(error) || reloadForNewChunks()) return;
    // Offline nothing can be fetched; the page goes on by itself once it can.
    window.addEventListener("online", () => window.location.reload(), { once: true });
  }

  override render(): ReactNode {
    const { error, failed } = this.state;
    if (!failed) return this.props.children;
    if (isChunkLoadError(error)) {
      return (
        <main className="full-notice">
          <h1 className="title">Updating to the latest version…</h1>
          <p className="lead">
            If this doesn’t refresh automatically,{" "}
            <LinkButton onClick={() => reloadForNewChunks(true)}>reload now</LinkButton>.
          </p>
        </main>
      );
    }
    return (
      <main className="full-notice">
        <h1 className="title">Corvane — App Error</h1>
        <pre className="full-notice__text">{(error as Error | null)?.message}</pre>
        <ErrorDetails text={(error as Error | null)?.stack}>
          <Button onClick={() => window.location.reload()}>Reload</Button>
        </ErrorDetails>
      </main>
    );
  }
}
