/** The capabilities that the account can call on, each with its system prompt. */
import { useState } from "react";
import { Badge, Card, CardHeader, LoadingState, PickRow, useLoad } from "#ui/index.ts";
import { PageIntro } from "../../components/PageIntro.tsx";
import { QueryError } from "../../components/QueryError.tsx";
import { listSkills } from "./playbooks/api.ts";

/**
 * Lists the capabilities and shows the system prompt of the one picked, below the list. Picking
 * the current row again closes the prompt.
 */
export default function Skills() {
  const skills = useLoad(listSkills);
  // Only the id is kept, not the record. After a reload the prompt is looked up in the new list,
  // so it shows the new text.
  const [selectedId, setSelectedId] = useState<string>();
  // Undefined while nothing is picked, before the list has loaded, or when the picked id is no
  // longer in it; the card is then left out.
  const selected = skills.data?.find(({ id }) => id === selectedId);
  return (
    <div className="page flow">
      <PageIntro title="Capabilities">
        Reusable playbook capabilities that extend how the AI responds.
      </PageIntro>
      {skills.loading && <LoadingState label="Loading..." />}
      <QueryError error={skills.error} onRetry={skills.reload} />
      <div>
        {skills.data?.map(({ id, name, description, builtin }) => (
          <PickRow
            key={id}
            title={name}
            end={builtin && <Badge>built-in</Badge>}
            note={description}
            current={id === selectedId}
            onPick={() => setSelectedId(id === selectedId ? undefined : id)}
          />
        ))}
      </div>
      {selected && (
        <Card>
          <CardHeader level={2} title="System prompt" />
          <div className="code">
            <pre>{selected.prompt_text}</pre>
          </div>
        </Card>
      )}
    </div>
  );
}
