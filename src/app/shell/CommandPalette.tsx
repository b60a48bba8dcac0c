/** Ctrl or Cmd with K: a search over everything that can be opened or switched. */

import { useEffect, useReducer, useState } from "react";
import { useLocation, useNavigate } from "react-router";
import { foldText } from "#common/foldText.ts";
import { isShortcut } from "#ui/helpers/shortcutKey.ts";
import { CommandList, Dialog, KeyCap, SvgIcon, useLoad } from "#ui/index.ts";
import { restoreEncryptionKey } from "../../lib/crypto/contentKey.ts";
import { useRightRail } from "../../lib/inspector/RightRailProvider.tsx";
import { filterAvailableModels } from "../../lib/preferences/modelFilter.ts";
import { useUserMode } from "../../lib/preferences/userMode.tsx";
import { useChatAddress } from "../../lib/stores/openChat.ts";
import { personaStore } from "../../lib/stores/personas.ts";
import { useWindowEvent } from "../../lib/useWindowEvent.ts";
import { loadOwnKeys } from "../../lib/vault/ownKeys.ts";
import { VENDOR_KEYS_CHANGED } from "../../lib/vault/vendorKeys.ts";
import { useTheme } from "../../theme/ThemeProvider.tsx";
import { listModels } from "../inspector/api.ts";
import { listConversations, listPersonas } from "./api.ts";
import {
  buildPaletteEntries,
  historySearchEntry,
  matchesSubsequence,
  type PaletteSources,
  tabEntries,
  tellChat,
} from "./paletteEntries.ts";
import { useNewChat } from "./useNewChat.ts";

/**
 * Holds whether the palette is open and loads its lists, while PaletteSearch holds the text and
 * the entries. The lists live out here so that they outlast the search, which starts anew at each
 * opening.
 */
export function CommandPalette() {
  const [open, setOpen] = useState(false);
  // Counts openings, not closings. It starts the loading, asks for fresh lists, and as the key of
  // PaletteSearch gives each opening an empty search field.
  const [openings, setOpenings] = useState(0);
  const toggle = () => {
    if (!open) setOpenings(openings + 1);
    setOpen(!open);
  };
  useWindowEvent("toggle-cmd-palette", toggle);
  useWindowEvent<KeyboardEvent>("keydown", (event) => {
    // A page with a search of its own has taken the keys before they reach the window.
    if (event.defaultPrevented || !isShortcut(event, "k")) return;
    // Keeps the browser from using the same keys for itself.
    event.preventDefault();
    toggle();
  });

  // The lists are asked for at each opening, and show what they held until the answer is there.
  const atEachOpening = { enabled: openings > 0, revision: openings };
  const { data: conversations = [] } = useLoad(listConversations, atEachOpening);
  const { data: personas = [] } = useLoad(listPersonas, atEachOpening);
  // Given no revision, unlike the two lists above, so a further opening does not ask for the
  // models again.
  const { data: models } = useLoad(listModels, { enabled: openings > 0 });
  // They decide which models can be used, and after a reload only the chat has fetched them.
  useEffect(() => {
    // The order matters: loadOwnKeys runs after the encryption key is restored and is handed the
    // result.
    if (openings > 0) void restoreEncryptionKey().then(loadOwnKeys);
  }, [openings]);
  // The own keys are not React state, but filterAvailableModels depends on them while rendering.
  // Counting up forces a new render when they change.
  const [, redraw] = useReducer((count: number) => count + 1, 0);
  useWindowEvent(VENDOR_KEYS_CHANGED, () => redraw());

  return (
    <Dialog
      open={open}
      onOpenChange={setOpen}
      title="Command palette"
      placement="top"
      size="xl"
      bare
      className="palette app-palette"
    >
      <PaletteSearch
        key={openings}
        lists={{ conversations, personas, models: models ? filterAvailableModels(models) : [] }}
        onClose={() => setOpen(false)}
      />
    </Dialog>
  );
}

/**
 * Builds the entries anew at each render from the lists, the current page and the open chat, then
 * narrows them by the query.
 */
function PaletteSearch({
  lists,
  onClose,
}: {
  lists: Pick<PaletteSources, "conversations" | "personas" | "models">;
  onClose(): void;
}) {
  const navigate = useNavigate();
  const { pathname } = useLocation();
  const { openWithView } = useRightRail();
  const [query, setQuery] = useState("");
  const chatAddress = useChatAddress();
  // The bare chat path is replaced by the address of the open chat, so choosing "Chat" returns to
  // that conversation. Other paths are taken as they are.
  const goTo = (path: string) => void navigate(path === "/app/chat" ? chatAddress : path);
  const entries = buildPaletteEntries({
    ...lists,
    showAdvanced: useUserMode().showAdvanced,
    setThemeId: useTheme().setThemeId,
    startNewChat: useNewChat(),
    goTo,
    openInspector(view) {
      openWithView(view);
      // The open chat has its conversation in the address, which a navigation would drop.
      if (pathname !== "/app/chat") goTo("/app/chat");
    },
    chooseInChat(what, value) {
      // On the chat page the choice goes out as an event, for instance dw:set-model with { model:
      // value }, and the address stays untouched. Elsewhere no chat is there to hear it, so the
      // choice travels in the address.
      if (pathname === "/app/chat") tellChat(`dw:set-${what}`, { [what]: value });
      else {
        // As the menu does: the chat that was open stays open.
        const [, openChat] = chatAddress.split("?");
        // From /app/chat?thread=t1 this takes thread=t1, and setting strategy gives
        // thread=t1&strategy=standard. Without a query openChat is undefined and the parameters
        // start empty. set replaces an earlier value of the same name instead of adding a second.
        const address = new URLSearchParams(openChat);
        address.set(what, value);
        void navigate(`/app/chat?${address}`);
      }
    },
    activatePersona: (id) => void personaStore.getState().activate(id),
  });
  const wanted = query.trim();
  // An entry stays if its label has the typed letters in order, or if one of its extra words
  // begins with the text. Tabs and the history search are added after the filter, so they are not
  // narrowed here, and the history search comes last. With nothing but spaces typed, neither is
  // added.
  const items = entries
    .filter(
      ({ label, words = [] }) =>
        matchesSubsequence(label, query) || words.some((word) => word.startsWith(foldText(wanted))),
    )
    .concat(wanted ? [...tabEntries(wanted, goTo), historySearchEntry(wanted, goTo)] : [])
    .map(({ id, label, icon, category, breadcrumb, run }) => ({
      id,
      run,
      group: category,
      title: label,
      note: breadcrumb,
      start: <SvgIcon of={icon} small />,
    }));
  return (
    <>
      <CommandList
        items={items}
        query={query}
        onQueryChange={setQuery}
        onRun={({ run }) => {
          // Closes before running, so a choice that changes the page or opens the inspector does
          // not leave the palette standing over it.
          onClose();
          run();
        }}
        wraps={false}
        combobox={{ listId: "command-palette-results", optionPrefix: "cp-option-" }}
        searchLabel="Search command palette"
        listLabel="Command palette results"
        placeholder="Search navigation, settings, models…"
        searchEnd={<KeyCap>Esc</KeyCap>}
        empty={`No results for "${query}"`}
      />
      <p className="palette__foot row note">
        <span>
          <KeyCap>↑↓</KeyCap> navigate
        </span>
        <span>
          <KeyCap>↵</KeyCap> select
        </span>
        <span>
          <KeyCap>Esc</KeyCap> close
        </span>
      </p>
    </>
  );
}
