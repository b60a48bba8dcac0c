/** Teams, spaces, rooms and whiteboards. Only what a model makes of a room is done here: its keys are on this computer. */
import { oneOf } from "#common/normalise.ts";
import { refuseCommand, requiredText } from "#node/commands.ts";
import { createRoomSynthesis } from "#node/people/roomSynthesis.ts";
import { LISTED } from "#node/people/types.ts";
import type { CommandGroup, CreateCommandGroup } from "../commandGroup.ts";
import { createPeopleRouter } from "../services/people.ts";

export const people: CreateCommandGroup = (services) => {
  const router = createPeopleRouter(services);
  const synthesis = createRoomSynthesis(
    async (prompt, signal) => (await services.assistant.askModel({ prompt, mode: "single", signal })).content,
  );
  const commands: CommandGroup["commands"] = {};
  const subscriptions: CommandGroup["subscriptions"] = {};
  for (const name of router.commands) commands[name] = (args, { signal }) => router.ask(name, args, signal);
  for (const name of router.subscriptions)
    subscriptions[name] = (args, peer) => router.follow(name, args, peer);

  commands.SYNTHESIZE_ROOM = async (args, { signal }) => {
    const roomId = requiredText(args, "roomId", 64);
    const inRoom = (command: string, more: object) => router.ask(command, { roomId, ...more }, signal);
    const operation = oneOf(args.operation, ["decisions"], "cluster");
    const { entries } = await inRoom("LIST_ROOM_ENTRIES", { limit: LISTED, toChange: true });
    const notes = (entries as { id: string; content: string }[]).filter(
      ({ content }) => content.trim() !== "",
    );
    if (notes.length === 0) throw refuseCommand("ROOM_EMPTY", "This room has no notes yet.");
    const texts = notes.map(({ content }) => content);
    if (operation === "decisions") {
      const decisions = await synthesis.decisions(texts, signal);
      const found =
        decisions.length > 0
          ? { kind: "decision", contents: decisions }
          : { kind: "message", contents: ["These notes contain no decision yet."] };
      return { operation, ...(await inRoom("POST_ROOM_ENTRIES", found)) };
    }
    const groups = (await synthesis.cluster(texts, signal)).map((group) => ({
      title: group.title,
      entryIds: group.notes.map((at) => notes[at]?.id),
    }));
    return { operation, ...(await inRoom("GROUP_ROOM_ENTRIES", { groups })) };
  };

  return { commands, subscriptions };
};
