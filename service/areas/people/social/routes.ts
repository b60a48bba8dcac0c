/** People, groups and the feed. */
import { socialApi } from "#common/api/people/social.ts";
import { refuse } from "../../../errors.ts";
import { defineRoutes } from "../../../routes.ts";
import { createSessions } from "../../../services/auth/sessions.ts";
import { createDirectory } from "../../../services/directory.ts";
import { createEvents } from "../../../services/events.ts";
import { createNotifications } from "../../../services/notifications/notifications.ts";
import { createRateLimits } from "../../../services/rateLimits.ts";
import { createSharedTexts } from "../../../services/sharedTexts.ts";
import { createSocialConnections } from "./connections.ts";
import { createFeed } from "./feed.ts";
import { createGroups } from "./groups.ts";

/** Nobody is asked before, and groups outlast their owner's account: a script could bury somebody's own in them. */
const ADDED_A_DAY = 10;

/**
 * Used for publishing and for streaming alike, so that both sides mean the same topic.
 */
const groupTopic = (groupId: string) => `group ${groupId}`;

export default defineRoutes(socialApi, ({ use }) => {
  const [directory, connections, groups] = [
    use(createDirectory),
    use(createSocialConnections),
    use(createGroups),
  ];
  const [feed, notifications] = [use(createFeed), use(createNotifications)];
  const sharedTexts = use(createSharedTexts);
  const [events, sessions, limits] = [use(createEvents), use(createSessions), use(createRateLimits)];

  /** Open pages show the members, and close for whoever is none any more. */
  const announceMembers = (groupId: string) => events.publish(groupTopic(groupId), { members_changed: true });

  return {
    "GET /v1/social/users/search": ({ account, query }) => ({ users: directory.search(account.id, query.q) }),

    "GET /v1/social/connections": ({ account }) => ({ connections: connections.list(account.id) }),
    "POST /v1/social/connections": ({ account, body }) => {
      // `require` answers 404 for an unknown account before a row is written.
      connections.request(account.id, directory.require(body.recipientId).id);
      // Reached only when the request was stored: a repeated one throws above and notifies nobody.
      // `onceKey` names the sender alone, so it is the same for each request from that account.
      notifications.notify(body.recipientId, {
        kind: "invitation",
        senderId: account.id,
        title: "Connection request",
        body: `@${directory.require(account.id).handle} would like to connect.`,
        path: "/app/connections",
        onceKey: `connection ${account.id}`,
      });
      return {};
    },
    "PATCH /v1/social/connections/:id": ({ account, params, body }) => {
      const { senderId } = connections.answer(account.id, params.id, body.action);
      // Both sides get an event, so that the connections of each can see it. A rejection is
      // recorded nowhere.
      if (body.action === "accept") for (const id of [senderId, account.id]) feed.record(id, "connected");
      return {};
    },
    "DELETE /v1/social/connections/:id": ({ account, params }) => {
      connections.remove(account.id, params.id);
      return {};
    },

    "GET /v1/social/feed": ({ account, query: { limit, before } }) => ({
      items: feed.list(account.id, limit, before ? Date.parse(before) : undefined),
    }),

    "GET /v1/social/groups": ({ account }) => ({ groups: groups.list(account.id) }),
    "POST /v1/social/groups": ({ account, body }) => ({ group: groups.add(account.id, body) }),
    "GET /v1/social/groups/:groupId": ({ account, params }) => {
      // The group returned by `admit` has no members in it; they are read separately and added to
      // the reply.
      const group = groups.admit(account.id, params.groupId, "member");
      return { group: { ...group, members: groups.listMembers(group) } };
    },
    "DELETE /v1/social/groups/:groupId": async ({ account, params }) => {
      // The announcement waits until the group is gone. By then `isMember` is false for everybody,
      // so the streams' check fails for the former members.
      await groups.remove(groups.admit(account.id, params.groupId, "owner"));
      announceMembers(params.groupId);
      return {};
    },
    "POST /v1/social/groups/:groupId/members": ({ account, params, body }) => {
      const group = groups.admit(account.id, params.groupId, "owner");
      const { id, handle } = directory.require(body.userId);
      // Counted for each pair of owner and person, over 24 * 60 = 1,440 minutes. Adding one person
      // often doesn't use up what is left for another. The count comes before `addMember`, so an
      // attempt to add somebody who is a member already counts too.
      if (limits.count(`groups of ${account.id} for ${id}`, ADDED_A_DAY, 24 * 60) !== undefined)
        throw refuse(429, "added_often", `You have added @${handle} to enough groups today.`);
      // Throws when the person is a member already, so neither the announcement nor the feed event
      // below is sent twice.
      groups.addMember(group, id);
      announceMembers(group.id);
      // Whoever is added was not asked, so it is no deed of theirs.
      feed.record(account.id, "added_member", { groupId: group.id, title: group.name });
      return {};
    },
    "DELETE /v1/social/groups/:groupId/members/:userId": ({ account, params: { groupId, userId } }) => {
      // Leaving needs membership, removing somebody else needs ownership. If b removes b, the role
      // is "member"; if b removes c, it is "owner", and b gets 403 unless the group is theirs. An
      // owner who tries to leave passes here and is refused by `removeMember`.
      groups.removeMember(
        groups.admit(account.id, groupId, userId === account.id ? "member" : "owner"),
        userId,
      );
      // Has to follow the removal, so that a check of `isMember` made on this event already sees
      // the person gone.
      announceMembers(groupId);
      return {};
    },
    "GET /v1/social/groups/:groupId/threads": ({ account, params }) => ({
      threads: groups.listThreads(groups.admit(account.id, params.groupId, "member"), account.id),
    }),
    "GET /v1/social/groups/:groupId/stream": ({ account, session, params }) => {
      const { id } = groups.admit(account.id, params.groupId, "member");
      return events.streamTopic(groupTopic(id), {
        // Looks the membership up afresh on each call, where the group admitted above would only
        // show how things stood when the stream was opened.
        isAllowed: () => sessions.isOpen(session.id) && groups.isMember(account.id, id),
      });
    },
    "POST /v1/social/groups/:groupId/threads": ({ account, params, body }) => {
      const group = groups.admit(account.id, params.groupId, "member");
      // Between the two on purpose: a stranger is turned away before anything is taken, and a
      // refusal here leaves no thread stored.
      sharedTexts.take(account.id, body.content.length);
      const thread = groups.addThread(group, account.id, body);
      feed.record(account.id, "created_thread", { groupId: group.id, title: thread.title });
      // Carries the id alone; pages get the text from the threads route, which checks membership.
      events.publish(groupTopic(group.id), { thread_id: thread.id });
      return { thread };
    },
    "DELETE /v1/social/groups/:groupId/threads/:threadId": ({ account, params }) => {
      const group = groups.admit(account.id, params.groupId, "member");
      const { authorId, title } = groups.removeThread(group, account.id, params.threadId);
      // The event belongs to the author, who needn't be the one deleting, as the group's owner may
      // do so too. The feed keeps no thread id, so the title serves to find it.
      feed.forget(authorId, "created_thread", { groupId: group.id, title });
      // The same shape as for a new thread, so a page can't tell from the event whether the thread
      // came or went.
      events.publish(groupTopic(group.id), { thread_id: params.threadId });
      return {};
    },
    "GET /v1/social/shared/group/:groupId": ({ account, params }) => {
      // Called only for its check; the group it returns isn't needed.
      groups.admit(account.id, params.groupId, "member");
      return { shares: [] };
    },
  };
});
