/** Failures that may reach the user: a stable code beside a sentence written for them. */

export interface CodedFailure {
  readonly code: string;
  readonly message: string;
  readonly details?: unknown;
}

export class CodedError extends Error implements CodedFailure {
  override readonly name: string = "CodedError";
  readonly code: string;
  readonly details?: unknown;

  constructor(code: string, message: string, options: { details?: unknown; cause?: unknown } = {}) {
    super(message, "cause" in options ? { cause: options.cause } : undefined);
    this.code = code;
    if (options.details !== undefined) this.details = options.details;
  }
}

/** For a request that its schema lets through and that can't be carried out as it is. */
export const invalidRequest = (message: string) =>
  new CodedError("VALIDATION_ERROR", message, { details: [] });

/**
 * Node's own errors carry a text code too, but their messages hold paths and addresses that no window may
 * see: what comes from a system call, from Node itself or from the database is not one of ours.
 */
export function isCodedError(failure: unknown): failure is CodedFailure {
  if (typeof failure !== "object" || failure === null) return false;
  const { code, syscall, errno } = failure as { code?: unknown; syscall?: unknown; errno?: unknown };
  return (
    typeof code === "string" &&
    syscall === undefined &&
    errno === undefined &&
    !code.startsWith("ERR_") &&
    !code.startsWith("SQLITE_")
  );
}

/** A later version of the program has used the data. */
export const NEWER_DATA = "NEWER_DATA";
/** A daemon that refuses such data ends with this number, which tells the window that no other start will help. */
export const NEWER_DATA_EXIT = 78;

const DISK_FULL = "DISK_FULL";
export const DISK_FULL_TEXT = "The disk is full. Free some space, and try again.";

/** What a file, a database and the daemon say of it. */
export function isDiskFull(failure: unknown): boolean {
  const { code, daemonCode, cause } = Object(failure) as {
    code?: unknown;
    daemonCode?: unknown;
    cause?: unknown;
  };
  return (
    ["ENOSPC", "EDQUOT", "SQLITE_FULL", "SQLITE_IOERR_SHMSIZE", DISK_FULL].some(
      (full) => full === code || full === daemonCode,
    ) ||
    (cause !== undefined && isDiskFull(cause))
  );
}

/** Also of a disk that has become read-only, or that fails, and of a database that others write into all the time. */
const isUnwritable = (failure: unknown): boolean =>
  isDiskFull(failure) || /^(?:SQLITE_(?:READONLY|IOERR|BUSY)|EROFS|EIO)/.test(String(Object(failure).code));

/**
 * Runs what only keeps account of a use. Where the disk takes nothing, people can still read, and an answer that is paid for
 * still comes: the result is then undefined.
 */
export function noteUse<Result>(write: () => Result): Result | undefined {
  try {
    return write();
  } catch (failure) {
    if (!isUnwritable(failure)) throw failure;
    return undefined;
  }
}

export const diskFullError = () => new CodedError(DISK_FULL, DISK_FULL_TEXT);

/** The text of any thrown value. */
export function messageOf(failure: unknown): string {
  return failure instanceof Error ? failure.message : String(failure);
}
