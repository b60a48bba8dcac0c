import { reply } from "#common/api/contract.ts";
import { jsonObject } from "#common/api/schemas.ts";
import type { Commands } from "#node/people/types.ts";
import type { CreateRoutes, Route, RouteRequest } from "../../../routes.ts";
import { createSessions } from "../../../services/auth/sessions.ts";
import { createEvents } from "../../../services/events.ts";
import { createAccountPeople } from "../../../services/people.ts";
import { createLastFarewell } from "../leaving.ts";

/** The commands check their own arguments, since the daemon serves them too. */
const COMMAND = { access: "account", body: jsonObject, reply: reply<object>() } as const;
type CommandRequest = RouteRequest<string, typeof COMMAND>;

const routeFor = (name: string, handle: (request: CommandRequest) => unknown): Route => ({
  key: `POST /v1/people/${name}`,
  endpoint: COMMAND,
  handle: handle as Route["handle"],
});

const routes: CreateRoutes = (context) => {
  const { commands, subscriptions } = context.use(createAccountPeople);
  const [events, sessions] = [context.use(createEvents), context.use(createSessions)];
  const clearForLast = context.use(createLastFarewell);
  const callerOf = ({ account, session }: CommandRequest) => ({
    accountId: account.id,
    deviceId: session.id,
  });

  return [
    ...Object.entries<Commands[string]>(commands).map(([name, run]) =>
      routeFor(name, async (request) => {
        const { id, memberId } = request.body;
        if (name === "REMOVE_TEAM_MEMBER")
          await clearForLast(request.account.id, String(id), String(memberId));
        return run(request.body, callerOf(request));
      }),
    ),
    ...Object.entries(subscriptions).map(([name, subscribe]) =>
      routeFor(name, (request) =>
        events.openStream((stream) => subscribe(request.body, callerOf(request), stream), {
          format: "ndjson",
          isAllowed: () => sessions.isOpen(request.session.id),
        }),
      ),
    ),
  ];
};
export default routes;
