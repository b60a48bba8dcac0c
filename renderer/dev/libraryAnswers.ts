/** The made-up user's library and its marketplace. */
import type { Answers } from "./fakeBridge.ts";

/**
 * Keeps a small library in memory and offers a fixed marketplace to fill it from. Creating,
 * updating and installing all end in the same store function, and removing and revoking in the
 * same drop function, so the rules for identity and order lie in one place. Slug and version
 * together identify an artifact. Lists carry only the descriptions; the content comes with a
 * single artifact.
 */
type Detail = Awaited<ReturnType<NonNullable<Answers["artifacts.get"]>>>;
type Artifact = Detail["artifact"];

/**
 * Anything in more replaces the ordinary value, tags included, because it is spread last. Without
 * it an artifact is published, at version 1.0.0 and owned by the user.
 */
const artifact = (
  slug: string,
  kind: Artifact["kind"],
  name: string,
  more: Partial<Artifact> = {},
): Artifact => ({
  ...{ slug, kind, name, version: "1.0.0", source: "user", status: "published", owned: true, builtin: false },
  description: "When a drawing has to convince somebody who has ten minutes.",
  tags: ["drawings", "review"],
  ...more,
});

const LETTER = `You write for an architect's office. Say what is asked for in the first sentence, give the one figure that matters, and end with a date.

Never soften a deadline.`;

/**
 * kind is the filter asked for and own is the item's kind; "all" accepts every kind. Only the text
 * passed in is searched, which for both the library and the marketplace is the name, not the
 * description or the tags.
 */
const found = (text: string, kind: string, query: string, own: string) =>
  (kind === "all" || kind === own) && text.toLowerCase().includes(query.toLowerCase());

export function libraryAnswers(): Answers {
  let library: Detail[] = [
    { artifact: artifact("letter-to-an-office", "prompt", "Letter to an office"), content: LETTER },
    {
      artifact: artifact("heritage-reader", "persona", "Heritage reader", {
        version: "1.2.0",
        status: "draft",
      }),
      content: "You read listings and say what they do not forbid.",
    },
    {
      artifact: artifact("plain-language", "guideline", "Plain language", {
        ...{ owned: false, builtin: true, source: "corvane", tags: [] },
      }),
      content: "Short sentences. One idea each.",
    },
  ];
  // Takes the identity first and returns a test for one entry, which find can use directly. Two
  // versions of one slug count as different artifacts.
  const sameAs =
    ({ slug, version }: { slug: string; version: string }) =>
    ({ artifact: one }: Detail) =>
      one.slug === slug && one.version === version;
  const store: NonNullable<Answers["artifacts.create"]> = ({ content, ...fields }) => {
    // The three fixed fields follow the spread, so whatever the caller sends, a saved artifact is
    // the user's own and not built in.
    const saved = { artifact: { ...fields, source: "user", owned: true, builtin: false }, content };
    // An entry with the same slug and version is dropped before the new one goes to the front.
    // Saving heritage-reader as 1.2.0 replaces the draft, while 1.3.0 would stand beside it.
    library = [saved, ...library.filter((one) => !sameAs(fields)(one))];
    return { artifact: saved.artifact, synced: true };
  };
  const drop = (identity: { slug: string; version: string }) => {
    // Removing something that is not there changes nothing and raises no error.
    library = library.filter((one) => !sameAs(identity)(one));
  };

  return {
    "artifacts.list": ({ kind, query }) => {
      const artifacts = library
        .map((one) => one.artifact)
        .filter((one) => found(one.name, kind, query, one.kind));
      // There are no pages here, so total is simply the number of matches.
      return { artifacts, total: artifacts.length };
    },
    "artifacts.get": (identity) => {
      const detail = library.find(sameAs(identity));
      if (!detail) throw new Error("That artifact is no longer here.");
      return detail;
    },
    "artifacts.create": store,
    "artifacts.update": store,
    "artifacts.remove": (identity) => {
      drop(identity);
      return { deleted: true, synced: true };
    },
    "artifacts.revoke": (identity) => {
      drop(identity);
      return { revoked: true, synced: true };
    },
    "artifacts.browseMarketplace": ({ kind, query, page }) => ({
      page,
      items: [
        {
          ...{ slug: "site-diary", version: "2.1.0", kind: "playbook" as const, name: "Site diary" },
          description: "Turns a day's notes and pictures into a diary that stands up in court.",
          tags: ["site", "notes", "law", "weather", "photos", "daily"],
          ...{ source: "community", verified: true, installable: true, rating: 4.26, installs: 1840 },
        },
        {
          ...{ slug: "quotation-check", version: "1.0.0", kind: "prompt" as const, name: "Quotation check" },
          description: "",
          tags: ["money"],
          ...{ source: "community", verified: false, installable: false, rating: 0, installs: 12 },
        },
      ].filter((one) => found(one.name, kind, query, one.kind)),
    }),
    "artifacts.install": ({ slug, version }) => {
      // Installing saves an ordinary artifact, so doing it twice leaves one entry. The name and
      // kind are fixed to those of site-diary, the one marketplace item marked installable. store
      // does its work before it returns, so the library is up to date when the answer leaves.
      store({
        ...{ slug, version, kind: "playbook", name: "Site diary", description: "", tags: [] },
        ...{ content: "Ask for the weather first.", status: "published" },
      });
      return { installed: true, slug, version, kind: "playbook" };
    },
  };
}
