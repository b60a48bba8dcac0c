/**
 * Projects: standing instructions and preferences for everything asked while one is active. What a signed-in user
 * makes belongs to the account and is the same in the web app; what was made without one, or with "Local only",
 * stays on this computer.
 */

import { refuseCommand } from "#node/commands.ts";
import { createAccountProjects } from "./accountProjects.ts";
import { createOwnProjects, type Project, type ProjectFields } from "./ownProjects.ts";
import type { Privacy } from "./privacy.ts";

type Options = Parameters<typeof createOwnProjects>[0] &
  Parameters<typeof createAccountProjects>[0] & { privacy: Pick<Privacy, "isLocalOnly"> };

export type Projects = ReturnType<typeof createProjects>;

export function createProjects(options: Options) {
  const own = createOwnProjects(options);
  const account = createAccountProjects(options);
  const isSignedIn = async () => (await options.session.status()).authenticated;
  let stale = false;

  /** One of this computer that was made active here is not put aside by what happens in the web app. */
  function all(): Project[] {
    const here = own.list();
    const oneIsActive = here.some(({ active }) => active);
    const there = account
      .copy()
      .projects.map((project) => ({ ...project, active: project.active && !oneIsActive }));
    return [...there, ...here];
  }

  const find = (id: string): Project | undefined => all().find((known) => known.id === id);
  function get(id: string): Project {
    const project = find(id);
    if (!project) throw refuseCommand("PROJECT_UNKNOWN", "That project no longer exists.");
    return project;
  }
  const homeOf = (id: string) => (get(id).synced ? account : own);

  /** The list counts as the service's only when everything in it is. */
  function freshness() {
    const { cachedAt } = account.copy();
    const isAllShared =
      cachedAt !== undefined && !stale && !options.privacy.isLocalOnly() && own.list().length === 0;
    const source: "cloud" | "cache" = isAllShared ? "cloud" : "cache";
    return { source, stale, ...(cachedAt && { cachedAt }) };
  }

  return {
    find,
    get,
    isOwn: (id: string): boolean => own.list().some((project) => project.id === id),
    freshness,
    active: (): Project | undefined => all().find(({ active }) => active),
    async list(): Promise<Project[]> {
      const signedIn = await isSignedIn();
      // Without a credential store a session ends with the daemon, and nobody hears of that.
      if (!signedIn) account.forget();
      // With "Local only" the copy is all there is, and the projects of this computer can still be changed.
      stale = signedIn && !options.privacy.isLocalOnly() && !(await account.refresh());
      return all();
    },
    async create(fields: ProjectFields) {
      const synced = (await isSignedIn()) && !options.privacy.isLocalOnly();
      return { id: await (synced ? account : own).create(fields), synced };
    },
    async update(id: string, changes: Partial<ProjectFields>) {
      const home = homeOf(id);
      await home.update(id, changes);
      return { synced: home === account };
    },
    async activate(id: string) {
      const home = homeOf(id);
      const synced = home === account && !options.privacy.isLocalOnly();
      if (home === account && !synced) account.activateHere(id);
      else await home.activate(id);
      if (home === account) own.deactivate();
      return { synced };
    },
    async deactivate() {
      const isActiveThere = account.copy().projects.some(({ active }) => active);
      const synced = isActiveThere && !options.privacy.isLocalOnly();
      if (synced) await account.deactivate();
      else if (isActiveThere) account.activateHere();
      own.deactivate();
      return { synced };
    },
    async remove(id: string) {
      const home = homeOf(id);
      await home.remove(id);
      return { synced: home === account };
    },
  };
}
