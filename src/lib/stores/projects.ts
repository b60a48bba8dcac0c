/** The account's projects and the one that is being worked in. There is always one. */
import { create } from "zustand";
import type { projectsApi } from "#common/api/projects.ts";
import { clientFor } from "../api/clientFor.ts";
import { trackProductEvent } from "../consent/productEvents.ts";
import { isInDesktopWindow } from "../desktopWindow.ts";
import { keepAnswer, loadOrRecall } from "../history/keptAnswers.ts";
import { onSignOut } from "./auth.ts";

export interface Project {
  id: string;
  title: string;
  memory_scope_id?: string | undefined;
  /** Written in the window, by anybody who may write in it. Models follow it in each answer. */
  system_prompt?: string;
  team_id?: string | null;
  team_name?: string | undefined;
  is_active?: boolean | number;
  /** False for who only views it, as a member of its team. */
  may_write?: boolean;
  /** False for all but the administrators of its team. */
  may_delete?: boolean;
}

/** Tells projects of one name apart, and who reads the tasks there. */
export const readersOf = ({ team_name }: Project) => team_name && `Shared with ${team_name}`;

export interface ProjectsState {
  activeProject: Project | null;
  projects: Project[];
  status: "idle" | "loading" | "error";
  load(): Promise<void>;
  activate(id: string): Promise<void>;
  create(title: string): Promise<Project>;
  rename(id: string, title: string): Promise<void>;
  removeInstructions(project: Project): Promise<void>;
  remove(id: string): Promise<void>;
}

const ACTIVE_PROJECT_KEY = "dw_active_project_id";
const KEPT = "projects";
const FIRST_PROJECT_TITLE = "My Project";

const call = clientFor<typeof projectsApi>();
/** Chosen here, and not known to the account yet: it holds over the one that is active there. */
let untoldChoice: string | undefined;
async function activateOnService(id: string): Promise<void> {
  await call("POST /v1/projects/:id/activate", { params: { id } });
  if (untoldChoice === id) untoldChoice = undefined;
}
const remember = (id: string) => localStorage.setItem(ACTIVE_PROJECT_KEY, id);

/** A team's project is active by choice alone: what is remembered there, the team can read. */
const isOwn = ({ team_id }: Project) => !team_id;

async function createOnService(title: string): Promise<Project> {
  const reply = await call("POST /v1/projects", { body: { title } });
  // Services differ in whether the project stands in a field of its own.
  const { id, memory_scope_id } = reply.project ?? reply;
  return { id, memory_scope_id, title, is_active: 0 };
}

/** As the service has them. Unlike loading the store, this makes none and activates none. */
export async function listProjects(): Promise<Project[]> {
  const { projects = [] } = await loadOrRecall(KEPT, () => call("GET /v1/projects"));
  return projects.map((project: Project & { project_id?: string }) => ({
    ...project,
    id: project.id ?? project.project_id,
  }));
}

async function loadProjects(): Promise<Pick<ProjectsState, "projects" | "activeProject">> {
  const projects = await listProjects();
  // The window around the work pages has chosen, perhaps none. A look at tasks must not take it into a project.
  if (isInDesktopWindow())
    return { projects, activeProject: projects.find(({ is_active }) => is_active) ?? null };
  if (projects.every((project) => !isOwn(project) && !project.is_active)) {
    const first = { ...(await createOnService(FIRST_PROJECT_TITLE)), is_active: 1 };
    await activateOnService(first.id);
    remember(first.id);
    void keepAnswer(KEPT, { projects: [...projects, first] });
    return { projects: [...projects, first], activeProject: first };
  }
  const stored = localStorage.getItem(ACTIVE_PROJECT_KEY);
  const own = projects.filter(isOwn);
  // The account's active project comes first: the desktop works in it, and a visit here must not switch it.
  const chosen =
    projects.find((project) => project.id === untoldChoice) ??
    projects.find((project) => project.is_active) ??
    own.find((project) => project.id === stored) ??
    (own[0] as Project);
  if (!chosen.is_active) await activateOnService(chosen.id).catch(() => {});
  remember(chosen.id);
  return { projects, activeProject: chosen };
}

/**
 * The project that is chosen on one device is active on all. One that was deleted elsewhere would fail every question that
 * is asked in it.
 */
export async function followActiveProject(): Promise<void> {
  const before = projectsStore.getState().activeProject;
  if (!before) return;
  const { projects = [] } = await call("GET /v1/projects");
  const isGone = !projects.some(({ id }) => id === before.id);
  const active = projects.find(({ is_active }) => is_active);
  // The request had arrived, and its answer was lost.
  if (active?.id === untoldChoice) untoldChoice = undefined;
  // The window may have left all of them. This app needs one, and stays in a team's only while it is chosen.
  const isLeft = active ? active.id !== before.id : !isOwn(before);
  const { activeProject, load } = projectsStore.getState();
  // It may have been switched here meanwhile.
  if ((isGone || isLeft) && activeProject?.id === before.id) await load();
}

/** Answers for an account that has signed out meanwhile are dropped. */
let session = 0;

export const projectsStore = create<ProjectsState>()((set, get) => {
  const makeActive = async (project: Project) => {
    set({ activeProject: project });
    untoldChoice = project.id;
    remember(project.id);
    await activateOnService(project.id).catch(() => {});
  };

  function change(id: string, fields: Partial<Project>): void {
    const changed = (project: Project) => (project.id === id ? { ...project, ...fields } : project);
    const { projects, activeProject } = get();
    set({ projects: projects.map(changed), activeProject: activeProject && changed(activeProject) });
  }

  return {
    activeProject: null,
    projects: [],
    status: "idle",

    async load() {
      if (get().status === "loading") return;
      const mine = session;
      set({ status: "loading" });
      try {
        const loaded = await loadProjects();
        if (mine === session) set({ ...loaded, status: "idle" });
      } catch {
        if (mine === session) set({ status: "error" });
      }
    },

    async activate(id) {
      const project = get().projects.find((candidate) => candidate.id === id);
      if (project) await makeActive(project);
    },

    async create(title) {
      const project = await createOnService(title);
      set({ projects: [...get().projects, project] });
      trackProductEvent("project_created");
      return project;
    },

    async rename(id, title) {
      await call("PATCH /v1/projects/:id", { params: { id }, body: { title } });
      change(id, { title });
    },

    async removeInstructions({ id, system_prompt = "" }) {
      const body = { system_prompt: "", base: { system_prompt } };
      await call("PATCH /v1/projects/:id", { params: { id }, body }).catch(async (failure) => {
        // Somebody may have written others meanwhile, which the user has to read first.
        await get().load();
        throw failure;
      });
      change(id, { system_prompt: "" });
    },

    async remove(id) {
      if (get().projects.length <= 1) throw new Error("Cannot delete the last project");
      await call("DELETE /v1/projects/:id", { params: { id } });
      const projects = get().projects.filter((project) => project.id !== id);
      set({ projects });
      const next = projects.find(isOwn);
      if (get().activeProject?.id === id) await (next ? makeActive(next) : get().load());
    },
  };
});

onSignOut(() => {
  session += 1;
  untoldChoice = undefined;
  projectsStore.setState({ activeProject: null, projects: [], status: "idle" });
});
