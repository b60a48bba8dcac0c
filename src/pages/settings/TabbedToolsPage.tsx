/** A titled page whose body is one of several sections of the registry, chosen by `?tab=`. */
import { SectionTabs } from "./frame/SectionTabs.tsx";
import { type SectionId, toSection } from "./frame/settingsSections.tsx";

export function TabbedToolsPage({
  title,
  intro,
  tabs,
  testId,
}: {
  title: string;
  intro: string;
  tabs: readonly { id: SectionId; label: string }[];
  testId: string;
}) {
  return (
    <div className="page" data-testid={testId}>
      <header className="page-head">
        <h1 className="title">{title}</h1>
        <p className="lead">{intro}</p>
      </header>
      <SectionTabs
        title={title}
        sections={tabs.map(toSection)}
        parameter="tab"
        testId={`${testId}-section`}
      />
    </div>
  );
}
