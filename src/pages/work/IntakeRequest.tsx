/** The public request form: whoever has its link sends a request into a project, without an account. */
import { type ChangeEvent, useState } from "react";
import { useParams, useSearchParams } from "react-router";
import type { IntakeField, IntakeForm } from "#common/api/work/setup.ts";
import { MAX_ANSWER_LENGTHS } from "#common/work.ts";
import { Button, Card, Field, LoadingState, UnsentNotice, useAction, useLoad } from "#ui/index.ts";
import { ProblemList } from "../../components/ProblemList.tsx";
import { useUnsavedChanges } from "../../lib/drafts/unsaved.ts";
import { loadIntakeForm, sendIntakeRequest } from "./api.ts";
import { Form, SelectField } from "./parts.tsx";

const TOO_MANY = "Too many requests right now. Wait a minute and try again.";
const REFUSED = "Your request could not be sent. Check the answers and try again.";
const OFFLINE = "Your request could not be sent. Check your connection and try again.";

function Answer({
  field,
  value,
  onChange,
}: {
  field: IntakeField;
  value: string;
  onChange(value: string): void;
}) {
  const { type, required, options = [] } = field;
  const label = required ? `${field.label} (required)` : field.label;
  if (type === "select") {
    const choices = [...new Set(options)].map((option) => [option, option] as const);
    return (
      <SelectField
        label={label}
        required={required}
        value={value}
        options={[["", "Choose one"], ...choices]}
        onPick={onChange}
      />
    );
  }
  const control = {
    className: "input",
    required,
    value,
    maxLength: MAX_ANSWER_LENGTHS[type],
    onChange: (event: ChangeEvent<{ value: string }>) => onChange(event.target.value),
  };
  return (
    <Field label={label}>
      {type === "text" ? <input {...control} /> : <textarea rows={4} {...control} />}
    </Field>
  );
}

function Message({ title, children }: { title: string; children: string }) {
  return (
    <div className="flow" role="status">
      <h1 className="title">{title}</h1>
      <p className="lead">{children}</p>
    </div>
  );
}

const UNAVAILABLE = (
  <Message title="This form is not available">
    The link may have been turned off or replaced. Ask the person who shared it for a new link.
  </Message>
);

function RequestForm({ form, token }: { form: IntakeForm; token: string }) {
  // A map, because a question may have a key such as "constructor".
  const [values, setValues] = useState(new Map<string, string>());
  const [answer, setAnswer] = useState<{ status: number; problems: string[] }>();
  const sending = useAction(() => OFFLINE);
  const isWritten = answer?.status !== 201 && [...values.values()].some((value) => value.trim());
  useUnsavedChanges(isWritten, "Your request is not sent.");
  const send = () =>
    sending.run(async () => {
      setAnswer(undefined);
      setAnswer(await sendIntakeRequest(form.id, token, Object.fromEntries(values)));
    });

  if (answer?.status === 201) return <Message title="Thank you">Your request was received.</Message>;
  if (answer?.status === 404) {
    const written = form.fields.flatMap(({ key, label }) =>
      values.get(key)?.trim() ? `${label}: ${values.get(key)}` : [],
    );
    return (
      <div className="flow">
        {UNAVAILABLE}
        {written.length > 0 && (
          <UnsentNotice
            reason="Your request was not sent."
            text={written.join("\n\n")}
            onDiscard={() => setValues(new Map())}
          />
        )}
      </div>
    );
  }
  function listProblems(): string[] {
    if (!answer) return sending.error ? [sending.error] : [];
    if (answer.status === 429) return [TOO_MANY];
    return answer.problems.length > 0 ? answer.problems : [REFUSED];
  }
  return (
    <Form label={form.title} className="flow" onSend={send}>
      <h1 className="title">{form.title}</h1>
      {form.description && <p className="lead">{form.description}</p>}
      {form.fields.map((field) => (
        <Answer
          key={field.key}
          field={field}
          value={values.get(field.key) ?? ""}
          onChange={(value) => setValues(new Map(values).set(field.key, value))}
        />
      ))}
      <p className="note">
        Whoever shared this form with you reads what you send, and so can their team. Never enter a password
        here.
      </p>
      <ProblemList problems={listProblems()} />
      <Button type="submit" variant="send" busy={sending.busy && "Sending…"}>
        Send request
      </Button>
    </Form>
  );
}

export default function IntakeRequest() {
  const { formId = "" } = useParams();
  const token = useSearchParams()[0].get("token") ?? "";
  const { data: form, loading } = useLoad(() => loadIntakeForm(formId, token), { key: [formId, token] });
  return (
    <main className="work-intake">
      <Card padding="lg">
        {loading && <LoadingState label="Loading the form…" />}
        {!loading && (form ? <RequestForm form={form} token={token} /> : UNAVAILABLE)}
      </Card>
    </main>
  );
}
