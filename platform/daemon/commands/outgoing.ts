/** What the daemon sends to the web, told to whoever keeps the list of what left this computer. */
import type { CreateFamily } from "../family.ts";

export const outgoing: CreateFamily = ({ outgoing }) => ({
  subscriptions: {
    OUTGOING_REQUESTS(_, subscriber) {
      subscriber.onClose(outgoing.listen((request) => subscriber.send({ event: "REQUEST_SENT", request })));
      return undefined;
    },
  },
});
