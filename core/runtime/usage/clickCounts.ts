/**
 * Counts what the user does in the window, on this device only. Recording happens on every call of the
 * bridge, so it touches nothing but memory; the file follows a moment later, and at the latest when the
 * process ends.
 */
import { readFileSync } from "node:fs";
import { isRecord } from "#common/normalise.ts";
import { DAY_MS } from "#common/periods.ts";
import { writeOwnerFile, writeOwnerFileSync } from "#node/ownerFiles.ts";
import { sanitizeUsageEvent, trimmedText, type UsageEvent } from "./clickEvent.ts";

export const MAX_LEDGER_EVENTS = 1000;
const WRITE_DELAY_MS = 1000;
/** An open window asks for the state of things all the time, and every write is of the whole file. */
const WRITE_PAUSE_MS = 5 * 60_000;
const DEFAULT_PERIOD_DAYS = 30;
const RECENT_EVENTS = 25;

export interface UsageSummary {
  periodDays: number;
  totalEvents: number;
  byCategory: Record<string, number>;
  byAction: Record<string, number>;
  byOutcome: Record<string, number>;
  recentEvents: UsageEvent[];
  airGapped: boolean;
  gdprArt17Supported: true;
}

export interface LedgerLocation {
  /** None: the events stay in memory. */
  ledgerPath?: string | undefined;
}

interface Ledger {
  events: unknown[];
  /** Counted, but not cleaned yet. */
  noted: { raw: object; at: number }[];
  /** Counts changes; the file is behind while it differs from `written`. */
  revision: number;
  written: number;
  /** On the clock of the process. */
  writtenAt: number;
  timer?: NodeJS.Timeout | undefined;
}

/** One list for each file, whoever asks: the bridge records into the list that an account deletion empties. */
const ledgers = new Map<string | undefined, Ledger>();

function readEvents(path: string): unknown[] {
  try {
    const document: unknown = JSON.parse(readFileSync(path, "utf8"));
    const events = isRecord(document) ? document.events : document;
    return Array.isArray(events) ? events : [];
  } catch {
    return [];
  }
}

/** The events with everything noted among them. */
function eventsOf(ledger: Ledger): unknown[] {
  for (const { raw, at } of ledger.noted.splice(0))
    append(ledger, sanitizeUsageEvent({ ...raw, timestamp: new Date(at).toISOString() }), MAX_LEDGER_EVENTS);
  return ledger.events;
}

function append(ledger: Ledger, event: UsageEvent, cap: number) {
  ledger.events.push(event);
  while (ledger.events.length > cap) ledger.events.shift();
}

const documentOf = (ledger: Ledger) =>
  `${JSON.stringify({ version: 1, events: eventsOf(ledger) }, null, 2)}\n`;

function writeNow(path: string, ledger: Ledger): void {
  clearTimeout(ledger.timer);
  ledger.timer = undefined;
  ledger.written = ledger.revision;
  try {
    writeOwnerFileSync(path, documentOf(ledger));
  } catch {
    // Counting is no reason to disturb anybody.
  }
}

function writeSoon(path: string, ledger: Ledger): void {
  if (ledger.timer) return;
  const pause = ledger.writtenAt + WRITE_PAUSE_MS - performance.now();
  ledger.timer = setTimeout(
    async () => {
      const { revision } = ledger;
      ledger.writtenAt = performance.now();
      await writeOwnerFile(path, documentOf(ledger)).catch(() => {});
      ledger.timer = undefined;
      // An erasure during the write was overtaken by it; what it erased may not stay on disk any longer.
      if (ledger.written > revision) writeNow(path, ledger);
      else ledger.written = revision;
      if (ledger.written !== ledger.revision) writeSoon(path, ledger);
    },
    Math.max(WRITE_DELAY_MS, pause),
  ).unref();
}

