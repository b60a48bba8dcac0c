/** Asks a vendor of each protocol over an encrypted connection. Started by the test beside it. */
import { AZURE_VERSION } from "#node/vendors/testing/sampleModels.ts";
import { createInMemoryKeystore } from "../../identity/keystore.ts";
import { createVectorStore } from "../../retrieval/vectorStore.ts";
import { createProviderKeyring } from "../keyring.ts";
import { createPrivateModeProvider } from "../provider.ts";

const { hosts, azure, credential } = JSON.parse(process.argv[2] ?? "{}");
const keyring = createProviderKeyring({ keystore: createInMemoryKeystore() });
const provider = createPrivateModeProvider({
  store: createVectorStore(),
  keyring,
  // Azure's address is the user's own; the other vendors' hosts are played by servers on this computer.
  fetchImpl: (input, init) => {
    const { host, pathname, search } = new URL(String(input));
    return fetch(`${hosts[host] ?? azure}${pathname}${search}`, init);
  },
});
for (const vendor of ["openai", "anthropic", "google", "cohere", "azure"]) {
  await keyring.set(vendor, { credential, endpoint: azure, deployment: "gpt", apiVersion: AZURE_VERSION });
  await provider.setProviderChoice({ vendor });
  console.log((await provider.dispatch({ question: "How many geese?" })).content);
}
