/** The last stop for errors: a page that no longer loads, or an app that can't go on. */
import { Component, type ReactNode } from "react";
import { Button } from "#ui/index.ts";
import { ErrorDetails } from "./ErrorDetails.tsx";
import { MissingCode } from "./MissingCode.tsx";
import { isChunkLoadError } from "./staleModules.ts";

/**
 * `failed` stands apart from `error` because JavaScript can throw anything, even null, so the
 * value alone can't tell whether something went wrong.
 */
interface State {
  error: unknown;
  failed: boolean;
}

export class RootErrorBoundary extends Component<{ children: ReactNode }, State> {
  override state: State = { error: null, failed: false };

  static getDerivedStateFromError(error: unknown): State {
    return { error, failed: true };
  }

  override render(): ReactNode {
    const { error, failed } = this.state;
    if (!failed) return this.props.children;
    // Missing code can be cured by rendering the children again, which clearing the state does.
    // Any other error that gets this far is answered with a full reload.
    if (isChunkLoadError(error)) {
      return (
        <main className="page-area">
          <MissingCode onRetry={() => this.setState({ error: null, failed: false })} />
        </main>
      );
    }
    // The casts check nothing at run time; `?.` covers a thrown null or undefined, which has no
    // properties to read.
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
