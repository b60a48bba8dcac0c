/** Submits an item to the marketplace, from a form or as a YAML file. */
import { type ChangeEvent, useState } from "react";
import type { TemplateSubmission } from "#common/api/marketplace.ts";
import { AUDIENCES, type Audience, isOffered } from "#common/catalogue/kinds.ts";
import { validateTemplate } from "#common/catalogue/validateTemplate.ts";
import { KINDS } from "#common/dwp/artifactForm.ts";
import { parseJson } from "#common/normalise.ts";
import { csvToList } from "#common/text.ts";
import {
  Button,
  Chip,
  Dialog,
  errorText,
  Segments,
  TextAreaField,
  TextField,
  useAction,
  useConfirmDialog,
} from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { ProblemList } from "../../../components/ProblemList.tsx";
import { useFormDraft, useOutgoingText } from "../../../lib/drafts/useDraft.ts";
import { notifyToast } from "../../../lib/toastBus.ts";
import { publishYaml, saveDraft, submitDraft } from "./api.ts";
import { ChipGroup, toggleInList } from "./formParts.tsx";
import { OwnSubmissions } from "./OwnSubmissions.tsx";

/**
 * Sends an item for review in one of two ways: field by field, or as pasted YAML. The form path
 * builds a document from the fields, checks it locally, saves it as a draft and, if asked, submits
 * that draft by its id. The YAML path makes a single publish call. Each path has its own text and
 * its own action, held above the tabs, so switching between them loses neither. A draft picked
 * from the user's own submissions is written back into the same form.
 */
const SUBMIT_KINDS = KINDS.filter(isOffered);
const TABS = [
  { value: "form", label: "Form" },
  { value: "yaml", label: "Signed YAML (.dwp/.dwg/.dws)" },
] as const;

/**
 * One sample body per kind, shown as the hint under the body field. The lookup has no fallback, so
 * a kind without an entry would put the word undefined into the hint.
 */
const BODY_EXAMPLES = new Map([
  ["policy", '{"rules": [{"id": "r1", "action": "block", "match": {"type": "regex", "pattern": "secret"}}]}'],
  ["guideline", '{"instructions": "Answer in short sentences."}'],
  ["playbook", '{"prompt": "List the risks.", "trigger": {"mode": "keyword", "patterns": ["risks"]}}'],
  ["persona", '{"instructions": "You are a patient teacher."}'],
  ["memory", '{"content": "I work as [ROLE]."}'],
  ["redaction-pattern", '{"pattern": "CASE-[0-9]{6}", "replacement": "[CASE]"}'],
  ["source", '{"url": "https://example.org/handbook"}'],
  ["theme", '{"mode": "dark", "tokens": {"--accent": "#22c55e"}}'],
  ["pack", '{"constituent_slugs": ["guideline-be-concise"]}'],
]);

/**
 * Also the yardstick for an untouched form, since open compares against it before overwriting.
 * Tags and body are held as typed text and are parsed only on sending.
 */
const EMPTY_FORM = {
  kind: "policy",
  id: "",
  version: "1.0.0",
  name: "",
  description: "",
  tags: "",
  body: "{}",
  audience: ["pro", "neutral"] as Audience[],
};

/**
 * There is no open prop: the dialog shows for as long as it is mounted, so the caller closes it by
 * no longer rendering it.
 */
