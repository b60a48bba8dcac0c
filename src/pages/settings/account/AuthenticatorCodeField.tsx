/** The field for an authenticator app's code. It takes digits alone. */
import { readPlainly } from "#common/foldText.ts";
import { TextField } from "#ui/index.ts";

export const SHORTEST_CODE = 6;
const LONGEST_CODE = 8;

export function AuthenticatorCodeField({ value, onChange }: { value: string; onChange(code: string): void }) {
  return (
    <TextField
      label={<span className="unseen">Authenticator code</span>}
      face="code"
      inputMode="numeric"
      autoComplete="one-time-code"
      placeholder="000000"
      value={value}
      autoFocus
      onChange={({ target }) =>
        // Some keyboards have the digits of their own script alone.
        onChange(readPlainly(target.value).text.replace(/\D/g, "").slice(0, LONGEST_CODE))
      }
    />
  );
}
