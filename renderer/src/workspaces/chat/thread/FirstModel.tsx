/** What the chat begins with while nothing can answer: the ways to a first model. */
import { useCallback, useContext, useEffect, useState } from "react";
import { AlertLine, Button, Notice, useAction } from "#ui/index.ts";
import { OpenSettings } from "../../../app/openSettings.ts";
import { primaryStageBridge } from "../../../lib/bridge/index.ts";
import { isAnonymous } from "../chatState.ts";
import { isPrivatePlane } from "../preferences.ts";
import { useChat, useWorkbench } from "../useChat.ts";

export function FirstModel() {
  // In Smart mode the account's service may have a model.
  const hasAccount = useChat((state) => !isAnonymous(state));
  const needsOwn = useChat(({ contextPlane }) => isPrivatePlane(contextPlane)) || !hasAccount;
  const { changeMode } = useWorkbench();
  // Under a question that wasn't sent stand the same ways.
  const isSaidBelow = useChat(({ error, missing }) => error !== "" && missing === "provider");
  const [isMissing, setMissing] = useState(false);
  const openSettings = useContext(OpenSettings);
  const search = useAction();
  const look = useCallback(async () => {
    const { providers } = await primaryStageBridge.listProviders();
    const isNone = providers.every(({ connected }) => !connected);
    setMissing(isNone);
    return isNone;
  }, []);
  useEffect(() => void look().catch(() => {}), [look]);
  // The settings close with a click. Looking by itself would have a locked credential store ask again and again.
  useEffect(() => {
    if (!isMissing) return;
    const lookAgain = () => void look().catch(() => {});
    window.addEventListener("click", lookAgain);
    return () => window.removeEventListener("click", lookAgain);
  }, [isMissing, look]);

  if (!needsOwn || !isMissing || isSaidBelow) return null;
  const findLocal = () =>
    search.run(async () => {
      if (await look())
        throw new Error("No local model was found. Start Ollama with a model, and try again.");
    });
  return (
    <Notice className="chat-start__first" title="Connect a model first">
      <p>
        {hasAccount ? "In Private mode nothing can answer yet." : "Nothing can answer yet."} Add your key for
        a model vendor, or start{" "}
        <a href="https://ollama.com" target="_blank" rel="noreferrer">
          Ollama
        </a>{" "}
        with a model on this computer.
        {hasAccount && " In Smart mode, your account's service may have a model for you."}
      </p>
      <div className="row">
        <Button small variant="primary" onClick={() => openSettings("connections")}>
          Connect a vendor
        </Button>
        <Button small busy={search.busy && "Looking…"} onClick={findLocal}>
          Use a local model
        </Button>
        {hasAccount && (
          <Button small onClick={() => changeMode("smart")}>
            Use Smart mode
          </Button>
        )}
      </div>
      {search.error && <AlertLine>{search.error}</AlertLine>}
    </Notice>
  );
}
