/** Small pieces that the pages of this area are put together from. */

import { type ComponentProps, type ReactNode, useId } from "react";
import { formatFixedUsd } from "#common/figures.ts";
import { showHiddenSigns } from "#common/visibleSigns.ts";
import { CardHeader, Field, Notice, Select, type SelectProps, TextField, useAction } from "#ui/index.ts";
import { onSubmit } from "../../lib/onSubmit.ts";
import "../../components/PageIntro.css";
import "./work.css";

export const formatDollars = (amount: number | null | undefined, decimals = 4): string =>
  amount === null || amount === undefined ? "—" : formatFixedUsd(amount, decimals);

export const formatDateTime = (time: string | Date): string => new Date(time).toLocaleString();

/** An action with a busy mark of its own, whose failure goes to an error line that several actions share. */
export function useReportedAction(setError: (text: string) => void, explain: (failure: unknown) => string) {
  const { busy, run } = useAction((failure) => {
    setError(explain(failure));
    return "";
  });
  return {
    busy,
    run: (work: () => Promise<unknown>) =>
      run(() => {
        setError("");
        return work();
      }),
  };
}

/** A region named by its heading. */
export function Section({
  title,
  note,
  actions,
  children,
}: {
  title: ReactNode;
  note?: ReactNode;
  actions?: ReactNode;
  children: ReactNode;
}) {
  const id = useId();
  return (
    <section className="flow work-section" aria-labelledby={id}>
      <CardHeader level={2} title={<span id={id}>{title}</span>} note={note} actions={actions} />
      {children}
    </section>
  );
}

export function Form({
  label,
  onSend,
  ...form
}: { label: string; onSend(): unknown } & ComponentProps<"form">) {
  return <form className="work-fields" aria-label={label} onSubmit={onSubmit(onSend)} {...form} />;
}

/** Without these, browsers take "26" for the year 26, and let a year grow to six digits. */
export const DayField = (props: ComponentProps<typeof TextField>) => (
  <TextField type="date" min="1970-01-01" max="9999-12-31" {...props} />
);

export function SelectField<Value extends string>({
  label,
  ...select
}: { label: string } & SelectProps<Value>) {
  return (
    <Field label={label}>
      <Select {...select} />
    </Field>
  );
}

/** Always on the page, because screen readers announce only changes to a region that they know. */
export function NoticeLine({ text }: { text: string }) {
  return (
    <div className="work-notice" role="status">
      {text && <Notice kind="success">{text}</Notice>}
    </div>
  );
}

/**
 * For a text that somebody lets others read: drawn as Markdown it would hide where links lead, and what stands in comments.
 */
export const WholeText = ({ text }: { text: string }) => <CodeBlock>{showHiddenSigns(text)}</CodeBlock>;

/** Text as it came, with its line breaks. */
export function CodeBlock({ children }: { children: ReactNode }) {
  return (
    <div className="code work-code">
      <pre>{children}</pre>
    </div>
  );
}
