/** The bug form, whose contents are kept until they are sent, and the sending of its report. */
import { useRef, useState } from "react";
import { useLocation } from "react-router";
import type { BugReport } from "#common/api/help.ts";
import { useAction } from "#ui/index.ts";
import { clientDiagnostics } from "../../lib/api/diagnostics.ts";
import { config } from "../../lib/config.ts";
import { useFormDraft } from "../../lib/drafts/useDraft.ts";
import { randomId } from "../../lib/randomId.ts";
import { postBugReport } from "./api.ts";
import { dequeueBugReport, queueBugReport } from "./bugQueue.ts";

/**
 * Holds the bug form's draft and turns it into a report that is either posted or put in this
 * browser's queue. An edit goes through `edit` into the stored draft; `send` builds the report,
 * posts it, and on failure hands it to the queue. The client id ties these together: it lives from
 * the first send of a draft until that draft is edited or accepted, so repeated attempts count as
 * one report.
 */
type Draft = Pick<BugReport, "happened" | "expected" | "severity" | "include_context">;

/** The conversation that the user had with the widget before turning to the form. */
export interface BugContext {
  messages: NonNullable<BugReport["context"]>["messages"];
  sessionId: string | null;
}

const BLANK: Draft = { happened: "", expected: "", severity: "annoying", include_context: false };

export function useBugReport(userId: string | undefined, context: BugContext) {
  const { pathname } = useLocation();
  const [draft, setDraft, removeSent] = useFormDraft("ask:bug", BLANK);
  const [status, setStatus] = useState<"sent" | "saved" | "queued" | null>(null);
  const { busy, run } = useAction();
  /** Sending the same draft again is the same report, also when its first attempt waits in the queue. */
  const clientId = useRef<string | null>(null);

  // A changed draft is a different report, so it gets a new id at the next send. A copy already
  // queued under the old id stays there and is not replaced.
  function edit(change: Partial<Draft>): void {
    clientId.current = null;
    setDraft(change);
  }

  function buildReport(): BugReport {
    // Creates the id only when there is none, so a second attempt after a failure reuses the first
    // one's.
    clientId.current ??= randomId();
    // Without the user's consent the spread of `false` adds no `context` key at all. The named
    // diagnostics come after the snapshot and win over keys of the same name in it.
    return {
      client_id: clientId.current,
      ...draft,
      happened: draft.happened.trim(),
      expected: draft.expected.trim(),
      ...(draft.include_context && { context: { messages: context.messages } }),
      diagnostics: {
        ...clientDiagnostics.snapshot(),
        app_version: config.buildVersion,
        route: pathname,
        user_agent: navigator.userAgent || "unknown",
        platform: navigator.platform || "unknown",
        session_id: context.sessionId,
        surface: "help-widget",
      },
    };
  }

  async function send(): Promise<void> {
    if (!userId || !draft.happened.trim()) return;
    const report = buildReport();
    setStatus(null);
    try {
      const { tracked } = await postBugReport(report);
      // An earlier attempt with this id may still be queued; left there, it would be posted again
      // by the next flush.
      dequeueBugReport(userId, report);
      clientId.current = null;
      removeSent(draft);
      // The severity is written back after the draft is removed, so "blocks_me" stays chosen for
      // the next report.
      if (draft.severity !== BLANK.severity) setDraft({ severity: draft.severity });
      // Only an explicit false means saved but not tracked; a missing value counts as sent.
      setStatus(tracked === false ? "saved" : "sent");
    } catch {
      // Queueing first drops any entry with the same id, so three failed attempts leave one copy,
      // at the front.
      queueBugReport(userId, report);
      setStatus("queued");
    }
  }

  return { draft, edit, status, clearStatus: () => setStatus(null), sending: busy, send: () => run(send) };
}
