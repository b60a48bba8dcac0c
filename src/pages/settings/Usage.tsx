/** The usage tools under one heading. */
import { USAGE_TABS } from "../../lib/navigation/homes.ts";
import { TabbedToolsPage } from "./TabbedToolsPage.tsx";

/**
 * Passes the usage tabs and their heading to `TabbedToolsPage`, which draws the one that the
 * address names.
 */
export default function Usage() {
  return (
    <TabbedToolsPage
      title="Usage"
      intro="What your chats cost, the budgets that limit them, what caching saved, and a record of activity."
      tabs={USAGE_TABS}
      testId="usage-page"
    />
  );
}
