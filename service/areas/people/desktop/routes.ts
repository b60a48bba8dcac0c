/** Teams, rooms and whiteboards as the desktop window reaches them: by the commands of its daemon. */
import { reply } from "#common/api/contract.ts";
import { jsonObject } from "#common/api/schemas.ts";
import type { Commands } from "#node/people/types.ts";
import { refuse } from "../../../errors.ts";
import type { CreateRoutes, Route, RouteRequest } from "../../../routes.ts";
import { createSessions } from "../../../services/auth/sessions.ts";
import { createEvents } from "../../../services/events.ts";
import { createAccountPeople } from "../../../services/people.ts";
import { createSharedTexts } from "../../../services/sharedTexts.ts";
import { createLeaving } from "../leaving.ts";

/** The commands check their own arguments, since the daemon serves them too. */
const COMMAND = { access: "account", body: jsonObject, reply: reply<object>() } as const;
type CommandRequest = RouteRequest<string, typeof COMMAND>;

/** Rooms and whiteboards in all windows of an account. Each is sent megabytes, which wait until they are read. */
const MOST_FOLLOWED = 20;

const routeFor = (name: string, handle: (request: CommandRequest) => unknown): Route => ({
  key: `POST /v1/people/${name}`,
  // A team ends with its last member, and all that is in it.
  endpoint: { ...COMMAND, erases: name === "REMOVE_TEAM_MEMBER" },
  handle: handle as Route["handle"],
});

const routes: CreateRoutes = (context) => {
  const { commands, subscriptions, teams, prepareWhiteboard } = context.use(createAccountPeople);
  const [events, sessions] = [context.use(createEvents), context.use(createSessions)];
  const leave = context.use(createLeaving);
  const sharedTexts = context.use(createSharedTexts);
  const callerOf = ({ account, session }: CommandRequest) => ({
    accountId: account.id,
    deviceId: session.id,
  });

  const followed = new Map<string, number>();
  function countFollowed(accountId: string, by: 1 | -1): void {
    const count = (followed.get(accountId) ?? 0) + by;
    if (count > 0) followed.set(accountId, count);
    else followed.delete(accountId);
  }

  return [
    ...Object.entries<Commands[string]>(commands).map(([name, run]) =>
      routeFor(name, async (request) => {
        const { id, memberId, spaceId } = request.body;
        if (name === "POST_ROOM_ENTRY" || name === "POST_ROOM_ENTRIES")
          sharedTexts.take(request.account.id, JSON.stringify(request.body).length);
        if (name === "CREATE_WHITEBOARD") sharedTexts.takePlace(request.account.id, String(spaceId));
        // The command refuses what is no team. Whoever runs the service also removes a team's owner.
        if (name === "REMOVE_TEAM_MEMBER" && teams.list(request.account.id).some((team) => team.id === id))
          return { ok: await leave(request.account, String(id), String(memberId), false) };
        return run(request.body, callerOf(request));
      }),
    ),
    ...Object.entries(subscriptions).map(([name, subscribe]) =>
      routeFor(name, async (request) => {
        if (name === "SUBSCRIBE_WHITEBOARD") await prepareWhiteboard(request.body, callerOf(request));
        const { id } = request.account;
        if ((followed.get(id) ?? 0) >= MOST_FOLLOWED)
          throw refuse(
            429,
            "rate_limited",
            "Too many rooms and whiteboards of your account are open at once. Close some of them.",
          );
        return events.openStream(
          (stream) => {
            subscribe(request.body, callerOf(request), stream);
            countFollowed(id, 1);
            stream.onClose(() => countFollowed(id, -1));
          },
          { format: "ndjson", isAllowed: () => sessions.isOpen(request.session.id) },
        );
      }),
    ),
  ];
};
export default routes;
