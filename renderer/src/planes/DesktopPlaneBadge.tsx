/** Names the plane that a thing lives on, and explains it on request. */
import { X } from "lucide-react";
import { useState } from "react";
import { Button, IconButton, Popover, PopoverHead } from "#ui/index.ts";
import { type DataPlane, PLANES, type PlaneFacts, planeSwitchLabel, planeSwitchNote } from "./planes.ts";

/**
 * Draws a small button with a plane's name, which opens a sheet on storage, keys and AI use. The
 * words come from PLANES, with the caller's facts laid over them, while the style and the offered
 * switches follow the plane itself. Picking a switch reports the target to the caller and closes
 * the sheet; the badge shows another plane only when it is given one.
 */
interface PlaneBadgeInput {
  plane: DataPlane;
  /** The thing's name, where several stand in a list. */
  of?: string;
  /**
   * Small print beside the label on the button; an empty text draws nothing.
   */
  detail?: string;
  /** Where the plane's own sentences do not hold for this thing. */
  facts?: PlaneFacts | undefined;
  /** Without it, the sheet offers no switch. */
  onChangePlane?(target: DataPlane): void;
}

export function DesktopPlaneBadge({ plane, of, detail, facts, onChangePlane }: PlaneBadgeInput) {
  const [open, setOpen] = useState(false);
  // The later spread wins, so a field in facts replaces the plane's own and a field left out keeps
  // it. "cloud" with SMART_CHAT_FACTS reads "Smart" but keeps the cloud's aiPath. A plane that is
  // not in the table at run time gets the texts of "private-device".
  const texts = { ...(PLANES[plane] ?? PLANES["private-device"]), ...facts };

  return (
    <div className="plane-badge-wrap">
      <Popover
        open={open}
        onOpenChange={setOpen}
        closesOutside={false}
        label={`${texts.label} details`}
        trigger={
          <button
            type="button"
            className={`plane-badge plane-badge--${plane}`}
            title={texts.description}
            aria-description={of && `${of}. ${texts.description}`}
          >
            <span className="plane-badge__dot" aria-hidden="true" />
            <strong>{texts.label}</strong>
            {detail && <small>{detail}</small>}
          </button>
        }
      >
        <PopoverHead title={texts.label}>
          <IconButton label="Close plane details" icon={X} onClick={() => setOpen(false)} />
        </PopoverHead>
        <dl className="terms">
          <dt>Where it lives</dt>
          <dd>{texts.whereStored}</dd>
          <dt>Who holds the keys</dt>
          <dd>{texts.whoHoldsKeys}</dd>
          <dt>How AI answers</dt>
          <dd>{texts.aiPath}</dd>
        </dl>
        {onChangePlane && (
          <div className="plane-switch">
            <p className="note">Switch plane</p>
            {texts.canChangeTo.map((target) => (
              <Button
                key={target}
                small
                title={planeSwitchNote(plane, target)}
                onClick={() => {
                  // The sheet closes right after this call and does not wait for the switch to
                  // take effect.
                  onChangePlane(target);
                  setOpen(false);
                }}
              >
                {planeSwitchLabel(target)}
              </Button>
            ))}
          </div>
        )}
      </Popover>
    </div>
  );
}
