/** A real SMTP server on this machine, which keeps what it receives. */
import { once } from "node:events";
import type { AddressInfo } from "node:net";
import { SMTPServer } from "smtp-server";

export interface ReceivedMail {
  readonly to: readonly string[];
  readonly text: string;
}

export async function startMailServer({ encrypts = true } = {}) {
  /** While it is away, it asks senders to come back later. */
  const state = {
    isAway: false,
    received: [] as ReceivedMail[],
    isReady: Promise.resolve(),
    passwords: [] as string[],
  };
  const server = new SMTPServer({
    authOptional: true,
    allowInsecureAuth: true,
    // With a certificate that it has signed itself.
    disabledCommands: encrypts ? [] : ["STARTTLS"],
    onAuth({ username, password }, _session, done) {
      state.passwords.push(String(password));
      done(null, { user: username });
    },
    onMailFrom: (_address, _session, done) =>
      done(state.isAway ? Object.assign(new Error("Come back later"), { responseCode: 451 }) : null),
    async onData(stream, session, done) {
      const pieces: Buffer[] = [];
      for await (const piece of stream) pieces.push(piece as Buffer);
      const text = Buffer.concat(pieces).toString().replace(/=\r\n/g, "").replaceAll("=3D", "=");
      state.received.push({ to: session.envelope.rcptTo.map(({ address }) => address), text });
      await state.isReady;
      done();
    },
  });
  server.on("error", () => {});
  const listener = server.listen(0);
  await once(listener, "listening");
  return {
    state,
    url: `smtp://127.0.0.1:${(listener.address() as AddressInfo).port}`,
    stop: () => new Promise<void>((resolve) => server.close(resolve)),
  };
}
