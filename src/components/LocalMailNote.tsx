/** Stands wherever a page speaks of a mail, since the service sends none. */
import { LOCAL_MAILS_LINK } from "#common/localMails.ts";

export const LocalMailNote = ({ className = "" }: { className?: string }) => (
  <p className={`note ${className}`}>
    This service sends no real mail. If you run Corvane on this computer,{" "}
    <a href={LOCAL_MAILS_LINK}>open its mails</a>; otherwise ask the person who does for the link.
  </p>
);
