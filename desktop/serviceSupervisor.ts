/** Keeps the account service running for as long as the application does, however that was started. */
import { type ChildProcess, fork } from "node:child_process";
import { readFile } from "node:fs/promises";
import { CodedError } from "#node/errors.ts";
import { log } from "#node/log.ts";

/** How often a service that has ended, or that another copy of the application runs, is looked for. */
const CHECK_MS = 10_000;
/** As the system's table of connections writes it. */
const LISTENING = "0A";

/** Undefined when nothing listens. */
async function isCorvaneService(origin: string): Promise<boolean | undefined> {
  try {
    const reply = await fetch(`${origin}/health`, { signal: AbortSignal.timeout(5_000) });
    return (await reply.text()).includes('"service":"corvane"');
  } catch (failure) {
    return (failure as { cause?: { code?: string } }).cause?.code === "ECONNREFUSED" ? undefined : false;
  }
}

/** The user whose program listens on the port; undefined where the system does not tell. */
export async function findOwner(port: number): Promise<number | undefined> {
  const table = await readFile("/proc/net/tcp", "utf8").catch(() => "");
  const place = `:${port.toString(16).toUpperCase().padStart(4, "0")}`;
  for (const line of table.split("\n")) {
    const [, local = "", , state, , , , user] = line.trim().split(/\s+/);
    if (state === LISTENING && local.endsWith(place)) return Number(user);
  }
  return undefined;
}

/**
 * A service that the system runs is meant for everybody. One that another person runs keeps what it gets in their folder.
 * The system's own users are below 1,000 or from 61,184 to 65,534; people from a company's directory are far above.
 */
const isOtherPerson = (user = 0) =>
  user >= 1_000 && !(user >= 61_184 && user <= 65_534) && user !== process.getuid?.();

/** Resolves once the service is on its way. It ends with this process, by the end of its channel. */
export async function superviseService({
  program,
  origin,
  showFailure,
  ownerOf = findOwner,
}: {
  program: string;
  origin: string;
  /** Gets the sentence of a service whose files keep it from starting. It is not started again. */
  showFailure: (message: string) => void;
  ownerOf?: typeof findOwner;
}): Promise<void> {
  let child: ChildProcess | undefined;
  let isHopeless = false;

  function start(): void {
    // In a group of its own it hears no Ctrl+C, and so outlasts the window's last requests.
    child = fork(program, { stdio: ["ignore", "inherit", "inherit", "ipc"], execArgv: [], detached: true });
    child.on("error", (failure) => log.error(`The account service could not start: ${failure.message}`));
    child.on("message", (message: { startFailure?: string }) => {
      if (message.startFailure === undefined) return;
      isHopeless = true;
      showFailure(message.startFailure);
    });
    child.on("close", () => {
      child = undefined;
    });
  }

  const port = Number(new URL(origin).port);
  const isThere = await isCorvaneService(origin);
  // Neither another program nor another user must get to see accounts unasked.
  if (isThere === false)
    throw new CodedError(
      "SERVICE_PORT_TAKEN",
      `Another program uses port ${port}, which the account service needs. End it, or start with another port: CORVANE_CLOUD_PORT=${port + 1}`,
    );
  if (isThere && isOtherPerson(await ownerOf(port)))
    throw new CodedError(
      "SERVICE_PORT_TAKEN",
      `Another user of this computer runs Corvane on port ${port}. Start with a port of your own, CORVANE_CLOUD_PORT=${port + 1}, or use theirs: CORVANE_APP_URL=${origin}`,
    );
  if (isThere === undefined) start();
  setInterval(() => {
    if (!child && !isHopeless)
      void isCorvaneService(origin).then((found) => found === undefined && !child && start());
  }, CHECK_MS).unref();
}
