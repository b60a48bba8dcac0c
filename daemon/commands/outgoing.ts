/** What the daemon sends to the web, told to whoever keeps the list of what left this computer. */
import type { CreateCommandGroup } from "../commandGroup.ts";

export const outgoing = (({ outgoing }) => ({
  subscriptions: {
    OUTGOING_REQUESTS(_, subscriber) {
      subscriber.onClose(outgoing.listen((request) => subscriber.send({ event: "REQUEST_SENT", request })));
      return undefined;
    },
  },
})) satisfies CreateCommandGroup;
