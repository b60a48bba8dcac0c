/**
 * The field for every amount in US dollars. It holds the text that was typed, which `amountOf` reads, and says what is
 * wrong with it once the user goes on. A form that the browser checks is not sent with a faulty one.
 */
import { type ComponentProps, useEffect, useRef, useState } from "react";
import { type AmountRange, readAmount } from "#common/amounts.ts";
import { TextField } from "./TextField.tsx";

export interface AmountFieldProps
  extends Omit<ComponentProps<typeof TextField>, "min" | "max" | "onChange" | "ref" | "type" | "value"> {
  readonly value: string;
  readonly range?: AmountRange;
  onChange(typed: string): void;
}

export function AmountField({ value, range, onChange, error, ...field }: AmountFieldProps) {
  const input = useRef<HTMLInputElement>(null);
  const [isLeft, setLeft] = useState(false);
  const read = readAmount(value, range);
  const fault = "error" in read ? read.error : "";
  useEffect(() => input.current?.setCustomValidity(fault), [fault]);
  return (
    <TextField
      inputMode="decimal"
      autoComplete="off"
      {...field}
      ref={input}
      value={value}
      error={error || (isLeft && fault)}
      onChange={(event) => {
        setLeft(false);
        onChange(event.target.value);
      }}
      onBlur={() => setLeft(true)}
    />
  );
}
