/** One artifact with its exact content, and what can be done with it. */

import { ArrowRight } from "lucide-react";
import { Button, Mark, SvgIcon } from "#ui/index.ts";
import { formatCount } from "../../lib/format.ts";
import { confirmed, GOES_FROM_ACCOUNT } from "../../lib/questions.ts";
import { ARTIFACT_KIND_MARKS, type ArtifactDetail } from "./artifacts.ts";
import type { Library } from "./useLibrary.ts";

/**
 * The reader keeps no state of its own: the open artifact, the running actions and the calls that
 * change it all come from its parent. Edit passes nothing back, as the parent already holds the
 * detail it needs for the form.
 */
interface ArtifactReaderInput {
  detail: ArtifactDetail;
  library: Library;
  /**
   * Gets the instructions when there are any, else the reusable content, so the text handed over
   * may differ from what stands under "Reusable content".
   */
  onUse(content: string): void;
  onEdit(): void;
}

const ONLY_IN_CHAT = "It acts on no chat by itself.";
const HERE = "In this window it acts only through Use in Chat.";
/**
 * The Record asks for a sentence for each webUse value, so a value added to the type does not
 * compile until it has one here. The missing value is left out by NonNullable and answered in
 * describeUse.
 */
const ACCOUNT_NOTES: Record<NonNullable<ArtifactDetail["webUse"]>, string> = {
  applied: "In your account, and switched on for your chats in the web app and your Smart questions here.",
  "switched-off": `In your account, and switched off in the web app while it is a draft. ${HERE}`,
  "on-request":
    "In your account. Your chats in the web app and your Smart questions here use it when you start or choose it, or when its trigger fits.",
  stored: `In your account, and in the web app too. ${ONLY_IN_CHAT}`,
};
/**
 * Stands in for the "applied" note with policies and packs, because that note also promises an
 * effect on Smart questions in this window.
 */
const WEB_APP_NOTE =
  "In your account, and switched on for your chats in the web app. In this window it acts only while no model is connected, or through Use in Chat.";

/**
 * Goes from the special cases to the general note. A strategy "on-request" gets its own sentence,
 * a pack that is "applied" gets WEB_APP_NOTE, and a pack that is "stored" falls through to
 * ACCOUNT_NOTES.
 */
function describeUse({ artifact: { kind }, webUse }: ArtifactDetail): string {
  // Has to come first: it narrows webUse to a real value, without which the lookup at the end
  // would have no key.
  if (!webUse) return `On this computer only. ${ONLY_IN_CHAT}`;
  // Its models are conducted by the account's service.
  if (kind === "strategy" && webUse === "on-request")
    return `In your account. Your chats in the web app use it when you start it. ${HERE}`;
  const isForWebApp = kind === "policy" || kind === "pack";
  return isForWebApp && webUse === "applied" ? WEB_APP_NOTE : ACCOUNT_NOTES[webUse];
}

export function ArtifactReader({ detail, library, onUse, onEdit }: ArtifactReaderInput) {
  const { artifact, content, instructions } = detail;
  const { kind, source, name, slug, version, status, owned, description, tags } = artifact;
  const { running, remove, revoke } = library;
  // Joined to the Delete question right after its full stop, so any space between the two must
  // come from the constant. Without webUse it is empty and the question ends at "undone."
  const reach = detail.webUse ? GOES_FROM_ACCOUNT : "";
  // Builds a click handler for Revoke and Delete. The verb both opens the question and goes along
  // as the second argument of confirmed; the work starts after a yes and does nothing on a no.
  const takeAway = (verb: string, loss: string, work: () => Promise<void>) => async () => {
    if (await confirmed(`${verb} ${name} ${version}? ${loss}`, verb)) void work();
  };

  return (
    <article className="artifact">
      <header className="record-head">
        <p className="artifact__kind note">
          <Mark of={ARTIFACT_KIND_MARKS[kind]} letters="sign" />
          {kind} · {source}
        </p>
        <h2 className="title">{name}</h2>
        <p className="note">
          {slug}@{version} · {owned ? status : "system maintained"}
        </p>
      </header>
      {description && <p className="lead">{description}</p>}
      {tags.length > 0 && <p className="row note">{tags.map((tag) => `#${tag}`).join("  ")}</p>}
      <p className="note">{describeUse(detail)}</p>
      {instructions && (
        <section>
          <h3 className="heading">What Use in Chat writes</h3>
          <pre className="artifact__content" dir="auto">
            {instructions}
          </pre>
        </section>
      )}
      <section>
        <h3 className="heading">Reusable content</h3>
        <pre className="artifact__content" dir="auto">
          {content || "This artifact has no text content."}
        </pre>
      </section>
      <footer className="artifact__do">
        <Button variant="primary" onClick={() => onUse(instructions ?? content)}>
          Use in Chat <SvgIcon of={ArrowRight} small />
        </Button>
        {owned && (
          <>
            <Button onClick={onEdit}>Edit</Button>
            <Button
              variant="quiet"
              disabled={running.includes("revoke")}
              onClick={takeAway(
                "Revoke",
                "It will stop being available to all clients and cannot be restored.",
                () => revoke(artifact),
              )}
            >
              Revoke
            </Button>
            <Button
              variant="quiet"
              disabled={running.includes("delete")}
              onClick={takeAway("Delete", `This cannot be undone.${reach}`, () => remove(artifact))}
            >
              Delete
            </Button>
          </>
        )}
        <span className="note">{formatCount(content.length)} characters</span>
      </footer>
    </article>
  );
}
