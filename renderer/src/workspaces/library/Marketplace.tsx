/** What others have published: reviewed work can be taken into one's own library. */

import { Check, Star } from "lucide-react";
import { formatDecimal } from "#common/figures.ts";
import { pluralize } from "#common/text.ts";
import { Badge, Button, Mark, PaneEmptyState, SvgIcon } from "#ui/index.ts";
import { ARTIFACT_KIND_MARKS, type MarketplaceItem } from "./artifacts.ts";
import { artifactKey, type Library } from "./useLibrary.ts";

/**
 * Tags from the fifth on are left out of the card, with no sign that there are more.
 */
const SHOWN_TAGS = 4;

/**
 * Draws what useLibrary last read. Cards from an earlier answer stay while a new one is on its
 * way, and aria-busy marks that time.
 */
export function Marketplace({
  library: { items, browsing, running, install, account },
}: {
  library: Library;
}) {
  // Both undefined and an empty array count as no items, and the text tells them apart: undefined
  // means no read has succeeded, an empty array means the answer held nothing. While browsing
  // neither is said, and since browsing starts as true, the failure text does not flash up when
  // the tab is first opened.
  if (!items?.length && !browsing)
    return (
      <PaneEmptyState
        text={items ? "No published artifacts match this view." : "The marketplace could not be loaded."}
      />
    );
  return (
    <div className="marketplace" aria-busy={browsing}>
      {account === "current" && (
        <p className="note marketplace__note">
          What you install goes to your account. In the web app a policy or guideline applies at once, and a
          persona becomes the active one. In this window guidelines, playbooks and the active persona go along
          with your Smart questions; all else you use with Use in Chat.
        </p>
      )}
      <div className="card-grid">
        {items?.map((item) => (
          <MarketplaceCard
            key={artifactKey(item)}
            item={item}
            installing={running.includes(artifactKey(item))}
            onInstall={() => void install(item)}
          />
        ))}
      </div>
    </div>
  );
}

/**
 * Verified and installable are separate facts: one decides the badge, the other the button, so a
 * verified item may still be unavailable. Without the badge an empty span takes its place, which
 * keeps the number of elements in the card the same.
 */
function MarketplaceCard({
  item,
  installing,
  onInstall,
}: {
  item: MarketplaceItem;
  /**
   * True while an action runs under this item's slug:version key, the same key install uses in
   * useLibrary, so one install does not make the other cards busy.
   */
  installing: boolean;
  onInstall(): void;
}) {
  // A rating of 0 is shown as "New", not as a score.
  const { kind, source, name, verified, description, tags, rating, installs, installable } = item;
  return (
    <article>
      <Mark of={ARTIFACT_KIND_MARKS[kind]} letters="sign" />
      <strong>{name}</strong>
      {verified ? (
        <span title="Verified artifact">
          <Badge>
            <SvgIcon of={Check} small /> Verified
          </Badge>
        </span>
      ) : (
        <span />
      )}
      <small>
        {kind} · {source}
      </small>
      <p>{description || "Shared by the Corvane community."}</p>
      {tags.length > 0 && (
        <small>
          {tags
            .slice(0, SHOWN_TAGS)
            .map((tag) => `#${tag}`)
            .join("  ")}
        </small>
      )}
      <footer>
        <span className="note">
          <SvgIcon of={Star} small /> {rating === 0 ? "New" : formatDecimal(rating)} ·{" "}
          {pluralize(installs, "install")}
        </span>
        <Button
          small
          disabled={!installable}
          busy={installing && "Installing…"}
          title={
            installable
              ? "Install this reviewed artifact"
              : "This legacy listing has no reviewed source package"
          }
          onClick={onInstall}
        >
          {installable ? "Install" : "Unavailable"}
        </Button>
      </footer>
    </article>
  );
}
