/** A session bus of one's own writes a log that nobody wants to read: only the program on it gets the terminal. */
const QUIETLY = ["dbus-run-session", "--", "sh", "-c", 'exec "$@" >&4 2>&5 4>&- 5>&-', "sh"];

/** Command, arguments and streams for `spawn`; `channel` is what the program finds as its fourth stream. */
export function onOwnBus(program, channel = "ignore") {
  const [command, ...args] = [...QUIETLY, ...program];
  return { command, args, stdio: ["ignore", "ignore", "ignore", channel, 1, 2] };
}

/** The same with an unlocked, empty credential store. */
export const withKeyring = (program) => onOwnBus(["tools/withKeyring.sh", ...program]);
