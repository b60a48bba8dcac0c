/** The user's spaces. */
import { House, Plus } from "lucide-react";
import { useState } from "react";
import { Link, useNavigate } from "react-router";
import { pluralize } from "#common/text.ts";
import { Button, SvgIcon, useLoad } from "#ui/index.ts";
import { EmptyPanel } from "../../components/EmptyPanel.tsx";
import { PageIntro } from "../../components/PageIntro.tsx";
import { LoadedList } from "./parts/LoadedList.tsx";
import { listSpaces, type SpaceType } from "./rooms/api.ts";
import { CreateSpaceDialog } from "./rooms/createDialogs.tsx";
import { SPACE_TYPE_LOOKS } from "./rooms/tables.ts";

/**
 * Each row looks its icon and label up in `SPACE_TYPE_LOOKS` by the space's type, so a new type
 * needs an entry there before the service sends it.
 */
export default function Rooms() {
  // The whole result goes to `LoadedList`, not just the data, while `isShared` reads the data from
  // the same result.
  const spaces = useLoad(listSpaces);
  // The dialog is mounted only while this is true, so what was typed in a closed one is gone at
  // the next opening.
  const [isCreating, setCreating] = useState(false);
  // A created space is opened at once. The list here isn't patched, because the page is left in
  // the same step.
  const navigate = useNavigate();
  // Tells whether a name needs its owner beside it. With two spaces called Garden the filter finds
  // 2, and 2 > 1 adds the owner to both rows; a single Garden gives 1 and stays plain. The space
  // itself is among those counted, hence 1 and not 0. Before the list has loaded, the answer is
  // false.
  const isShared = (name: string) => (spaces.data ?? []).filter((space) => space.name === name).length > 1;
  return (
    <div className="page flow">
      <PageIntro
        title="Rooms"
        action={
          <Button variant="primary" onClick={() => setCreating(true)}>
            <SvgIcon of={Plus} small /> New Space
          </Button>
        }
      >
        Shared spaces for your team or community
      </PageIntro>
      <LoadedList
        list={spaces}
        what="your spaces"
        empty={<EmptyPanel icon={House} title="No spaces yet." text="Create one to get started." />}
      >
        {({ id, name, type, room_count, owner }) => (
          <li key={id}>
            <Link className="people-link" to={`/app/rooms/${id}`}>
              <SvgIcon of={SPACE_TYPE_LOOKS[type as SpaceType].icon} />
              <span className="ruled-list__main">
                <strong>{name}</strong>
                <span className="note">
                  {SPACE_TYPE_LOOKS[type as SpaceType].label}
                  {owner && isShared(name) && ` of @${owner}`}
                </span>
              </span>
              {room_count > 0 && <span className="note">{pluralize(room_count, "room")}</span>}
            </Link>
          </li>
        )}
      </LoadedList>
      {isCreating && (
        <CreateSpaceDialog
          onCreated={({ id }) => navigate(`/app/rooms/${id}`)}
          onClose={() => setCreating(false)}
        />
      )}
    </div>
  );
}