function openLedger(path: string | undefined): Ledger {
  const open = ledgers.get(path);
  if (open) return open;
  if (ledgers.size === 0) process.once("exit", flushUsageLedgers);
  const ledger: Ledger = {
    events: path === undefined ? [] : readEvents(path),
    noted: [],
    revision: 0,
    written: 0,
    writtenAt: Number.NEGATIVE_INFINITY,
  };
  ledgers.set(path, ledger);
  return ledger;
}

function changed(path: string | undefined, ledger: Ledger) {
  ledger.revision += 1;
  if (path !== undefined) writeSoon(path, ledger);
}

/** Writes what is still in memory only. */
export function flushUsageLedgers(): void {
  for (const [path, ledger] of ledgers)
    if (path !== undefined && ledger.written !== ledger.revision) writeNow(path, ledger);
}

export function recordGuiUsageEvent(
  raw: unknown,
  { ledgerPath, maxEvents }: LedgerLocation & { maxEvents?: number } = {},
): UsageEvent {
  const event = sanitizeUsageEvent(raw);
  const ledger = openLedger(ledgerPath);
  eventsOf(ledger);
  append(ledger, event, wholeOr(maxEvents, MAX_LEDGER_EVENTS));
  changed(ledgerPath, ledger);
  return event;
}

/** The same for the bridge, which calls it all the time and needs no answer: the work waits for the write. */
export function noteGuiUsageEvent(raw: object, { ledgerPath }: { ledgerPath: string }): void {
  const ledger = openLedger(ledgerPath);
  if (ledger.noted.length >= 2 * MAX_LEDGER_EVENTS) ledger.noted.splice(0, MAX_LEDGER_EVENTS);
  ledger.noted.push({ raw, at: Date.now() });
  changed(ledgerPath, ledger);
}

/** The whole part of a positive number. */
function wholeOr(value: unknown, fallback: number): number {
  const whole = typeof value === "number" && Number.isFinite(value) ? Math.trunc(value) : 0;
  return whole > 0 ? whole : fallback;
}

export interface AirGapOptions {
  env?: NodeJS.ProcessEnv;
  localPrivateMode?: boolean;
}

export function isAirGapped({ env = process.env, localPrivateMode = false }: AirGapOptions = {}): boolean {
  return (
    ["1", "true"].includes(trimmedText(env.CORVANE_AIRGAPPED).toLowerCase()) || localPrivateMode === true
  );
}

function countBy(events: Record<string, unknown>[], field: string, missing: string): Record<string, number> {
  const counts = new Map<string, number>();
  for (const event of events) {
    const name = trimmedText(event[field]) || missing;
    counts.set(name, (counts.get(name) ?? 0) + 1);
  }
  return Object.fromEntries(counts);
}

export function getGuiUsageSummary(
  { periodDays }: { periodDays?: unknown } = {},
  { ledgerPath, ...airGap }: LedgerLocation & AirGapOptions = {},
): UsageSummary {
  const days = wholeOr(periodDays, DEFAULT_PERIOD_DAYS);
  const since = Date.now() - days * DAY_MS;
  const events = eventsOf(openLedger(ledgerPath))
    .filter(isRecord)
    .filter(({ timestamp }) => Date.parse(String(timestamp)) >= since);
  return {
    periodDays: days,
    totalEvents: events.length,
    byCategory: countBy(events, "category", "general"),
    byAction: countBy(events, "action", "unknown"),
    byOutcome: countBy(events, "outcome", "success"),
    recentEvents: events.slice(-RECENT_EVENTS) as unknown as UsageEvent[],
    airGapped: isAirGapped(airGap),
    gdprArt17Supported: true,
  };
}

/** The file is empty when this returns: whoever erases wants it gone, not gone soon. */
export function clearGuiUsageLedger({ ledgerPath }: LedgerLocation = {}): {
  erasedEvents: number;
  erasedAt: string;
} {
  const ledger = openLedger(ledgerPath);
  const erasedEvents = eventsOf(ledger).length;
  ledger.events = [];
  ledger.revision += 1;
  if (ledgerPath !== undefined) writeNow(ledgerPath, ledger);
  return { erasedEvents, erasedAt: new Date().toISOString() };
}
