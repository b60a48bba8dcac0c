/**
 * The application proves by itself that it works: in the real window, over the real bridge, as a new user
 * would. It gathers facts for an outside harness and passes no verdict.
 */
import { rm, writeFile } from "node:fs/promises";
import { capitalize } from "#common/text.ts";
import { messageOf } from "#node/errors.ts";
import { log } from "#node/log.ts";
import type { ShellWindow } from "./shell/types.ts";

/**
 * Counted inside the page, for each page anew: nine pages that never mount take about 45 seconds
 * together.
 */
const PAGE_LIMIT_MS = 5_000;
/**
 * Unlike the page limit, running into this one ends the whole run, and no result file is written.
 */
const RELOAD_LIMIT_MS = 30_000;

/**
 * A script that fails becomes an `{ error }` object instead of a rejection. So a failed check
 * takes its place among the results and the checks after it still run.
 */
async function runCheck(window: ShellWindow, name: string, script: string): Promise<object> {
  const fallback = `${capitalize(name)} check failed`;
  try {
    const result = await window.evaluate<object>(script);
    log.info(`${name}-check: ${JSON.stringify(result)}`);
    return result;
  } catch (failure) {
    // An empty message would say nothing in the result, so it gives way to the fallback: for
    // "files" that is "Files check failed".
    const error = messageOf(failure) || fallback;
    log.info(`${name}-check-error: ${error}`);
    return { error };
  }
}

/**
 * Each entry becomes one line of the script, such as `answers.versionResult = await
 * bridge.system.getVersion();`. The keys are therefore also the names in the result. A call that
 * rejects ends the script, and the answers gathered before it are lost with it.
 */
const BRIDGE_CALLS = {
  versionResult: "system.getVersion()",
  runtimeResult: "system.getRuntimeStatus()",
  accountResult: "account.getStatus()",
  modelsResult: "models.list()",
  integrationsResult: "integrations.list()",
  historyResult: "history.list({ limit: 5 })",
  projectsResult: "projects.list()",
  connectionsResult: "connections.list()",
  artifactsResult: 'artifacts.list({ kind: "all", query: "", limit: 5 })',
  routinesResult: "routines.list()",
  teamsResult: "teams.list()",
  spacesResult: "collaboration.listSpaces()",
  whiteboardsResult: "collaboration.listWhiteboards()",
  privacyResult: "privacy.getState()",
};

/** One call after another: on a busy computer, a service that has just started would answer all at once too late. */
const BRIDGE_SCRIPT = `(async () => {
  const bridge = window.corvaneDesktop;
  const answers = {};
  ${Object.entries(BRIDGE_CALLS)
    .map(([name, call]) => `answers.${name} = await bridge.${call};`)
    .join("\n  ")}
  return {
    ...answers,
    bridgeVersion: bridge.bridgeVersion,
    chatAvailable: typeof bridge.chat.send === "function",
    connectionsAvailable: typeof bridge.connections.set === "function",
    privacyAvailable: typeof bridge.privacy.getState === "function",
  };
})()`;

/** The words of the phrase stay in the page: only their count leaves it. */
const IDENTITY_SCRIPT = `(async () => {
  const { identity } = window.corvaneDesktop;
  const created = await identity.createSilent();
  const phrase = await identity.showRecoveryPhrase();
  const status = await identity.getStatus();
  return { created, revealedWordCount: phrase.ok ? phrase.data.phraseWords.length : null, status };
})()`;

/** What a workspace must show: a selector inside it, or one of the other tests. */
type Fact = string | { anywhere: string } | { text: string } | { three: string };

/**
 * `root` is a class name without its dot, which pageScript puts before it. Names in `needed` must
 * be keys of `facts`: any other name is never found, and the wait then lasts to the limit.
 */
interface PageCheck {
  root: string;
  facts: Record<string, Fact>;
  /** Facts that end the wait beside `mounted`; all of them when left out. */
  needed?: string[];
}

/**
 * The script goes to the page as text, so values enter it through JSON.stringify, which keeps
 * quotes in selectors intact. It sets the hash, then looks every 100 ms until the root is there
 * and all needed facts hold. When time runs out it returns the last look instead of throwing, so
 * what is missing shows as false. A plain string has no `anywhere`, `text` or `three`, which is
 * why it falls through to the last test in `holds`.
 */
