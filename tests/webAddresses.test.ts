/** Notices, mails, the window and the help lead to pages of the web app. Here their addresses are held against its pages. */
import { readdirSync, readFileSync } from "node:fs";
import { matchPath } from "react-router";
import { expect, test } from "vitest";
import {
  ADVANCED_TABS,
  LIBRARY_MEMORY_SECTIONS,
  LIBRARY_TABS,
  SETTINGS_GROUP_SECTIONS,
  USAGE_TABS,
} from "#src/lib/navigation/homes.ts";
import { routePlan } from "#src/lib/navigation/routePlan.ts";

const FOLDERS = ["common", "core", "daemon", "node", "renderer", "service"];
const ROOT = new URL("../", import.meta.url);
/** Stands for what is filled in when the address is made. */
const ANY = "any";
/**
 * Takes an address only when it fills the whole space between double quotes, backticks or round
 * brackets, so Markdown links count as well as strings.
 */
const ADDRESS = /["`(](\/app\/[^"`()\s]*)["`)]/g;

/**
 * Maps a page's path to the sections or tabs that an address may name there.
 */
const SECTIONS: Readonly<Record<string, readonly { id: string }[]>> = {
  ...Object.fromEntries(
    Object.entries(SETTINGS_GROUP_SECTIONS).map(([group, sections]) => [`/app/settings/${group}`, sections]),
  ),
  "/app/usage": USAGE_TABS,
  "/app/advanced": ADVANCED_TABS,
  "/app/library": [...LIBRARY_TABS, ...LIBRARY_MEMORY_SECTIONS],
};

/**
 * Patterns that end in a star are left out, since they would match addresses that have no page of
 * their own.
 */
const PATTERNS = [...routePlan.map(({ path }) => path), ...Object.keys(SECTIONS)].filter(
  (path) => !path.endsWith("*"),
);

/**
 * The section is read from "section", else from "tab"; without either, or with a filled-in one,
 * only the path is checked. A section named on a path that has no list in SECTIONS is refused.
 */
function isThere(address: string): boolean {
  const { pathname, searchParams } = new URL(address, "http://localhost");
  const section = searchParams.get("section") ?? searchParams.get("tab") ?? ANY;
  const hasSection = section === ANY || SECTIONS[pathname]?.some(({ id }) => id === section);
  return Boolean(hasSection) && PATTERNS.some((pattern) => matchPath(pattern, pathname));
}

test("whatever leads to the web app leads to a page, and to a section, that it has", () => {
  const files = FOLDERS.flatMap((folder) =>
    readdirSync(new URL(folder, ROOT), { recursive: true, encoding: "utf8" }).map(
      (file) => `${folder}/${file}`,
    ),
  ).filter((file) => /(?<!\.test)\.(?:tsx?|md)$/.test(file));
  // What is filled in becomes one plain word: `/app/settings/${group}?section=${id}` is checked as
  // "/app/settings/any?section=any", where the word passes as a section and can stand for a
  // route's parameter.
  const named = files.flatMap((file) =>
    Array.from(readFileSync(new URL(file, ROOT), "utf8").matchAll(ADDRESS), ([, address = ""]) => ({
      file,
      address: address.replace(/\$\{[^}]*\}/g, ANY),
    })),
  );
  // Compared with an empty list, so that a failure shows each file beside its address.
  expect(named.filter(({ address }) => !isThere(address))).toEqual([]);
});
