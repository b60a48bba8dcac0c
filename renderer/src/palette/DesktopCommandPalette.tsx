/** The command palette: jumps to a place, a settings section or one of the chat's controls. */
import { Search } from "lucide-react";
import { Fragment, type KeyboardEvent, useEffect, useId, useMemo, useRef, useState } from "react";
import { cx, KeyCap, SvgIcon } from "../../../ui/index.ts";
import { requestControlFocus } from "../app/controlFocus.ts";
import type { HashRoute } from "../app/routes.ts";
import type { SettingsSection } from "../settings/sections.ts";
import { filterPaletteCommands, type PaletteCommand } from "./commands.ts";

interface PaletteInput {
  onClose(): void;
  onNavigate(route: HashRoute): void;
  onOpenSettings(section?: SettingsSection): void;
}

export function DesktopCommandPalette({ open, ...input }: PaletteInput & { open: boolean }) {
  return open ? <Palette {...input} /> : null;
}

function Palette({ onClose, onNavigate, onOpenSettings }: PaletteInput) {
  const [query, setQuery] = useState("");
  const [selected, setSelected] = useState(0);
  const field = useRef<HTMLInputElement>(null);
  const list = useRef<HTMLDivElement>(null);
  const options = useId();
  const commands = useMemo(() => filterPaletteCommands(query), [query]);

  useEffect(() => {
    const before = document.activeElement;
    const frame = requestAnimationFrame(() => field.current?.focus());
    return () => {
      cancelAnimationFrame(frame);
      if (before instanceof HTMLElement && before.isConnected) before.focus();
    };
  }, []);

  useEffect(() => {
    list.current?.querySelectorAll('[role="option"]')[selected]?.scrollIntoView?.({ block: "nearest" });
  }, [selected]);

  const run = (command: PaletteCommand) => {
    onClose();
    switch (command.kind) {
      case "route":
        onNavigate(command.target);
        break;
      case "settings":
        onNavigate(command.target);
        onOpenSettings(command.target);
        break;
      case "control":
        onNavigate("chat");
        requestControlFocus(command.target);
        break;
      case "appearance":
        onOpenSettings("appearance");
    }
  };

  const press = (event: KeyboardEvent) => {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    const command = commands[selected];
    if (event.key === "Escape") {
      event.stopPropagation();
      onClose();
    } else if (step && commands.length > 0)
      setSelected((selected + step + commands.length) % commands.length);
    else if (event.key === "Enter" && command) run(command);
    else if (!step) return;
    event.preventDefault();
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
        onKeyDown={press}
      >
        <div className="search">
          <SvgIcon of={Search} small />
          <input
            ref={field}
            type="search"
            aria-label="Search commands"
            aria-controls={options}
            aria-activedescendant={commands.length > 0 ? `${options}-${selected}` : undefined}
            placeholder="Jump to workspace, mode, provider keys, privacy controls, or settings…"
            value={query}
            onChange={(event) => {
              setQuery(event.target.value);
              setSelected(0);
            }}
          />
          <KeyCap>Esc</KeyCap>
        </div>
        <div className="menu" role="listbox" aria-label="Available commands" id={options} ref={list}>
          {commands.map((command, index) => (
            <Fragment key={command.id}>
              {command.group !== commands[index - 1]?.group && (
                <p className="menu__group" role="presentation">
                  {command.group}
                </p>
              )}
              <button
                type="button"
                className="menu__item"
                role="option"
                id={`${options}-${index}`}
                aria-selected={index === selected}
                onMouseMove={() => setSelected(index)}
                onFocus={() => setSelected(index)}
                onClick={() => run(command)}
              >
                <span
                  className={cx("mark", command.glyphAccent && "mark--mine")}
                  data-drawn={command.glyph}
                  aria-hidden="true"
                />
                <span>
                  <strong>{command.title}</strong>
                  <small>{command.subtitle}</small>
                </span>
                {command.shortcut && <KeyCap drawn={command.shortcut} />}
              </button>
            </Fragment>
          ))}
        </div>
        {commands.length === 0 && (
          <p className="palette__nothing" role="status">
            <strong>No matching commands</strong>
            <span className="note">Try Chat, Memory, Library, Routines, Files, privacy or usage.</span>
          </p>
        )}
        <div className="palette__foot note">
          <KeyCap>↑</KeyCap> <KeyCap>↓</KeyCap> to navigate <KeyCap>↵</KeyCap> to open <KeyCap>Ctrl K</KeyCap>{" "}
          anywhere
        </div>
      </div>
    </>
  );
}
