/** Addresses that only lead on to another one. */
import { useEffect } from "react";
import { Navigate, useParams } from "react-router";
import { MEMORY_HOME } from "../lib/navigation/sections.ts";
import { useSimpleHome } from "../lib/preferences/simpleHome.ts";
import { authStore } from "../lib/stores/auth.ts";
import { projectsStore } from "../lib/stores/projects.ts";

export function RootRedirect() {
  const { bootChecked, isLoggedIn } = authStore();
  return bootChecked ? <Navigate to={isLoggedIn ? "/app" : "/login"} replace /> : null;
}

export function AppHomeRedirect() {
  return <Navigate to={useSimpleHome() ? "/app/chat" : MEMORY_HOME} replace />;
}

export function MemoryLibraryIdRedirect() {
  const { id = "" } = useParams();
  return <Navigate to={`/app/memory/library/${encodeURIComponent(id)}`} replace />;
}

/** The desktop's work screen opens the board of the project that is being worked in. */
export function WorkHomeRedirect() {
  const { activeProject, status, load } = projectsStore();
  useEffect(() => {
    if (!projectsStore.getState().activeProject) void load();
  }, [load]);
  if (activeProject) {
    return <Navigate to={`/app/projects/${encodeURIComponent(activeProject.id)}/work`} replace />;
  }
  return status === "error" ? <Navigate to="/app/projects" replace /> : null;
}
