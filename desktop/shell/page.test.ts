/*
 * Checks which documents end a load that `createPage` has started. A fake session relays events
 * through an emitter, and each case decides when documents commit, so their order against the
 * answer to `Page.navigate` is under control.
 */
import { EventEmitter } from "node:events";
import { expect, test } from "vitest";
import type { Target } from "./frames.ts";
import { createPage } from "./page.ts";

/** A browser's page whose documents come when the test says so. */
function open(navigate: (commit: (loaderId: string) => void) => void) {
  const events = new EventEmitter();
  const commit = (loaderId: string) => {
    events.emit("Page.frameNavigated", {
      frame: { id: "main", loaderId, url: `https://a.test/${loaderId}` },
    });
    // `load` follows the commit, as a load ends only with a `load` event for its own loader id.
    events.emit("Page.lifecycleEvent", { frameId: "main", loaderId, name: "load" });
  };
  const session = {
    on(event: string, listener: (params: unknown) => void) {
      events.on(event, listener);
      return () => void events.off(event, listener);
    },
    async send(method: string) {
      // Commits made directly in `navigate` reach the page before it learns the wanted loader id;
      // those from a timer come after.
      if (method === "Page.navigate") navigate(commit);
      return { loaderId: "wanted", targetInfo: { title: "" } };
    },
  };
  const connection = { browser: session, onClosed: () => {} };
  const { page } = createPage({
    pageId: 1,
    target: Promise.resolve({ connection, session, targetId: "main" } as unknown as Target),
    toPublic: (url) => url,
    toBrowser: () => "https://a.test/wanted",
  });
  return page.load({ url: "https://a.test/wanted" });
}

test("a document that was on its way before does not end a load, one that comes after it does", async () => {
  await open((commit) => {
    commit("first");
    setTimeout(() => commit("wanted"), 10);
  });
  await open((commit) => {
    commit("first");
    commit("wanted");
  });
  // Here "other" commits after the answer named "wanted", so the load rejects with `ERR_ABORTED`,
  // -3.
  await expect(open((commit) => void setTimeout(() => commit("other"), 10))).rejects.toMatchObject({
    code: -3,
  });
});
