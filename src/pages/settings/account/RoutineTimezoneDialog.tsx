/** After a change of time zone: moves the chosen routines along, so that they keep their clock time. */
import { useState } from "react";
import { pluralize } from "#common/text.ts";
import { Button, Checkbox, Dialog, useAction, useLoad } from "#ui/index.ts";
import { loadRoutines, moveRoutines } from "../api.ts";
import { ErrorLine, WhenLoaded } from "../parts/index.ts";
import { toggleItem } from "../parts/lists.ts";

/**
 * TimeZoneField opens this after the new zone has been saved, so "Keep as-is" leaves the routines
 * alone but doesn't undo the change of zone. Only the zone and the chosen IDs are sent; the cron
 * expressions are shown for recognition and not edited here.
 */
export function RoutineTimezoneDialog({ newTz, onClose }: { newTz: string; onClose(): void }) {
  const routines = useLoad(loadRoutines);
  // Holding the routines left out, rather than those chosen, means that all of them are ticked as
  // soon as the list arrives, with no second step to fill the state.
  const [leftOut, setLeftOut] = useState<string[]>([]);
  const { busy, error, run } = useAction();
  // With routines a, b and c and b left out, this gives a and c. It is empty during the load,
  // after a failed one and when there are no routines, and an empty choice disables the update
  // button.
  const chosen = (routines.data ?? []).map(({ id }) => id).filter((id) => !leftOut.includes(id));

  const update = async () => {
    // After a failure the dialog stays open with the same choices and the error, ready for another
    // try.
    if (await run(() => moveRoutines(newTz, chosen))) onClose();
  };

  return (
    <Dialog
      open
      size="sm"
      title="Update routine timezones?"
      description={
        <>
          Update existing routines to fire at the same clock time in <strong>{newTz}</strong>?
        </>
      }
      onOpenChange={onClose}
      foot={
        <>
          <Button onClick={onClose}>Keep as-is</Button>
          <Button
            variant="primary"
            busy={busy && "Updating…"}
            disabled={chosen.length === 0}
            onClick={update}
          >
            Update {pluralize(chosen.length, "routine")}
          </Button>
        </>
      }
    >
      <WhenLoaded query={routines} what="your routines" label="Loading routines…">
        {(list) => (
          <div className="routine-choices">
            {list.length === 0 && <p className="note">No routines to update.</p>}
            {list.map(({ id, name, schedule_cron }) => (
              <Checkbox
                key={id}
                checked={chosen.includes(id)}
                onChange={() => setLeftOut(toggleItem(leftOut, id))}
              >
                {name} <code className="settings-code">{schedule_cron}</code>
              </Checkbox>
            ))}
          </div>
        )}
      </WhenLoaded>
      <ErrorLine text={error} />
    </Dialog>
  );
}
