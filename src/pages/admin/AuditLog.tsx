/** The audit log of all accounts: its events, its export with a hash, and the check of its chain. */
import { useState } from "react";
import { DAY_MS } from "#common/periods.ts";
import { AUDIT_EXPORT_LIMIT } from "#common/usage.ts";
import { AlertLine, Button, downloadText, LoadMore, Notice, useAction } from "#ui/index.ts";
import { PageHeader } from "../../components/PageHeader.tsx";
import { HashLine, ReportPage, ReportState } from "../../components/report/index.ts";
import { type ChainResult, fetchAuditExport, verifyAuditChain } from "./api.ts";
import { AuditFilterBar, NO_AUDIT_FILTERS, toAuditFilters } from "./audit/AuditFilterBar.tsx";
import { AuditTable } from "./audit/AuditTable.tsx";
import { useAuditEvents } from "./audit/useAuditEvents.ts";
import "./audit/audit.css";

function ChainBanner({ chain: { valid, checked, chainRoot = "verified" } }: { chain: ChainResult }) {
  return (
    <Notice kind={valid ? "success" : "error"} role={valid ? "status" : "alert"}>
      {valid ? "SHA-256 Hash Chain Verified" : "The audit log's hash chain is broken."} ({checked} entries) —
      Root: <code className="report-hash">{chainRoot}</code>
    </Notice>
  );
}

export default function AuditLog() {
  const [form, setForm] = useState(NO_AUDIT_FILTERS);
  const [chain, setChain] = useState<ChainResult>();
  const [exportHash, setExportHash] = useState("");
  const filters = toAuditFilters(form);
  const { list, more, loadMore } = useAuditEvents(filters);
  const [verification, download] = [useAction(), useAction()];
  const { call_type: _callType, status: _status, ...exportFilters } = filters;
  const events = list.data?.events ?? [];
  const error = verification.error || download.error || more.error;

  /** Counts the loaded events; a "+" says that further ones may lie beyond them. */
  function countWithin(days: number): string {
    const { length } = events.filter((event) => Date.now() - Date.parse(event.occurred_at) <= days * DAY_MS);
    return list.data?.hasMore && length === events.length ? `${length}+` : String(length);
  }

  async function verify() {
    const result = await verifyAuditChain(exportFilters);
    setChain({ ...result, checked: result.checked ?? events.length });
  }

  async function exportLog() {
    setExportHash("");
    const { text, hash } = await fetchAuditExport(exportFilters);
    downloadText(`audit-export-${Date.now()}.jsonl`, text);
    setExportHash(hash);
  }

  return (
    <ReportPage>
      <PageHeader
        status="active"
        title="Audit Log (EU AI Act Art. 12 · GDPR Art. 30 · NIS2/DORA)"
        stats={[
          { label: "Events today", value: countWithin(1) },
          { label: "Last 7 days", value: countWithin(7) },
          { label: "Loaded (last 30 days)", value: countWithin(30) },
        ]}
      />
      <AuditFilterBar form={form} onChange={setForm} />
      <div className="row">
        <Button
          busy={verification.busy && "Verifying..."}
          onClick={() => verification.run(verify, "Chain verification failed")}
        >
          Verify SHA-256 Chain
        </Button>
        <Button
          busy={download.busy && "Exporting..."}
          onClick={() => download.run(exportLog, "Export failed")}
        >
          Export JSONL
        </Button>
      </div>
      {chain && <ChainBanner chain={chain} />}
      <HashLine label="Export SHA-256:" value={exportHash} />
      {error && <AlertLine>{error}</AlertLine>}
      <ReportState of={list} failure={list.error?.message || "Failed to load audit log"}>
        {({ hasMore }) => (
          <>
            <AuditTable events={events} />
            <LoadMore hasMore={hasMore} loading={more.busy} busyLabel="Loading..." onLoadMore={loadMore} />
          </>
        )}
      </ReportState>
      <p className="note">
        "SCC/DPA" marks a vendor outside the EU. Contracts with vendors are the operator's to check. An export
        holds the newest {AUDIT_EXPORT_LIMIT.toLocaleString()} entries; set "Before" for older ones.
      </p>
    </ReportPage>
  );
}
