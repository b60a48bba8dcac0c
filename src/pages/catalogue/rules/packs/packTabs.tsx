/** The tabs "Recommended", "All packs" and "Personas" of the rules library. */

import { Sparkles } from "lucide-react";
import { useState } from "react";
import { Link } from "react-router";
import { createTextFilter } from "#common/foldText.ts";
import { LoadingState, Notice, SearchField, useLoad } from "#ui/index.ts";
import { EmptyPanel } from "../../../../components/EmptyPanel.tsx";
import { QueryError } from "../../../../components/QueryError.tsx";
import { readPrivateProfile } from "../../../../lib/privateProfile/api.ts";
import { personaStore } from "../../../../lib/stores/personas.ts";
import { useInstalledTheme } from "../../../../theme/index.ts";
import { listBehaviors, listPacks } from "../api.ts";
import { PackGrid } from "./PackGrid.tsx";
import { QuickStartSection } from "./QuickStartSection.tsx";
import { listEligible, type PackAccountContext, recommendPacks } from "./recommend.ts";

interface PackTabProps {
  context: PackAccountContext;
  onInstalled(): void;
}

/** Nothing else on these tabs would show that an install has happened. */
function useInstallNotice(onInstalled: () => void) {
  // The empty string stands for "no notice". React renders nothing for it, so the caller can place
  // the notice in its page without a check.
  const [name, setName] = useState("");
  const wearTheme = useInstalledTheme();
  return {
    notice: name && (
      <div className="rules-toolbar">
        <Notice kind="success" onDismiss={() => setName("")}>
          “{name}” is installed. Its rules are in My library.
        </Notice>
      </div>
    ),
    // Takes the theme as an optional second argument, because quick start reports a name only. The
    // notice is set first and does not wait for the personas: their reload is started and left to
    // run while the parent is told.
    onDone(installed: string, theme?: Readonly<Record<string, unknown>>) {
      setName(installed);
      // Its persona has become the active one.
      void personaStore.getState().hydrate();
      onInstalled();
      if (theme) wearTheme(theme);
    },
  };
}

/**
 * Needs two answers, the packs and the private profile. Ranking happens only once both loads have
 * ended and both hold data.
 */
export function RecommendedPacksTab({ context, onInstalled }: PackTabProps) {
  const [packs, profile] = [useLoad(listPacks), useLoad(readPrivateProfile)];
  const { notice, onDone } = useInstallNotice(onInstalled);
  const isLoading = packs.loading || profile.loading;
  // Stays falsy while something loads, after a failure and for an account without a profile, so
  // neither grid appears in those cases.
  const ranked =
    !isLoading && profile.data && packs.data && recommendPacks(packs.data, profile.data, context);
  // An error of the pack list is shown only beside a profile, since without one the packs would
  // not be ranked anyway. The invitation to fill in a profile tests for null exactly: undefined,
  // as before an answer, does not bring it up. Quick start depends on neither load and is there
  // from the beginning.
  return (
    <>
      {notice}
      <QuickStartSection onDone={onDone} />
      {isLoading && <LoadingState label="Loading suggestions…" />}
      {profile.data && <QueryError error={packs.error} onRetry={packs.reload} />}
      <QueryError error={profile.error} onRetry={profile.reload} />
      {ranked && (
        <>
          <PackGrid title="Recommended for you" packs={ranked.recommended} onDone={onDone} />
          <PackGrid title="Popular" packs={ranked.popular} onDone={onDone} />
          {ranked.recommended.length === 0 && <p className="lead">No packs available yet.</p>}
        </>
      )}
      {profile.data === null && (
        <EmptyPanel
          icon={Sparkles}
          title="Get personalized suggestions"
          text="Complete your profile to see artifact recommendations tailored to your goals and workflow."
        >
          <Link className="link" to="/app/settings/account">
            Set up profile →
          </Link>
        </EmptyPanel>
      )}
    </>
  );
}

export function AllPacksTab({ context, onInstalled }: PackTabProps) {
  const packs = useLoad(listPacks);
  const [search, setSearch] = useState("");
  const { notice, onDone } = useInstallNotice(onInstalled);
  // Packs that the account may not have are dropped before the search, so no search text can bring
  // them up. The text is compared with the name, the description and the profile tags. Before the
  // list has arrived, an empty one stands in for it.
  const shown = listEligible(packs.data ?? [], context).filter(({ name, description, profile_tags }) =>
    createTextFilter(search)(name, description, ...profile_tags),
  );
  // The line about no match needs loaded data as well as an empty result. Otherwise it would show
  // during loading and after a failed request.
  return (
    <>
      <SearchField label="Search packs" placeholder="Search packs…" value={search} onType={setSearch} />
      {notice}
      {packs.loading && <LoadingState />}
      <QueryError error={packs.error} onRetry={packs.reload} />
      <PackGrid packs={shown} onDone={onDone} />
      {packs.data && shown.length === 0 && (
        <p className="lead" role="status">
          No packs match your search.
        </p>
      )}
    </>
  );
}

export function BehaviorsTab() {
  const { data: behaviors, error, reload } = useLoad(listBehaviors);
  // The error is tested before the data, so a failed load shows its retry and not an endless
  // loading state.
  if (error) return <QueryError error={error} onRetry={reload} />;
  // An empty list is truthy and passes this test; it gets its own text further down.
  if (!behaviors) return <LoadingState />;
  return (
    <>
      <p className="lead">
        Personas shape how your AI responds — tone, style, communication approach. Apply one at a time or
        layer with policies and guidelines.
      </p>
      {behaviors.length === 0 && (
        <p className="note">No personas configured yet. Ask your admin to add some.</p>
      )}
      <ul className="rules-grid">
        {behaviors.map(({ id, name, description }) => (
          <li key={id} className="rules-card">
            <strong>{name}</strong>
            {description && <p className="note">{description}</p>}
          </li>
        ))}
      </ul>
    </>
  );
}
