/** Teams, spaces, rooms and whiteboards. Only what a model makes of a room is done here: its keys are on this computer. */
import { oneOf } from "#common/normalise.ts";
import { isFoundByModel } from "#common/people/authors.ts";
import { type Args, type Listener, refuseCommand, requiredText } from "#node/commands.ts";
import { createRoomSynthesis, isWrittenNote } from "#node/people/roomSynthesis.ts";
import { signNote } from "#node/people/signNote.ts";
import { LISTED } from "#node/people/types.ts";
import type { Call, CommandGroup, CreateCommandGroup } from "../commandGroup.ts";
import { readerOf } from "../services/assistant.ts";
import { createPeopleRouter, type RoutedCommands, type RoutedSubscriptions } from "../services/people.ts";

export const people = ((services) => {
  const router = createPeopleRouter(services);

  const synthesise: NonNullable<CommandGroup["commands"]>["SYNTHESIZE_ROOM"] = async (args, { signal }) => {
    const roomId = requiredText(args, "roomId", 64);
    const operation = oneOf(args.operation, ["decisions"], "cluster");
    const { entries } = await router.ask(
      "LIST_ROOM_ENTRIES",
      { roomId, limit: LISTED, toChange: true },
      signal,
    );
    const notes = entries.filter((entry) => isWrittenNote(entry) && entry.content.trim() !== "");
    if (notes.length === 0) throw refuseCommand("ROOM_EMPTY", "This room has no notes yet.");
    // The account's service has the notes of its rooms already. Who has no vendor here is answered there, as in the chat.
    const reader = (await router.liesHere({ roomId }))
      ? readerOf(args.answeredHere)
      : { mayAskAccount: true };
    const synthesis = createRoomSynthesis(async (prompt) => {
      const answer = await services.assistant.askModel({
        ...{ prompt, mode: "single", ...reader, signal },
        // Others have written the notes. The service hides their details in rooms at every level, too.
        hidesDetails: true,
      });
      return answer.content;
    });
    if (operation === "decisions") {
      // In Private mode a vendor learns nobody's name from Corvane.
      const isPrivate = services.privacy.settings().cloudMode === "private";
      const signed = notes.map((note) => {
        const member = isPrivate ? "a member" : note.authorName;
        const authorName = isFoundByModel(note) ? "AI" : member;
        return { kind: note.kind, content: signNote({ ...note, authorName }) };
      });
      const isKnown = (decision: string) =>
        notes.some(({ kind, content }) => kind === "decision" && content === decision);
      const contents = (await synthesis.decisions(signed, signal)).filter((decision) => !isKnown(decision));
      // Told to whoever has asked: in the room it would stand as their own words.
      if (contents.length === 0) throw refuseCommand("NO_RESULT", "These notes contain no new decision.");
      const found = { roomId, kind: "decision", contents };
      return { operation, ...(await router.ask("POST_ROOM_ENTRIES", found, signal)) };
    }
    const texts = notes.map(({ content }) => content);
    const groups = (await synthesis.cluster(texts, signal)).map((group) => ({
      title: group.title,
      entryIds: group.notes.map((at) => notes[at]?.id),
    }));
    return { operation, ...(await router.ask("GROUP_ROOM_ENTRIES", { roomId, groups }, signal)) };
  };

  const commands = Object.fromEntries(
    router.commands.map((name) => [name, (args: Args, call: Call) => router.ask(name, args, call.signal)]),
  ) as RoutedCommands;
  const subscriptions = Object.fromEntries(
    router.subscriptions.map((name) => [
      name,
      (args: Args, peer: Listener) => router.follow(name, args, peer),
    ]),
  ) as RoutedSubscriptions;
  return { commands: { ...commands, SYNTHESIZE_ROOM: synthesise }, subscriptions };
}) satisfies CreateCommandGroup;
