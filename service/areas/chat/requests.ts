/** How the chat's endpoints answer a request that takes long. */
import { isCodedError } from "#node/errors.ts";
import { Refusal } from "../../errors.ts";

/** For a run of several rounds. */
export const LONG_RUN_TIMEOUT_MS = 6 * 60_000;
/** Clients give a request up when its reply has not begun after two minutes. */
const REPLY_DUE_MS = 115_000;

/**
 * The result of a run that may outlast the client's patience. By then the reply begins without it, and so a failure
 * after that point arrives as `error` in a reply with the status 200.
 */
export async function replyInTime<Result extends object>(run: Promise<Result>): Promise<Result | Response> {
  let timer: NodeJS.Timeout | undefined;
  const due = new Promise<undefined>((resolve) => {
    timer = setTimeout(() => resolve(undefined), REPLY_DUE_MS);
  });
  const result = await Promise.race([run, due]).finally(() => clearTimeout(timer));
  if (result) return result;

  async function* write() {
    yield Buffer.from(" ");
    const late = await run.catch((failure) => {
      const { code, message } = isCodedError(failure)
        ? failure
        : { code: "internal_error", message: "The run failed." };
      return { ...(failure instanceof Refusal && failure.fields), error: { code, message } };
    });
    yield Buffer.from(JSON.stringify(late));
  }
  return new Response(ReadableStream.from(write()), { headers: { "Content-Type": "application/json" } });
}
