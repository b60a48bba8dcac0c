/** Packs as cards, each of which installs its pack: at once, or through the dialog with its warning. */
import { useState } from "react";
import type { Pack } from "#common/api/rules.ts";
import { pluralize } from "#common/text.ts";
import { Badge, Button, Checkbox, Dialog, Notice, useAction } from "#ui/index.ts";
import { ActionError } from "../../../../components/ActionError.tsx";
import { installPack } from "../api.ts";
import type { RankedPack } from "./recommend.ts";

/**
 * Called after a successful install, with the pack's name and the theme from the server's answer,
 * if it holds one.
 */
type OnDone = (name: string, theme?: Readonly<Record<string, unknown>>) => void;

/**
 * Reached in two ways: by Install when the pack carries a warning, and by Customize for any pack.
 * An ordinary pack therefore shows its description alone.
 */
function InstallPackDialog({ pack, onClose, onDone }: { pack: Pack; onClose(): void; onDone: OnDone }) {
  // Starts unticked each time, as the card mounts the dialog anew whenever it is opened.
  const [isAcknowledged, setIsAcknowledged] = useState(false);
  const installing = useAction();
  const isRestricted = pack.safety_tier === "restricted";
  async function install() {
    // For a restricted pack the button stays disabled until the box is ticked, so the true passed
    // here stands for a given acknowledgement. Other packs pass false.
    const { theme } = await installPack(pack.id, isRestricted);
    // Runs after the install has succeeded. A failure skips both calls, and the dialog stays open
    // with the error.
    onClose();
    onDone(pack.name, theme);
  }
  const foot = (
    <>
      <Button variant="quiet" onClick={onClose}>
        Cancel
      </Button>
      <Button
        variant="primary"
        busy={installing.busy && "Installing…"}
        disabled={isRestricted && !isAcknowledged}
        onClick={() => installing.run(install)}
      >
        Install
      </Button>
    </>
  );
  return (
    <Dialog open onOpenChange={onClose} size="md" title={pack.name} foot={foot}>
      <div className="stack">
        {pack.description && <p>{pack.description}</p>}
        {isRestricted && pack.restricted_disclaimer && (
          <>
            <Notice kind="error">{pack.restricted_disclaimer}</Notice>
            <Checkbox checked={isAcknowledged} onChange={({ target }) => setIsAcknowledged(target.checked)}>
              I understand and acknowledge
            </Checkbox>
          </>
        )}
        {!isRestricted && pack.caution_banner && <Notice kind="warning">{pack.caution_banner}</Notice>}
        <ActionError text={installing.error} />
      </div>
    </Dialog>
  );
}

/**
 * Leaves out what a pack has none of. A zero count yields an empty array, which flat() removes: 2
 * personas, 0 policies, 1 guideline and 0 installs become two parts with one separator between
 * them.
 */
function describeContents({ install_count, persona_count, policy_count, guideline_count }: Pack): string {
  const counted = (count: number, one: string, many: string) =>
    count > 0 ? pluralize(count, one, many) : [];
  return [
    counted(persona_count, "persona", "personas"),
    counted(policy_count, "policy", "policies"),
    counted(guideline_count, "guideline", "guidelines"),
    counted(install_count, "install", "installs"),
  ]
    .flat()
    .join(" · ");
}

/**
 * Installs without a dialog where nothing has to be said first. An error of that direct install
 * appears on the card, while one from the dialog is shown in the dialog, which has its own action.
 */
function PackCard({ pack, onDone }: { pack: RankedPack; onDone: OnDone }) {
  const [isAsking, setIsAsking] = useState(false);
  const installing = useAction();
  // A pack may come without reasons; the empty default then hides their line.
  const { id, name, description, safety_tier, caution_banner, reasons = [] } = pack;
  // A restricted tier or a banner text leads to the dialog first. The direct way passes no
  // acknowledgement, which is why a restricted pack must not take it.
  const install = () =>
    safety_tier === "restricted" || caution_banner
      ? setIsAsking(true)
      : installing.run(() => installPack(id).then(({ theme }) => onDone(name, theme)));
  return (
    <article className="rules-card" aria-label={name}>
      <p className="row rules-spread">
        <strong>{name}</strong>
        {safety_tier === "caution" && <Badge tone="warning">Caution</Badge>}
        {safety_tier === "restricted" && <Badge tone="danger">Restricted</Badge>}
      </p>
      <p className="note rules-clamp" title={description}>
        {description}
      </p>
      <p className="note">{describeContents(pack)}</p>
      {reasons.length > 0 && <p className="note saved">{reasons.join(" · ")}</p>}
      <ActionError prefix="Install failed: " text={installing.error} />
      <div className="row rules-card__foot">
        <Button small busy={installing.busy && "Installing…"} onClick={install}>
          Install
        </Button>
        <Button small variant="quiet" onClick={() => setIsAsking(true)}>
          Customize
        </Button>
      </div>
      {isAsking && <InstallPackDialog pack={pack} onClose={() => setIsAsking(false)} onDone={onDone} />}
    </article>
  );
}

/**
 * Without packs the heading disappears too, so a caller can pass an empty list and need not check
 * it first. `onDone` is handed through to the cards unchanged.
 */
export function PackGrid({
  title,
  packs,
  onDone,
}: {
  title?: string;
  packs: readonly RankedPack[];
  onDone: OnDone;
}) {
  if (packs.length === 0) return null;
  return (
    <>
      {title && <h2 className="heading">{title}</h2>}
      <div className="rules-grid">
        {packs.map((pack) => (
          <PackCard key={pack.id} pack={pack} onDone={onDone} />
        ))}
      </div>
    </>
  );
}
