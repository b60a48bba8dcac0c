/** A person's name and handle, with the row's buttons. */
import type { ReactNode } from "react";
import { Avatar } from "#ui/index.ts";

/**
 * Draws one person as a list item, with the caller's buttons at its end. The handle stands in for
 * an empty display name, and the line with the handle is left out when there is none.
 */
export interface PersonRowProps {
  person: { display_name: string; handle: string };
  isSelf?: boolean;
  children?: ReactNode;
}

export function PersonRow({ person: { display_name, handle }, isSelf = false, children }: PersonRowProps) {
  return (
    <li>
      <Avatar name={display_name || handle} />
      <div className="ruled-list__main">
        <strong>
          {display_name || handle} {isSelf && <span className="note">(you)</span>}
        </strong>
        {handle && <span className="note">@{handle}</span>}
      </div>
      {children}
    </li>
  );
}
