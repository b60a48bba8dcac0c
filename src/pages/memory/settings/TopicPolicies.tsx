/** For each topic: remember it, ask first, or never. The controls show what is stored. */
import { useState } from "react";
import type { TopicPreference } from "#common/memory.ts";
import { AlertLine, Button, Checkbox, errorText, Select, Skeleton, useLoad } from "#ui/index.ts";
import { QueryError } from "../../../components/QueryError.tsx";
import { useDraft } from "../../../lib/drafts/useDraft.ts";
import { onSubmit } from "../../../lib/onSubmit.ts";
import { listTopicPolicies, setTopicPolicy } from "../api.ts";
import { Section } from "../parts.tsx";

const POLICIES = [
  ["remember", "Remember"],
  ["ask", "Ask first"],
  ["never", "Never remember"],
] as const;

/**
 * A topic has no blanks. Without a sign between its words, "Frau Petersen" would be one word that no text holds, and "Never
 * remember" would keep nothing back.
 */
const toTopic = (typed: string) => typed.replace(/\s+/g, "-").replace(/[^\p{L}\p{M}\p{N}_.-]/gu, "");

export function TopicPolicies() {
  const { data: policies, error: loadError, reload, setData } = useLoad(listTopicPolicies);
  const [newTopic, setNewTopic] = useDraft<string>("memory:topic", "");
  const [error, setError] = useState("");

  /** Not through `useAction`: it would drop a change of one row while another row's is under way. */
  async function save(wanted: TopicPreference, seen = wanted): Promise<boolean> {
    setError("");
    try {
      const stored = await setTopicPolicy(wanted, seen);
      setData((listed) => [...listed.filter(({ topic }) => topic !== stored.topic), stored]);
      return true;
    } catch (failure) {
      setError(errorText(failure));
      // It may have been changed elsewhere.
      void reload();
      return false;
    }
  }

  async function addTopic() {
    // Adding a topic again must not weaken its "Never remember". What is stored already, the service keeps.
    const topic = toTopic(newTopic).replace(/^-+|-+$/g, "");
    const isListed = policies?.some((listed) => listed.topic === topic.toLowerCase());
    if (!topic || isListed || (await save({ topic, policy: "ask", sensitiveConsent: false })))
      setNewTopic("");
  }

  return (
    <Section
      title="Topics to handle carefully"
      text="For each topic, choose whether Corvane remembers it, asks you first, or never remembers it. You can change this any time."
    >
      <QueryError error={loadError} onRetry={reload} />
      {error && <AlertLine>{error}</AlertLine>}
      {!policies && !loadError && <Skeleton label="Loading memory settings…" />}
      <form className="memory-inline-form" onSubmit={onSubmit(addTopic)}>
        <input
          className="input"
          aria-label="New memory topic"
          placeholder="For example: health"
          maxLength={64}
          value={newTopic}
          onChange={({ target, nativeEvent }) => {
            // An input method parts the syllables of an unfinished word, and ends it if they are changed.
            const { isComposing } = nativeEvent as InputEvent;
            setNewTopic(isComposing ? target.value : toTopic(target.value));
          }}
        />
        <Button type="submit" disabled={!policies || !newTopic}>
          Add topic
        </Button>
      </form>
      {policies?.length === 0 && <p className="note">No topics yet. Corvane uses its standard rules.</p>}
      <ul className="ruled-list">
        {policies?.map((row) => (
          <li key={row.topic}>
            <div className="ruled-list__main">
              <strong>{row.topic}</strong>
            </div>
            <Select
              aria-label={`${row.topic} retention`}
              value={row.policy}
              options={POLICIES}
              onPick={(policy) => save({ ...row, policy }, row)}
            />
            <Checkbox
              checked={row.sensitiveConsent}
              onChange={({ target }) => save({ ...row, sensitiveConsent: target.checked }, row)}
            >
              OK to remember sensitive details
            </Checkbox>
          </li>
        ))}
      </ul>
    </Section>
  );
}
