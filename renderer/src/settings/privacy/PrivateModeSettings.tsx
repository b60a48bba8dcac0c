/** Which vendor answers in private mode, and the rules that every private prompt passes. */
import { useState } from "react";
import { errorText, StatusLine, useLoad } from "#ui/index.ts";
import { primaryStageBridge, type Result } from "../../lib/bridge/index.ts";
import { FailureLine } from "../../lib/failureLine.tsx";

/**
 * Taken from the bridge's answer, so the type follows if the fields of a provider change.
 */
type Provider = Result<"primaryStage.listProviders">["providers"][number];

/**
 * The reason counts only for a vendor that is not available. One that is neither "offline" nor
 * "not-connected" gets the plain "Unavailable".
 */
function statusText({ available, unavailableReason }: Provider): string {
  if (available) return "Ready";
  if (unavailableReason === "offline") return "Unavailable while this computer is offline";
  return unavailableReason === "not-connected" ? "No key stored yet" : "Unavailable";
}

/**
 * The three reads run side by side and succeed or fail together: if one is rejected, there is no
 * partial data, and the vendors are not shown without the choice or the rules.
 */
async function loadPrivateMode() {
  const [{ online, providers }, { choice }, rules] = await Promise.all([
    primaryStageBridge.listProviders(),
    primaryStageBridge.getProviderChoice(),
    primaryStageBridge.listRules(),
  ]);
  return { online, providers, choice, rules };
}

interface PrivateModeSettingsInput {
  localOnly: boolean;
  /** "Strict" has rules of its own. */
  redactionMode: string;
}

/**
 * The vendors, the choice and the rules come from one loaded record. Local only adds a line of
 * explanation but does not lock the vendors, so a choice can be made ahead; a radio button is
 * disabled by its provider's availability alone.
 */
export function PrivateModeSettings({ localOnly, redactionMode }: PrivateModeSettingsInput) {
  // The mode serves as the revision because the rules depend on it: after a switch to "strict",
  // the list from before would no longer fit.
  const loaded = useLoad(loadPrivateMode, { revision: redactionMode });
  const { data, setData } = loaded;
  const [choiceError, setChoiceError] = useState("");

  // The radio buttons follow data.choice, so a pick shows once the bridge has confirmed it. If the
  // call fails, the earlier vendor stays checked and the error appears above.
  const choose = async (vendor: string) => {
    setChoiceError("");
    try {
      const { choice } = await primaryStageBridge.setProviderChoice({ vendor });
      // Replaces the choice alone, with what the bridge returned and not with the vendor that was
      // asked for. Providers and rules are kept, which saves reading all three again.
      if (data) setData({ ...data, choice });
    } catch (failure) {
      // Kept apart from the loading error, so a failed choice leaves the loaded list in place.
      setChoiceError(errorText(failure));
    }
  };

  return (
    <section className="private-mode" aria-label="Private mode">
      <div className="private-mode__about">
        <h3 className="heading">Private mode answers</h3>
        <p className="lead">
          Private mode searches this computer, hides sensitive details, then sends only the shaped prompt and
          the chat so far straight to the vendor chosen here, using a key kept in the operating system
          credential store.
        </p>
        <FailureLine action={choiceError} load={loaded} />
        {localOnly && <StatusLine>This computer is set to local only, so no vendor is asked.</StatusLine>}
        {data?.online === false && (
          <StatusLine>
            This computer is offline. Cloud vendors are unavailable; searching and shaping stay available.
          </StatusLine>
        )}
      </div>
      <div role="radiogroup" aria-label="Vendor">
        {data?.providers.map((provider) => (
          <label key={provider.vendor} className="choice">
            <input
              type="radio"
              name="private-mode-vendor"
              checked={provider.vendor === data.choice?.vendor}
              disabled={!provider.available}
              onChange={() => void choose(provider.vendor)}
            />
            <strong>{provider.label}</strong>
            <small>{statusText(provider)}</small>
          </label>
        ))}
      </div>
      <div>
        <h4 className="heading">Rules that run on every prompt before it leaves</h4>
        <ul className="private-mode__rules">
          {data?.rules.map((rule) => (
            <li key={rule.id}>{rule.label}</li>
          ))}
        </ul>
      </div>
    </section>
  );
}
