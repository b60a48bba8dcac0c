/** For a program that serves several people or tasks at once: what fails for one must not end it for the others. */
export function outlastFailures(log: (line: string) => void): void {
  // The terminal or the application that reads them may go before this process does.
  for (const stream of [process.stdout, process.stderr]) stream.on("error", () => {});
  const logFailure = (failure: unknown) =>
    log(`Background work failed: ${failure instanceof Error ? failure.stack : String(failure)}`);
  process.on("unhandledRejection", logFailure).on("uncaughtException", logFailure);
}
