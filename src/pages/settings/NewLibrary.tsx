/** The home of everything that a user saved to reuse, as tabs. */
import { lazyPage } from "../../lib/lazyPage.ts";
import { LIBRARY_MEMORY_SECTIONS } from "../../lib/navigation/homes.ts";
import { useUserMode } from "../../lib/preferences/userMode.tsx";
import { SectionTabs } from "./frame/SectionTabs.tsx";
import { type Section, toSection } from "./frame/settingsSections.tsx";

/** A `pro` tab shows only while Advanced features are on. */
export const LIBRARY_SECTIONS: readonly (Section & { pro?: boolean })[] = [
  { id: "prompts", label: "Prompts", Component: lazyPage(() => import("../catalogue/PromptsPage.tsx")) },
  { id: "playbooks", label: "Playbooks", Component: lazyPage(() => import("../catalogue/Playbooks.tsx")) },
  {
    id: "personas",
    label: "Personas",
    Component: lazyPage(() => import("../catalogue/PersonasSettings.tsx")),
  },
  {
    id: "saved",
    label: "Artifacts",
    Component: lazyPage(() => import("../catalogue/ArtifactEditor.tsx")),
  },
  ...LIBRARY_MEMORY_SECTIONS.map(toSection),
  {
    id: "rules",
    label: "Rules",
    Component: lazyPage(() => import("../catalogue/RulesBehavior.tsx")),
    pro: true,
  },
];

export default function NewLibrary() {
  const { showAdvanced } = useUserMode();
  return (
    <div className="page">
      <header className="page-head">
        <h1 className="title">Library</h1>
        <p className="lead">
          Everything you saved to reuse: prompts, step-by-step playbooks, personas, other artifacts, and what
          Corvane remembers.
        </p>
      </header>
      <SectionTabs
        title="Library"
        sections={LIBRARY_SECTIONS.filter(({ pro }) => showAdvanced || !pro)}
        parameter="tab"
      />
    </div>
  );
}
