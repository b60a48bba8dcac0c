/** The trace panel: how the last answer came about, and everything this computer has sent. */

import { ArrowUpRight, ChevronLeft, ChevronRight } from "lucide-react";
import { Fragment, useEffect, useRef, useState } from "react";
import { formatFixedEuros } from "#common/figures.ts";
import { answersHere, answersInEurope } from "#common/residency.ts";
import { pluralize } from "#common/text.ts";
import { isPoll, isRepeatedPoll } from "#common/traceEntries.ts";
import { vendorLabel } from "#common/vendors.ts";
import { localStore } from "#ui/helpers/storage.ts";
import { cx, DescriptionList, IconButton, StatusDot, SvgIcon } from "#ui/index.ts";
import { useSyncStatus } from "../bars/useStatus.ts";
import { systemBridge, type TraceLedgerEntry } from "../lib/bridge/index.ts";
import { useAccount } from "../lib/daemonStatus.ts";
import { costText } from "../workspaces/chat/thread/texts.ts";
import { type AnswerTrace, destinationsOf } from "./answerTrace.ts";

const OPEN_KEY = "corvane.tracePanel.open";
/**
 * A fixed rate, so sums in euros are approximate: 0.50 dollars become 0.46 euros.
 */
const EUROS_PER_DOLLAR = 0.92;
/**
 * Applied whenever an entry is added; the list from the first read is not cut before that.
 */
const KEPT = 200;
/**
 * Limits only what is drawn. The entries beyond it stay in state and still count when duplicates
 * and repeated polls are looked for.
 */
const SHOWN = 50;

/**
 * Only "read" allows the statement that an empty list means nothing was sent. During "reading" the
 * panel says nothing about an empty list, and "unreadable" is mentioned only if no entry has
 * arrived.
 */
type LedgerState = "reading" | "read" | "unreadable";

/**
 * Joins one read of the stored entries with a subscription to new ones. It is called in the panel
 * itself and not in its open part, so entries are collected while the panel is collapsed, too.
 */
function useLedger() {
  const [entries, setEntries] = useState<TraceLedgerEntry[]>([]);
  const [state, setState] = useState<LedgerState>("reading");
  useEffect(() => {
    // An answer to the first read can arrive after unmounting and must not set state then.
    let gone = false;
    systemBridge.listTraceEntries().then(
      (list) => {
        if (gone) return;
        setEntries(list);
        setState("read");
      },
      () => !gone && setState("unreadable"),
    );
    // A known id returns the same list, so React has nothing to redraw. Otherwise the new entry
    // goes to the front, earlier polls that it repeats are dropped, and the end is cut: with 200
    // entries and no repeat, the list grows to 201 and loses its last one.
    const stop = systemBridge.onTraceEntryAdded((entry) =>
      setEntries((list) =>
        list.some(({ id }) => id === entry.id)
          ? list
          : [entry, ...list.filter((earlier) => !isRepeatedPoll(earlier, entry))].slice(0, KEPT),
      ),
    );
    return () => {
      gone = true;
      stop();
    };
  }, []);
  return { entries, state };
}

export function TracePanel({ trace }: { trace: AnswerTrace | null }) {
  // The function form reads the store on the first render only. Anything but "1", such as a
  // missing key, starts the panel collapsed.
  const [open, setOpen] = useState(() => localStore.get(OPEN_KEY) === "1");
  // False until the first click, so the button does not take the focus when the window loads. A
  // ref is enough, because the click changes `open` and that already renders again.
  const isToggled = useRef(false);
  const { entries, state } = useLedger();
  // What paired devices exchange is no web request, and the ledger does not see it.
  const isPaired = useSyncStatus().deviceCount > 1;
  // The account's service mostly runs on this computer, and asks vendors from here without the ledger's seeing it.
  const { account } = useAccount();
  // An account that is not known yet counts as a possible one, because undefined differs from both
  // states. The claim that nothing was sent is thus held back until the account is known to be
  // absent or still signing in.
  const mayHaveAccount = account?.state !== "signed-out" && account?.state !== "signing-in";

  // One element for two places, of which only one is rendered at a time. Moving between them
  // mounts a new button, which is why the focus has to be set again.
  const toggle = (
    <IconButton
      className={open ? undefined : "right-panel-open"}
      icon={open ? ChevronRight : ChevronLeft}
      label={open ? "Hide trace panel" : "Show trace panel"}
      aria-expanded={open}
      // It stands in another place now, and the focus goes with it.
      autoFocus={isToggled.current}
      onClick={() => {
        // Set before the state change, so that the render it causes already sees true and focuses
        // the new button.
        isToggled.current = true;
        // `open` is still the value from before the click, so its opposite is stored.
        localStore.set(OPEN_KEY, open ? "0" : "1");
        setOpen(!open);
      }}
    />
  );

  // Collapsing empties the aside but keeps the element. The statement that nothing has left needs
  // all four conditions together: a ledger that was read, no entries, no paired device and no
  // possible account.
  return (
    <>
      {!open && toggle}
      <aside className={cx("right-panel", !open && "right-panel--collapsed")} aria-label="Trace">
        {open && (
          <>
            <header className="right-panel__head">
              <strong>Trace</strong>
              <span className="right-panel__live">
                <StatusDot /> Watching
              </span>
              {toggle}
            </header>
            {trace ? (
              <Answer trace={trace} />
            ) : (
              <NoAnswer
                nothingLeft={state === "read" && entries.length === 0 && !isPaired && !mayHaveAccount}
              />
            )}
            <Ledger entries={entries} state={state} isPaired={isPaired} mayHaveAccount={mayHaveAccount} />
          </>
        )}
      </aside>
    </>
  );
}

