/** Requests that go round `apiClient`: with cookies, but without its session refresh, privacy header and time-out. */
import { resolveApiBase } from "./base.ts";
import { ApiError, errorFromBody } from "./errors.ts";

export interface DirectOptions extends RequestInit {
  /** Words a reply that is not 2xx. By default the service's own sentence stands. */
  describeFailure?(response: Response): string;
}

export async function directRequest(
  path: string,
  { describeFailure, ...init }: DirectOptions = {},
): Promise<Response> {
  const response = await fetch(resolveApiBase() + path, { credentials: "include", ...init });
  if (response.ok) return response;
  if (describeFailure) throw new ApiError({ message: describeFailure(response), status: response.status });
  throw errorFromBody(await response.json().catch(() => ({})), response.status);
}

export const directJson = async <Reply>(path: string, options?: DirectOptions): Promise<Reply> =>
  (await directRequest(path, options)).json();
