/** Whether registering needs an invitation. It needs none only while the service has no account at all. */
import { useEffect, useState } from "react";
import { resolveApiBase } from "../../lib/api/base.ts";

/** Undefined until the service has answered. */
export function useInviteOnly(): boolean | undefined {
  const [inviteOnly, setInviteOnly] = useState<boolean>();
  useEffect(() => {
    fetch(`${resolveApiBase()}/v1/corvane/site-config`)
      .then((response) => response.json())
      .then((site: { invite_only?: boolean }) => setInviteOnly(site.invite_only))
      .catch(() => {});
  }, []);
  return inviteOnly;
}
