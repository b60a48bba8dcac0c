/** What a failure says to the user. */
export function errorText(error: unknown, fallback = "Something went wrong."): string {
  return (error instanceof Error && error.message) || fallback;
}
