/** A new account's first steps, with those ticked that it has taken; the others lead to where they are taken. */
import { Circle, CircleCheck, X } from "lucide-react";
import { Link } from "react-router";
import { IconButton, SvgIcon } from "#ui/index.ts";
import { useIsMobile } from "../../../lib/preferences/useBrowser.ts";
import { type FirstSteps, GETTING_STARTED_ITEMS } from "./ChatEmptyState.tsx";

/**
 * Shows the progress through the first steps as a heading with a close button, and on wide screens
 * the steps themselves. It counts nothing: flags, number and completion all come from the parent,
 * which must keep them in agreement.
 */
export function GettingStartedChecklist({
  items,
  doneCount,
  allSet,
  onClose,
}: {
  items: FirstSteps;
  doneCount: number;
  allSet: boolean;
  onClose(): void;
}) {
  const isMobile = useIsMobile();
  // The total is written out in both texts, so it has to change along with the number of entries
  // in GETTING_STARTED_ITEMS.
  const progress = isMobile
    ? `Getting started: ${doneCount} of 3`
    : `Getting started, ${doneCount} of 3 done`;
  // A small screen, or a finished list, gets the heading and the close button alone.
  return (
    <section className="getting-started" aria-label="Getting started">
      <h2>{allSet ? "All set" : progress}</h2>
      <IconButton label="Close the getting-started list" icon={X} onClick={onClose} />
      {!allSet && !isMobile && (
        <ul className="row note">
          {GETTING_STARTED_ITEMS.map(({ id, label, path }) => (
            <li key={id}>
              <SvgIcon of={items[id] ? CircleCheck : Circle} small />
              {path && !items[id] ? <Link to={path}>{label}</Link> : label}
              <span className="unseen">{items[id] ? ", done" : ", not done"}</span>
            </li>
          ))}
        </ul>
      )}
    </section>
  );
}
