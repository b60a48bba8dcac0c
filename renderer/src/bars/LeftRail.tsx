/** The left rail: the places, the settings and the application's version. */
import { File, Lightbulb, type LucideIcon, MessageSquare, Settings, UserRound } from "lucide-react";
import { useEffect, useId, useState } from "react";
import { SvgIcon } from "#ui/index.ts";
import type { HashRoute } from "../app/routes.ts";
import { desktopBridge } from "../lib/bridge/index.ts";

/**
 * Draws the primary navigation from one table of places, with the settings button and the version
 * below it. The shown route comes from the parent, and clicks go back to it as callbacks, so the
 * rail keeps no navigation state. Its one piece of state is the version, read once after mounting.
 */
interface NavItem {
  id: HashRoute;
  label: string;
  hint: string;
  icon: LucideIcon;
}

/**
 * The order here is the order on screen. The top bar also takes its titles from these labels, so
 * renaming one changes both.
 */
export const NAV_ITEMS: readonly NavItem[] = [
  { id: "chat", label: "Chat", hint: "Talk to any model", icon: MessageSquare },
  { id: "memory", label: "Memory", hint: "Your past conversations", icon: Lightbulb },
  { id: "files", label: "Files", hint: "Files Corvane can use", icon: File },
  { id: "people", label: "People", hint: "Teams and sharing", icon: UserRound },
];

/** The history stands in the memory's page. */
const placeOf = (route: HashRoute | undefined) => (route === "history" ? "memory" : route);

/**
 * Yields undefined until the version is known, and for good if it can't be read; the rail then
 * leaves out that line.
 */
function useVersion(): string | undefined {
  const [version, setVersion] = useState<string>();
  useEffect(() => {
    let gone = false;
    // If the bridge or the method is absent, the optional chain stops as a whole, so then and
    // catch are not called on undefined.
    desktopBridge()
      ?.system?.getVersion?.()
      .then((reply) => {
        // A reply that comes after unmounting, or one that is not ok, sets nothing.
        if (!gone && reply.ok) setVersion(reply.data.version);
      })
      .catch(() => {});
    return () => {
      gone = true;
    };
  }, []);
  return version;
}

interface LeftRailInput {
  /** The place that is shown; none while the settings lie over it. */
  route: HashRoute | undefined;
  onNavigate(route: HashRoute): void;
  onOpenSettings(): void;
}

export function LeftRail({ route, onNavigate, onOpenSettings }: LeftRailInput) {
  const version = useVersion();
  // Makes the ids of the hidden hints unique in the page; each button points to its own through
  // aria-describedby.
  const hint = useId();
  return (
    <section className="left-rail" aria-label="Places">
      <span className="left-rail__mark" aria-hidden="true">
        C
      </span>
      <nav aria-label="Primary navigation">
        {NAV_ITEMS.map((item) => (
          <button
            key={item.id}
            type="button"
            title={item.label}
            aria-current={placeOf(route) === item.id ? "page" : undefined}
            aria-describedby={`${hint}-${item.id}`}
            onClick={() => onNavigate(item.id)}
          >
            <SvgIcon of={item.icon} />
            <span>{item.label}</span>
            <span id={`${hint}-${item.id}`} hidden>
              {item.hint}
            </span>
          </button>
        ))}
      </nav>
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset would stand for a form */}
      <div className="left-rail__end" role="group" aria-label="Settings and account">
        <button type="button" title="Settings" onClick={onOpenSettings}>
          <SvgIcon of={Settings} />
          <span>Settings</span>
        </button>
        {version && <p className="left-rail__version">v{version}</p>}
      </div>
    </section>
  );
}
