/** The team page's endpoints. The teams are those of the desktop window. */
import { type TeamRecord, teamsApi } from "#common/api/people/teams.ts";
import type { Project } from "#common/api/projects.ts";
import { isTeamKeyVendor, type TeamLockedFields } from "#common/people/teams.ts";
import type { Right, Space } from "#node/people/members.ts";
import { badRequest, forbidden, notFound } from "../../../errors.ts";
import { readJson } from "../../../requests.ts";
import { defineRoutes } from "../../../routes.ts";
import type { Account } from "../../../services/accounts.ts";
import { createDirectory } from "../../../services/directory.ts";
import { mergeSaved } from "../../../services/mergeSaved.ts";
import { createAccountPeople } from "../../../services/people.ts";
import { createProjects } from "../../../services/projects.ts";
import { createSharedTexts } from "../../../services/sharedTexts.ts";
import { createTeamMemory } from "../../../services/teams/teamMemory.ts";
import { createTeamSettings } from "../../../services/teams/teamSettings.ts";
import { createLeaving } from "../leaving.ts";
import { spaceRoleOf, teamRoleOf } from "./roles.ts";
import { createTeamSpend } from "./spend.ts";

/**
 * Every handler whose path names a team starts from admit with the right it needs, and then works
 * with the id of the team that comes back. Where admit stands as an argument, it still runs before
 * the call around it, so a refusal that throws leaves nothing written. The services are fetched
 * once, and all handlers share them.
 */
