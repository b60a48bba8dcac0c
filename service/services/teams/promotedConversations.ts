/** The conversations that a team's members have promoted to it: turns in the team's projects and rooms draw on them. */
import { RIGHT_OF_ROLE, ROLES } from "#node/people/members.ts";
import type { ServiceContext } from "../../context.ts";
import { createConversations } from "../conversations/conversations.ts";
import { createTopicPolicies } from "../memories/topicPolicies.ts";
import { createAccountPeople } from "../people.ts";
import { createProjects } from "../projects.ts";
import { createNamedElsewhere } from "../recall/namedElsewhere.ts";
import { createRecall, type Recalled } from "../recall/recall.ts";

interface TeamQuestion {
  readonly accountId: string;
  readonly teamId: string;
  readonly question: string;
  /** Whether the asker's own promoted conversations count, too. Where memory is read, they are found anyway. */
  readonly withOwn: boolean;
  readonly excludedIds?: readonly string[] | undefined;
}

const MAX_MEMBERS = 20;
const CHARACTERS = 2_400;
const MAX_PASSAGES = 3;
/** Nobody sees whose words an answer draws on, so those of an external, who may only read, must not be among them. */
const WRITERS = ROLES.filter((role) => RIGHT_OF_ROLE[role] !== "read")
  .map((role) => `'${role}'`)
  .join(", ");

export function createPromotedConversations({ db, use }: ServiceContext) {
  const [recall, hideNamed] = [use(createRecall), use(createNamedElsewhere)];
  const policies = use(createTopicPolicies);
  use(createConversations);
  use(createAccountPeople);
  use(createProjects);
  /**
   * Out of a project of one's own too, where every chat of the web app begins. Not out of another team's, nor out of one
   * that is gone: it may have been a team's.
   */
  const PROMOTED = `encrypted = 0 AND scope <> 'private' AND promoted_at >= joined_at
    AND member.role IN (${WRITERS}) AND (conversations.project_id IS NULL OR EXISTS (
    SELECT 1 FROM projects WHERE projects.id = conversations.project_id
      AND (projects.team_id IS NULL OR projects.team_id = member.space_id)))`;
  const selectAuthors = db
    .prepare<[object], string>(
      `SELECT account_id FROM space_members AS member WHERE space_id = $teamId AND ($withOwn OR account_id <> $accountId)
         AND EXISTS (SELECT 1 FROM conversations WHERE account_id = member.account_id AND ${PROMOTED})
       LIMIT ${MAX_MEMBERS}`,
    )
    .pluck();
  const selectOfMember = (condition: string) =>
    db
      .prepare<[string, string], string>(
        `SELECT id FROM conversations JOIN space_members AS member ON member.account_id = conversations.account_id
         WHERE space_id = ? AND member.account_id = ? AND ${condition}`,
      )
      .pluck();
  const [selectPromoted, selectKept] = [selectOfMember(PROMOTED), selectOfMember(`NOT (${PROMOTED})`)];

  return {
    async find({ accountId, teamId, question, withOwn, excludedIds = [] }: TeamQuestion) {
      const found: (Recalled & { readonly isOwn: boolean })[] = [];
      for (const author of selectAuthors.all({ accountId, teamId, withOwn: Number(withOwn) })) {
        const chosen = await recall.choose({
          ...{ accountId: author, question, characters: CHARACTERS },
          kinds: ["conversation"],
          fromAllProjects: true,
          except: [...selectKept.all(teamId, author), ...excludedIds],
        });
        // What its author or the asker never wants to be remembered stays out.
        const isNever = [author, accountId].map((id) => policies.createNeverTest(id));
        const tellable = chosen.filter(
          ({ title, text }) => !isNever.some((test) => test(`${title}\n${text}`)),
        );
        const readable = await hideNamed(author, tellable);
        // Asked last: meanwhile its author may have taken one back, begun another, or left the team.
        const promoted = new Set(selectPromoted.all(teamId, author));
        const isOwn = author === accountId;
        found.push(...readable.filter(({ id }) => promoted.has(id)).map((text) => ({ ...text, isOwn })));
      }
      return found.sort((a, b) => b.score - a.score).slice(0, MAX_PASSAGES);
    },
  };
}
