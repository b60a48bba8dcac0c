/** For tests: what one application asks a daemon about rooms and whiteboards, and the events that its window hears. */
import * as Y from "yjs";
import type { EventChannel } from "#core/bridge/contract.ts";
import type { ProviderChoice } from "#core/privatemode/choices.ts";
import { createCollaborationProvider } from "#core/runtime/people/collaboration.ts";
import type { TestDaemon } from "./testDaemon.ts";

/**
 * Opens a collaboration provider on a client of its own and keeps every event that the provider
 * emits, in order; `heard` picks the payloads of one channel out of that list. A board builds on
 * this: it replays the heard updates into a Yjs document and sends its own changes through the
 * same provider.
 */
export function openTestWindow(
  daemon: TestDaemon,
  findPrivateChoice: () => ProviderChoice | undefined = () => undefined,
) {
  const events: { channel: EventChannel; payload: Record<string, unknown> }[] = [];
  const provider = createCollaborationProvider({
    client: daemon.createClient(),
    findPrivateChoice,
    emit: (channel, payload) => void events.push({ channel, payload: payload as Record<string, unknown> }),
  });
  const heard = (channel: EventChannel) =>
    events.filter((event) => event.channel === channel).map(({ payload }) => payload);
  return { ...provider, heard };
}

/** A window's copy of the board, fed by the events alone. */
export function openBoard(window: ReturnType<typeof openTestWindow>) {
  const document = new Y.Doc();
  const refresh = () => {
    // Goes through the whole list at each call, which is harmless because Yjs skips what a
    // document already holds. The board's id is not looked at, so a window should hear of one
    // board only.
    for (const { updateBase64 } of window.heard("collaboration.whiteboardUpdated"))
      Y.applyUpdate(document, Buffer.from(String(updateBase64), "base64"), "remote");
    return document.getMap("blocks").toJSON();
  };
  const write = async (boardId: string, change: (blocks: Y.Map<unknown>) => void) => {
    // Taken before the change, so that the update leaves out the content the document already had.
    const before = Y.encodeStateVector(document);
    document.transact(() => change(document.getMap("blocks")));
    const update = Y.encodeStateAsUpdate(document, before);
    await window.sendWhiteboardUpdate({ boardId, updateBase64: Buffer.from(update).toString("base64") });
  };
  return { refresh, write };
}
