/** Asks the user before the agent opens a new site or acts on a page. */
import { showHiddenSigns } from "#common/visibleSigns.ts";
import { Button, DescriptionList } from "#ui/index.ts";
import type { BrowserState, Payload } from "../lib/bridge/index.ts";

/**
 * Taken from the payload of the call that carries the answer, so a choice in TEXTS that the
 * contract does not know fails to compile at onChoose.
 */
type Choice = Payload<"browser.respondToApproval">["choice"];

interface PromptInput {
  /**
   * The state can be without a prompt; the caller has to rule that out before it renders this.
   */
  prompt: NonNullable<BrowserState["prompt"]>;
  busy: boolean;
  onChoose(choice: Choice): void;
}

/**
 * Looked up by prompt.kind. In each pair the first part is sent and the second is shown. The const
 * assertion keeps the first parts as literals; as plain strings they would not fit Choice.
 */
const TEXTS = {
  site: {
    label: "Allow this site",
    heading: "The agent wants to open a site",
    warning:
      "The agent has read what is yours, or pages of other sites. Allow this address only if it carries nothing of them.",
    choices: [
      ["once", "Allow once"],
      ["always", "Always allow for this agent"],
      ["deny", "Do not allow"],
    ],
  },
  action: {
    label: "Allow this action",
    heading: "The agent wants to act on this page",
    warning:
      "The agent has read what is yours, or web pages that can hold instructions aimed at it, so every action needs your approval.",
    choices: [
      ["once", "Allow"],
      ["run", "Allow these actions on this site for this run"],
      ["deny", "Do not allow"],
    ],
  },
} as const;

/**
 * A flagged prompt keeps only "once" and "deny", so no lasting permission can be given from it: a
 * flagged site shows two of its three buttons. Label and text pass through showHiddenSigns before
 * they are shown. An empty label gets no row, but an empty text does, because text is compared
 * with undefined.
 */
export function BrowserPanePrompt({ prompt, busy, onChoose }: PromptInput) {
  const { label, heading, warning, choices } = TEXTS[prompt.kind];
  const isAction = prompt.kind === "action";
  return (
    <div className="browser-prompt" role="alertdialog" aria-label={label}>
      {/* The agent waits for it, and the focus stays where its user works. */}
      <strong role="status">{heading}</strong>
      <DescriptionList
        pairs={[
          ["Address", prompt.url],
          isAction && prompt.label ? ["Control", showHiddenSigns(prompt.label)] : null,
          prompt.text !== undefined ? ["Enters", showHiddenSigns(prompt.text)] : null,
        ]}
      />
      {prompt.flagged && <p className="browser-prompt__warning">{warning}</p>}
      <div className="row">
        {choices
          .filter(([choice]) => !prompt.flagged || choice === "once" || choice === "deny")
          .map(([choice, text]) => (
            <Button key={choice} small disabled={busy} onClick={() => onChoose(choice)}>
              {text}
            </Button>
          ))}
      </div>
    </div>
  );
}
