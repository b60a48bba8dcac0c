/** The audit log of all accounts: its events, its export with a hash, and the check of its chain. */
import { useState } from "react";
import { AlertLine, Button, downloadText, LoadMore, Notice, useAction } from "#ui/index.ts";
import { PageHeader } from "../../components/PageHeader.tsx";
import { HashLine, ReportPage, ReportState } from "../../components/report/index.ts";
import { AdminLinks } from "./AdminLinks.tsx";
import { type AuditExport, type ChainResult, fetchAuditExport, verifyAuditChain } from "./api.ts";
import { AuditFilterBar, NO_AUDIT_FILTERS, toAuditFilters } from "./audit/AuditFilterBar.tsx";
import { AuditTable } from "./audit/AuditTable.tsx";
import { useAuditEvents } from "./audit/useAuditEvents.ts";
import "./audit/audit.css";

/**
 * Brings the list of audit events, the check of their hash chain and the export together under one
 * filter form. The form's state is turned into filters at each render. The list uses all of them,
 * while the check and the export get them without call type and status. Each of these two has its
 * own action and keeps its last result in its own state, from which the banner and the hash line
 * are drawn.
 */
function ChainBanner({ chain: { valid, checked, chainRoot = "verified" } }: { chain: ChainResult }) {
  return (
    <Notice kind={valid ? "success" : "error"} role={valid ? "status" : "alert"}>
      {valid ? "SHA-256 Hash Chain Verified" : "The audit log's hash chain is broken."} ({checked} entries) —
      Root: <code className="report-hash">{chainRoot}</code>
    </Notice>
  );
}

/**
 * The keys are read as fields of the loaded recent figures, so they have to match those names.
 * Until the figures are there, the headlines stand without a value.
 */
const HEADLINES = { day: "Events today", week: "Last 7 days", month: "Last 30 days" };

export default function AuditLog() {
  const [form, setForm] = useState(NO_AUDIT_FILTERS);
  const [chain, setChain] = useState<ChainResult>();
  const [exported, setExported] = useState<Pick<AuditExport, "hash" | "count">>();
  // Appended to the button's "Exporting..." text, which is why the progress begins with a space:
  // "Exporting... 500 of 2,000" where commas group the digits.
  const [progress, setProgress] = useState("");
  const filters = toAuditFilters(form);
  const { list, more, loadMore } = useAuditEvents(filters);
  // Two separate actions, so that one button can be busy without the other looking so.
  const [verification, download] = [useAction(), useAction()];
  // The two underscored names exist only to keep these filters out of the rest. The note at the
  // foot of the page tells the reader that they do not narrow an export.
  const { call_type: _callType, status: _status, ...exportFilters } = filters;
  // Before the first load there is no data. The empty default lets the code below read the length
  // without a check.
  const { events = [], recent } = list.data ?? {};
  // One line serves three sources. If several have failed, the check comes before the export, and
  // both before loading more.
  const error = verification.error || download.error || more.error;

  async function verify() {
    const result = await verifyAuditChain(exportFilters);
    setChain({ ...result, checked: result.checked ?? events.length });
  }

  async function exportLog() {
    // The hash of an earlier export goes first, so that it cannot be taken for that of the file
    // now being made, nor stay if this export fails.
    setExported(undefined);
    setProgress("");
    // The text is split off, so the state keeps the hash and the count but not the whole exported
    // log.
    const { text, ...file } = await fetchAuditExport(exportFilters, (done, total) =>
      setProgress(` ${done.toLocaleString()} of ${total.toLocaleString()}`),
    );
    // The time in milliseconds keeps the names of successive exports apart. The hash is shown only
    // after the text has been handed over for download.
    downloadText(`audit-export-${Date.now()}.jsonl`, text);
    setExported(file);
  }

  return (
    <ReportPage>
      <PageHeader
        status="active"
        title="Audit Log (EU AI Act Art. 12 · GDPR Art. 30 · NIS2/DORA)"
        stats={Object.entries(HEADLINES).map(([period, label]) => ({
          label,
          value: recent?.[period as keyof typeof HEADLINES].toLocaleString(),
        }))}
      />
      <nav className="row" aria-label="Administration">
        <AdminLinks />
      </nav>
      <AuditFilterBar form={form} onChange={setForm} />
      <div className="row">
        <Button
          busy={verification.busy && "Verifying..."}
          onClick={() => verification.run(verify, "Chain verification failed")}
        >
          Verify SHA-256 Chain
        </Button>
        <Button
          busy={download.busy && `Exporting...${progress}`}
          onClick={() => download.run(exportLog, "Export failed")}
        >
          Export JSONL
        </Button>
      </div>
      {chain && <ChainBanner chain={chain} />}
      {exported && (
        <div>
          <HashLine label="Export SHA-256:" value={exported.hash} />
          <p className="note">
            The saved file holds all {exported.count.toLocaleString()} entries that were asked for.
          </p>
        </div>
      )}
      {error && <AlertLine>{error}</AlertLine>}
      <ReportState of={list} failure={list.error?.message || "Failed to load audit log"}>
        {({ hasMore, total }) => (
          <>
            {events.length > 0 && (
              <p className="note">
                {events.length.toLocaleString()} of {total.toLocaleString()} calls to models, the newest first
              </p>
            )}
            <AuditTable events={events} />
            <LoadMore hasMore={hasMore} loading={more.busy} busyLabel="Loading..." onLoadMore={loadMore} />
          </>
        )}
      </ReportState>
      <p className="note">
        "SCC/DPA" marks a vendor outside the EU. Contracts with vendors are the operator's to check. An export
        holds entries of every kind, also what administrators changed and looked at. Call type and status do
        not narrow it.
      </p>
    </ReportPage>
  );
}