/**
 * Local models are checked first, and for them `byService` decides whose machine is named. It
 * changes nothing for other vendors: those not answering in Europe get the last label.
 */
function residencyOf(vendor: string, byService = false): string {
  if (answersHere(vendor)) return byService ? "Your account's service" : "This device";
  return answersInEurope(vendor) ? "European Union" : "Standard Contractual Clauses";
}

/** Below the last digit, or without a price, a sum in euros would read as nothing. */
const costWithEuros = ({ costUsd, costUnknown }: AnswerTrace["usage"]) =>
  (costUnknown && costUsd === 0) || (costUsd > 0 && costUsd < 0.0001)
    ? costText(costUsd, costUnknown)
    : `${costText(costUsd, costUnknown)} (${formatFixedEuros(costUsd * EUROS_PER_DOLLAR)})`;

/**
 * Shows one answer from top to bottom: destinations, figures, steps, verification and sources.
 * Parts without content are left out, and the verdict "unknown" is shown without a score, so that
 * no number suggests a check was made.
 */
function Answer({ trace }: { trace: AnswerTrace }) {
  const { usage, context, verification } = trace;
  const destinations = destinationsOf(trace);
  // The set merges equal labels: two European vendors give "European Union" once, while a local
  // and a European one give "This device and European Union".
  const residencies = new Set(destinations.map(({ vendor }) => residencyOf(vendor, trace.byService)));
  return (
    <>
      <div className="trace-destination">
        <span className="note">Destination</span>
        {destinations.map(({ vendor, model }) => (
          <Fragment key={`${vendor} ${model}`}>
            <strong>{vendorLabel(vendor)}</strong>
            <small>{model}</small>
          </Fragment>
        ))}
      </div>
      <DescriptionList
        pairs={[
          ...(trace.mode ? ([["Mode", trace.mode]] as const) : []),
          ["Residency", [...residencies].join(" and ")],
          ["Context", context.enabled ? pluralize(context.count, "source") : "Raw"],
          ["Tokens", (usage.inputTokens + usage.outputTokens).toLocaleString(), "number"],
          ["Cost", costWithEuros(usage), usage.costUsd > 0 ? "number cost" : "number"],
        ]}
      />
      {trace.trace.length > 0 && (
        <ol className="steps">
          {trace.trace.map((step, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: steps have no other identity and never move
            <li key={index}>
              <strong>{step.label || "Processing"}</strong>
              <small>{step.detail || step.status}</small>
            </li>
          ))}
        </ol>
      )}
      {verification && (
        <div className="trace-verification">
          <span className="note">Verification</span>
          <strong>
            {verification.verdict === "unknown"
              ? "not verified"
              : `${verification.verdict} · ${verification.score}/100`}
          </strong>
          <small>
            {verification.level}
            {verification.autoUpgraded && " · upgraded for risk"}
          </small>
          {verification.flags.length > 0 && (
            <ul className="trace-verification__flags">
              {verification.flags.map((flag) => (
                <li key={flag.code + flag.details}>{flag.details || flag.code}</li>
              ))}
            </ul>
          )}
        </div>
      )}
      {context.sources.length > 0 && (
        <div className="trace-sources">
          <span className="note">Injected sources</span>
          {context.sources.map((source) => (
            <p key={source.id}>{source.title || source.id}</p>
          ))}
        </div>
      )}
    </>
  );
}

/** Only a ledger that was read and is empty lets the panel say that nothing has left. */
function NoAnswer({ nothingLeft }: { nothingLeft: boolean }) {
  // The large 0 is hidden from screen readers, which would otherwise read out a bare number
  // without its meaning. The hint below it stands in either case.
  return (
    <div className="trace-empty">
      <span className="trace-empty__mark" aria-hidden="true">
        0
      </span>
      {nothingLeft && <strong>Nothing has left this computer</strong>}
      <p>
        When you use a model, Corvane will show the destination, the context that went along, and the cost
        here.
      </p>
    </div>
  );
}

function Ledger({
  entries,
  state,
  isPaired,
  mayHaveAccount,
}: {
  entries: readonly TraceLedgerEntry[];
  state: LedgerState;
  isPaired: boolean;
  mayHaveAccount: boolean;
}) {
  // The notes on paired devices and on the account do not depend on the entries, since they limit
  // what a filled list tells as well. The sentence that nothing was sent appears only when neither
  // note does, so the two can never contradict each other.
  return (
    <section className="ledger" aria-label="What left this computer">
      <h2 className="heading">What left this computer</h2>
      {isPaired && <p className="note">What your paired devices exchange, encrypted, is not listed.</p>}
      {mayHaveAccount && (
        <p className="note">What your account's service asks model vendors for you is not listed.</p>
      )}
      {entries.length === 0 && state === "read" && !isPaired && !mayHaveAccount && (
        <p className="note">Nothing has been sent over the network.</p>
      )}
      {entries.length === 0 && state === "unreadable" && (
        <p className="note">The trace ledger is unavailable.</p>
      )}
      {entries.length > 0 && (
        <ol>
          {entries.slice(0, SHOWN).map((entry) => (
            <li key={entry.id}>
              <SvgIcon of={ArrowUpRight} small />
              <strong>{entry.destination}</strong>
              <small>
                {new Date(entry.timestamp).toLocaleTimeString()} ·{" "}
                {entry.plane === "private" ? "Direct to your vendor" : "Corvane cloud or other service"} ·{" "}
                {entry.summary}
                {isPoll(entry) && " · repeats are listed once"}
              </small>
              {entry.preview && <blockquote>{entry.preview}</blockquote>}
            </li>
          ))}
        </ol>
      )}
    </section>
  );
}
