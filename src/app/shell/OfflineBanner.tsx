/** Says so while the browser has no connection. */
import { useState } from "react";
import { LinkButton, Notice } from "#ui/index.ts";
import { offlineBannerId, useOnlineStatus } from "../../lib/preferences/useBrowser.ts";

export const OfflineBanner = () => !useOnlineStatus() && <OfflineNotice />;

function OfflineNotice() {
  const [retried, setRetried] = useState(false);
  const retry = () => {
    window.dispatchEvent(new Event(navigator.onLine ? "online" : "offline"));
    setRetried(!navigator.onLine);
  };
  return (
    <div className="app__offline" id={offlineBannerId} role="status">
      <Notice kind="warning" action={<LinkButton onClick={retry}>Retry</LinkButton>}>
        You are offline. Messages cannot be sent until the connection returns.
        {retried && " The connection is still unavailable."}
      </Notice>
    </div>
  );
}
