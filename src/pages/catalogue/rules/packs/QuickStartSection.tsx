/** "Get started fast": one click and one confirmation install a fitting pack. */
import {
  Briefcase,
  Code,
  GraduationCap,
  Lock,
  type LucideIcon,
  Microscope,
  Palette,
  Sparkles,
  Users,
} from "lucide-react";
import { useState } from "react";
import { Button, Dialog, SvgIcon, useAction } from "#ui/index.ts";
import { ActionError } from "../../../../components/ActionError.tsx";
import { IconLabel } from "../../IconLabel.tsx";
import { installPack } from "../api.ts";

const quickStart = (icon: LucideIcon, title: string, description: string, ...slugs: string[]) => ({
  icon,
  title,
  description,
  packIds: slugs.map((slug) => `@driftwell/${slug}`),
});

/**
 * A title is also the React key of its card and the name handed to onDone, so two entries must not
 * share one.
 */
const QUICK_START_PACKS = [
  quickStart(
    Users,
    "Parental controls",
    "Safe browsing topics, age-appropriate tone, homework helper playbook.",
    "family-safe",
  ),
  quickStart(
    Briefcase,
    "Workplace-safe",
    "Corporate content policy, professional tone, secret detection rules.",
    "workplace-standard",
  ),
  quickStart(
    Lock,
    "Privacy-first",
    "Strong personal info redaction, vendor allowlist, no-recall guideline.",
    "privacy-conscious",
  ),
  quickStart(
    Code,
    "Software developer",
    "Coding-pair persona, no-credential-leak policy, code-review playbook.",
    "developer-focused",
  ),
  quickStart(
    Microscope,
    "Researcher",
    "Citation-required guideline, academic persona, web-research playbook.",
    "research-assistant",
  ),
  quickStart(
    Palette,
    "Creative writer",
    "Storytelling persona, minimal restrictions, brainstorm playbook.",
    "creative-studio",
  ),
  quickStart(
    GraduationCap,
    "Educator",
    "Friendly tutor persona, age-safe content, explain-simply playbook.",
    "educator-toolkit",
  ),
  quickStart(Sparkles, "Just chatting", "No restrictions. Clean slate — you can add rules later."),
];
type QuickStart = ReturnType<typeof quickStart>;

/**
 * Is mounted only while a template is chosen, which is why open is constant: the dialog goes away
 * when the parent clears its choice. Each opening therefore starts with a new action state,
 * without the error of an earlier attempt.
 */
function QuickStartDialog({
  template,
  onClose,
  onDone,
}: {
  template: QuickStart;
  onClose(): void;
  onDone(name: string): void;
}) {
  const { icon, title, description, packIds } = template;
  const installing = useAction();
  // The installs start together, and the first one that fails rejects the whole. Then neither
  // callback runs, so the dialog stays open to show the error. Installs that had already begun are
  // not taken back, and another press asks for all the packs again. An empty list resolves at
  // once.
  async function setUp() {
    await Promise.all(packIds.map((id) => installPack(id)));
    onClose();
    // "Just chatting" has no packs, so it closes the dialog without a notice that something was
    // installed.
    if (packIds.length > 0) onDone(title);
  }
  const foot = (
    <>
      <Button variant="quiet" onClick={onClose}>
        Cancel
      </Button>
      <Button variant="primary" busy={installing.busy && "Setting up…"} onClick={() => installing.run(setUp)}>
        {packIds.length > 0 ? "Set up →" : "Start fresh"}
      </Button>
    </>
  );
  return (
    <Dialog open onOpenChange={onClose} size="sm" title={title} description={description} foot={foot}>
      <div className="stack">
        <SvgIcon of={icon} />
        <p className="note">
          {packIds.length > 0 ? `Installs: ${packIds.join(", ")}` : "No packs — starts with a clean slate."}
        </p>
        <ActionError text={installing.error} />
      </div>
    </Dialog>
  );
}

export function QuickStartSection({ onDone }: { onDone(name: string): void }) {
  // Undefined means that no dialog is open.
  const [chosen, setChosen] = useState<QuickStart>();
  return (
    <>
      <h2 className="heading">Get started fast</h2>
      <div className="rules-grid">
        {QUICK_START_PACKS.map((template) => (
          <button
            key={template.title}
            type="button"
            className="rules-card"
            onClick={() => setChosen(template)}
          >
            <strong>
              <IconLabel icon={template.icon}>{template.title}</IconLabel>
            </strong>
            <span className="note rules-clamp">{template.description}</span>
          </button>
        ))}
      </div>
      {chosen && <QuickStartDialog template={chosen} onClose={() => setChosen(undefined)} onDone={onDone} />}
    </>
  );
}
