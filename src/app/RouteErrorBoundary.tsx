/** Keeps the error of one page to that page; the sidebar and the other pages go on working. */
import { Component, type ReactNode, useState } from "react";
import { Button } from "#ui/index.ts";
import { config } from "../lib/config.ts";
import { forgetFailedPages } from "../lib/lazyPage.ts";
import { ErrorDetails } from "./ErrorDetails.tsx";
import { MissingCode } from "./MissingCode.tsx";
import { isChunkLoadError } from "./staleModules.ts";

interface Props {
  /** A new key clears the error. */
  resetKey: string;
  children: ReactNode;
}

/**
 * Holds the key of the last render beside the error, because `getDerivedStateFromProps` is static
 * and gets no earlier props to compare with.
 */
interface State {
  error: unknown;
  failed: boolean;
  resetKey: string;
}

export class RouteErrorBoundary extends Component<Props, State> {
  override state: State = { error: null, failed: false, resetKey: this.props.resetKey };

  /**
   * Leaves `resetKey` out, and React merges the rest into the state, so the error stays tied to
   * the key under which it happened.
   */
  static getDerivedStateFromError(error: unknown): Partial<State> {
    return { error, failed: true };
  }

  /**
   * React calls this before every render, including the one that follows a caught error. An
   * unchanged key must therefore give null, or the error would be wiped before it is shown. If
   * "/a" fails and the key becomes "/b", the state is cleared in that same render and the children
   * of "/b" are tried directly.
   */
  static getDerivedStateFromProps({ resetKey }: Props, state: State): State | null {
    if (resetKey === state.resetKey) return null;
    // Whoever comes back to a page that did not arrive has it fetched anew.
    if (state.failed) forgetFailedPages();
    return { error: null, failed: false, resetKey };
  }

  override render(): ReactNode {
    const { error, failed } = this.state;
    if (!failed) return this.props.children;
    // Clears the error but keeps the key. `MissingCode` forgets the failed pages itself before it
    // calls this; for other errors the children are just rendered again.
    const retry = () => this.setState({ error: null, failed: false });
    if (isChunkLoadError(error)) return <MissingCode onRetry={retry} />;
    return <PageError error={error} route={this.props.resetKey} onRetry={retry} />;
  }
}

function PageError({ error, route, onRetry }: { error: unknown; route: string; onRetry(): void }) {
  const [copied, setCopied] = useState(false);
  // The empty object stands in for a thrown null or undefined, which can't be destructured and
  // would make the error page fail too.
  const { message, stack } = (error ?? {}) as Partial<Error>;
  // A thrown "boom" has no `message`, so `String` gives "boom"; null gives "null", and an `Error`
  // without a message gives "Error".
  const text = message || String(error);

  const copy = async () => {
    const lines = [
      `Message: ${text}`,
      `Route: ${route}`,
      `Build version: ${config.buildVersion}`,
      `Time: ${new Date().toISOString()}`,
    ];
    // Writing is refused without permission and `navigator.clipboard` is absent outside a secure
    // context; both end in the catch, and "Copied" does not appear.
    try {
      await navigator.clipboard.writeText(lines.join("\n"));
      setCopied(true);
    } catch {
      // The details stay on screen for copying by hand.
    }
  };

  return (
    <div className="page" role="alert">
      <h1 className="title">This page ran into a problem</h1>
      <p className="lead">
        The rest of Corvane is still working. Choosing Try again attempts to show this page once more.
      </p>
      <ErrorDetails text={stack || text} before={<Button onClick={onRetry}>Try again</Button>}>
        <Button variant="quiet" onClick={copy}>
          Copy error details
        </Button>
        {copied && <span role="status">Copied</span>}
      </ErrorDetails>
    </div>
  );
}
