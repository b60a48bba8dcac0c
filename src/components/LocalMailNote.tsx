/** Stands wherever a page speaks of a mail, and says where it is if it doesn't arrive. */
import { LOCAL_MAILS_LINK } from "#common/localMails.ts";
import { useSiteConfig } from "../lib/useSiteConfig.ts";

/**
 * Chooses its text by the site's mail setting: mails that are really sent, ones that are only
 * logged, or ones kept locally, for which it links to the place where they can be read. Without a
 * setting it renders nothing, so callers can place it unconditionally.
 */
export function LocalMailNote({ className = "" }: { className?: string }) {
  const { mails } = useSiteConfig();
  if (!mails) return null;
  return (
    <p className={`note ${className}`}>
      {mails === "sent" &&
        "If no mail comes within a few minutes, look for it among the unwanted ones, and then ask whoever runs this service."}
      {mails === "logged" && "This service sends no mail. Ask whoever runs it for the link."}
      {mails === "local" && (
        <>
          This service sends no real mail. If you run Corvane on this computer,{" "}
          <a href={LOCAL_MAILS_LINK}>open its mails</a>; otherwise ask the person who does for the link. If
          your browser may not open them, use the second address that Corvane prints when it starts.
        </>
      )}
    </p>
  );
}
