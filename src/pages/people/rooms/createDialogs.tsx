/** The dialogs that make a space and a room. */
import { useState } from "react";
import type { Room, RoomMode } from "#common/api/people/rooms.ts";
import type { SpaceSummary } from "#common/api/spaces.ts";
import { ROOM_MODES, SPACE_TYPES } from "#common/vocabulary.ts";
import { ChoiceList, Segments, TextField } from "#ui/index.ts";
import { useDraft } from "../../../lib/drafts/useDraft.ts";
import { FormDialog } from "../parts/FormDialog.tsx";
import { createRoom, createSpace, type SpaceType } from "./api.ts";
import { ROOM_MODE_LOOKS, SPACE_TYPE_LOOKS } from "./tables.ts";

/**
 * Two forms built on the same FormDialog, one for a space and one for a room in a given space. The
 * name is kept as a draft, while the type or mode is plain state and starts from its default each
 * time. Submitting creates the thing on the server, then empties the draft, then hands the result
 * to the caller through onCreated and waits for it.
 */
interface DialogProps<Made> {
  onCreated(made: Made): unknown;
  onClose(): void;
}

/**
 * A name of spaces alone doesn't complete the form, and spaces around a name are cut off before it
 * is sent.
 */
export function CreateSpaceDialog({ onCreated, onClose }: DialogProps<SpaceSummary>) {
  const [name, setName] = useDraft<string>("space:new", "");
  const [type, setType] = useState<SpaceType>("team");
  return (
    <FormDialog
      title="Create Space"
      fallback="Failed to create space"
      isComplete={name.trim() !== ""}
      submit={async () => {
        // If this fails, the lines below don't run, so the typed name stays for another try.
        const space = await createSpace(name.trim(), type);
        // Comes before onCreated because the space exists by now. Should the callback fail, the
        // empty name keeps the form from making the same space twice.
        setName("");
        await onCreated(space);
      }}
      onClose={onClose}
    >
      <TextField
        label="Name"
        placeholder="e.g. Acme Team"
        maxLength={200}
        value={name}
        onChange={({ target }) => setName(target.value)}
      />
      <Segments
        legend="Type"
        value={type}
        options={SPACE_TYPES.map((value) => ({ value, label: SPACE_TYPE_LOOKS[value].label }))}
        onPick={(picked) => setType(picked)}
      />
    </FormDialog>
  );
}

/**
 * The draft's key contains the space's id, so a name begun in one space doesn't turn up in the
 * dialog of another.
 */
export function CreateRoomDialog({ spaceId, onCreated, onClose }: DialogProps<Room> & { spaceId: string }) {
  const [name, setName] = useDraft<string>(`room:new:${spaceId}`, "");
  const [mode, setMode] = useState<RoomMode>("chat");
  return (
    <FormDialog
      title="Create Room"
      fallback="Failed to create room"
      isComplete={name.trim() !== ""}
      submit={async () => {
        // The same order as for a space: create, empty the draft, then tell the caller.
        const room = await createRoom(spaceId, name.trim(), mode);
        setName("");
        await onCreated(room);
      }}
      onClose={onClose}
    >
      <TextField
        label="Room name"
        placeholder="e.g. Family Chat"
        hint="Everybody in this space can read what stands there."
        maxLength={200}
        value={name}
        onChange={({ target }) => setName(target.value)}
      />
      <p className="field__label">Mode</p>
      <ChoiceList
        label="Mode"
        value={mode}
        options={ROOM_MODES.map((value) => ({
          value,
          title: ROOM_MODE_LOOKS[value].label,
          note: ROOM_MODE_LOOKS[value].description,
        }))}
        onPick={(picked) => setMode(picked)}
      />
    </FormDialog>
  );
}
