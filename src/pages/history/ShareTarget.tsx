/** Where the system's share sheet leads: the user checks what was shared and saves it to memory. */
import { Check } from "lucide-react";
import { type ChangeEvent, useState } from "react";
import { Link, useSearchParams } from "react-router";
import { AlertLine, Button, TextAreaField, TextField, useAction } from "#ui/index.ts";
import { EmptyPanel } from "../../components/EmptyPanel.tsx";
import { PageIntro } from "../../components/PageIntro.tsx";
import { useFormDraft } from "../../lib/drafts/useDraft.ts";
import { onSubmit } from "../../lib/onSubmit.ts";
import { saveSharedContent } from "./api.ts";

/**
 * Fills a form from the title, text and url in the address, lets the user correct them and saves
 * them on submit. Edits live in a draft that is removed only after the save succeeded, so a failed
 * one leaves the form as it was, under an alert. A receipt then takes the form's place and offers
 * the way to the review list or to the chat.
 */
export default function ShareTarget() {
  const [params] = useSearchParams();
  // State without a setter keeps the values of the first render. Missing parameters become empty
  // strings, which the fields and the trim calls below rely on.
  const [received] = useState({
    title: params.get("title") ?? "",
    text: params.get("text") ?? "",
    url: params.get("url") ?? "",
  });
  // The parameters are part of the key, so a different share has a draft of its own, while opening
  // the same one again leads to the same key, such as share:title=Note&text=Hello.
  const [shared, change, removeSent] = useFormDraft(`share:${params}`, received);
  // The type is taken from the call that saves, so it follows that function. Undefined means not
  // saved yet and keeps the form on show.
  const [receipt, setReceipt] = useState<Awaited<ReturnType<typeof saveSharedContent>>>();
  const { busy, error, run } = useAction();

  const save = () =>
    run(async () => {
      // If this rejects, neither the receipt is set nor the draft removed.
      setReceipt(await saveSharedContent(shared));
      // Names the values that were sent, as this closure holds them, and not what may have been
      // typed during the save.
      removeSent(shared);
    }, "Failed to save shared content.");
  // Ties one field to the draft by its name, which the type limits to title, text and url.
  const bind = (name: keyof typeof shared) => ({
    value: shared[name],
    // Hands on just the field that changed: typing in the address field passes an object with url
    // alone.
    onChange: ({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) =>
      change({ [name]: target.value }),
  });
  const underReview = receipt?.action === "review";

  // Saving needs a text or an address that is more than spaces. A title alone is not enough:
  // "Trip" with a blank text and no address leaves the button disabled.
  return (
    <div className="page flow">
      <PageIntro title="Save to Corvane Memory">
        Ingest shared conversations, notes, or links from mobile & desktop apps with Tier-2 Capture-Manifest
        provenance.
      </PageIntro>
      {error && <AlertLine>{error}</AlertLine>}
      {receipt ? (
        <EmptyPanel
          icon={Check}
          title={underReview ? "Saved for you to check" : "Saved to Corvane Memory"}
          text={`Capture path: ${receipt.capture_manifest?.capture_path || "tier2-pwa-share-target"}`}
        >
          {underReview && (
            <Link className="button" to="/app/memory/reviews">
              Check it now
            </Link>
          )}
          <Link className="button button--primary" to="/app/chat">
            Continue in Chat
          </Link>
        </EmptyPanel>
      ) : (
        <form className="flow" onSubmit={onSubmit(save)}>
          <TextField label="Title" placeholder="Conversation or note title" {...bind("title")} />
          <TextField label="Shared URL (optional)" placeholder="https://..." {...bind("url")} />
          <TextAreaField
            label="Shared Text / Transcript"
            rows={5}
            placeholder="Shared conversation or note content…"
            {...bind("text")}
          />
          <Button
            type="submit"
            variant="primary"
            busy={busy && "Saving…"}
            disabled={!shared.text.trim() && !shared.url.trim()}
          >
            Save to Memory
          </Button>
        </form>
      )}
    </div>
  );
}
