/** Addresses that only lead on to another one. */
import { useEffect, useState } from "react";
import { Navigate, useParams } from "react-router";
import { PageSkeleton } from "../components/PageSkeleton.tsx";
import { fetchCode } from "../lib/lazyPage.ts";
import { MEMORY_HOME } from "../lib/navigation/sections.ts";
import { useSimpleHome } from "../lib/preferences/simpleHome.ts";
import { useSession } from "./bootSession.tsx";

export function RootRedirect() {
  const { isLoggedIn, meanwhile } = useSession();
  return meanwhile ?? <Navigate to={isLoggedIn ? "/app" : "/login"} replace />;
}

export function AppHomeRedirect() {
  return <Navigate to={useSimpleHome() ? "/app/chat" : MEMORY_HOME} replace />;
}

export function MemoryLibraryIdRedirect() {
  const { id = "" } = useParams();
  return <Navigate to={`/app/memory/library/${encodeURIComponent(id)}`} replace />;
}

/**
 * The desktop's work screen opens the board of the project that is being worked in. The desktop has chosen it, so
 * the service is asked, and not what this browser remembers.
 */
export function WorkHomeRedirect() {
  const [target, setTarget] = useState<string>();
  useEffect(() => {
    void fetchCode(() => import("../lib/stores/projects.ts"))
      .then(({ listProjects }) => listProjects())
      .catch(() => [])
      .then((projects) => {
        const active = projects.find(({ is_active }) => is_active);
        setTarget(active ? `/app/projects/${encodeURIComponent(active.id)}/work` : "/app/projects");
      });
  }, []);
  return target ? <Navigate to={target} replace /> : <PageSkeleton />;
}
