/** Shows, while the user types, which personal data will be replaced and what the draft then looks like. */
import { ShieldCheck, X } from "lucide-react";
import { memo, type ReactNode } from "react";
import { Badge, Button, Chip, cx, IconButton, KeyCap, SvgIcon } from "#ui/index.ts";
import type { RedactionPill } from "../../../lib/chat/privacy/pseudonymize.ts";
import "./xray.css";

export interface WireXRayProps {
  input: string;
  wireText: string;
  pills: readonly RedactionPill[];
  xrayOpen: boolean;
  onToggleXRay(): void;
  onCloseXRay(): void;
  onToggleBypass(original: string): void;
  privacyMode: string;
  /** Sending will replace names that the preview can't know yet. */
  namesFollow: boolean;
  children?: ReactNode;
}

export function WireXRay(props: WireXRayProps) {
  const { pills, xrayOpen } = props;
  return (
    <>
      {(xrayOpen || pills.length > 0) && (
        <div className="xray-shield">
          <span className="xray-shield__label note">
            <SvgIcon of={ShieldCheck} small /> Live Privacy Shield:
          </span>
          <PrivacyShieldBar pills={pills} onToggleBypass={props.onToggleBypass} />
          <Button variant="quiet" small aria-expanded={xrayOpen} onClick={props.onToggleXRay}>
            {xrayOpen ? "Hide Wire X-Ray" : "Inspect Wire Payload"} <KeyCap>Alt+X</KeyCap>
          </Button>
        </div>
      )}
      {xrayOpen && <WireXRaySplitView {...props} />}
      {props.children}
    </>
  );
}

/** Memoised, because a pasted list of addresses makes thousands of pills, and each key press draws the composer. */
const PrivacyShieldBar = memo(function PrivacyShieldBar({
  pills,
  onToggleBypass,
}: Pick<WireXRayProps, "pills" | "onToggleBypass">) {
  return pills.map(({ original, token, bypassed }, place) => (
    <Chip
      // biome-ignore lint/suspicious/noArrayIndexKey: an item that is written twice has two equal pills
      key={place}
      className={cx("xray-pill", bypassed && "xray-pill--bypassed")}
      title={bypassed ? "Click to re-enable redaction for this item" : "Click to send this item unredacted"}
      onClick={() => onToggleBypass(original)}
    >
      <code>{bypassed ? "RAW" : token}</code> ← {bypassed ? <span>{original}</span> : <s>{original}</s>}
    </Chip>
  ));
});

function WireXRaySplitView({ input, wireText, privacyMode, namesFollow, onCloseXRay }: WireXRayProps) {
  return (
    <section className="xray" aria-label="Wire X-Ray Split View">
      <header className="xray__head">
        <strong>Wire X-Ray Split View</strong>
        <Badge>Mode: {privacyMode}</Badge>
        <IconButton label="Close Wire X-Ray" icon={X} onClick={onCloseXRay} />
      </header>
      <Pane title="What You See Locally (Browser Only)" text={input} />
      <Pane title="What Leaves Your Device (Outbound LLM Payload)" text={wireText} />
      <p className="note xray__note">
        {privacyMode === "private"
          ? "Attached files, earlier messages and saved instructions go along, redacted the same way."
          : "Attached files, earlier messages and saved context go along too. In files, your browser replaces nothing."}
      </p>
      {namesFollow && (
        <p className="note xray__note">
          Names of people, places and firms are replaced too when you send. The model that finds them on this
          device is loaded with your first private message.
        </p>
      )}
    </section>
  );
}

function Pane({ title, text }: { title: string; text: string }) {
  return (
    <figure className="xray__pane">
      <figcaption className="note">{title}</figcaption>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: a box that scrolls must be reachable by keyboard */}
      <pre dir="auto" tabIndex={0}>
        {text || "(Empty draft)"}
      </pre>
    </figure>
  );
}
