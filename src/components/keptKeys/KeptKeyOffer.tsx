/**
 * Stands where something is to run while the user is away and no vendor key would reach it there. It stays while the user
 * chooses: whoever needs several vendors would lose the other switches with the first one.
 */
import { useState } from "react";
import { Link } from "react-router";
import type { vendorKeysApi } from "#common/api/vendorKeys.ts";
import { vendorLabel } from "#common/vendors.ts";
import { Notice, useLoad } from "#ui/index.ts";
import { clientFor } from "../../lib/api/clientFor.ts";
import { useWindowEvent } from "../../lib/useWindowEvent.ts";
import { KEPT_KEYS_CHANGED, loadKeptKeys } from "../../lib/vault/ownKeys.ts";
import { KEPT_KEY_TITLE, KeptKeyNote, KeptKeySwitch } from "./KeptKeySwitch.tsx";

const call = clientFor<typeof vendorKeysApi>();

async function loadOffer() {
  const [{ kept, unattended }, { vendors }] = await Promise.all([loadKeptKeys(), call("GET /v1/byok")]);
  return { kept, unattended, stored: vendors.map(({ vendor }) => vendor) };
}

interface KeptKeyOfferProps {
  /** Begins the sentence: "A program with this key". */
  what: string;
  /** The models that are to answer, as "vendor:model". An empty one leaves the choice to the service. */
  models?: readonly (string | null)[];
}

export function KeptKeyOffer({ what, models = [null] }: KeptKeyOfferProps) {
  const { data, reload } = useLoad(loadOffer);
  // A page may have another offer, with a switch for the same key.
  useWindowEvent(KEPT_KEYS_CHANGED, reload);
  const [choice, setChoice] = useState<readonly string[]>();
  if (!data) return null;
  const vendors = models.map((model) => model?.split(":")[0]);
  const unanswered = vendors.filter((vendor) =>
    vendor ? !data.unattended.includes(vendor) : data.unattended.length === 0,
  );
  const isAnswered = unanswered.length === 0;
  if (isAnswered && !choice) return null;
  const isNeeded = (vendor: string) => unanswered.some((needed) => !needed || needed === vendor);
  const offered = data.stored.filter((vendor) => choice?.includes(vendor) || isNeeded(vendor));
  const title = isAnswered
    ? `${what} gets answers from the vendors that are switched on.`
    : `${what} will get no answer while you are away.`;
  return (
    <Notice kind={isAnswered ? "info" : "warning"} role="status" title={title}>
      {offered.length === 0 ? (
        <p>
          No vendor's key is there for it. <Link to="/app/settings/vendors">Add one →</Link>
        </p>
      ) : (
        <>
          <p>Your browser holds your vendors' keys. Choose which the service may use by itself:</p>
          <fieldset aria-label={KEPT_KEY_TITLE}>
            {offered.map((vendor) => (
              <KeptKeySwitch
                key={vendor}
                vendor={vendor}
                title={vendorLabel(vendor)}
                isKept={data.kept.includes(vendor)}
                onChanged={() => setChoice(offered)}
              />
            ))}
          </fieldset>
          <KeptKeyNote />
        </>
      )}
    </Notice>
  );
}
