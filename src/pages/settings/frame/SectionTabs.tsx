/** A row of tabs over the chosen section. The choice lives in one query parameter and nowhere else. */

import { Suspense, useId } from "react";
import { useSearchParams } from "react-router";
import { Tabs } from "#ui/index.ts";
import { PageSkeleton } from "../../../components/PageSkeleton.tsx";
import { EmbeddedPageContext } from "../../../lib/embeddedPage.ts";
import type { Section } from "./settingsSections.tsx";
import { useCurrentInView } from "./useCurrentInView.ts";

export function SectionTabs({
  title,
  sections,
  parameter,
  testId,
}: {
  title: string;
  sections: readonly Section[];
  parameter: "section" | "tab";
  testId?: string;
}) {
  // A pick sets an object with one key, which replaces the whole query: other parameters are
  // dropped. It also replaces the history entry, so "Back" leaves the page instead of walking
  // through the tabs.
  const [query, setQuery] = useSearchParams();
  const panelId = useId();
  // A missing or unknown id shows the first section, without changing the address.
  const shown = sections.find(({ id }) => id === query.get(parameter)) ?? sections[0];
  // Has to stay above the early return, because React needs the same hooks in every render;
  // therefore `shown` may still be undefined here.
  const tabsParent = useCurrentInView<HTMLDivElement>(shown?.id);
  if (!shown) return null;
  // With a single section there is no row of tabs, and the panel goes without the `tabpanel` role
  // that belongs to one.
  const hasTabs = sections.length > 1;
  return (
    <>
      {hasTabs && (
        <div ref={tabsParent}>
          <Tabs
            className="tabs settings-tabs fades-sideways"
            label={`${title} sections`}
            value={shown.id}
            options={sections.map(({ id, label }) => ({ value: id, label }))}
            onPick={(id) => id !== shown.id && setQuery({ [parameter]: id }, { replace: true })}
            panelId={panelId}
          />
        </div>
      )}
      <div
        id={panelId}
        className="settings-panel"
        data-testid={testId}
        {...(hasTabs && { role: "tabpanel", "aria-label": shown.label })}
      >
        <EmbeddedPageContext value={true}>
          <Suspense key={shown.id} fallback={<PageSkeleton />}>
            <shown.Component />
          </Suspense>
        </EmbeddedPageContext>
      </div>
    </>
  );
}
