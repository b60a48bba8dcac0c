/** The home of everything that a user saved to reuse, as tabs. */
import { lazyPage } from "../../lib/lazyPage.ts";
import { LIBRARY_MEMORY_SECTIONS, LIBRARY_TABS } from "../../lib/navigation/homes.ts";
import { useUserMode } from "../../lib/preferences/userMode.tsx";
import { SectionTabs } from "./frame/SectionTabs.tsx";
import { type Section, toSection } from "./frame/settingsSections.tsx";

/**
 * Gathers the user's reusable items as tabs of a single page, with the chosen tab named by the
 * `tab` parameter. The section list is built once when the module loads, in the order of the
 * library tabs, the memory sections and the rules. The keys here must cover the ids in
 * `LIBRARY_TABS`, because each tab looks up its component by id.
 */
const COMPONENTS = {
  prompts: lazyPage(() => import("../catalogue/PromptsPage.tsx")),
  playbooks: lazyPage(() => import("../catalogue/Playbooks.tsx")),
  personas: lazyPage(() => import("../catalogue/PersonasSettings.tsx")),
  saved: lazyPage(() => import("../catalogue/ArtifactEditor.tsx")),
};

/** A `pro` tab shows only while Advanced features are on. */
export const LIBRARY_SECTIONS: readonly (Section & { pro?: boolean })[] = [
  ...LIBRARY_TABS.map((tab) => ({ ...tab, Component: COMPONENTS[tab.id] })),
  ...LIBRARY_MEMORY_SECTIONS.map(toSection),
  {
    id: "rules",
    label: "Rules",
    Component: lazyPage(() => import("../catalogue/RulesBehavior.tsx")),
    pro: true,
  },
];

/**
 * A section without `pro` passes the filter in both modes, since a missing flag counts as false.
 * "Rules" passes only while `showAdvanced` is true.
 */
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
