/** The command palette: jumps to a place, a settings section or one of the chat's controls. */
import { type KeyboardEvent, useEffect, useMemo, useRef, useState } from "react";
import { CommandList, KeyCap, Mark } from "#ui/index.ts";
import { requestControlFocus } from "../app/controlFocus.ts";
import type { HashRoute } from "../app/routes.ts";
import type { SettingsSection } from "../settings/sections.ts";
import { filterPaletteCommands, type PaletteCommand } from "./commands.ts";

/**
 * Shows a searchable list of commands in a dialog and carries out the one that is picked. Typing
 * changes the query, filterPaletteCommands narrows the table to it, and toItem turns what is left
 * into rows for CommandList. The picked row comes back to run, which closes the palette before it
 * calls the navigation callbacks. All state belongs to a single opening, since the inner component
 * is mounted only while the palette is open.
 */
interface PaletteInput {
  onClose(): void;
  onNavigate(route: HashRoute): void;
  onOpenSettings(section?: SettingsSection): void;
}

export function DesktopCommandPalette({ open, ...input }: PaletteInput & { open: boolean }) {
  // Unmounting is what resets the query to "" and runs the effect's cleanup, which returns the
  // focus. Hiding the palette by style alone would do neither.
  return open ? <Palette {...input} /> : null;
}

/**
 * The whole command travels with its row, so onRun can hand it to run without a lookup by id.
 */
const toItem = (command: PaletteCommand) => ({
  command,
  id: command.id,
  group: command.group,
  title: command.title,
  note: command.subtitle,
  start: <Mark of={command.glyph} letters="sign" mine={Boolean(command.glyphAccent)} />,
  end: command.shortcut && <KeyCap drawn={command.shortcut} />,
});

function Palette({ onClose, onNavigate, onOpenSettings }: PaletteInput) {
  const [query, setQuery] = useState("");
  const field = useRef<HTMLInputElement>(null);
  const items = useMemo(() => filterPaletteCommands(query).map(toItem), [query]);

  useEffect(() => {
    // Read before the frame below moves the focus to the search field, so that the cleanup knows
    // where to return it.
    const before = document.activeElement;
    const frame = requestAnimationFrame(() => field.current?.focus());
    return () => {
      cancelAnimationFrame(frame);
      // The element may have left the page while the palette was open; then the focus is not moved
      // back to it.
      if (before instanceof HTMLElement && before.isConnected) before.focus();
    };
  }, []);

  const run = (command: PaletteCommand) => {
    onClose();
    // Testing the kind also narrows the target's type, so each branch passes it on without a cast.
    switch (command.kind) {
      case "route":
        onNavigate(command.target);
        break;
      case "settings":
        // The one target serves twice: "privacy" is first the route to go to and then the section
        // to open.
        onNavigate(command.target);
        onOpenSettings(command.target);
        break;
      case "control":
        onNavigate("chat");
        // After the palette has closed and given the focus back.
        requestAnimationFrame(() => requestControlFocus(command.target));
        break;
      case "appearance":
        // This command's target is only the word "open", so the section is named here.
        onOpenSettings("appearance");
    }
  };

  const closeOnEscape = (event: KeyboardEvent) => {
    if (event.key !== "Escape") return;
    event.preventDefault();
    // Keeps the key from handlers further up. The settings page listens on the document in the
    // capture phase and hears Escape earlier than this; it stands aside because it finds the class
    // "dialog" on the palette.
    event.stopPropagation();
    onClose();
  };

  return (
    <>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: Escape does the same by keyboard */}
      <div
        className="scrim scrim--palette"
        onMouseDown={(event) => {
          // The press would take the focus that the palette gives back.
          event.preventDefault();
          onClose();
        }}
      />
      <div
        className="dialog dialog--top dialog--xl dialog--bare palette"
        role="dialog"
        aria-modal="true"
        aria-label="Command palette"
        // A press on its plain parts must leave the focus inside, where Escape is heard.
        tabIndex={-1}
        onKeyDown={closeOnEscape}
      >
        <CommandList
          items={items}
          query={query}
          onQueryChange={setQuery}
          onRun={(item) => run(item.command)}
          inputRef={field}
          searchLabel="Search commands"
          listLabel="Available commands"
          placeholder="Jump to workspace, mode, vendor keys, privacy controls, or settings…"
          searchEnd={<KeyCap>Esc</KeyCap>}
          empty={
            <>
              <strong>No matching commands</strong>
              <span className="note">Try Chat, Memory, Library, Routines, Files, privacy or usage.</span>
            </>
          }
        />
        <div className="palette__foot note">
          <KeyCap>↑</KeyCap> <KeyCap>↓</KeyCap> to navigate <KeyCap>↵</KeyCap> to open <KeyCap>Ctrl K</KeyCap>{" "}
          anywhere
        </div>
      </div>
    </>
  );
}
