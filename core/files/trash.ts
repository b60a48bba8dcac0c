/**
 * The trash of the user's desktop, from where its file manager puts things back where they were. What another device has
 * deleted goes there, in the form of the freedesktop.org Trash specification.
 */
import { copyFile, lstat, mkdir, rename, rm, stat, utimes, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, dirname, extname, join, relative } from "node:path";

export type Trash = ReturnType<typeof createTrash>;

const OWNER_ONLY = { recursive: true, mode: 0o700 } as const;

const homeTrash = () => join(process.env.XDG_DATA_HOME || join(homedir(), ".local/share"), "Trash");

/** A file of another disk would have to be copied, so each disk has a trash at its top. */
async function findDisk(path: string, home: string) {
  let top = path;
  const { dev } = await stat(path);
  while (dirname(top) !== top && (await stat(dirname(top))).dev === dev) top = dirname(top);
  const isHome = dev === (await stat(home)).dev;
  return isHome ? undefined : { folder: join(top, `.Trash-${process.getuid?.() ?? 0}`), top };
}

async function move(from: string, to: string): Promise<void> {
  await rename(from, to).catch(async (failure) => {
    if (failure.code !== "EXDEV") throw failure;
    const { atime, mtime } = await stat(from);
    await copyFile(from, to);
    await utimes(to, atime, mtime);
    await rm(from);
  });
}

export function createTrash(getHome: () => string = homeTrash) {
  /** A free name, taken by its note of where the thing was. */
  async function takeName(folder: string, original: string, listed: string): Promise<string> {
    const ending = extname(original);
    const stem = basename(original, ending);
    const path = listed.split("/").map(encodeURIComponent).join("/");
    const pad = (part: number) => String(part).padStart(2, "0");
    const now = new Date();
    const day = [now.getFullYear(), now.getMonth() + 1, now.getDate()].map(pad).join("-");
    const time = [now.getHours(), now.getMinutes(), now.getSeconds()].map(pad).join(":");
    const note = `[Trash Info]\nPath=${path}\nDeletionDate=${day}T${time}\n`;
    for (let count = 1; ; count++) {
      const name = `${stem}${count > 1 ? ` ${count}` : ""}${ending}`;
      const isFree = await lstat(join(folder, "files", name)).then(
        () => false,
        () => true,
      );
      const options = { flag: "wx", mode: 0o600 };
      const taken = isFree && writeFile(join(folder, "info", `${name}.trashinfo`), note, options);
      const isTaken = await Promise.resolve(taken).then(
        () => isFree,
        (failure) => {
          if (failure.code !== "EEXIST") throw failure;
          return false;
        },
      );
      if (isTaken) return name;
    }
  }

  return {
    /**
     * One thing in the trash, for a file or for what is deleted of a folder. It appears with the first file that is put
     * into it.
     */
    open(original: string) {
      let place: Promise<string> | undefined;
      const prepare = async () => {
        const home = getHome();
        await mkdir(home, OWNER_ONLY);
        const disk = await findDisk(dirname(original), home);
        const folder = disk?.folder ?? home;
        const makeFolders = (at: string) =>
          Promise.all(["files", "info"].map((part) => mkdir(join(at, part), OWNER_ONLY)));
        const isMade = await makeFolders(folder).then(
          () => true,
          () => false,
        );
        // Only an administrator may write at the top of some disks.
        if (!isMade) await makeFolders(home);
        const [used, listed] = isMade && disk ? [folder, relative(disk.top, original)] : [home, original];
        return join(used, "files", await takeName(used, original, listed));
      };
      return {
        async put(file: string): Promise<void> {
          place ??= prepare();
          const to = join(await place, relative(original, file));
          await mkdir(dirname(to), OWNER_ONLY);
          await move(file, to);
        },
      };
    },
  };
}