const pageScript = (name: string, { root, facts, needed = Object.keys(facts) }: PageCheck) => `(async () => {
  const facts = Object.entries(${JSON.stringify(facts)});
  const needed = ${JSON.stringify(needed)};
  const holds = (root, fact) =>
    fact.anywhere ? document.querySelector(fact.anywhere) !== null
    : !root ? false
    : fact.text ? root.textContent.includes(fact.text)
    : fact.three ? root.querySelectorAll(fact.three).length === 3
    : root.querySelector(fact) !== null;
  const examine = () => {
    const root = document.querySelector(${JSON.stringify(`.${root}`)});
    return { mounted: root !== null, ...Object.fromEntries(facts.map(([name, fact]) => [name, holds(root, fact)])) };
  };
  const start = performance.now();
  location.hash = ${JSON.stringify(`/${name}`)};
  for (;;) {
    const found = examine();
    if (found.mounted && needed.every((name) => found[name])) return found;
    if (performance.now() - start > ${PAGE_LIMIT_MS}) return found;
    await new Promise((done) => setTimeout(done, 100));
  }
})()`;

/**
 * The name serves twice, as the label in the log and as the route: "chat" opens `#/chat`. The
 * script is built anew at each run.
 */
const pageCheck = (name: string, page: PageCheck) => (window: ShellWindow) =>
  runCheck(window, name, pageScript(name, page));

/**
 * With an empty `needed`, the first look that finds the root ends the wait. The facts are then
 * reported as they stood at that moment, so a part that appears later counts as false.
 */
export const runChatCheck = pageCheck("chat", {
  root: "chat-workbench",
  facts: {
    hasComposer: ".chat-composer textarea",
    hasModes: ".control-strip",
    hasContextControl: ".chat-context-ribbon button",
  },
  needed: [],
});
export const runMemoryCheck = pageCheck("memory", {
  root: "memory-workspace",
  facts: {
    hasSearch: ".memory-search input",
    hasList: ".memory-list",
    hasDetail: ".memory-detail",
    hasPortability: ".memory-portability",
  },
  needed: [],
});
/**
 * The `text` fact is compared with the root's text content, so a new wording on the page turns it
 * false even if the layout stays the same.
 */
export const runFilesCheck = pageCheck("files", {
  root: "files-workspace",
  facts: {
    hasActions: ".files-actions",
    hasPermissionLedger: ".files-list",
    hasRevocationCopy: { text: "Nothing is uploaded" },
  },
  needed: [],
});
/**
 * The switcher is sought in the whole document, so its fact can hold even while the workspace
 * itself is not mounted.
 */
export const runProjectsCheck = pageCheck("projects", {
  root: "projects-workspace",
  facts: {
    hasSwitcher: { anywhere: ".project-switcher" },
    hasList: ".projects-list",
    hasCreate: ".projects-hero button",
  },
  needed: [],
});
/**
 * `needed` is left out, so both facts must hold to end the wait early; if one never does, the
 * check takes the full limit.
 */
export const runConnectionsCheck = pageCheck("connections", {
  root: "connections-workspace",
  facts: { hasSearch: ".connections-toolbar input", hasCatalog: ".connections-grid" },
});
export const runLibraryCheck = pageCheck("library", {
  root: "library-workspace",
  facts: {
    hasTabs: ".library-tabs",
    hasSearch: ".library-search input",
    hasBrowser: ".library-browser",
    hasCreate: ".library-hero button",
  },
});
export const runRoutinesCheck = pageCheck("routines", {
  root: "routines-workspace",
  facts: {
    hasBrowser: ".routines-browser",
    hasList: ".routines-index",
    hasRefresh: ".routines-hero button",
  },
});
/**
 * `hasCollaboration` is reported but not waited for: it may be false merely because the three
 * needed facts came first.
 */
export const runPeopleCheck = pageCheck("people", {
  root: "people-workspace",
  facts: {
    hasIndex: ".people-index",
    hasDetail: ".people-detail",
    hasCreate: ".people-hero button",
    hasCollaboration: ".people-collaboration",
  },
  needed: ["hasIndex", "hasDetail", "hasCreate"],
});
/**
 * `three` asks for exactly three matches: two planes or four give false.
 */
