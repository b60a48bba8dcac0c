/** Request forms, through which strangers add tasks. Of a form's token only the hash is kept. */
import { randomBytes, randomUUID } from "node:crypto";
import type { IntakeField, IntakeForm, IssuedLink, NewForm } from "#common/api/work/setup.ts";
import { MAX_ANSWER_LENGTHS } from "#common/work.ts";
import { isoDate } from "#node/commands.ts";
import type { ServiceContext } from "../../../context.ts";
import { notFound } from "../../../errors.ts";
import { hashToken } from "../../../services/auth/tokens.ts";
import { createRateLimits } from "../../../services/rateLimits.ts";
import { createProjectRecords } from "../projectRecords.ts";
import { createWorkItems } from "../tasks/items.ts";
import { requireNoProblems } from "./problems.ts";

/** From one stranger. Others can send theirs meanwhile. */
const REQUESTS_PER_MINUTE = 10;
/**
 * For one form, from all strangers together.
 */
const REQUESTS_PER_DAY = 500;
/** In all forms of a project: one stranger leaves the others room in a day. */
const REQUESTS_OF_ONE = 100;

type StoredForm = IntakeForm & { readonly tokenHash: string };

const present = ({ tokenHash: _, ...form }: StoredForm): IntakeForm => form;

/**
 * Gives a sentence for each problem and `false` for each check that passed, as `requireNoProblems`
 * expects. The summary has to come first because `submit` takes the task's title from the key
 * "title" and skips the first field when it lists the other answers.
 */
function checkFields(fields: readonly IntakeField[]) {
  const [first] = fields;
  return [
    !(first?.key === "title" && first.type === "text" && first.required) &&
      "The first question must be the required summary.",
    new Set(fields.map(({ key }) => key)).size < fields.length && "Two questions have the same key.",
    ...fields.map(
      ({ type, label, options }) =>
        type === "select" && !options?.length && `"${label}" needs at least one choice.`,
    ),
  ];
}

function checkAnswer({ type, label, required, options }: IntakeField, answer: unknown): string | false {
  if (typeof answer !== "string") return `The answer to "${label}" must be a text.`;
  // A blank answer ends the checks here: an optional question gives `false`, even a choice whose
  // options don't include a blank.
  if (answer.trim() === "") return required && `"${label}" is required.`;
  if (type === "select") return !options?.includes(answer) && `Choose one of the answers to "${label}".`;
  return (
    answer.length > MAX_ANSWER_LENGTHS[type] &&
    `"${label}" is longer than ${MAX_ANSWER_LENGTHS[type]} characters.`
  );
}

/** Null for anything but a real day written as YYYY-MM-DD. */
export function readDay(text: string): string | null {
  const time = /^\d{4}-\d\d-\d\d$/.test(text) ? Date.parse(text) : Number.NaN;
  // A day such as 30 February may be parsed as one in March. The result then no longer begins with
  // the text, and null is returned.
  return !Number.isNaN(time) && isoDate(time).startsWith(text) ? isoDate(time) : null;
}

export function createIntakeForms({ now, config, use }: ServiceContext) {
  const [items, limits] = [use(createWorkItems), use(createRateLimits)];
  const forms = use(createProjectRecords)<StoredForm>("request forms", 100);

  /** A new link also turns the form on again. */
  function issueLink(projectId: string, form: IntakeForm): IssuedLink {
    // The token leaves the service only in this result. Storing the new hash replaces the old one,
    // so an earlier link stops working at once.
    const token = randomBytes(32).toString("hex");
    const stored = forms.put(projectId, { ...form, revoked_at: null, tokenHash: hashToken(token) });
    return { form: present(stored), token, link: `${config.webOrigin}/intake/${form.id}?token=${token}` };
  }

  /** A wrong token, an unknown form and a form that is turned off look alike. */
  function admitStranger(formId: string, token = "") {
    const found = forms.find(formId);
    // For an unknown form the left side is undefined, which equals no hash, so `found` is certain
    // to be set after this line. A missing token is hashed as an empty text and takes the same
    // path.
    if (found?.record.tokenHash !== hashToken(token) || found.record.revoked_at) throw notFound();
    return found;
  }

  return {
    list: (projectId: string) => forms.list(projectId).map(present),
    add(projectId: string, form: NewForm): IssuedLink {
      requireNoProblems(checkFields(form.fields));
      return issueLink(projectId, { ...form, id: randomUUID() });
    },
    rotate(accountId: string, id: string): IssuedLink {
      const { projectId, record } = forms.admit(accountId, id, "write");
      return issueLink(projectId, record);
    },
    revoke(accountId: string, id: string): void {
      const { projectId, record } = forms.admit(accountId, id, "write");
      // Turning a form off twice keeps the first time. The record stays, so `rotate` can open the
      // form again with a new link.
      forms.put(projectId, { ...record, revoked_at: record.revoked_at ?? isoDate(now()) });
    },

    open: (formId: string, token: string | undefined) => present(admitStranger(formId, token).record),

    submit(
      formId: string,
      token: string | undefined,
      values: Record<string, unknown>,
      { stranger, key }: { stranger: string; key: string | undefined },
    ): void {
      const { projectId, record: form } = admitStranger(formId, token);
      // Whoever got no answer sends the same request again, and it is one task.
      const source = `form ${formId} ${key?.slice(0, 64) || randomUUID()}`;
      // Before the limits, so that a repeated request costs the sender nothing. Without a key the
      // source is random, and every request counts as new.
      if (items.hasSource(projectId, source)) return;
      // Both limits for one stranger are taken before the answers are checked, so that invalid
      // requests count against their sender.
      limits.take(`intake day ${projectId} by ${stranger}`, REQUESTS_OF_ONE, 24 * 60);
      limits.take(`intake ${formId} by ${stranger}`, REQUESTS_PER_MINUTE);
      // A map, because a question may have a key such as "constructor".
      const given = new Map(Object.entries(values));
      // A missing answer is treated as blank. Values for keys the form doesn't have are not
      // checked, and `answerTo` ignores them later.
      requireNoProblems(form.fields.map((field) => checkAnswer(field, given.get(field.key) ?? "")));
      // Taken only once the answers are valid, so that faulty requests don't use up the day's
      // share of the whole form.
      limits.take(`intake day ${formId}`, REQUESTS_PER_DAY, 24 * 60);
      // Gives an empty text for a question the form doesn't ask. A "due_date" that was sent along
      // uninvited therefore sets no date.
      const answerTo = (key: string) =>
        form.fields.some((field) => field.key === key) ? String(given.get(key) ?? "").trim() : "";
      // The first field is the summary, which becomes the title. Questions left blank don't appear
      // in the description.
      const answers = form.fields
        .slice(1)
        .flatMap(({ key, label }) => (answerTo(key) ? `${label}: ${answerTo(key)}` : []));
      items.requireRoom(projectId);
      items.add(projectId, {
        title: answerTo("title"),
        description: [`Sent through the form "${form.title}".`, ...answers].join("\n\n"),
        due_at: readDay(answerTo("due_date")),
        source,
      });
    },
  };
}
