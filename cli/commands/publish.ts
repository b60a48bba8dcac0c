/** `dw publish <file>`: signs a document and submits it to the marketplace of the account's service. */
import { createDriftwellIpcClient } from "#core/runtime/driftwellIpcClient.ts";
import { findEndpoint } from "#node/daemonAddress.ts";
import { isCodedError } from "#node/errors.ts";
import { type Command, readNamed } from "../command.ts";

export const publishCommand: Command = {
  usage: "publish <file>",
  mostWords: 1,
  async run({ words: [path], options, print }) {
    if (!path) throw new Error("Name the file to publish.");
    // Read before the client is made, so a wrong file name is reported even where no runtime is
    // running.
    const yaml = await readNamed(path);
    const client = createDriftwellIpcClient({ endpoint: findEndpoint(), timeoutMs: 60_000 });
    const { slug, signed } = await client.request("PUBLISH_ARTIFACT", { yaml }).catch((failure) => {
      // Just this one code means that nothing answered, and gets the advice below. Other failures,
      // such as a document that is waiting for review already, keep their own message.
      if (!isCodedError(failure) || failure.code !== "RUNTIME_UNAVAILABLE") throw failure;
      throw new Error(
        "Start Corvane Desktop and sign in first: what you publish carries your account's name.",
      );
    });
    // Whether a signature was made is known from the reply alone.
    const note = signed ? "signed, and waits for review" : "unsigned, and waits for review";
    print(options.json ? JSON.stringify({ slug, signed }) : `${slug} is submitted, ${note}.`);
  },
};
