/*
 * Runs the artifact library provider against a test client with prepared replies. Lists and
 * marketplace pages are expected to lose entries that can't be read and to have their figures and
 * texts brought into bounds. Documents are treated more strictly, since their content has to
 * arrive exactly as written or be refused. Several cases also look at what was sent, to show that
 * bad identities stop before the daemon and that limits are corrected on the way out.
 */
import { expect, test } from "vitest";
import { createArtifactLibraryProvider } from "./artifactLibrary.ts";
import { createTestClient } from "./testing/testClient.ts";

/**
 * The padded name and the tags that are no list are there on purpose, to be cleaned up by the
 * provider.
 */
const artifact = { slug: "geese", version: "1.2.3", kind: "prompt", name: " Geese ", tags: "none" };
const mutation = { ...artifact, description: "", tags: [], content: "x", status: "draft" } as never;

test("a list keeps what can be read and bounds it", async () => {
  // The numbers run from tag0 to tag22 and then start again with tag0 and tag1. After the empty
  // entry is skipped, the first 20 are kept, so tag19 is the last, without the padding.
  const many = Array.from({ length: 25 }, (_, at) => ` tag${at % 23} `);
  const { client, sent } = createTestClient({
    LIST_ARTIFACTS: {
      total: "12.9",
      artifacts: [
        { ...artifact, slug: "Geese" },
        { ...artifact, tags: ["", ...many, 7], updatedAt: "yesterday", owned: 1, status: "gone" },
        null,
        { ...artifact, updatedAt: "2026-01-02", source: "x".repeat(50) },
      ],
    },
  });
  const library = createArtifactLibraryProvider(client);
  const { artifacts, total } = await library.list({ kind: "all", query: " a ", limit: 7.9 });
  // Comes from the reply, cut to a whole number, and is not the count of entries that survived.
  expect(total).toBe(12);
  // The slug with a capital and the null are dropped; the other two remain.
  expect(artifacts).toHaveLength(2);
  // The unreadable date is left out, the unknown status becomes published, and owned is false
  // because 1 is not true.
  expect(artifacts[0]).toEqual({
    ...artifact,
    name: "Geese",
    description: "",
    tags: Array.from({ length: 20 }, (_, at) => `tag${at}`),
    source: "user",
    status: "published",
    owned: false,
    builtin: false,
  });
  expect(artifacts[1]).toMatchObject({ updatedAt: "2026-01-02", source: "x".repeat(40), tags: [] });
  for (const limit of [0, 500]) await library.list({ kind: "all", query: "", limit });
  // A limit of 7.9 is cut to 7, 0 is raised to 1 and 500 is lowered to 200.
  expect(sent.map(([, args]) => args.limit)).toEqual([7, 1, 200]);
});

test.each([
  [{ slug: "-a", version: "1.0.0" }, "Artifact slug is invalid."],
  [{ slug: "a--b", version: "1.0.0" }, "Artifact slug is invalid."],
  [{ slug: "a_b", version: "1.0.0" }, "Artifact slug is invalid."],
  [{ slug: "a", version: "1.2" }, "Artifact version is invalid."],
  [{ slug: "a", version: "v1.2.3" }, "Artifact version is invalid."],
  [{ slug: "a", version: "1.2.3+build" }, "Artifact version is invalid."],
])("refuses %j before anything is sent", async (identity, message) => {
  const { client, sent } = createTestClient();
  await expect(createArtifactLibraryProvider(client).get(identity)).rejects.toMatchObject({
    code: "VALIDATION_ERROR",
    message,
    details: [],
  });
  // The identity is checked first, so none of these reaches the daemon.
  expect(sent).toEqual([]);
});

test("a document passes unchanged or not at all", async () => {
  // The leading spaces and the final line break would be lost to any trimming, which for indented
  // text would change its meaning.
  const content = "  - indented\n";
  const { client, sent } = createTestClient({
    GET_ARTIFACT: [{ artifact, content }, { artifact, content: "x".repeat(100_001) }, {}],
    CREATE_ARTIFACT: {},
    UPDATE_ARTIFACT: {},
  });
  const library = createArtifactLibraryProvider(client);
  // Colons and hyphens inside a slug are allowed, and so is a pre-release suffix on the version.
  const identity = { slug: "a:b-c", version: "1.2.3-beta.1" };
  expect((await library.get(identity)).content).toBe(content);
  await expect(library.get(identity)).rejects.toThrow("too long");
  await expect(library.get(identity)).rejects.toThrow("Artifact response was invalid.");

  const save = (text: string) => library.create({ ...(mutation as object), content: text } as never);
  // An empty reply to a create is accepted and read as no artifact and not synced. The same reply
  // to an update is refused at the end of this test.
  expect(await save(content)).toEqual({ artifact: null, synced: false });
  // The name is trimmed on its way out while the content is not.
  expect(sent.at(-1)?.[1]).toMatchObject({ content, name: "Geese" });
  await expect(save("x".repeat(100_001))).rejects.toThrow("too long");
  // Content made of white space counts as missing, even though white space around real text is
  // kept.
  await expect(save(" \n ")).rejects.toThrow("Required artifact text is missing.");
  await expect(library.update(mutation)).rejects.toThrow("Artifact response was invalid.");
});

test("marketplace figures are clamped, and an install names what it installed", async () => {
  const { client } = createTestClient({
    LIST_MARKETPLACE: {
      page: 0,
      items: [
        { ...artifact, rating: 7, installs: 2.9, verified: "yes" },
        { ...artifact, rating: "4.5" },
        { ...artifact, rating: "good" },
      ],
    },
    INSTALL_MARKETPLACE_ARTIFACT: [{ installed: false }, { ...artifact, installed: true }],
  });
  const library = createArtifactLibraryProvider(client);
  const { items, page } = await library.browseMarketplace({ kind: "pack", query: "", page: 3 });
  // Page 0 is raised to 1 in spite of the requested 3. A rating of 7 is lowered to 5, the text
  // "4.5" is read as a number, and "good" becomes 0.
  expect([page, ...items.map(({ rating }) => rating)]).toEqual([1, 5, 4.5, 0]);
  // Installs are cut down from 2.9 to 2, and verified needs a real true, so "yes" does not count.
  expect(items[0]).toMatchObject({ installs: 2, verified: false, source: "community" });
  const identity = { slug: "geese", version: "1.2.3" };
  // The identity sent was valid. It is the reply that names no slug, and it is refused for that.
  await expect(library.install(identity)).rejects.toThrow("Artifact slug is invalid.");
  // The rest of the reply, such as its name and tags, is not passed on.
  expect(await library.install(identity)).toEqual({ ...identity, kind: "prompt", installed: true });
});
