/** The routes of the window, which live in its location hash, and the work links that may stand there too. */
import { useEffect, useState } from "react";

const SETTINGS_ROUTES = ["vaults", "usage", "connections", "integrations", "privacy"] as const;
export const HASH_ROUTES = [
  "chat",
  "history",
  "memory",
  "library",
  "routines",
  "files",
  "people",
  "projects",
  "work",
  ...SETTINGS_ROUTES,
] as const;

export type HashRoute = (typeof HASH_ROUTES)[number];
export type SettingsRoute = (typeof SETTINGS_ROUTES)[number];

const isOneOf = <T extends string>(list: readonly T[], value: string): value is T =>
  (list as readonly string[]).includes(value);

export const isSettingsRoute = (route: string): route is SettingsRoute => isOneOf(SETTINGS_ROUTES, route);

const ID = "(?!\\.{1,2}(?:/|$))[A-Za-z0-9_.:-]{1,128}";
const WORK_LINK = new RegExp(`^projects/(${ID})/work(?:/(${ID})(?:/runs/${ID})?)?$`);

const withoutPrefix = (hash: string) => hash.replace(/^#/, "").replace(/^\//, "");

/** The web app's page that a work link names; a run's id is checked, but has no page of its own. */
export function parseWorkHash(hash: string | null | undefined): { spaPath: string } | undefined {
  const link = withoutPrefix(String(hash ?? ""));
  if (link === "work") return { spaPath: "/app/work" };
  const [matched, project, task] = WORK_LINK.exec(link) ?? [];
  if (!matched) return undefined;
  return { spaPath: `/app/projects/${project}/work${task ? `/${task}` : ""}` };
}

/** The project that a work link names, if it names one. */
export const readWorkProjectId = (hash: string): string | undefined =>
  WORK_LINK.exec(withoutPrefix(hash))?.[1];

export function openProjectWork(projectId: string): void {
  window.location.hash = `/projects/${projectId}/work`;
}

export function workFrameSrc(hash: string | null | undefined): string | undefined {
  const link = parseWorkHash(hash);
  return link && `./vendor-spa/desktop.html?path=${encodeURIComponent(link.spaPath)}`;
}

/** The window's own screen for a page of the web app. */
export function routeForPage(path: string): HashRoute | undefined {
  const [, app, page = ""] = path.split(/[?#]/)[0]?.split("/") ?? [];
  return app === "app" && isOneOf(HASH_ROUTES, page) && page !== "work" ? page : undefined;
}

export function readRoute(hash: string): HashRoute {
  const rest = withoutPrefix(hash);
  if (parseWorkHash(rest)) return "work";
  return isOneOf(HASH_ROUTES, rest) ? rest : "memory";
}

/** What `onRoute` changes is drawn together with the new route. A listener of its own would have the window draw twice. */
export function useHashRoute(onRoute: (route: HashRoute) => void): {
  route: HashRoute;
  navigate(route: HashRoute): void;
} {
  const [route, setRoute] = useState(() => readRoute(window.location.hash));
  useEffect(() => {
    const follow = () => {
      const next = readRoute(window.location.hash);
      setRoute(next);
      onRoute(next);
    };
    follow();
    window.addEventListener("hashchange", follow);
    return () => window.removeEventListener("hashchange", follow);
  }, [onRoute]);
  return { route, navigate };
}

function navigate(route: HashRoute): void {
  window.location.hash = `/${route}`;
}
