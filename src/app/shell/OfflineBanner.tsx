/** Says so while there is no connection: to any network, or to the service. */
import { useEffect, useState } from "react";
import { announce, LinkButton, Notice } from "#ui/index.ts";
import { hasNetwork, isOnline, tryConnection } from "../../lib/api/connection.ts";
import { offlineBannerId, useOnlineStatus } from "../../lib/preferences/useBrowser.ts";

export const OfflineBanner = () => !useOnlineStatus() && <OfflineNotice />;

function OfflineNotice() {
  const [retried, setRetried] = useState(false);
  // That the notice goes is seen, and not heard.
  useEffect(() => () => void (isOnline() && announce("The connection is back.")), []);
  const retry = async () => {
    await tryConnection();
    setRetried(!isOnline());
  };
  return (
    <div className="app__offline" id={offlineBannerId} role="status">
      <Notice kind="warning" action={<LinkButton onClick={() => void retry()}>Retry</LinkButton>}>
        {hasNetwork() ? "Corvane can't be reached. " : "You are offline. "}
        Messages cannot be sent until the connection returns.
        {retried && " The connection is still unavailable."}
      </Notice>
    </div>
  );
}
