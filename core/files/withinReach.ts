/**
 * Which of the user's paths can be read now. A network disk that is away often refuses nothing: whoever looks at it waits
 * until it is back, and holds one of the few threads on which this process reads all files. So other processes look.
 */
import { spawn } from "node:child_process";

/** Each path has a process of its own, as one that waits must not hold up the others. */
const LOOK = 'for path; do [ -e "$path" ] && printf "%s\\0" "$path" & done; wait';
/** Some network disks are connected by the first look. */
const PATIENCE_MS = 5_000;
/** Nobody waits so long again for one that is known to be away. */
const AWAY_PATIENCE_MS = 1_000;

const away = new Set<string>();

export function findWithinReach(
  paths: readonly string[],
  patienceMs = paths.some((path) => away.has(path)) ? AWAY_PATIENCE_MS : PATIENCE_MS,
): Promise<ReadonlySet<string>> {
  if (paths.length === 0) return Promise.resolve(new Set());
  return new Promise((resolve) => {
    // In a group of their own they can be ended together.
    const looking = spawn("sh", ["-c", LOOK, "sh", ...paths], {
      stdio: ["ignore", "pipe", "ignore"],
      detached: true,
    });
    const pieces: Buffer[] = [];
    const answer = (isOver: boolean) => {
      clearTimeout(timer);
      const found = new Set(Buffer.concat(pieces).toString().split("\0"));
      for (const path of paths)
        if (isOver || found.has(path)) away.delete(path);
        else away.add(path);
      resolve(found);
    };
    const end = () => answer(true);
    const timer = setTimeout(() => {
      // Their end, which follows, does not tell that they have looked.
      looking.off("close", end);
      answer(false);
      try {
        if (looking.pid) process.kill(-looking.pid, "SIGKILL");
      } catch {
        // They have ended just now.
      }
    }, patienceMs);
    looking.stdout.on("data", (piece: Buffer) => pieces.push(piece));
    looking.on("close", end);
    // Without a shell, the paths are looked at when they are read.
    looking.on("error", () => {
      clearTimeout(timer);
      resolve(new Set(paths));
    });
  });
}
