/** The form that sets the account's spending limits. It keeps what it was opened with. */
import { X } from "lucide-react";
import { type FormEvent, useState } from "react";
import { writeAmount } from "#common/amounts.ts";
import { SPEND_LIMIT_FIELDS, SPEND_LIMIT_RANGE, type SpendLimitField } from "#common/spendLimits.ts";
import {
  AlertLine,
  AmountField,
  Button,
  IconButton,
  LoadingState,
  Notice,
  PopoverHead,
  Segments,
  useLoad,
} from "#ui/index.ts";
import { isAnonymous } from "../chatState.ts";
import { useChat, useWorkbench } from "../useChat.ts";
import type { SpendLimits } from "./api.ts";
import { type SpendLimitDraft, type SpendLimitErrors, saveSpendLimits } from "./limits.ts";
import { usdText } from "./texts.ts";

/**
 * A missing sum counts as zero. The limit is tested by its type and not its truth, so a limit of 0
 * would still show as an amount.
 */
const spentText = (spent: number | undefined, limit: number | null | undefined) =>
  `${usdText(spent ?? 0)} of ${typeof limit === "number" ? usdText(limit) : "no limit"}`;

/**
 * Loads the limits and shows the form only once they are there; until then it shows the reason why
 * not, with a way to close.
 */
export function SpendingLimitsPopover({ onClose }: { onClose(): void }) {
  const { store, spending: api } = useWorkbench();
  const anonymous = useChat(isAnonymous);
  // Read anew each time: other devices set limits too, and every answer spends.
  const limits = useLoad(
    async () => {
      const read = await api.getLimits();
      // Puts the fresh limits into the chat's store as well, so whatever reads them there does not
      // go on with older ones.
      store.setState({ limits: read });
      return read;
    },
    { enabled: !anonymous },
  );
  // A form without the limits in force would show "No limit" and "$0.00" in their place.
  if (limits.data) return <LimitsForm limits={limits.data} onClose={onClose} />;
  // Being signed out is tested first: the load is disabled then, so it would bring neither data
  // nor an error, and the loading line would stand for good.
  return (
    <div className="limits__form">
      {anonymous ? (
        <p>Sign in to Corvane to set spending limits</p>
      ) : limits.error ? (
        <AlertLine onRetry={() => void limits.reload()}>{limits.error.message}</AlertLine>
      ) : (
        <LoadingState label="Reading your limits…" />
      )}
      <Button small onClick={onClose}>
        Close
      </Button>
    </div>
  );
}

/**
 * Mounted only with limits at hand, so each state below can start from them.
 */
function LimitsForm({ limits, onClose }: { limits: SpendLimits; onClose(): void }) {
  const { store, spending: api } = useWorkbench();
  // The fields hold text, so half-typed amounts can stand until saving. The function runs on the
  // first render only, so rendering again does not overwrite what was typed.
  const [draft, setDraft] = useState<SpendLimitDraft>(() => {
    const amount = (field: SpendLimitField) => writeAmount(limits[field]);
    return {
      per_message_usd: amount("per_message_usd"),
      per_day_usd: amount("per_day_usd"),
      per_month_usd: amount("per_month_usd"),
    };
  });
  const [onLimit, setOnLimit] = useState<SpendLimits["on_limit"]>(limits.on_limit);
  // Messages are kept by field, so each shows beside its amount; formError is for failures that
  // belong to no single field.
  const [errors, setErrors] = useState<SpendLimitErrors>({});
  const [formError, setFormError] = useState("");
  const [saving, setSaving] = useState(false);

  const save = async (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    // Clears what the last attempt reported, so a corrected field does not keep its old message
    // while the new save runs.
    setErrors({});
    setFormError("");
    setSaving(true);
    // The limits that the form was opened with go along as base, so the request tells what the
    // user saw as well as what they want.
    const saved = await saveSpendLimits({ api, draft, onLimit, base: limits });
    setSaving(false);
    // A refusal by the service arrives here as a result with ok false, not as a thrown error, so
    // the button is released above in both cases.
    if (saved.ok) {
      // Stores the limits that the save returned, not the typed draft, so the store holds numbers
      // and the sums spent.
      store.setState({ limits: saved.limits });
      onClose();
    } else {
      // The form stays open with the draft untouched, so the user can correct it and save again.
      setErrors(saved.errors);
      setFormError(saved.formError);
    }
  };

  // noValidate keeps the browser's own checks from stopping the submit, so save runs and its
  // messages appear at the fields.
  return (
    <form className="limits__form" onSubmit={save} noValidate>
      <PopoverHead title="Spending limits">
        <IconButton label="Close spending limits" icon={X} onClick={onClose} />
      </PopoverHead>
      {SPEND_LIMIT_FIELDS.map(({ field, label }) => (
        <AmountField
          key={field}
          label={label}
          range={SPEND_LIMIT_RANGE}
          placeholder="No limit"
          value={draft[field]}
          error={errors[field] && <span role="alert">{errors[field]}</span>}
          onChange={(typed) => setDraft({ ...draft, [field]: typed })}
        />
      ))}
      <Segments<SpendLimits["on_limit"]>
        legend="When a message is over its limit"
        value={onLimit}
        options={[
          { value: "ask", label: "Ask me" },
          { value: "block", label: "Block" },
        ]}
        onPick={setOnLimit}
      />
      <p className="note">
        A limit for a day or a month always blocks what costs something. In Private mode, no limit does.
      </p>
      <p className="note">
        Spent today: {spentText(limits.spent_today_usd, limits.per_day_usd)}
        <br />
        Spent this month: {spentText(limits.spent_month_usd, limits.per_month_usd)}
      </p>
      {formError && (
        <Notice kind="error" role="alert">
          {formError}
        </Notice>
      )}
      <Button type="submit" variant="primary" busy={saving && "Saving…"}>
        Save limits
      </Button>
    </form>
  );
}
