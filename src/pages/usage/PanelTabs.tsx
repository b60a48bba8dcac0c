/**
 * A strip of tabs over one panel, which the address names, so that other pages can link to it. Only the chosen panel
 * exists: each visit to a tab loads it afresh.
 */
import { type ComponentType, useId } from "react";
import { useSearchParams } from "react-router";
import { Tabs } from "#ui/index.ts";
import "./usage.css";

export interface PanelTab {
  readonly id: string;
  readonly label: string;
  readonly Panel: ComponentType;
}

export function PanelTabs({ label, tabs }: { label: string; tabs: readonly [PanelTab, ...PanelTab[]] }) {
  const [query, setQuery] = useSearchParams();
  const panelId = useId();
  const chosen = tabs.find(({ id }) => id === query.get("panel")) ?? tabs[0];
  return (
    <>
      <Tabs
        className="tabs usage-tabs"
        label={label}
        value={chosen.id}
        options={tabs.map((tab) => ({ value: tab.id, label: tab.label }))}
        onPick={(panel) => setQuery({ ...Object.fromEntries(query), panel }, { replace: true })}
        panelId={panelId}
      />
      <div id={panelId} className="report" role="tabpanel" aria-label={chosen.label}>
        <chosen.Panel />
      </div>
    </>
  );
}
