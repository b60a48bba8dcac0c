/**
 * Which of the user's paths can be read now. A network disk that is away often refuses nothing: whoever looks at it waits
 * until it is back, and holds one of the few threads on which this process reads all files. So other processes look.
 */
import { spawn } from "node:child_process";

/** One process for all takes a few milliseconds, as long as none of them waits. */
const LOOK = 'for path; do [ -e "$path" ] && printf "%s\\0" "$path"; done';
const QUICK_MS = 300;
/** Each path has a process of its own, as one that waits must not hold up the others. */
const LOOK_APART = 'for path; do [ -e "$path" ] && printf "%s\\0" "$path" & done; wait';
/** Some network disks are connected by the first look. */
const PATIENCE_MS = 5_000;
/** Nobody waits so long again for one that is known to be away. */
const AWAY_PATIENCE_MS = 1_000;

const away = new Set<string>();

interface Look {
  readonly found: ReadonlySet<string>;
  /** False where some paths have not answered. */
  readonly isWhole: boolean;
}

function look(script: string, paths: readonly string[], patienceMs: number): Promise<Look> {
  return new Promise((resolve) => {
    // In a group of their own they can be ended together.
    const looking = spawn("sh", ["-c", script, "sh", ...paths], {
      stdio: ["ignore", "pipe", "ignore"],
      detached: true,
    });
    const pieces: Buffer[] = [];
    const answer = (isWhole: boolean) => {
      clearTimeout(timer);
      resolve({ found: new Set(Buffer.concat(pieces).toString().split("\0")), isWhole });
    };
    const timer = setTimeout(() => {
      answer(false);
      try {
        if (looking.pid) process.kill(-looking.pid, "SIGKILL");
      } catch {
        // They have ended just now.
      }
    }, patienceMs);
    looking.stdout.on("data", (piece: Buffer) => pieces.push(piece));
    looking.on("close", () => answer(true));
    // Without a shell, the paths are looked at when they are read.
    looking.on("error", () => {
      clearTimeout(timer);
      resolve({ found: new Set(paths), isWhole: true });
    });
  });
}

export async function findWithinReach(
  paths: readonly string[],
  patienceMs = paths.some((path) => away.has(path)) ? AWAY_PATIENCE_MS : PATIENCE_MS,
): Promise<ReadonlySet<string>> {
  if (paths.length === 0) return new Set();
  const quick = await look(LOOK, paths, QUICK_MS);
  const { found, isWhole } = quick.isWhole ? quick : await look(LOOK_APART, paths, patienceMs);
  for (const path of paths)
    if (isWhole || found.has(path)) away.delete(path);
    else away.add(path);
  return found;
}
