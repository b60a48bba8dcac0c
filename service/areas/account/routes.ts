/** The signed-in account itself: who it is, its devices, its export and its end. */

import { setTimeout as wait } from "node:timers/promises";
import { accountApi } from "#common/api/account.ts";
import { isoDate } from "#node/commands.ts";
import { messageOf, noteUse } from "#node/errors.ts";
import { notFound, refuse } from "../../errors.ts";
import { defineRoutes } from "../../routes.ts";
import { createAccessLog } from "../../services/accessLog.ts";
import { createAccountExport } from "../../services/accountExport.ts";
import { userOf } from "../../services/accounts.ts";
import { createSessions } from "../../services/auth/sessions.ts";
import { createSignIn } from "../../services/auth/signIn.ts";
import { createBucketCopies } from "../../services/buckets/copies.ts";
import { createDeparture } from "../../services/departure.ts";
import { createDiskReserve } from "../../services/diskReserve.ts";

/** So long a deletion answers with what became of everything. That of a heavy account then goes on behind the answer. */
const REMOVAL_PATIENCE_MS = 5_000;

export default defineRoutes(accountApi, ({ now, log, use }) => {
  const bucketCopies = use(createBucketCopies);
  const [sessions, signIn] = [use(createSessions), use(createSignIn)];
  const [accountExport, accessLog, departure] = [
    use(createAccountExport),
    use(createAccessLog),
    use(createDeparture),
  ];
  // Shared by the device list and the export. It picks the fields by name, so nothing else from a
  // session's row gets out.
  const listDevices = (accountId: string) =>
    sessions.list(accountId).map(({ id, name, platform, last_seen_at }) => ({
      id,
      name,
      platform,
      last_seen_at: isoDate(last_seen_at),
    }));
  // Registered while the routes are set up, so the devices are part of each export written later.
  accountExport.add((accountId) => ({ devices: listDevices(accountId) }));

  const reserve = use(createDiskReserve);
  return {
    "GET /v1/auth/me": ({ account }) => ({ user: userOf(account) }),

    "DELETE /v1/auth/me": async ({ account, body, c }) => {
      // Has to come before departure.end, which starts the removal.
      if (body.confirm !== "DELETE")
        throw refuse(400, "confirmation_required", "The account is only deleted after a confirmation.");
      // The count of conversations is there at once, while `finished` is a promise that later
      // gives the number of copies left over.
      const { conversationCount, finished } = departure.end(account);
      signIn.clearCookies(c);
      // After the wait below is over nobody else looks at `finished`, so a late failure is only
      // seen through this line. An early one is logged too, and also rejects the race and with it
      // the request.
      finished.catch((failure) => log(`An account's removal is tried again later: ${messageOf(failure)}`));
      // The timer gives undefined, which therefore means "still going on". Done after two seconds
      // with nothing left, the answer has 0 errors and 0 cleanup tasks; after five seconds without
      // an end, it has 0 errors and the bucket copies counted at that moment. With `ref: false`
      // the timer does not keep the process alive.
      const copiesLeft = await Promise.race([finished, wait(REMOVAL_PATIENCE_MS, undefined, { ref: false })]);
      return {
        deleted: true as const,
        conversationsDeleted: conversationCount,
        blobDeleteErrors: copiesLeft ?? 0,
        remoteCleanupTasks: copiesLeft === undefined ? bucketCopies.count(account.id) : 0,
      };
    },

    "GET /v1/auth/export": ({ account }) => {
      // It must stand in the log, and is what people want of a service in trouble.
      reserve.spend(() => accessLog.add(account.id, "export"));
      // Gives the export piece by piece, so it need not be in memory as a whole.
      const pieces = accountExport.write(account.id, {
        exported_at: isoDate(now()),
        account: userOf(account),
      });
      // The stream calls pull when it has room, so the export is produced at the pace at which it
      // is read.
      const body = new ReadableStream<Uint8Array>({
        async pull(controller) {
          const { done, value } = await pieces.next();
          if (done) controller.close();
          else controller.enqueue(value);
        },
        // Runs when the reader goes away early. It ends the generator, which then gets to its own
        // cleanup instead of staying suspended.
        cancel: () => void pieces.return(undefined),
      });
      return new Response(body, { headers: { "Content-Type": "application/json" } });
    },

    "GET /v1/auth/devices": ({ account, session }) => ({
      devices: listDevices(account.id).map((device) => ({ ...device, current: device.id === session.id })),
    }),

    "DELETE /v1/auth/devices/:id": ({ account, params }) => {
      // The account's id goes along with the session's, and a session that was not ended is
      // answered as not found.
      if (!sessions.end(account.id, params.id)) throw notFound();
      return {};
    },

    "POST /v1/auth/issue-tray-token": ({ account, body }) => {
      noteUse(() => accessLog.add(account.id, "sign-in"));
      // The nonce ties repeated requests of one desktop together: a second one with the same nonce
      // replaces the first session, and the list shows one device.
      const { accessToken, refreshToken } = sessions.start(account.id, {
        name: "Corvane Desktop",
        platform: "desktop",
        remembered: true,
        flow: body.nonce,
      });
      return { accessToken, refreshToken };
    },
  };
});
