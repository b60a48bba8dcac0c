/** How one gets into this service: with or without an invitation, and through which other providers. */
import { useEffect, useState } from "react";
import type { SiteConfig } from "#common/api/account.ts";
import { resolveApiBase } from "./api/base.ts";

/** Empty until the service has answered. */
export function useSiteConfig(): Partial<SiteConfig> {
  const [site, setSite] = useState<Partial<SiteConfig>>({});
  useEffect(() => {
    fetch(`${resolveApiBase()}/v1/corvane/site-config`)
      .then((response) => response.json())
      .then((answer) => setSite({ ...answer }))
      .catch(() => {});
  }, []);
  return site;
}
