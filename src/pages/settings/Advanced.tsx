/** The model, memory and engineering tools, as tabs. */
import { ADVANCED_TABS } from "../../lib/navigation/homes.ts";
import { TabbedToolsPage } from "./TabbedToolsPage.tsx";

/**
 * Supplies only the wording and the list of tabs; a tab is added or removed in `ADVANCED_TABS`,
 * not here.
 */
export default function Advanced() {
  return (
    <TabbedToolsPage
      title="Advanced"
      intro="Model, memory and engineering tools: how answers are routed, what is retrieved, and the keys applications use."
      tabs={ADVANCED_TABS}
      testId="advanced-page"
    />
  );
}
