/** Finds people by handle or name, and offers one action for each. */
import { useState } from "react";
import type { SocialUser } from "#common/api/people/social.ts";
import { SearchField, useFoundNews, useLoad, useSettledValue } from "#ui/index.ts";
import { ActionButton } from "../parts/ActionButton.tsx";
import { LoadedList } from "../parts/LoadedList.tsx";
import { searchUsers } from "./api.ts";
import { PersonRow } from "./PersonRow.tsx";

/**
 * A search field whose settled text loads matching people, each shown with one button that the
 * parent defines. Typing changes the text at once, while the request follows the settled query. A
 * successful action either empties the field or takes that person out of the loaded results.
 */
export interface PeopleSearchProps {
  placeholder: string;
  actionLabel: string;
  action(user: SocialUser): Promise<unknown>;
  onError(text: string): void;
  /** Empties the field after the action; otherwise only that person leaves the results. */
  clearsAfterAction?: boolean;
}

export function PeopleSearch({
  placeholder,
  actionLabel,
  action,
  onError,
  clearsAfterAction,
}: PeopleSearchProps) {
  const [text, setText] = useState("");
  // Trimmed first, so a space at the end starts no new search. Before there is a settled value,
  // the query counts as empty.
  const [query = ""] = useSettledValue(text.trim(), 300);
  // An empty query sends no request.
  const results = useLoad(() => searchUsers(query), { key: query, enabled: query !== "" });
  useFoundNews(query, results.data?.length, "person", "people");

  async function act(user: SocialUser) {
    // If the action fails, the field and the results stay as they are, and the button reports the
    // error through onError.
    await action(user);
    // This hides the results at once, because the list depends on the typed text and not on the
    // settled query.
    if (clearsAfterAction) setText("");
    else results.setData((users) => users.filter(({ id }) => id !== user.id));
  }

  return (
    <search className="flow">
      <SearchField
        label={placeholder}
        placeholder={placeholder}
        maxLength={200}
        value={text}
        onType={setText}
      />
      {text.trim() !== "" && (
        <LoadedList list={results} what="the results" loadingLabel="Searching..." empty="No users found.">
          {(user) => (
            <PersonRow key={user.id} person={user}>
              <ActionButton action={() => act(user)} onError={onError}>
                {actionLabel}
              </ActionButton>
            </PersonRow>
          )}
        </LoadedList>
      )}
    </search>
  );
}
