/** The ways to write a rule: the visual builder, the template gallery, the artifact editor, and YAML. */
import { X } from "lucide-react";
import { useState } from "react";
import { Link } from "react-router";
import { type GalleryTemplate, STARTER_TEMPLATES } from "#common/dwp/templates.ts";
import {
  Badge,
  Button,
  Card,
  CardHeader,
  Disclosure,
  IconButton,
  Notice,
  Segments,
  useAction,
  useConfirmDialog,
} from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { useDraft } from "../../../lib/drafts/useDraft.ts";
import { IconLabel } from "../IconLabel.tsx";
import { KIND_ICONS } from "../marketplace/tables.ts";
import { importNewDocument } from "./api.ts";
import { VisualRuleBuilder } from "./builder/VisualRuleBuilder.tsx";
import { YamlImportDialog } from "./imports/YamlImportDialog.tsx";
import { LIBRARY_TABS } from "./library/libraryTabs.ts";

/**
 * Brings together the ways to start a rule and reports each finished import to the parent. The
 * upper part shows either the template gallery or the visual builder, depending on the opening
 * text and the typed draft. Templates and the builder import through one shared action, while the
 * dialogs in the list below import by themselves; all of them end in finish. The filter and the
 * view affect only that list, not the gallery.
 */
const FILTERS = [{ value: "all", label: "All" }, ...LIBRARY_TABS];
const VIEWS = [
  { value: "list", label: "List" },
  { value: "grid", label: "Grid" },
];

/**
 * Leaves the decision about a chosen template to its caller. The kind is lowercased only to look
 * up the icon.
 */
function TemplateGallery({ onSelect }: { onSelect(template: GalleryTemplate): void }) {
  return (
    <div className="flow">
      <p className="note">
        Policy templates open in the visual builder. Guideline templates are imported directly.
      </p>
      <div className="rules-grid rules-grid--wide">
        {STARTER_TEMPLATES.map((template) => (
          <article key={template.title} className="rules-card" aria-label={template.title}>
            <strong>
              <IconLabel icon={KIND_ICONS.get(template.kind.toLowerCase())}>{template.title}</IconLabel>
            </strong>
            <p className="note rules-clamp">{template.description}</p>
            <div className="row rules-spread rules-card__foot">
              <Badge>{template.kind}</Badge>
              <Button small variant="quiet" onClick={() => onSelect(template)}>
                Use template →
              </Button>
            </div>
          </article>
        ))}
      </div>
    </div>
  );
}

export function AdvancedAuthoringTab({ onImported }: { onImported(): void }) {
  /** The text that the builder starts from. It is closed while there is none, and nothing was typed there before. */
  const [builderYaml, setBuilderYaml] = useState<string>();
  // The draft holds what was typed in the builder and takes priority over the opening text. If it
  // is not empty when the tab is drawn, the builder is open at once, even though builderYaml is
  // still undefined.
  const [typedRule, keepTypedRule] = useDraft<string>("rules:builder", "");
  const [confirm, question] = useConfirmDialog();
  const [filter, setFilter] = useState("all");
  const [view, setView] = useState("list");
  // Empty means that there is no success notice. Opening the builder or dismissing the notice
  // resets it.
  const [savedName, setSavedName] = useState("");
  // Shared by guideline templates and the builder, so the error line above the gallery serves
  // both.
  const importing = useAction();

  // Both values have to go. The builder stays open as long as either is set, so clearing only the
  // opening text would leave a typed rule on screen.
  function closeBuilder() {
    setBuilderYaml(undefined);
    keepTypedRule(undefined);
  }
  // Used by the close button and by the builder's own cancel. With nothing typed it closes without
  // a question, even if a template was loaded; with typed text it closes only after a
  // confirmation.
  async function discardRule() {
    const discarding = { title: "Discard this rule?", message: "It is not saved.", confirmLabel: "Discard" };
    if (typedRule === "" || (await confirm(discarding))) closeBuilder();
  }
  // The common end of every import: it shows the name in the notice, then lets the parent know.
  function finish({ name }: { name: string }) {
    setSavedName(name);
    onImported();
  }
  // Runs only after the import has succeeded. A failed one leaves the builder open with the typed
  // rule still in the draft.
  function finishRule(saved: { name: string }) {
    closeBuilder();
    finish(saved);
  }
  // An empty text is a valid start and opens a blank builder, because only undefined means closed.
  // While a typed rule exists the opening text is not replaced, so the call cannot overwrite
  // unsaved work. With nothing typed, a different text changes the builder's key, which makes it
  // start afresh from that text.
  function openBuilder(yaml: string) {
    setSavedName("");
    if (typedRule === "") setBuilderYaml(yaml);
  }
  // The comparison is exact: only the kind "Guideline" is imported at once, without a chance to
  // edit it first. Every other template opens in the builder and is saved from there as a policy.
  const chooseTemplate = ({ kind, yaml }: GalleryTemplate) =>
    kind === "Guideline"
      ? importing.run(() => importNewDocument("guideline", yaml).then(finish))
      : openBuilder(yaml);

  return (
    <>
      <div className="flow rules-toolbar">
        <div className="row rules-spread rules-baseline">
          <div className="row">
            <Segments legend="Filter:" value={filter} options={FILTERS} onPick={setFilter} />

            <Segments legend="View:" value={view} options={VIEWS} onPick={setView} />
          </div>
          <div className="row">
            <Button small variant="primary" onClick={() => openBuilder("")}>
              ✦ New rule (Visual)
            </Button>
            <Link className="button button--s" to="/app/artifacts/new">
              ✦ New artifact
            </Link>
          </div>
        </div>
        <ActionError prefix="Import failed: " text={importing.error} />
        {savedName && (
          <Notice kind="success" onDismiss={() => setSavedName("")}>
            “{savedName}” is in My library.
          </Notice>
        )}
      </div>
      {builderYaml === undefined && typedRule === "" ? (
        <Disclosure summary="Templates" open>
          <TemplateGallery onSelect={chooseTemplate} />
        </Disclosure>
      ) : (
        <Card>
          <CardHeader
            level={2}
            title="Visual rule builder"
            actions={<IconButton icon={X} label="Close the builder" onClick={discardRule} />}
          />
          <VisualRuleBuilder
            key={builderYaml}
            initialYaml={typedRule || builderYaml}
            onEdit={keepTypedRule}
            onYaml={(yaml) => importing.run(() => importNewDocument("policy", yaml).then(finishRule))}
            onCancel={discardRule}
          />
        </Card>
      )}
      <p className="note">
        Three ways to author rules: visual builder (default), YAML editor (expert), or import a file.
      </p>
      <ul className={view === "grid" ? "rules-grid rules-grid--wide" : "ruled-list"}>
        {LIBRARY_TABS.filter(({ value }) => filter === "all" || filter === value).map((tab) => (
          <li key={tab.value} className={view === "grid" ? "rules-card" : undefined}>
            <div className={view === "grid" ? undefined : "ruled-list__main"}>
              <strong>{tab.label}</strong>
              <p className="note">{tab.helpText}</p>
            </div>
            <YamlImportDialog tab={tab} onImported={finish} />
          </li>
        ))}
      </ul>
      {question}
    </>
  );
}
