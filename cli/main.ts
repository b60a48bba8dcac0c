/**
 * `dw`, the runtime's command-line tool: moves conversations in and out of the local history and connects
 * developer tools. It works on the daemon's data with or without the daemon. Failures go to the error stream,
 * with `--json` as an object with an `error`, and end it with code 1.
 */
import { DISK_FULL_TEXT, isDiskFull, messageOf } from "#node/errors.ts";
import { parseArguments } from "./command.ts";
import { COMMANDS } from "./commands/index.ts";

process.umask(0o077);

const usage = () =>
  ["Usage:", ...Object.values(COMMANDS).map((command) => `  dw ${command.usage}`)].join("\n");

async function main(args: readonly string[]): Promise<void> {
  const { words, options } = parseArguments(args);
  const [name = "", ...rest] = words;
  if (options.help || ["", "help", "-h"].includes(name)) return console.log(usage());
  const command = Object.hasOwn(COMMANDS, name) ? COMMANDS[name] : undefined;
  if (!command) throw new Error(`There is no command “${name}”.\n${usage()}`);
  if (rest.length > command.mostWords)
    throw new Error(`“${rest[command.mostWords]}” is too much here.\nUsage: dw ${command.usage}`);
  await command.run({ words: rest, options, print: console.log });
}

main(process.argv.slice(2)).catch((failure) => {
  const message = isDiskFull(failure) ? DISK_FULL_TEXT : messageOf(failure);
  console.error(process.argv.includes("--json") ? JSON.stringify({ error: message }) : message);
  process.exitCode = 1;
});
