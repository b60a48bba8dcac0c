/** Has imported conversations read for facts: with whom, for how much, how far it is, and the way to pause or stop. */
import { useState } from "react";
import { Link } from "react-router";
import type { ImportReading, UnreadImport } from "#common/api/memory.ts";
import { formatFixedUsd } from "#common/figures.ts";
import { pluralize } from "#common/text.ts";
import { toolLabel } from "#common/toolNames.ts";
import { vendorLabel } from "#common/vendors.ts";
import { Button, Meter, Notice, Select, useAction, useLoad, usePoll } from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { Section } from "../parts.tsx";
import { endReading, loadLearningWithKeys, startReading } from "./api.ts";

/**
 * Offers unread imports to a vendor at an estimated price, and follows the reading that has been
 * started. The loaded data decides what is shown: an open reading with its controls, the summary
 * of a finished one, or one offer for each import. All buttons share one action, and each request
 * is followed by a reload, so the view follows the service's state and not a guess of its own.
 * While a reading runs, the same data is loaded again at this interval, in milliseconds.
 */
const POLL_MS = 2_000;
/**
 * An estimate of 0.004 would be rounded to a price of zero, so whatever is below one cent is
 * called "less than" a cent. From 0.01 on it is "about" the rounded amount.
 */
const priceOf = (usd: number) =>
  usd < 0.01 ? `less than ${formatFixedUsd(0.01, 2)}` : `about ${formatFixedUsd(usd, 2)}`;

/**
 * Handed down from `ImportReadings`, so that one request under way disables the buttons of every
 * offer and of the running reading alike.
 */
interface Actions {
  busy: boolean;
  run(work: () => Promise<unknown>): void;
}

/**
 * The order of `estimates` matters: the first is taken as the vendor that answered these
 * conversations. It is the default reader, and any other is announced as one that has not seen
 * them yet.
 */
function Offer({ offer, busy, run }: { offer: UnreadImport } & Actions) {
  const { tool, conversations, estimates } = offer;
  const [picked, setPicked] = useState("");
  const [answering] = estimates;
  // A pick that is no longer among the estimates after a reload falls back to the first, so price,
  // notice and request always speak of the same reader.
  const reader = estimates.find(({ vendor }) => vendor === picked) ?? answering;
  // Without an estimate there is neither a reader nor a price to name, so the import is not
  // offered.
  if (!answering || !reader) return null;
  const count = pluralize(conversations, "conversation");
  return (
    <li className="memory-offer">
      <div>
        <strong>
          {count} from {toolLabel(tool)}
        </strong>
        <p className="note">
          {reader === answering
            ? `${vendorLabel(reader.vendor)} gets to read what you wrote in them and related memories, not the answers.`
            : `${vendorLabel(reader.vendor)} has not seen them yet. It gets to read what you wrote and related memories, not the answers.`}
          {reader.team &&
            ` It is asked on the key of ${reader.team.name}. Whoever has entered it can read there what you wrote.`}
        </p>
      </div>
      <div className="row">
        {estimates.length > 1 && (
          <Select
            aria-label={`Who reads your ${toolLabel(tool)} conversations`}
            value={reader.vendor}
            options={estimates.map(({ vendor }) => [vendor, vendorLabel(vendor)] as const)}
            onPick={setPicked}
          />
        )}
        <Button disabled={busy} onClick={() => run(() => startReading({ tool, ...reader }))}>
          Find facts in {count} with {vendorLabel(reader.vendor)}, {priceOf(reader.cost_usd)}
        </Button>
      </div>
    </li>
  );
}

/**
 * With 3 stored, 1 waiting and a cost of 0.12 it says that there are 3 new facts, 1 to check, and
 * 0.12 spent so far. Waiting ones are not part of the first number: 0 stored and 2 waiting gives
 * "no new facts, 2 for you to check".
 */
function describeFound({ stored, waiting, cost_usd }: ImportReading) {
  const found = stored === 0 ? "no new facts" : pluralize(stored, "new fact");
  return `${found}${waiting > 0 ? `, ${waiting} for you to check` : ""} · ${formatFixedUsd(cost_usd, 2)} so far`;
}

/**
 * Serves the running and the paused state. "Continue" goes through `startReading` with the reading
 * itself, so the same tool, vendor and team are asked again, while pausing and stopping differ
 * only in the state they send.
 */
function RunningReading({ reading, busy, run }: { reading: ImportReading } & Actions) {
  const { tool, vendor, team, read, total, state, reason } = reading;
  return (
    <div className="flow">
      <Meter
        label="Conversations read"
        value={read}
        max={total}
        start={`${read.toLocaleString()} of ${total.toLocaleString()} ${toolLabel(tool)} conversations read with ${vendorLabel(vendor)}${team ? ` on the key of ${team.name}` : ""}`}
        end={describeFound(reading)}
      />
      {reason && <Notice kind="warning">{reason}</Notice>}
      <div className="row">
        {state === "running" ? (
          <Button disabled={busy} onClick={() => run(() => endReading("paused"))}>
            Pause
          </Button>
        ) : (
          <Button variant="primary" disabled={busy} onClick={() => run(() => startReading(reading))}>
            Continue
          </Button>
        )}
        <Button disabled={busy} onClick={() => run(() => endReading("stopped"))}>
          Stop
        </Button>
        {state === "running" && <span className="note">You can leave this page. It goes on.</span>}
      </div>
    </div>
  );
}

/** `onLearned` hears when a reading has found something. Absent when no import waits to be read. */
export function ImportReadings({ onLearned }: { onLearned?: () => void }) {
  // Loaded with the user's keys, because the offers need a price for each vendor that the user has
  // a key for.
  const { data, reload } = useLoad(loadLearningWithKeys);
  const { busy, error, run: act } = useAction();
  // The reload belongs to the action, so the buttons stay disabled until the new state has
  // arrived. Otherwise a second click could still act on the former one.
  const run = (work: () => Promise<unknown>) => void act(() => work().then(reload));
  const { reading, imports = [] } = data ?? {};
  // Outside a running reading a round does nothing. The round whose reload brings "done" still
  // began with "running", so `onLearned` is called after that last reload as well. It is called in
  // every such round, whether or not the number of facts has grown.
  usePoll(async () => {
    if (reading?.state !== "running") return;
    await reload();
    onLearned?.();
  }, POLL_MS);

  // Paused counts as open. Nothing is shown while the data is loading, nor after a stopped reading
  // when no import is left.
  const isOpen = reading?.state === "running" || reading?.state === "paused";
  if (!isOpen && imports.length === 0 && reading?.state !== "done") return null;
  // Offers wait until the open reading has ended, so a second one cannot be started beside it from
  // here.
  const isToBeRead = !isOpen && imports.length > 0;
  return (
    <Section
      title="Facts in your imported conversations"
      text={`${isToBeRead ? "They were not read for memory yet. " : ""}Reading them takes the newest first, and what is known already is not stored twice.`}
    >
      {isOpen && reading && <RunningReading reading={reading} busy={busy} run={run} />}
      {reading?.state === "done" && (
        <p role="status">
          {pluralize(reading.read, `${toolLabel(reading.tool)} conversation`)} read: {describeFound(reading)}.{" "}
          {reading.waiting > 0 && <Link to="/app/memory/reviews">Open the reviews</Link>}
        </p>
      )}
      {isToBeRead && (
        <ul className="ruled-list" aria-label="Imported conversations">
          {imports.map((offer) => (
            <Offer key={offer.tool} offer={offer} busy={busy} run={run} />
          ))}
        </ul>
      )}
      <ActionError text={error} />
    </Section>
  );
}
