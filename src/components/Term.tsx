/** A technical word with a button that explains it in plain language. */
import "./term.css";
import { Popover } from "@base-ui/react/popover";
import { CircleHelp } from "lucide-react";
import { type ReactNode, useEffect, useRef, useState } from "react";
import { GLOSSARY_TERMS, type GlossaryEntry } from "#common/help/glossary.ts";
import { portalRoot, SvgIcon } from "#ui/index.ts";

const HOVER_OPEN_DELAY_MS = 200;

const ENTRIES: ReadonlyMap<string, GlossaryEntry> = new Map(Object.entries(GLOSSARY_TERMS));

/** `k` is the glossary's key. Without children the term's everyday name is shown. */
export function Term({ k = "", children }: { k?: string; children?: ReactNode }) {
  const entry = ENTRIES.get(k);
  return entry ? <TermTooltip entry={entry}>{children}</TermTooltip> : <span>{children}</span>;
}

/** The card stays when the mouse leaves, so that its link can be reached. */
function TermTooltip({
  entry: { label, short, learnMore },
  children,
}: {
  entry: GlossaryEntry;
  children: ReactNode;
}) {
  const [open, setOpen] = useState(false);
  const hoverTimer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const cancelHover = () => clearTimeout(hoverTimer.current);
  useEffect(() => () => clearTimeout(hoverTimer.current), []);
  const cardId = `term-desc-${label.replace(/\s+/g, "-").toLowerCase()}`;
  return (
    <span>
      {children ?? label}
      <Popover.Root
        open={open}
        onOpenChange={(next) => {
          cancelHover();
          setOpen(next);
        }}
      >
        <Popover.Trigger
          className="term-button"
          aria-label={`Definition of ${label}`}
          aria-describedby={open ? cardId : undefined}
          onMouseEnter={() => {
            hoverTimer.current = setTimeout(() => setOpen(true), HOVER_OPEN_DELAY_MS);
          }}
          onMouseLeave={cancelHover}
        >
          <SvgIcon of={CircleHelp} small />
        </Popover.Trigger>
        <Popover.Portal container={portalRoot()}>
          {/* The card holds a link that the keyboard can go to, so a dialog stands around the description. */}
          <Popover.Positioner
            role="dialog"
            aria-label={label}
            className="popover-place"
            side="top"
            sideOffset={6}
            collisionPadding={8}
          >
            <Popover.Popup className="sheet term-card" id={cardId} role="tooltip" initialFocus={false}>
              <Popover.Arrow className="term-card__arrow" />
              <strong>{label}</strong>
              <p>{short}</p>
              <a href={learnMore} target="_blank" rel="noopener noreferrer">
                Learn more →
              </a>
            </Popover.Popup>
          </Popover.Positioner>
        </Popover.Portal>
      </Popover.Root>
    </span>
  );
}