export function SubmitTemplateDialog({ onClose, onSubmitted }: { onClose(): void; onSubmitted(): void }) {
  const [tab, setTab] = useState<"form" | "yaml">("form");
  const [form, change, removeSent] = useFormDraft("marketplace:submit", EMPTY_FORM);
  const [yaml, setYaml, removeSentYaml] = useOutgoingText("marketplace:submit-yaml");
  const [confirm, question] = useConfirmDialog();
  const { audience } = form;
  const [issues, setIssues] = useState<string[]>([]);
  // The prefix gives a failed request the same "path: message" shape as the validation issues,
  // because both are shown in the same ProblemList.
  const [save, publish] = [useAction((failure) => `$: ${errorText(failure)}`), useAction()];

  // Supplies the value and change handler of a text field. Audience is excluded because it is a
  // list, which the chips edit. Only the id is altered while typing: My-Policy becomes my-policy.
  const bind = (field: Exclude<keyof typeof form, "audience">) => ({
    value: form[field],
    onChange: ({ target: { value } }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) =>
      change({ [field]: field === "id" ? value.toLowerCase() : value }),
  });

  async function sendForm(forReview: boolean): Promise<void> {
    const { kind, id, version, name, description } = form;
    const document = {
      kind,
      id,
      version,
      name,
      description,
      tags: csvToList(form.tags),
      audience,
      body: parseJson(form.body),
    };
    // An undefined body counts as unreadable JSON and is reported alone, without running the
    // validator. Both branches give path and msg, so the step below prints them alike, here as
    // "body: Invalid JSON".
    const found =
      document.body === undefined ? [{ path: "body", msg: "Invalid JSON" }] : validateTemplate(document);
    // The old request error has to go first, since the ProblemList shows save.error in place of
    // the issues and would hide the new ones.
    save.clearError();
    // Set even when nothing was found, which clears the issues of the previous attempt.
    setIssues(found.map(({ path, msg }) => `${path}: ${msg}`));
    if (found.length > 0) return;
    await save.run(async () => {
      // The draft is saved first because submitDraft gets nothing but the id. If submitting then
      // fails, the draft has already been saved, and the steps below are skipped, so the dialog
      // stays open with its text.
      await saveDraft(document);
      if (forReview) await submitDraft(id);
      notifyToast(
        forReview ? "Submitted for review." : "Draft saved. You find it again here, under Submit.",
        "success",
      );
      // Reached only after the requests succeeded. The form passed is the one captured at the
      // click, from which the document was built.
      removeSent(form);
      (forReview ? onSubmitted : onClose)();
    });
  }

  const sendYaml = () =>
    publish.run(async () => {
      // The flag does not decide whether the item is submitted, only which toast appears. A
      // rejected call skips the rest, so the pasted text stays and the error is shown under it.
      const { signature_valid } = await publishYaml(yaml);
      if (signature_valid) notifyToast("Submitted for review.", "success");
      else
        notifyToast(
          "Submitted for review. It has no valid signature, so it will be listed as unsigned.",
          "warning",
        );
      removeSentYaml(yaml);
      onSubmitted();
    });

  // Turns a stored submission back into form text, the reverse of what sendForm does: the tags a
  // and b become "a, b", and the body becomes indented JSON. The remaining fields go in unchanged.
  async function open({ tags, body, ...given }: TemplateSubmission): Promise<void> {
    const replacing = {
      title: "Replace what is in the form?",
      message: "What you typed there and did not save is lost.",
      confirmLabel: "Replace",
    };
    // Compares the JSON text of both forms, so one typed character, or the same audiences in
    // another order, already counts as filled in and brings up the question. Declining leaves the
    // form as it is.
    const isEmpty = JSON.stringify(form) === JSON.stringify(EMPTY_FORM);
    if (isEmpty || (await confirm(replacing)))
      change({ ...given, tags: tags.join(", "), body: JSON.stringify(body, null, 2) });
  }

  // The form's buttons stay enabled with incomplete fields, because sendForm then lists what is
  // wrong. The YAML has no such local check; only blank text is held back.
  const foot =
    tab === "form" ? (
      <>
        <Button disabled={save.busy} onClick={() => sendForm(false)}>
          Save draft
        </Button>
        <Button variant="primary" busy={save.busy && "Submitting…"} onClick={() => sendForm(true)}>
          Submit for review
        </Button>
      </>
    ) : (
      <Button
        variant="primary"
        disabled={yaml.trim() === ""}
        busy={publish.busy && "Submitting…"}
        onClick={sendYaml}
      >
        Submit for review
      </Button>
    );

  return (
    <Dialog open onOpenChange={onClose} size="xl" title="Submit to Marketplace" foot={foot}>
      <div className="flow">
        <div className="market-unlabelled">
          <Segments legend="How to submit" value={tab} options={TABS} onPick={(picked) => setTab(picked)} />
        </div>
        {tab === "form" ? (
          <>
            <OwnSubmissions of="items" onOpen={open} />
            <ChipGroup legend="Kind">
              {SUBMIT_KINDS.map((kind) => (
                <Chip key={kind} checked={kind === form.kind} onClick={() => change({ kind })}>
                  {kind}
                </Chip>
              ))}
            </ChipGroup>
            <div className="market-pair">
              <TextField label="ID (kebab-case)" placeholder="my-policy-name" {...bind("id")} />
              <TextField label="Version" placeholder="1.0.0" {...bind("version")} />
            </div>
            <TextField label="Name" placeholder="Human-readable template name" {...bind("name")} />
            <TextAreaField
              label="Description"
              rows={3}
              placeholder="What does this template do?"
              {...bind("description")}
            />
            <TextField
              label="Tags (comma-separated)"
              placeholder="privacy, compliance, strict"
              {...bind("tags")}
            />
            <ChipGroup legend="Audience">
              {AUDIENCES.map((one) => (
                <Chip
                  key={one}
                  checked={audience.includes(one)}
                  onClick={() => change({ audience: toggleInList(audience, one) })}
                >
                  {one}
                </Chip>
              ))}
            </ChipGroup>
            <TextAreaField
              label="Body (JSON)"
              rows={8}
              face="code"
              hint={`For example: ${BODY_EXAMPLES.get(form.kind)}`}
              {...bind("body")}
            />
            <ProblemList problems={save.error ? [save.error] : issues} />
          </>
        ) : (
          <>
            <p className="note">
              Paste your signed <code>.dwp.yml</code>, <code>.dwg.yml</code>, or <code>.dws.yml</code> file
              contents. Run <code>dw publish &lt;file&gt;</code> from the CLI to sign and submit directly.
            </p>
            <TextAreaField
              label="YAML"
              rows={14}
              face="code"
              placeholder="Paste your signed YAML here..."
              value={yaml}
              onChange={({ target }) => setYaml(target.value)}
            />
            <ActionError text={publish.error} />
          </>
        )}
      </div>
      {question}
    </Dialog>
  );
}
