/** What the protections did in 7, 30 or 90 days. A counter opens to its events. */
import { Ban, ChevronDown, ChevronUp, Lock, Shield, User } from "lucide-react";
import { useState } from "react";
import type { PrivacyStats } from "#common/api/usage/analytics.ts";
import { INJECTION_CHECK, SHOWN } from "#common/usage.ts";
import { PaneEmptyState, SvgIcon } from "#ui/index.ts";
import { formatDateTime } from "../../../lib/format.ts";
import { loadPrivacyStats } from "../api.ts";
import { DayPanel } from "./panelParts.tsx";
import "./analytics.css";

/**
 * Shows four counters as buttons, and below them the events of the one that is open. DayPanel
 * loads the stats for a number of days, and PrivacyCards draws both the counts and the events from
 * that one record. Each entry here ties a counter's field in the stats to the type that its events
 * carry, so both names must match the data. With "as const" they stay literal types, which lets
 * the compiler check stats[counter]. Opening a card only filters events that are already loaded.
 */
const PRIVACY_STAT_CARDS = [
  { counter: "dlp_hits", label: "Secrets redacted", type: "dlp", icon: Lock },
  { counter: "pii_replacements", label: "Personal info hidden", type: "pii", icon: User },
  { counter: "injection_quarantines", label: "Injection blocks", type: "injection", icon: Shield },
  { counter: "policy_blocks", label: "Policy blocks", type: "policy", icon: Ban },
] as const;

function PrivacyCards({ stats }: { stats: PrivacyStats }) {
  // Holds the type of the open card, or undefined when all are closed. A single value means that
  // opening one card closes the one before it.
  const [openType, setOpenType] = useState<string>();
  // While no card is open, openType is undefined and matches no event's type, so the list and its
  // note stay away.
  const events = stats.events.filter(({ type }) => type === openType);
  // A counter at 0 disables its button and hides the details hint, as there is nothing to open.
  // The note on the newest events looks at the events of the open type, not at the count on the
  // card: a card may show more than the list holds, and the note says so once the list reaches the
  // limit. The closing message needs all four counters at 0.
  return (
    <>
      <div className="privacy-cards">
        {PRIVACY_STAT_CARDS.map(({ counter, label, type, icon }) => (
          <button
            key={type}
            type="button"
            disabled={stats[counter] === 0}
            aria-expanded={type === openType}
            onClick={() => setOpenType(type === openType ? undefined : type)}
          >
            <span className="row stat-tile__label">
              <SvgIcon of={icon} small /> {label}
            </span>
            <span className="stat-tile__value">{stats[counter]}</span>
            {stats[counter] > 0 && (
              <span className="row note">
                <SvgIcon of={type === openType ? ChevronUp : ChevronDown} small />{" "}
                {type === openType ? "hide" : "details"}
              </span>
            )}
          </button>
        ))}
      </div>
      <p className="note">{INJECTION_CHECK}</p>
      {events.length >= SHOWN.privacyEvents && (
        <p className="note">The list has the newest {SHOWN.privacyEvents}; the counts hold for all.</p>
      )}
      {events.length > 0 && (
        <ul
          className="report-list report-list--tight privacy-events"
          aria-label="Privacy events"
          // biome-ignore lint/a11y/noNoninteractiveTabindex: the list scrolls, by keyboard too
          tabIndex={0}
        >
          {events.map(({ id, safe_summary, timestamp }) => (
            <li key={id}>
              <p className="report-line">
                <span className="report-line__grow">{safe_summary}</span>
                <time className="note">{formatDateTime(timestamp)}</time>
              </p>
            </li>
          ))}
        </ul>
      )}
      {PRIVACY_STAT_CARDS.every(({ counter }) => stats[counter] === 0) && (
        <PaneEmptyState
          text={
            <>
              <strong>No privacy events yet</strong>
              <br />
              Corvane will show you what it protected as you use it.
            </>
          }
        />
      )}
    </>
  );
}

/**
 * DayPanel calls load with a plain number, while loadPrivacyStats takes a text with a unit, so 7
 * becomes "7d".
 */
export const AnalyticsPrivacyTab = () => (
  <DayPanel
    title="Privacy protection"
    load={(days) => loadPrivacyStats({ since: `${days}d` })}
    failure="Failed to load privacy stats"
  >
    {(stats) => <PrivacyCards stats={stats} />}
  </DayPanel>
);
