/** Corrects a memory in one click: withdraws it as wrong, expires it as outdated, or moves it to the project. */
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import type { ContextSource } from "#common/chat/wire.ts";
import { announce, Badge, Button, Menu, MenuItem, useAction, useDismissOnOutsideClick } from "#ui/index.ts";
import {
  MEMORY_CORRECTION_REASONS,
  type MemoryCorrectionReason,
  submitMemoryCorrection,
} from "../lib/memory/corrections.ts";
import { isMemoryOpen } from "../lib/memory/gate.ts";
import { useIsReadByTeam } from "../lib/memory/readers.ts";
import "./MemoryCard.css";

export interface MemoryCorrectionMenuProps {
  memoryId: string | undefined;
  /** The one whose words stand beside the menu, where that is known. */
  revision?: number | undefined;
  /** The element with the memory's own words, where several stand in a list. */
  describedBy?: string | undefined;
  projectScopeId?: string | null | undefined;
  /** Where the memory lies now. */
  scope?: Pick<ContextSource, "scope_id" | "scope_type"> | undefined;
  disabled?: boolean;
  onCorrected?: ((reason: MemoryCorrectionReason) => void) | undefined;
  size?: "sm" | "md";
}

export function MemoryCorrectionMenu({
  memoryId,
  revision,
  describedBy,
  projectScopeId,
  scope,
  disabled = false,
  onCorrected,
  size = "sm",
}: MemoryCorrectionMenuProps) {
  const [open, setOpen] = useState(false);
  const [marked, setMarked] = useState("");
  const { busy, error, run } = useAction();
  const isOfTeam = useIsReadByTeam(projectScopeId);
  const isTeams = useIsReadByTeam(scope?.scope_id, scope?.scope_type);
  // It is there to keep a memory to fewer questions, and must not tell it to more people.
  const withoutProject = projectScopeId
    ? (isTeams && "It is a team's, which would lose it") ||
      (isOfTeam && "A team reads what this project remembers")
    : "No project is available for this memory";
  const root = useRef<HTMLDivElement>(null);
  const trigger = useRef<HTMLButtonElement>(null);

  useDismissOnOutsideClick(root, open, () => setOpen(false), { escape: false });
  useEffect(() => {
    if (open) root.current?.querySelector<HTMLElement>('[role="menuitem"]:enabled')?.focus();
  }, [open]);

  async function correct(reason: MemoryCorrectionReason, label: string) {
    if (!(await run(() => submitMemoryCorrection(memoryId, reason, projectScopeId, revision)))) return;
    setOpen(false);
    setMarked(label.toLowerCase());
    // A list leaves the memory out at once, and the words on it with it.
    announce(`Marked ${label.toLowerCase()}`);
    onCorrected?.(reason);
  }

  function closeOnEscape(event: KeyboardEvent) {
    if (event.key !== "Escape" || !open) return;
    event.stopPropagation();
    setOpen(false);
    trigger.current?.focus();
  }

  if (marked) return <Badge>Marked {marked}</Badge>;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: catches Escape from the trigger and the items
    <div className="memory-correction" ref={root} onKeyDown={closeOnEscape}>
      <Button
        ref={trigger}
        variant="quiet"
        small={size === "sm"}
        aria-label="Correct this memory"
        aria-describedby={describedBy}
        aria-haspopup="menu"
        aria-expanded={open}
        disabled={disabled || !isMemoryOpen()}
        busy={busy && "Saving…"}
        onClick={() => setOpen(!open)}
      >
        Correct
      </Button>
      {error && (
        <p className="field__error" role="alert">
          {error}
        </p>
      )}
      {open && (
        <div className="sheet memory-correction__menu">
          <Menu label="Correction reason">
            {MEMORY_CORRECTION_REASONS.map(({ reason, label }, at) => {
              const unavailable = reason === "project_only" && withoutProject;
              return (
                <MenuItem
                  key={reason}
                  title={label}
                  tooltip={unavailable || undefined}
                  tabIndex={at === 0 ? 0 : -1}
                  disabled={busy || Boolean(unavailable)}
                  onPick={() => void correct(reason, label)}
                />
              );
            })}
          </Menu>
        </div>
      )}
    </div>
  );
}
