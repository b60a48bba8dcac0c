/** The frames of one page with their addresses, and the page's parts that run in processes of their own. */
import type { Connection, Session } from "./client.ts";

export type PartType = "page" | "iframe" | "worker";

export interface Frames {
  has(frameId: string): boolean;
  /** Current address with its fragment; empty for a frame that is not known. */
  url(frameId: string): string;
  /** Calls `prepare` for the page and each part of it before the part's first script runs. */
  follow(prepare: (part: Session, type: PartType) => Promise<unknown>): Promise<void>;
}

export interface Target {
  readonly connection: Connection;
  readonly session: Session;
  /** Also the id of the page's main frame. */
  readonly targetId: string;
}

export function createFrames({ connection, session, targetId }: Target): Frames {
  const addresses = new Map<string, string>([[targetId, ""]]);

  const follow = async (
    part: Session,
    type: PartType,
    prepare: (part: Session, type: PartType) => Promise<unknown>,
  ) => {
    part.on("Page.frameAttached", ({ frameId }) => addresses.set(frameId, ""));
    part.on("Page.frameNavigated", ({ frame }) =>
      addresses.set(frame.id, frame.url + (frame.urlFragment ?? "")),
    );
    part.on("Page.navigatedWithinDocument", ({ frameId, url }) => addresses.set(frameId, url));
    part.on("Page.frameDetached", ({ frameId, reason }) => {
      if (reason === "remove") addresses.delete(frameId);
    });
    part.on("Target.attachedToTarget", ({ sessionId, targetInfo }) => {
      const child = connection.session(sessionId);
      // A part that ends while it is prepared needs nothing more.
      void follow(child, targetInfo.type === "iframe" ? "iframe" : "worker", prepare)
        .catch(() => {})
        .then(() => child.send("Runtime.runIfWaitingForDebugger"))
        .catch(() => {});
    });
    await Promise.all([
      type === "worker" ? undefined : part.send("Page.enable"),
      part.send("Target.setAutoAttach", { autoAttach: true, waitForDebuggerOnStart: true, flatten: true }),
      prepare(part, type),
    ]);
  };

  return {
    has: (frameId) => addresses.has(frameId),
    url: (frameId) => addresses.get(frameId) ?? "",
    follow: (prepare) => follow(session, "page", prepare),
  };
}
