/** What the browsers call a request that never arrived. */
const UNREACHABLE = /^(Failed to fetch|NetworkError when attempting to fetch resource\.|Load failed)$/;

/** What a failure says to the user. */
export function errorText(error: unknown, fallback = "Something went wrong."): string {
  if (error instanceof TypeError && UNREACHABLE.test(error.message))
    return "Corvane can't be reached. Check your connection, and try again.";
  return (error instanceof Error && error.message) || fallback;
}
