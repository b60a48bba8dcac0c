/** Everything about one marketplace item, and the button that installs it. */

import type { Installation, TemplateItem } from "#common/api/marketplace.ts";
import { findBuiltInItem } from "#common/catalogue/builtIn.ts";
import { estimateTokenCost } from "#common/catalogue/cost.ts";
import { formatFixedUsd } from "#common/figures.ts";
import { Badge, Button, Card, cx, DescriptionList, Dialog } from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { addressOf } from "./api.ts";
import { Comments } from "./Comments.tsx";
import { DrawerSection } from "./DrawerSection.tsx";
import { RatingBox, Reviews, useReviews } from "./ratings.tsx";
import { KindBadge } from "./TemplateCard.tsx";
import { TemplatePreview } from "./TemplatePreview.tsx";
import { useInstall } from "./useInstall.tsx";
import { WithdrawButton } from "./WithdrawButton.tsx";

/** Unlike the card's pill, the meter goes by the sign of the tokens alone. */
function CostMeter({ item }: { item: TemplateItem }) {
  const { tokens, usd } = estimateTokenCost(item);
  // Zero is not a saving: it reads "+0 tokens per turn", while -120 reads "-120 tokens per turn"
  // with "Saves" in front of the price.
  const saves = tokens < 0;
  // The optional quote lets the pattern find the key both in plain YAML and in JSON style, as in
  // post_rewrite: true and "post_rewrite": true. An item without source text can still count
  // through its kind.
  const rewrites = item.kind === "eval-rubric" || /\bpost_rewrite"?: ?true/.test(item.source_yaml ?? "");
  // Wording for items that save nothing. The remark on the second pass is added only when tokens
  // is not zero, and a routine gets its own sentence because its cost arises in its runs and not
  // in the chats.
  const adding =
    tokens !== 0
      ? `Injected into active context per turn${rewrites ? ". The second pass costs about as much as the answer itself" : ""}`
      : item.kind === "routine"
        ? "Adds nothing to your chats. Each run asks a model, within its own budget."
        : "Zero prompt token overhead";
  // The plus is written by hand because a negative number brings its own minus. The price loses
  // its sign through Math.abs, as the word "Saves" already gives the direction.
  return (
    <Card padding="sm" className="market-spread">
      <div>
        <h3 className="heading">Expected Token & Price Impact</h3>
        <p className="note">{saves ? "Reduces prompt context size on every turn" : adding}</p>
      </div>
      <div>
        <p
          className={cx(saves && "market-good", tokens > 0 && "cost")}
        >{`${saves ? "" : "+"}${tokens.toLocaleString()} tokens per turn`}</p>
        <p className="note">{`${saves ? "Saves " : ""}~${formatFixedUsd(Math.abs(usd))}/turn`}</p>
      </div>
    </Card>
  );
}

function Capabilities({ item: { capabilityWarnings, capabilities = [] } }: { item: TemplateItem }) {
  // Prepared warnings win over the bare capabilities. Without them, each capability becomes a row
  // whose message equals its name, and that equality keeps the same text from being printed twice.
  // An empty array of warnings also wins, since ?? replaces only null and undefined.
  const rows =
    capabilityWarnings ??
    capabilities.map((capability) => ({ capability, message: capability, highRisk: false }));
  // Leaves out the whole section, so that no heading stands over an empty list.
  if (rows.length === 0) return null;
  return (
    <DrawerSection title="Required Capabilities & Permissions">
      <ul>
        {rows.map(({ capability, message, highRisk }) => (
          <li key={capability} className={cx("row", highRisk && "market-danger")}>
            <code>
              {highRisk && "⚠ "}
              {capability}
            </code>
            {message !== capability && <span>{message}</span>}
          </li>
        ))}
      </ul>
    </DrawerSection>
  );
}

function Members({ slugs }: { slugs: readonly string[] }) {
  return (
    <DrawerSection title="Includes">
      <ul className="stack">
        {slugs.map((slug) => {
          // A slug that is not a built-in item is shown under its own text, with the part before
          // the first hyphen as its kind: guideline-be-concise gives guideline.
          const { kind, name } = findBuiltInItem(slug) ?? { kind: slug.split("-")[0] ?? "", name: slug };
          return (
            <li key={slug} className="row">
              <KindBadge kind={kind} /> {name}
            </li>
          );
        })}
      </ul>
    </DrawerSection>
  );
}

