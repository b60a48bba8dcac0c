/** The three steps of setting up: keys, history, memory. It shows once one of its two requests has answered. */
import { Link } from "react-router";
import { Badge, localStore, StatusDot, useLoad } from "#ui/index.ts";
import { ReportSection } from "../../../components/report/index.ts";
import { loadMigrationStatus, loadVendorMemoryStatus } from "../api.ts";

/**
 * Shows setup progress as link cards that are each either done or open. Two independent loads feed
 * it: the migration status sets the done flags, while the vendor memory status only supplies the
 * count in the memory step's open text. A flag in the local store can also mark the import as
 * done, whatever the status says.
 */
const MAJOR_VENDORS = ["openai", "anthropic", "google"] as const;

export function SetupChecklist() {
  const status = useLoad(loadMigrationStatus).data;
  const memory = useLoad(loadVendorMemoryStatus).data;
  // With only one answer the cards still show. If the migration status is the absent one, its
  // flags are undefined and count as open.
  if (!status && !memory) return null;

  // Counts vendors with at least one memory: 4, 0 and a vendor without an entry give 1. The text
  // below spells out the 3, so it has to change along with the list.
  const readyVendors = MAJOR_VENDORS.filter((vendor) => (memory?.vendors[vendor]?.count ?? 0) > 0).length;
  const steps = [
    {
      label: "Connect AI vendors",
      to: "/app/vendors",
      isDone: status?.byok_complete,
      done: ["Keys are ready.", "Manage keys"],
      open: ["Add API keys so routing works at your cost.", "Add keys"],
    },
    {
      label: "Bring your history",
      to: "/app/import",
      isDone: status?.import_complete || Boolean(localStore.get("dw_import_done")),
      done: ["Imported conversations are available.", "View import"],
      open: ["Import ChatGPT, Claude, Gemini, Cursor, and more.", "Start import"],
    },
    {
      label: "Sync memory",
      to: "/app/memory",
      isDone: status?.memory_complete,
      done: ["Memory is synced.", "Review memory"],
      open: [`${readyVendors}/3 major vendors have memory ready.`, "Sync memory"],
    },
  ];
  // An undefined flag counts as not done, so the badge waits for the migration status.
  const isComplete = steps.every(({ isDone }) => isDone);

  return (
    <ReportSection
      overline="Start here"
      title={isComplete ? "Setup looks good" : "Finish the basics"}
      note="The dashboard works best once vendors, history, and memory are connected."
      actions={isComplete && <Badge tone="good">Complete</Badge>}
    >
      <div className="dashboard-cards">
        {steps.map(({ label, to, isDone, done, open }) => {
          // Both pairs hold the sentence first and the link's text second.
          const [detail, action] = isDone ? done : open;
          return (
            <Link key={to} to={to}>
              <strong className="row">
                <StatusDot tone={isDone ? "ok" : "warning"} /> {label}
              </strong>
              <span className="note">{detail}</span>
              <span className="dashboard-cards__action">{action}</span>
            </Link>
          );
        })}
      </div>
    </ReportSection>
  );
}
