/*
 * Sends the largest message between two device processes, first over loopback and then between two
 * network namespaces that drop packets. `exchange` starts a receiver, reads the port it prints,
 * starts a sender with that port, and compares the size and digest that each side prints.
 */
import { execFileSync, spawn } from "node:child_process";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { expect, onTestFinished, test } from "vitest";
import { LARGEST_MESSAGE } from "#core/sync/types.ts";

/** The lines that a device prints; `prefix` is the command that runs it where it belongs. */
function start(prefix: string[], ...args: (string | number)[]): AsyncIterator<string> {
  const script = join(import.meta.dirname, "testing/testPeer.ts");
  const [command = "", ...rest] = [
    ...prefix,
    process.execPath,
    "--import",
    "tsx",
    script,
    ...args.map(String),
  ];
  const peer = spawn(command, rest, { stdio: ["ignore", "pipe", "inherit"] });
  // The default signal is SIGTERM, which the peer turns into a normal exit so that its own exit
  // handler can remove its device.
  onTestFinished(() => void peer.kill());
  return createInterface({ input: peer.stdout })[Symbol.asyncIterator]();
}
const line = async (lines: AsyncIterator<string>) => (await lines.next()).value as string;

async function exchange(
  to: { prefix: string[]; address: string },
  from: { prefix: string[]; address: string },
) {
  const receiver = start(to.prefix, to.address);
  const port = await line(receiver);
  const sent = await line(start(from.prefix, from.address, to.address, port, LARGEST_MESSAGE));
  // Checking the size by itself matters: two equal lines would also match if both sides had
  // handled a shorter message.
  expect(sent).toMatch(new RegExp(`^${LARGEST_MESSAGE} `));
  expect(await line(receiver)).toBe(sent);
}

test("two processes exchange the largest message", async () => {
  const here = { prefix: [], address: "127.0.0.1" };
  await exchange(here, here);
});

test("two computers exchange the largest message while one packet in twenty is lost", async ({ skip }) => {
  // The process id keeps the names of test runs at the same time apart.
  const names = [`crv${process.pid}a`, `crv${process.pid}b`] as const;
  const run = (...command: string[]) =>
    execFileSync(command[0] as string, command.slice(1), { stdio: "pipe" });
  const remove = () => {
    for (const name of names) run("ip", "netns", "del", name);
  };
  try {
    for (const name of names) run("ip", "netns", "add", name);
  } catch (failure) {
    // `skip` ends the test by throwing, so nothing below runs without namespaces. For the same
    // reason the removal is registered only afterwards, when both exist.
    skip(`Network namespaces are not permitted here: ${failure}`);
  }
  onTestFinished(remove);
  const [a, b] = names;
  // Both ends of the cable may be called eth0 because each lies in its own namespace. Deleting the
  // namespaces removes them too.
  run("ip", "link", "add", "eth0", "netns", a, "type", "veth", "peer", "name", "eth0", "netns", b);
  // The generator gives 0 to 19 and a packet is dropped on 0, so one in twenty. The rule is loaded
  // on both sides and filters input, so messages and their acknowledgements suffer alike.
  const loss =
    "table ip loss { chain input { type filter hook input priority 0; numgen random mod 20 0 drop; }; }";
  const computers = names.map((name, at) => {
    const address = `10.77.0.${at + 1}`;
    run("ip", "-n", name, "addr", "add", `${address}/24`, "dev", "eth0");
    run("ip", "-n", name, "link", "set", "eth0", "up");
    run("ip", "netns", "exec", name, "nft", loss);
    return { prefix: ["ip", "netns", "exec", name], address };
  }) as [Parameters<typeof exchange>[0], Parameters<typeof exchange>[0]];
  await exchange(...computers);
});
