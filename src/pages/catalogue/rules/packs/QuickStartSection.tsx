/** "Get started fast": one click and one confirmation install a fitting pack. */
import { useState } from "react";
import { Button, Dialog, useAction } from "../../../../../ui/index.ts";
import { ActionError } from "../../../../components/ActionError.tsx";
import { installPack } from "../api.ts";

const quickStart = (icon: string, title: string, description: string, ...slugs: string[]) => ({
  icon,
  title,
  description,
  packIds: slugs.map((slug) => `@driftwell/${slug}`),
});

const QUICK_START_PACKS = [
  quickStart(
    "👨‍👩‍👧",
    "Parental controls",
    "Safe browsing topics, age-appropriate tone, homework helper playbook.",
    "family-safe",
  ),
  quickStart(
    "💼",
    "Workplace-safe",
    "Corporate content policy, professional tone, secret detection rules.",
    "workplace-standard",
  ),
  quickStart(
    "🔒",
    "Privacy-first",
    "Strong personal info redaction, vendor allowlist, no-recall guideline.",
    "privacy-conscious",
  ),
  quickStart(
    "👩‍💻",
    "Software developer",
    "Coding-pair persona, no-credential-leak policy, code-review playbook.",
    "developer-focused",
  ),
  quickStart(
    "🔬",
    "Researcher",
    "Citation-required guideline, academic persona, web-research playbook.",
    "research-assistant",
  ),
  quickStart(
    "🎨",
    "Creative writer",
    "Storytelling persona, minimal restrictions, brainstorm playbook.",
    "creative-studio",
  ),
  quickStart(
    "📚",
    "Educator",
    "Friendly tutor persona, age-safe content, explain-simply playbook.",
    "educator-toolkit",
  ),
  quickStart("✨", "Just chatting", "No restrictions. Clean slate — you can add rules later."),
];
type QuickStart = ReturnType<typeof quickStart>;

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
  async function setUp() {
    await Promise.all(packIds.map((id) => installPack(id)));
    onClose();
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
        <span className="title" aria-hidden="true">
          {icon}
        </span>
        <p className="note">
          {packIds.length > 0 ? `Installs: ${packIds.join(", ")}` : "No packs — starts with a clean slate."}
        </p>
        <ActionError text={installing.error} />
      </div>
    </Dialog>
  );
}

export function QuickStartSection({ onDone }: { onDone(name: string): void }) {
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
              <span aria-hidden="true">{template.icon}</span> {template.title}
            </strong>
            <span className="note rules-clamp">{template.description}</span>
          </button>
        ))}
      </div>
      {chosen && <QuickStartDialog template={chosen} onClose={() => setChosen(undefined)} onDone={onDone} />}
    </>
  );
}
