/** Keeps the account service running for as long as the application does, however that was started. */
import { type ChildProcess, fork } from "node:child_process";
import { CodedError } from "#node/errors.ts";
import { log } from "#node/log.ts";

/** How often a service that has ended, or that another copy of the application runs, is looked for. */
const CHECK_MS = 10_000;

/** Undefined when nothing listens. */
async function isCorvaneService(origin: string): Promise<boolean | undefined> {
  try {
    const reply = await fetch(`${origin}/health`, { signal: AbortSignal.timeout(5_000) });
    return (await reply.text()).includes('"service":"corvane"');
  } catch (failure) {
    return (failure as { cause?: { code?: string } }).cause?.code === "ECONNREFUSED" ? undefined : false;
  }
}

/** Resolves once the service is on its way. It ends with this process, by the end of its channel. */
export async function superviseService({
  program,
  origin,
  showFailure,
}: {
  program: string;
  origin: string;
  /** Gets the sentence of a service whose files keep it from starting. It is not started again. */
  showFailure: (message: string) => void;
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

  const isOurs = await isCorvaneService(origin);
  // Another program must not get to see accounts.
  if (isOurs === false) {
    const { port } = new URL(origin);
    throw new CodedError(
      "SERVICE_PORT_TAKEN",
      `Another program uses port ${port}, which the account service needs. End it, or start with another port: CORVANE_CLOUD_PORT=${Number(port) + 1}`,
    );
  }
  if (isOurs === undefined) start();
  setInterval(() => {
    if (!child && !isHopeless)
      void isCorvaneService(origin).then((found) => found === undefined && !child && start());
  }, CHECK_MS).unref();
}
