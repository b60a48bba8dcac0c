/** What the application says on the terminal that started it, under its name. */
const named = (line: string) => `[corvane-desktop] ${line}`;

export const log = {
  info: (line: string): void => console.log(named(line)),
  warn: (line: string): void => console.warn(named(line)),
  error: (line: string): void => console.error(named(line)),
};
