/** A strip of tabs over one panel. Only the chosen panel exists, so each visit to a tab loads it afresh. */
import { type ComponentType, useId, useState } from "react";
import { Tabs } from "#ui/index.ts";
import "./usage.css";

export interface PanelTab {
  readonly id: string;
  readonly label: string;
  readonly Panel: ComponentType;
}

export function PanelTabs({ label, tabs }: { label: string; tabs: readonly [PanelTab, ...PanelTab[]] }) {
  const [chosenId, setChosenId] = useState(tabs[0].id);
  const panelId = useId();
  const chosen = tabs.find(({ id }) => id === chosenId) ?? tabs[0];
  return (
    <>
      <Tabs
        className="tabs usage-tabs"
        label={label}
        value={chosen.id}
        options={tabs.map((tab) => ({ value: tab.id, label: tab.label }))}
        onPick={setChosenId}
        panelId={panelId}
      />
      <div id={panelId} className="report" role="tabpanel" aria-label={chosen.label}>
        <chosen.Panel />
      </div>
    </>
  );
}