/**
 * The caller owns the wider state and learns of changes through these callbacks. Only onInstalled
 * carries data, the item and the reply; the others merely tell that something happened.
 */
export interface TemplateDetailDrawerProps {
  tpl: TemplateItem;
  /** Of the copy in the user's library. */
  installedVersion?: string | undefined;
  onClose(): void;
  onInstalled(item: TemplateItem, reply: Installation): void;
  onRated(): void;
  onWithdrawn(): void;
}

/** Give it the item's slug and version as its `key`: another item starts afresh. */
export function TemplateDetailDrawer({
  tpl,
  installedVersion,
  onClose,
  onInstalled,
  onRated,
  onWithdrawn,
}: TemplateDetailDrawerProps) {
  // One hook supplies the whole install: the button's action and busy state, the error in the
  // foot, and the fields and the question rendered in the dialog.
  const { install, busy, error, fields, question } = useInstall(tpl, onInstalled);
  // The same value feeds the update check, the button's label and the version in the list, so the
  // three agree.
  const version = tpl.current_version ?? tpl.version;
  // Any difference between the two versions counts as an update: 1.0.0 in the library against
  // 1.1.0 here gives "Update to 1.1.0". If either is unknown, the button keeps its ordinary label.
  const isUpdate = installedVersion !== undefined && version !== undefined && version !== installedVersion;
  // Loaded here and shared, since RatingBox needs the summary and Reviews the list; one reload
  // refreshes both.
  const reviews = useReviews(tpl);
  // Without an address the comments are left out, as they are looked up by it.
  const address = addressOf(tpl);
  // Some parts depend on the item: withdrawing is offered for community items only, and the
  // members only for a pack that names them. A missing is_own counts as not the user's own,
  // because it is compared with true.
  return (
    <Dialog
      open
      onOpenChange={onClose}
      placement="right"
      focusesField={false}
      className="market-drawer"
      title={tpl.name}
      description={
        <span className="row">
          {`${tpl.kind} · ${tpl.author_handle ?? "@corvane"}`}
          {tpl.source === "builtin" ? (
            <span title="Verified by Corvane">
              <Badge tone="good">✓ verified</Badge>
            </span>
          ) : (
            tpl.verified && (
              <span title="Unchanged since its author signed it">
                <Badge tone="good">✓ signed</Badge>
              </span>
            )
          )}
        </span>
      }
      foot={
        <>
          <div className="start">
            <ActionError text={error} />
            {installedVersion !== undefined && (
              <span className="market-good">Installed {installedVersion}</span>
            )}
          </div>
          <Button variant="primary" busy={busy && "Installing…"} onClick={install}>
            {isUpdate ? `Update to ${version}` : "Use this template"}
          </Button>
          {tpl.source === "community" && (
            <WithdrawButton slug={tpl.slug} isOwn={tpl.is_own === true} onWithdrawn={onWithdrawn} />
          )}
          <Button onClick={onClose}>Close</Button>
        </>
      }
    >
      <div className="flow market-drawer__body">
        {fields}
        <RatingBox
          item={tpl}
          summary={reviews.data}
          onRated={() => {
            // Refreshes the drawer's own figures without waiting for the result, so the caller
            // hears of the rating at once and even if this reload fails.
            void reviews.reload();
            onRated();
          }}
        />
        <CostMeter item={tpl} />
        <Capabilities item={tpl} />
        <DrawerSection title="About">
          <p className="market-prose">{tpl.description}</p>
        </DrawerSection>
        {tpl.kind === "pack" && tpl.constituent_slugs && <Members slugs={tpl.constituent_slugs} />}
        <div className="market-tags">
          {tpl.tags.map((tag) => (
            <Badge key={tag}>{tag}</Badge>
          ))}
        </div>
        <DescriptionList
          pairs={[
            ["Downloads", (tpl.downloads ?? 0).toLocaleString()],
            ["Version", version ?? "—"],
            ["Audience", tpl.audience?.join(", ") || "—"],
          ]}
        />
        <Reviews reviews={reviews} />
        {address && <Comments address={address} />}
        <DrawerSection title="Preview">
          <TemplatePreview template={tpl} />
        </DrawerSection>
      </div>
      {question}
    </Dialog>
  );
}
