/** Puts a memory, source or theme to use: these live elsewhere, and the stored document alone changes nothing. */

import { useState } from "react";
import { type ArtifactForm, type ArtifactKind, formToArtifactBody } from "#common/dwp/artifactForm.ts";
import { parseStructuredArtifact } from "#common/dwp/readArtifact.ts";
import { asRecord } from "#common/normalise.ts";
import { Button, Notice, useAction } from "#ui/index.ts";
import { useInstalledTheme } from "../../../theme/index.ts";
import { addMemory, addSource } from "./api.ts";

/**
 * Makes a memory, source or theme take effect with one button. `use` picks the action by kind and
 * returns the sentence to show on success; `run` carries it out and supplies the busy and error
 * states. The keys of this table also decide which kinds have such a button.
 */
const LABELS = new Map<ArtifactKind, string>([
  ["memory", "Add to memory"],
  ["source", "Add to sources"],
  ["theme", "Put this theme on"],
]);

/**
 * A kind added to the table needs its own branch in `use`, where whatever is neither memory nor
 * source is treated as a theme.
 */
export const isUsedElsewhere = (kind: ArtifactKind): boolean => LABELS.has(kind);

interface UseButtonProps {
  kind: ArtifactKind;
  form: ArtifactForm;
  /** A theme's document may hold colours that its form does not show. */
  text: string;
}

export function UseButton({ kind, form, text }: UseButtonProps) {
  const wearTheme = useInstalledTheme();
  const { busy, error, run } = useAction();
  const [done, setDone] = useState("");

  // Failures are not caught here, except for an unreadable theme document; they go to `run`, and
  // no success sentence is set.
  async function use(): Promise<string> {
    if (kind === "memory") {
      if ((await addMemory(form.content ?? "")) === "review")
        return "It waits for your decision under Reviews and imports.";
      // Memory takes the text alone.
      return form.expires_at
        ? "It is in your memory, until you say there that it has expired."
        : "It is in your memory.";
    }
    if (kind === "source") {
      // An empty title counts as missing, so the artifact's name takes its place.
      await addSource(form.url ?? "", form.title || form.name);
      return "It is among your sources.";
    }
    // A document that cannot be parsed does not stop the theme: the body is then undefined, and
    // the form has to supply the values.
    const { body } = await parseStructuredArtifact(text).catch(() => ({ body: undefined }));
    // The order decides: where document and form share a key, the form's value wins, and keys
    // found only in the document are kept.
    wearTheme({ ...asRecord(body), ...formToArtifactBody(kind, form) });
    return "The theme is on. You find it under Settings, Appearance.";
  }

  return (
    <div className="stack">
      <p className="note">Saving keeps this document in your library. This makes it act:</p>
      <div>
        <Button
          busy={busy && "One moment…"}
          onClick={() => {
            // Clears the last success first, so it does not stand beside the error of a new
            // attempt.
            setDone("");
            void run(async () => setDone(await use()));
          }}
        >
          {LABELS.get(kind)}
        </Button>
      </div>
      {done && <Notice kind="success">{done}</Notice>}
      {error && (
        <Notice kind="error" role="alert">
          {error}
        </Notice>
      )}
    </div>
  );
}
