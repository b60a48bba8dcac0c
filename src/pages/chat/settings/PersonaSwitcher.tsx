/** Changes the account's active profile. While it shows, Ctrl or Cmd with a digit picks the profile of that number. */
import { Check, ChevronDown, Settings } from "lucide-react";
import { useState } from "react";
import { createPortal } from "react-dom";
import { Link } from "react-router";
import {
  Badge,
  Chip,
  errorText,
  KeyCap,
  LinkButton,
  Menu,
  MenuItem,
  Notice,
  Popover,
  PopoverHead,
  portalRoot,
  Skeleton,
  SvgIcon,
  useLoad,
} from "#ui/index.ts";
import { DEFAULT_PERSONA_ID, type Persona, personaStore } from "../../../lib/stores/personas.ts";
import { useWindowEvent } from "../../../lib/useWindowEvent.ts";
import { listPersonas } from "../api.ts";
import { usePersonaSwitch } from "./usePersonaSwitch.ts";

/**
 * Lists the account's profiles in a popover and switches between them by click or keyboard. The
 * fetched list is preferred and the store's own list stands in until it arrives; both are grouped
 * and numbered the same way, so a row's key cap and its shortcut agree. Clicks, shortcuts and
 * retries all end in the switchTo function of the switching hook, which also supplies the spinner,
 * error and toast shown here.
 */
const MANAGE_PATH = "/app/settings/personas";
/**
 * Tied to the single digits 1 to 9 that the key handler accepts: a higher number would draw key
 * caps that no key press matches.
 */
const SHORTCUTS = 9;

const groupPersonas = (personas: readonly Persona[]) => [
  { title: "Built-in", members: personas.filter((persona) => persona.is_system) },
  { title: "Custom", members: personas.filter((persona) => !persona.is_system) },
];

/** The store's list is loaded anew with it: the store can only activate a profile that it knows. */
async function loadPersonas(): Promise<Persona[]> {
  const personas = await listPersonas();
  const { _personas: known, hydrate } = personaStore.getState();
  // Only a fetched id that the store lacks causes a reload; a profile that the store alone still
  // holds does not. The reload is not awaited, so the menu gets its list without waiting for it.
  if (personas.some(({ id }) => !known.some((persona) => persona.id === id))) void hydrate();
  return personas;
}

export function PersonaSwitcher() {
  const { data: personas, error: loadError } = useLoad(loadPersonas);
  const store = personaStore();
  const [open, setOpen] = useState(false);
  const close = () => setOpen(false);

  // The store's choice wins, then the profile marked as default in the fetched list, then the
  // fixed default id.
  const activeId =
    store.activeId ?? personas?.find((persona) => persona.is_default)?.id ?? DEFAULT_PERSONA_ID;
  // Uses || where the id uses ??, so an empty name also falls through to the next source.
  const activeName = store.activeName || personas?.find(({ id }) => id === activeId)?.name || "Corvane";
  const { switchTo, isSwitching, spinnerId, error, clearError, toast } = usePersonaSwitch(activeId, close);
  // Before the fetch ends the groups come from the store, so shortcuts can work while the menu
  // still shows its skeleton. Empty groups are dropped, which avoids a heading with no rows.
  const groups = groupPersonas(personas ?? store._personas).filter(({ members }) => members.length > 0);
  // Numbers run on across the groups in the order drawn. With four built-in and seven custom
  // profiles, 1 to 4 are built-in, 5 to 9 are the first five custom ones, and the last two get no
  // shortcut.
  const numbered = groups.flatMap(({ members }) => members).slice(0, SHORTCUTS);

  // Listens on the window, so the shortcut works with the popover closed too.
  useWindowEvent<KeyboardEvent>("keydown", (event) => {
    // Ctrl+3 reads index 2. Another key gives false and a digit beyond the list gives undefined;
    // both return before preventDefault, leaving the key to the browser.
    const persona =
      (event.ctrlKey || event.metaKey) && /^[1-9]$/.test(event.key) && numbered[Number(event.key) - 1];
    if (!persona) return;
    event.preventDefault();
    void switchTo(persona.id);
  });

  function row(persona: Persona) {
    // Found by object identity, which holds because rows and numbers are drawn from the same
    // groups. A profile past the ninth gives -1 + 1 = 0 and so no key cap.
    const number = numbered.indexOf(persona) + 1;
    const marks = (
      <>
        {persona.id === activeId && <SvgIcon of={Check} small />}
        {number > 0 && <KeyCap drawn={`⌘${number}`} />}
      </>
    );
    // The mark takes the name's first character by spreading the string, which splits by code
    // point and keeps an emoji from being cut in half as name[0] would. The spinner replaces the
    // check and key cap only on the row being switched to, while all rows are disabled.
    return (
      <MenuItem
        key={persona.id}
        start={<span className="mark" aria-hidden="true" data-drawn={[...(persona.name || "✦")][0]} />}
        title={
          <>
            {persona.name}{" "}
            {(persona.id === DEFAULT_PERSONA_ID || Boolean(persona.is_default)) && <Badge>Default</Badge>}
          </>
        }
        note={persona.description}
        end={
          persona.id === spinnerId ? <span className="ring" role="status" aria-label="Switching..." /> : marks
        }
        checked={persona.id === activeId}
        disabled={isSwitching}
        onPick={() => void switchTo(persona.id)}
      />
    );
  }

  // A retry repeats the switch for the profile stored with the error; an action of any other kind
  // just clears the error. Without a label there is no button.
  const errorAction = error?.action?.label && (
    <LinkButton
      onClick={() => (error.action?.kind === "retry" ? void switchTo(error.personaId) : clearError())}
    >
      {error.action.label}
    </LinkButton>
  );

  // The toast is drawn through a portal outside the popover, so it can be seen once the popover
  // has closed.
  return (
    <>
      <Popover
        open={open}
        onOpenChange={setOpen}
        label="Switch persona"
        side="top"
        className="profile-menu"
        trigger={
          <Chip title="Switch persona">
            <span className="note">Active persona:</span> {activeName} <SvgIcon of={ChevronDown} small />
          </Chip>
        }
      >
        <PopoverHead title="Switch persona" />
        {error && (
          <Notice kind="error" role="alert" action={errorAction}>
            {error.message}
          </Notice>
        )}
        {loadError && <Notice kind="error">{errorText(loadError, "Failed to load personas")}</Notice>}
        {!personas && !loadError && <Skeleton />}
        {personas?.length === 0 && (
          <p className="profile-menu__note">
            No personas yet.{" "}
            <Link to={MANAGE_PATH} onClick={close}>
              Create one →
            </Link>
          </p>
        )}
        {personas && personas.length > 0 && (
          <Menu label="Personas">
            {groups.map(({ title, members }) => (
              <fieldset key={title}>
                <legend className="menu__group">{title}</legend>
                {members.map(row)}
              </fieldset>
            ))}
          </Menu>
        )}
        <Link className="note profile-menu__foot" to={MANAGE_PATH} onClick={close}>
          <SvgIcon of={Settings} small /> Manage personas
        </Link>
      </Popover>
      {toast &&
        createPortal(
          <p className="sheet profile-toast" role="status">
            {toast}
          </p>,
          portalRoot(),
        )}
    </>
  );
}