export default defineRoutes(teamsApi, ({ use }) => {
  const { teams, spaces, members, invitations, boardParticipants } = use(createAccountPeople);
  const [leave, directory] = [use(createLeaving), use(createDirectory)];
  const [settings, memory, projects] = [use(createTeamSettings), use(createTeamMemory), use(createProjects)];
  const [reportTeamSpend, sharedTexts] = [use(createTeamSpend), use(createSharedTexts)];

  const admit = ({ account, params }: { account: Account; params: { id: string } }, right: Right) =>
    teams.admit(account.id, params.id, right);

  // The role is that of the asking account, so the same team reads differently for two people:
  // among those with the right to manage, the one whose id is ownerId gets "team_admin", another
  // gets "admin". The matrix leaves as JSON text, while PATCH below works with it as an object.
  const describe = ({ id, name, role, ownerId }: Space, account: Account): TeamRecord => ({
    id,
    name,
    role: teamRoleOf(role, ownerId === account.id),
    memberCount: members.of(id).length,
    role_override_matrix: JSON.stringify(settings.overrides.read(id)),
  });

  // A project shows the member count of its team, so all projects of one team carry the same
  // number.
  const describeProject = ({ id, title, created_at }: Project, team: Space) => ({
    id,
    name: title,
    memberCount: members.of(team.id).length,
    created_at,
  });

  return {
    "GET /v1/teams": ({ account }) => ({
      teams: teams.list(account.id).map((team) => describe(team, account)),
    }),
    "POST /v1/teams": ({ account, body }) => ({ team: describe(teams.add(account.id, body.name), account) }),
    "GET /v1/teams/binding-locks": ({ account }) => {
      // The locks of several teams become one object: where two teams lock the same field, the
      // later one in the list wins. With no binding team the result is {}. saving_team is the
      // first team whose save_history is truthy, and is left undefined when there is none.
      const bound = settings.listBindingLocks(account.id);
      return {
        locked_fields: Object.assign({}, ...bound.map(({ locks }) => locks)),
        saving_team: bound.find(({ locks }) => locks.save_history)?.title,
      };
    },
    "PATCH /v1/teams/:id": async (request) => {
      // The page lists the locks in the order in which they were made, and the checked body has lost it.
      const sent = readJson(await request.c.req.text()) as typeof request.body;
      const team = admit(request, "manage");
      // The merge needs the saved state of all three fields, so it is read before the first write
      // below.
      const current = {
        name: team.name,
        role_override_matrix: settings.overrides.read(team.id),
        locked_fields: settings.lockedFields.read(team.id),
      };
      // The second spread has to come last, so that the locks from the raw text, with their order
      // intact, replace those of the checked body. A request without locked_fields adds nothing
      // here.
      const change = mergeSaved(current, {
        ...request.body,
        ...(sent.locked_fields && { locked_fields: sent.locked_fields }),
      });
      // A name that the change lacks falls back to the present one, because spaces.change is
      // called each time. The matrix and the locks are written only if the change holds them.
      const { name = team.name, role_override_matrix: matrix, locked_fields: locks } = change;
      spaces.change(team, { name });
      if (matrix) settings.overrides.write(team.id, matrix);
      if (locks) settings.lockedFields.write(team.id, locks);
      // The team was read before the change, so the new name is laid over it. The matrix needs no
      // such step, since describe reads it again from the settings.
      return { team: describe({ ...team, name }, request.account) };
    },

    "GET /v1/teams/:id/members": (request) => {
      const team = admit(request, "read");
      // Both lookups are prepared once for the whole list and then called for each member. The
      // boards are looked up for the asking account, so your_whiteboards differs with who asks.
      const listBoardsWith = boardParticipants.listBoardsWith(request.account.id);
      const nameOf = directory.nameAuthors();
      return {
        members: members.listInTeam(request.account.id, team).map(({ id, email, role, joinedAt }) => ({
          user_id: id,
          email,
          name: nameOf(id),
          role: teamRoleOf(role, id === team.ownerId),
          joined_at: joinedAt,
          your_whiteboards: listBoardsWith(id),
          entered_keys: settings.listKeysEnteredBy(team.id, id),
        })),
      };
    },
    "DELETE /v1/teams/:id/members/:memberId": async (request) => {
      // The right to read is enough to get this far, because members also use this path to leave
      // by themselves. The finer decision falls in leave, which gets both the asking account and
      // the member to remove.
      const [{ account, params, query }, team] = [request, admit(request, "read")];
      // Without the await, the promise itself would count as true and the 404 could never be
      // thrown. Only the exact text "true" keeps the whiteboards; a missing parameter or any other
      // value does not.
      if (!(await leave(account, team.id, params.memberId, query.keep_whiteboards === "true")))
        throw notFound("This person is not a member.");
      return {};
    },
    "POST /v1/teams/:id/invite": (request) => {
      const [team, { account, body }] = [admit(request, "write"), request];
      // The right to write lets in more people than may invite here, so this second check narrows
      // them to the owner, whatever their role, and to those with the role project_admin.
      if (team.ownerId !== account.id && team.role !== "project_admin")
        throw forbidden("Only the team's administrator and project administrators can invite here.");
      invitations.invite(account.id, team.id, body.email, body.role);
      return {};
    },
    "GET /v1/teams/:id/invites": (request) => ({
      invites: invitations.pendingIn(admit(request, "manage").id).map(({ id, email, role, expiresAt }) => ({
        id,
        email,
        role: teamRoleOf(role),
        expires_at: expiresAt,
      })),
    }),
    "POST /v1/teams/:id/invites": (request) => {
      const { account, body } = request;
      // The page's role is translated before it is stored: "external" is kept as "guest", and the
      // list of invites above turns it back into "external".
      invitations.invite(account.id, admit(request, "manage").id, body.email, spaceRoleOf(body.role));
      return {};
    },
    "DELETE /v1/teams/:id/invites/:inviteId": (request) => {
      if (!invitations.revoke(admit(request, "manage").id, request.params.inviteId))
        throw notFound("This invite is no longer pending.");
      return {};
    },

    "GET /v1/teams/:id/keys": (request) => ({ keys: settings.listKeys(admit(request, "manage").id) }),
    "POST /v1/teams/:id/keys/:vendor": (request) => {
      const [team, { params, body }] = [admit(request, "manage"), request];
      // The vendor is checked after admission, so someone without the right to manage is refused
      // as such before the vendor matters. The check also narrows the type for saveKey.
      if (!isTeamKeyVendor(params.vendor)) throw badRequest("A team cannot share a key for this vendor.");
      // An empty label is stored as null, just like a missing one.
      settings.saveKey(request.account.id, team.id, params.vendor, body.key, body.label || null);
      return {};
    },
    "DELETE /v1/teams/:id/keys/:vendor": (request) => {
      if (!settings.removeKey(admit(request, "manage").id, request.params.vendor))
        throw notFound("The team has no key for this vendor.");
      return {};
    },

    "GET /v1/teams/:id/locked-fields": (request) => ({
      locked_fields: settings.lockedFields.read(admit(request, "read").id),
    }),
    "PUT /v1/teams/:id/locked-fields": async (request) => {
      // The page lists the fields in the order in which they were locked, and the checked body has lost it.
      const sent = readJson(await request.c.req.text()) as TeamLockedFields;
      // In contrast to PATCH, nothing is merged here: the locks as sent are handed to write whole.
      settings.lockedFields.write(admit(request, "manage").id, sent);
      return {};
    },

    "GET /v1/teams/:id/projects": (request) => {
      const team = admit(request, "read");
      return { projects: projects.listOfTeam(team.id).map((project) => describeProject(project, team)) };
    },
    "POST /v1/teams/:id/projects": (request) => {
      const team = admit(request, "write");
      // This comes before the project is added, so that if it throws, no project is left behind.
      sharedTexts.takePlace(request.account.id, team.id);
      return {
        project: describeProject(projects.add({ teamId: team.id }, { title: request.body.name }), team),
      };
    },

    "GET /v1/teams/:id/memory": (request) => ({ memories: memory.list(admit(request, "read").id) }),
    "POST /v1/teams/:id/memory": (request) => ({
      memory: memory.add(admit(request, "write").id, request.account.id, request.body.content),
    }),
    "DELETE /v1/teams/:id/memory/:memoryId": (request) => {
      const [team, { account, params }] = [admit(request, "write"), request];
      if (!memory.remove(team.id, account.id, params.memoryId))
        throw notFound("This memory is gone already.");
      return {};
    },

    "GET /v1/admin/analytics/team-spend": ({ account }) => reportTeamSpend(account.id),
  };
});
