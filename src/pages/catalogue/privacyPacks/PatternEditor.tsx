/** The fields of one pattern of a privacy pack. */
import {
  findSyntaxError,
  PATTERN_VALIDATORS,
  type PseudonymizerPattern,
  RESERVED_PREFIXES,
} from "#common/catalogue/manifest.ts";
import { Button, Card, CardHeader, Checkbox, Field, Select, TextField, useSettledValue } from "#ui/index.ts";
import { toggleInList } from "../marketplace/formParts.tsx";

/**
 * One pattern is drawn as a controlled form that keeps no copy of it. Each edit goes up through
 * onChange as a whole new pattern with one field replaced, and shows once the caller passes that
 * pattern back in. Only the syntax check lags behind, since it works on a delayed copy of the
 * expression and its flags.
 */
const CHECK_DELAY_MS = 200;
/**
 * The empty id stands for no validator. Picking it stores undefined, so a pattern never gets an
 * empty validator name from here.
 */
const VALIDATOR_OPTIONS = [["", "None"] as const, ...PATTERN_VALIDATORS.map((id) => [id, id] as const)];
const FLAGS = [
  ["i", "Case-insensitive"],
  ["u", "Unicode"],
] as const;

export interface PatternEditorProps {
  pattern: PseudonymizerPattern;
  /**
   * Zero-based: position 0 is titled "Pattern 1". Both callbacks hand the same number back, so it
   * must match the pattern's place in the caller's list.
   */
  position: number;
  onChange(position: number, pattern: PseudonymizerPattern): void;
  onRemove(position: number): void;
}

export function PatternEditor({ pattern, position, onChange, onRemove }: PatternEditorProps) {
  const { id, label, prefix, regex, flags = "", validate } = pattern;
  // The fields are laid over the pattern of the current render. An edit that touches two fields
  // must pass both in one call, because a second call before the next render would start from the
  // old pattern and drop the first change.
  const change = (fields: Partial<PseudonymizerPattern>) => onChange(position, { ...pattern, ...fields });
  // Expression and flags settle together, so the check never pairs a new expression with old
  // flags. Flags "iu" are checked as "giu".
  const [settled] = useSettledValue({ regex, flags }, CHECK_DELAY_MS);
  return (
    <Card as="li" className="flow">
      <CardHeader
        level={2}
        title={`Pattern ${position + 1}`}
        actions={
          <Button small variant="quiet" onClick={() => onRemove(position)}>
            Remove
          </Button>
        }
      />
      <div className="market-pair">
        <TextField
          label="Identifier"
          placeholder="my-pattern"
          value={id}
          onChange={(event) => change({ id: event.target.value.toLowerCase() })}
        />
        <TextField
          label="Label"
          placeholder="My custom value"
          value={label}
          onChange={(event) => change({ label: event.target.value })}
        />
      </div>
      <div className="market-pair">
        <TextField
          label="Token prefix"
          placeholder="MYVALUE"
          maxLength={20}
          error={RESERVED_PREFIXES.includes(prefix) && "Reserved prefix"}
          value={prefix}
          onChange={(event) => change({ prefix: event.target.value.toUpperCase() })}
        />
        <Field label="Validator (optional)">
          <Select
            value={validate ?? ""}
            options={VALIDATOR_OPTIONS}
            onPick={(picked) => change({ validate: picked || undefined })}
          />
        </Field>
      </div>
      <TextField
        label="Regular expression"
        face="code"
        placeholder={String.raw`\b[A-Z]{2}\d{6}\b`}
        error={settled && findSyntaxError(settled.regex, `g${settled.flags}`)}
        value={regex}
        onChange={(event) => change({ regex: event.target.value })}
      />
      <div className="row">
        {FLAGS.map(([flag, name]) => (
          <Checkbox
            key={flag}
            checked={flags.includes(flag)}
            onChange={() => change({ flags: toggleInList([...flags], flag).join("") })}
          >
            {name}
          </Checkbox>
        ))}
      </div>
    </Card>
  );
}
