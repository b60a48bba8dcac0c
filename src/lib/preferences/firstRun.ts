/** The getting-started list of a new account: ask a question, bring in history, add a model key. */
import { useCallback, useEffect, useState } from "react";
import type { historyApi } from "#common/api/history.ts";
import type { analyticsApi } from "#common/api/usage/analytics.ts";
import { localStore } from "#ui/helpers/storage.ts";
import { clientFor } from "../api/clientFor.ts";
import type { SessionUser } from "../api/types.ts";
import { CONVERSATIONS_CHANGED } from "../history/changes.ts";
import { authStore } from "../stores/auth.ts";
import { useWindowEvent } from "../useWindowEvent.ts";
import { getVendorKeys, VENDOR_KEYS_CHANGED } from "../vault/vendorKeys.ts";
import { useStoredChoice } from "./useStoredChoice.ts";

const callHistory = clientFor<typeof historyApi>();
const callAnalytics = clientFor<typeof analyticsApi>();

const DISMISSED = "corvane.first_run_dismissed";
const REQUESTED = "corvane.first_run_requested";
const ALL_SET_SHOWN = "corvane.first_run_all_set_shown";
const CHANGED = "corvane:first-run-changed";

/** Older accounts see the list only when they ask for it. */
const NEW_ACCOUNTS_SINCE = Date.parse("2026-11-10T00:00:00Z");

/**
 * These flags live in the browser's local storage, not in the account.
 */
const isSet = (flag: string) => localStore.get(flag) === "1";

function mark(flag: string, on: boolean): void {
  if (on) localStore.set(flag, "1");
  else localStore.remove(flag);
  // Makes the stored choices in this tab read their flags again, since a tab gets no storage event
  // for its own writes.
  window.dispatchEvent(new Event(CHANGED));
}

export function createdSince(user: SessionUser | null, moment: number): boolean {
  // Without a user or a date this parses an empty string to NaN, and every comparison with NaN is
  // false, so such an account counts as old.
  return Date.parse(user?.created_at ?? user?.createdAt ?? "") >= moment;
}

const countKeys = () => Object.keys(getVendorKeys()).length;

/** Whether there is any: 0 or 1. Unknown when the call fails. */
const countConversations = (): Promise<number | undefined> =>
  callHistory("GET /v1/sync/delta", { query: { limit: 1 } }).then(
    ({ conversations }) => conversations.length,
    () => undefined,
  );

/**
 * Combines stored flags, two answers from the service and the number of local vendor keys into
 * what the chat shows. Nothing from the service is known on the first render, so both parts stay
 * hidden until the answers arrive.
 */
export function useFirstRun() {
  const user = authStore((state) => state.user);
  const dismissed = useStoredChoice(() => isSet(DISMISSED), { changed: CHANGED });
  const requested = useStoredChoice(() => isSet(REQUESTED), { changed: CHANGED });
  // Undefined as a whole means still waiting; an undefined field after that means its call failed.
  // The conditions below depend on the difference from 0 and false.
  const [counts, setCounts] = useState<{
    conversations?: number | undefined;
    hasImported?: boolean | undefined;
  }>();
  // Passed as a function, so React counts the keys on the first render only; the listener below
  // keeps the number current.
  const [keyCount, setKeyCount] = useState(countKeys);
  const [allSet, setAllSet] = useState(false);

  useEffect(() => {
    const recount = () => setKeyCount(countKeys());
    window.addEventListener(VENDOR_KEYS_CHANGED, recount);
    return () => window.removeEventListener(VENDOR_KEYS_CHANGED, recount);
  }, []);

  useEffect(() => {
    let mounted = true;
    // Each call turns its own failure into undefined, so one failing doesn't discard the other's
    // answer.
    const asked = [
      countConversations(),
      callAnalytics("GET /v1/me/migration-status").catch(() => undefined),
    ] as const;
    void Promise.all(asked).then(([conversations, moved]) => {
      // The component may be gone by the time the answers arrive; its cleanup clears this flag.
      if (mounted)
        setCounts({
          conversations,
          hasImported: moved && Boolean(moved.import_complete || moved.memory_complete),
        });
    });
    return () => {
      mounted = false;
    };
  }, []);

  // The chat's first save ticks the first step without a reload.
  useWindowEvent(CONVERSATIONS_CHANGED, () =>
    setCounts((before) => (before?.conversations === 0 ? { ...before, conversations: 1 } : before)),
  );

  const items = {
    conversation: (counts?.conversations ?? 0) > 0,
    history: counts?.hasImported === true,
    key: keyCount > 0,
  };
  const doneCount = Object.values(items).filter(Boolean).length;
  // The 3 is the number of steps in `items` and must change along with them.
  const allDone = doneCount === 3;
  const eligible = requested || createdSince(user, NEW_ACCOUNTS_SINCE);

  useEffect(() => {
    // The stored flag limits the "All set" message to one showing; later visits stop here and
    // leave `allSet` false.
    if (!counts || !allDone || !eligible || dismissed || isSet(ALL_SET_SHOWN)) return;
    mark(ALL_SET_SHOWN, true);
    setAllSet(true);
  }, [counts, allDone, eligible, dismissed]);

  const dismiss = useCallback(() => {
    setAllSet(false);
    mark(DISMISSED, true);
  }, []);

  // Strictly 0: while waiting or after a failed call the value is undefined, and the starter stays
  // hidden.
  const starterVisible = counts?.conversations === 0;
  // Without an answer nobody knows what is done.
  const isKnown = counts?.conversations !== undefined && counts.hasImported !== undefined;
  // A finished list shows only while `allSet` is true. On the next visit that state starts as
  // false again, so the list is gone without being dismissed.
  const checklistVisible = isKnown && eligible && !dismissed && (!allDone || allSet);
  return {
    items,
    doneCount,
    allSet,
    starterVisible,
    checklistVisible,
    showing: starterVisible || checklistVisible,
    dismiss,
  };
}

/** Makes the list show again, "All set" included. */
export function requestFirstRunChecklist(): void {
  // Removed first and without an event: the marks below announce the change, and the hook's effect
  // may then read this flag.
  localStore.remove(ALL_SET_SHOWN);
  mark(REQUESTED, true);
  mark(DISMISSED, false);
}
