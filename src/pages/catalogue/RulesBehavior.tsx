/** The Library's rules: packs, profiles, the account's own rules, saved prompts, and the ways to write a rule. */
import { useId, useState } from "react";
import { Link } from "react-router";
import { Button, Notice, Tabs, useLoad } from "#ui/index.ts";
import { PageHeader } from "../../components/PageHeader.tsx";
import "../../components/PageIntro.css";
import { useEmbeddedPage } from "../../lib/embeddedPage.ts";
import { authStore } from "../../lib/stores/auth.ts";
import { AdvancedAuthoringTab } from "./rules/AdvancedAuthoringTab.tsx";
import { areRulesOff, listBehaviors, listRows, loadPreferredVendor } from "./rules/api.ts";
import { ImportFromToolDialog } from "./rules/imports/ImportFromToolDialog.tsx";
import { MyLibraryTabs } from "./rules/library/LibraryList.tsx";
import { AllPacksTab, BehaviorsTab, RecommendedPacksTab } from "./rules/packs/packTabs.tsx";
import { SavedPromptsTab } from "./rules/SavedPromptsTab.tsx";
import "./rules/rules.css";

/**
 * Draws the rules area of the Library as a row of tabs over one panel, with headline counts in the
 * page header. The chosen tab decides which panel is mounted. Installs and imports call `refresh`,
 * which raises one shared revision number; that number goes to the counts and to the library tab,
 * so both can follow a change made elsewhere on the page. The import dialog stands outside the
 * panel and can open over any tab.
 */
const RULES_PAGE_TABS = [
  { value: "recommended", label: "Recommended" },
  { value: "packs", label: "All packs" },
  { value: "personas", label: "Personas" },
  { value: "library", label: "My library" },
  { value: "prompts", label: "Prompts" },
  { value: "advanced", label: "Advanced" },
] as const;

/**
 * Both figures are requested at once. The profiles figure is counted once and shown under two
 * labels, so those two agree.
 */
async function loadStats() {
  // Joins the lists and counts their records: 3 policies and 4 guidelines give 7. If one list
  // fails, the whole figure becomes a dash, since a sum of the remaining lists would look
  // complete. The rejection ends here, so the other figure still appears.
  const count = (...lists: Promise<unknown[]>[]) =>
    Promise.all(lists).then(
      (loaded) => loaded.flat().length,
      () => "—",
    );
  // The service's behaviours are its personas.
  const [rules, profiles] = await Promise.all([
    count(listRows("policy"), listRows("guideline")),
    count(listBehaviors()),
  ]);
  return [
    { label: "Rules", value: rules },
    { label: "Behaviors", value: profiles },
    { label: "Personas", value: profiles },
  ];
}

/** Each rule's own switch says that it acts. */
function RulesOffNotice() {
  // The warning needs a truthy answer, so a page still waiting for one shows nothing instead of a
  // false alarm.
  const areOff = useLoad(areRulesOff).data;
  if (!areOff) return null;
  return (
    <Notice kind="warning">
      None of your hard rules acts on your chats: “Redact secrets using my policy” is off under{" "}
      <Link to="/app/settings/context">Default behavior for every prompt</Link>.
    </Notice>
  );
}

export default function RulesBehavior() {
  // The type comes from the table above, so an unknown tab does not compile. A new table entry
  // also needs its own line in the panel below, or its tab opens empty.
  const [tab, setTab] = useState<(typeof RULES_PAGE_TABS)[number]["value"]>("recommended");
  // The number itself means nothing; only its change matters.
  const [revision, setRevision] = useState(0);
  const [isImporting, setIsImporting] = useState(false);
  const panelId = useId();
  // With nobody signed in the comparison is with undefined, so the account does not count as a
  // child's.
  const context = { isChildAccount: authStore((state) => state.user?.account_type === "child") };
  const preferredVendor = useLoad(loadPreferredVendor).data ?? "anthropic";
  // As a tab of the Library the page has no header to show them in.
  const stats = useLoad(loadStats, { revision, enabled: !useEmbeddedPage() });
  // The updater form counts from the latest value, so two calls before the next render raise it
  // twice.
  const refresh = () => setRevision((count) => count + 1);

  return (
    <div className="flow">
      <PageHeader status="active" title="Library" stats={stats.data ?? []} />
      <div className="rules-top">
        <Tabs
          label="Rules"
          value={tab}
          options={RULES_PAGE_TABS}
          onPick={(picked) => setTab(picked)}
          panelId={panelId}
        />
        <Button
          small
          title="Import from Claude / ChatGPT / Cursor / Continue"
          onClick={() => setIsImporting(true)}
        >
          Import from another tool
        </Button>
      </div>
      <RulesOffNotice />
      <div
        className="flow"
        id={panelId}
        role="tabpanel"
        aria-label={RULES_PAGE_TABS.find(({ value }) => value === tab)?.label}
      >
        {tab === "recommended" && <RecommendedPacksTab context={context} onInstalled={refresh} />}
        {tab === "packs" && <AllPacksTab context={context} onInstalled={refresh} />}
        {tab === "personas" && <BehaviorsTab />}
        {tab === "library" && (
          <MyLibraryTabs preferredVendor={preferredVendor} revision={revision} onRefresh={refresh} />
        )}
        {tab === "prompts" && <SavedPromptsTab />}
        {tab === "advanced" && <AdvancedAuthoringTab onImported={refresh} />}
      </div>
      {isImporting && <ImportFromToolDialog onClose={() => setIsImporting(false)} onImported={refresh} />}
    </div>
  );
}
