/** The shared components side by side, for the people who build with them. */
import { type ReactNode, useState } from "react";
import {
  Button,
  Card,
  CardHeader,
  ErrorBanner,
  LoadingState,
  PaneEmptyState,
  Tabs,
  TextField,
} from "#ui/index.ts";
import { config } from "../../lib/config.ts";

/**
 * Types the tabs' values, the state and the `Tabs` component alike, so a new tab needs its name
 * here as well as an entry in `SECTIONS`.
 */
type Section = "overview" | "usage" | "tokens";

/**
 * Only one entry has a `count`, so the row shows a tab with a number next to tabs without one. The
 * 7 is a fixed sample and counts nothing.
 */
const SECTIONS: readonly { value: Section; label: string; count?: number }[] = [
  { value: "overview", label: "Overview" },
  { value: "usage", label: "Usage", count: 7 },
  { value: "tokens", label: "Tokens" },
];

/**
 * Frames one example: a card with a heading, an optional note and the examples stacked below. The
 * heading is of level 2 because the page's own title is the `h1`.
 */
const Demo = ({ title, note, children }: { title: string; note?: string; children: ReactNode }) => (
  <Card>
    <CardHeader level={2} title={title} note={note} />
    <div className="stack">{children}</div>
  </Card>
);

/**
 * The examples are written out by hand with sample texts, and nothing is loaded or saved. Only the
 * issue tracker's address comes from the configuration. To show another component, add a `Demo` to
 * the grid.
 */
export default function ComponentsDemo() {
  // `Tabs` takes its selected value from here and reports a pick back through `setSection`. The
  // examples below don't read it, so they stay the same whichever tab is picked.
  const [section, setSection] = useState<Section>("overview");
  // Lets the first banner's dismissal be tried out: `onDismiss` sets this to false and the banner
  // leaves the page. Nothing sets it back, so the banner returns only when the page is mounted
  // anew. The other banners get no `onDismiss`.
  const [errorShown, setErrorShown] = useState(true);
  return (
    <div className="page">
      <header className="page-head">
        <h1 className="title">UI components</h1>
        <p className="lead">Demo surface for the shared component library (B1).</p>
        <p>
          <a href={config.issueTracker} target="_blank" rel="noopener noreferrer">
            Issue tracker
          </a>
        </p>
      </header>
      <Tabs<Section> label="Demo sections" value={section} options={SECTIONS} onPick={setSection} />
      <div className="demo-grid">
        <Demo title="Card" note="Default surface + border + radius">
          <p>
            Use Card for any panel that holds related content. Padding sizes: <code>none</code>,{" "}
            <code>sm</code>, <code>md</code>, <code>lg</code>
          </p>
        </Demo>
        <Demo title="LoadingState" note="Inline + block forms">
          <LoadingState label="Loading metrics…" />
          <LoadingState label="saving" inline />
        </Demo>
        <Demo title="EmptyState">
          <PaneEmptyState
            icon="∅"
            text={
              <>
                <strong>No conversations yet</strong>
                <br />
                Start a chat or import history to see your activity here.
              </>
            }
          />
          <Button>New chat</Button>
        </Demo>
        <Demo title="ErrorBanner" note="error / warning / info / success">
          {errorShown && (
            <ErrorBanner title="Couldn't reach the server" onDismiss={() => setErrorShown(false)}>
              Try again in a moment, or check your connection.
            </ErrorBanner>
          )}
          <ErrorBanner kind="warning" title="Approaching budget cap">
            You've used 85% of this month's $20 cap.
          </ErrorBanner>
          <ErrorBanner kind="info">Routing strategy is set to balanced.</ErrorBanner>
          <ErrorBanner kind="success">Saved.</ErrorBanner>
        </Demo>
        <Demo title="FormField" note="Label + input + hint/error">
          <TextField label="Display name" hint="Shown in shared rooms" placeholder="Mara Lindqvist" />
          <TextField
            label="Email"
            required
            error="Already in use"
            defaultValue="mara@harbour-library.example"
          />
        </Demo>
      </div>
    </div>
  );
}