export const runPrivacyCheck = pageCheck("privacy", {
  root: "privacy-workspace",
  facts: {
    hasPlanes: { three: ".privacy-plane" },
    hasPreview: ".privacy-preview textarea",
    hasExport: ".privacy-export-card button",
    hasDeletionGuard: ".privacy-delete-card input",
  },
});

export const runBridgeCheck = (window: ShellWindow) => runCheck(window, "bridge", BRIDGE_SCRIPT);
/**
 * The count of words is null when the answer with the phrase is not `ok`; the check itself doesn't
 * fail for that.
 */
export const runIdentityCheck = (window: ShellWindow) => runCheck(window, "identity", IDENTITY_SCRIPT);

/**
 * Rejects when the reload fails or takes too long. No runCheck stands around it, so the failure
 * leaves runSmokeChecks and the page checks don't start.
 */
async function reloadAndWaitForLoad(window: ShellWindow): Promise<void> {
  let timer: NodeJS.Timeout | undefined;
  const limit = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error("The window did not load again in time.")), RELOAD_LIMIT_MS);
  });
  // The timer is cleared whichever side wins; left alone, it could keep the process alive for up
  // to 30 seconds. Losing the race doesn't cancel the reload.
  await Promise.race([window.reload(), limit]).finally(() => clearTimeout(timer));
}

/** New for its owner alone, and only in a folder that is there. */
async function writeNewFile(path: string, content: string | Uint8Array) {
  // `wx` refuses a path that exists, so an earlier file has to go first. Writing over it would
  // also keep its old permissions, as `mode` counts only when a file is created. A missing folder
  // is not made: the write then rejects.
  await rm(path, { force: true });
  await writeFile(path, content, { flag: "wx", mode: 0o600 });
}

export async function runSmokeChecks(window: ShellWindow, env: NodeJS.ProcessEnv = process.env) {
  // Members of an object literal are evaluated as written, so each await ends before the next
  // check starts, and the keys keep this order in the result.
  const first = {
    bridgeCheck: await runBridgeCheck(window),
    identityCheck: await runIdentityCheck(window),
  };
  // The page starts again and finds the identity, as it would for a returning user.
  await reloadAndWaitForLoad(window);
  // In this order, one after another.
  const pages = {
    chatCheck: await runChatCheck(window),
    memoryCheck: await runMemoryCheck(window),
    filesCheck: await runFilesCheck(window),
    projectsCheck: await runProjectsCheck(window),
    connectionsCheck: await runConnectionsCheck(window),
    libraryCheck: await runLibraryCheck(window),
    routinesCheck: await runRoutinesCheck(window),
    peopleCheck: await runPeopleCheck(window),
    privacyCheck: await runPrivacyCheck(window),
  };
  // Taken after the last page check. If the capture or the write fails, the error passes through
  // to runSelfCheck and the results gathered so far are not written.
  const screenshot = env.CORVANE_SMOKE_SCREENSHOT_PATH;
  if (screenshot) {
    await writeNewFile(screenshot, await window.capture());
    log.info(`screenshot-check: ${screenshot}`);
  }
  return { ...first, ...pages };
}

/** The whole run: checks, result file where one is asked for, and the end of the application in every case. */
export async function runSelfCheck(window: ShellWindow, quit: () => void, env = process.env): Promise<void> {
  const { CORVANE_SMOKE_RESULT_PATH: path, CORVANE_SMOKE_NONCE: nonce } = env;
  try {
    const results = await runSmokeChecks(window, env);
    // An empty path or nonce counts as none. `ready` says that the run came to its end, not that
    // the checks passed: a failed one stands beside it as an `{ error }` object.
    if (path && nonce) await writeNewFile(path, `${JSON.stringify({ nonce, ready: true, ...results })}\n`);
  } catch (failure) {
    log.info(`smoke-check-error: ${messageOf(failure)}`);
  } finally {
    // Put off to a later turn of the event loop, so this function's promise can settle before
    // `quit` runs.
    setImmediate(quit);
  }
}
