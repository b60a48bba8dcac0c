/** In place of a page whose record is gone, or closed to the user now. What they had typed there stays, to be copied. */
import type { ReactNode } from "react";
import { useParams } from "react-router";
import { PageIntro } from "./PageIntro.tsx";
import { UnsentTexts } from "./UnsentText.tsx";

/** Drawn by hand, so there are no words to copy. */
const DRAWING = /^room-canvas:/;

/** Drafts are named after the records that the page's address names. */
export function GonePage({ what, trail }: { what: string; trail: ReactNode }) {
  const ids = Object.values(useParams());
  return (
    <div className="page flow">
      <PageIntro trail={trail} title={`${what} not found`}>
        It no longer exists, or you no longer take part in it.
      </PageIntro>
      <UnsentTexts
        isLost={(name) => !DRAWING.test(name) && name.split(":").some((part) => ids.includes(part))}
      />
    </div>
  );
}
