/** One persona on the profiles page. */
import { Pencil } from "lucide-react";
import { useState } from "react";
import type { Persona } from "#common/api/personas.ts";
import { Badge, Button, Card, IconButton, InlineConfirm, Popover } from "#ui/index.ts";
import { DEFAULT_AVATAR } from "./avatars.ts";
import { AvatarPicker, PersonaAvatar } from "./PersonaAvatar.tsx";

export interface PersonaCardProps {
  persona: Persona;
  /**
   * Marks the card as current and takes away its "Use this persona" button.
   */
  isActive: boolean;
  /**
   * Governs editing and deleting; the avatar can be changed without it.
   */
  canEdit: boolean;
  /** Which playbooks a deletion would leave without it. */
  uses: string;
  deleting: boolean;
  /**
   * The parent holds this state. The card reports opening and closing through `onRequestDelete`
   * and `onCancelDelete`, and the question stays as it was until the parent passes a new value.
   * While it is open, the edit button is hidden.
   */
  confirmingDelete: boolean;
  onRequestDelete(): void;
  onConfirmDelete(): void;
  onCancelDelete(): void;
  /**
   * Gets the id of a design, not its markup.
   */
  onAvatarChange(designId: string): void;
  onUse(): void;
  onEdit(): void;
}

/**
 * The callbacks are gathered in `on`. An empty `uses` is filtered out of the question, which then
 * reads "Really delete?" without a trailing space. A persona without an avatar passes the default
 * id to the picker, so the design that is drawn is also the one shown as pressed.
 */
export function PersonaCard({
  persona,
  isActive,
  canEdit,
  uses,
  deleting,
  confirmingDelete,
  ...on
}: PersonaCardProps) {
  // Whether the avatar picker is open concerns this card alone, so it is kept here, unlike the
  // delete question.
  const [picking, setPicking] = useState(false);
  return (
    <Card as="li" padding="sm" className="persona-card" aria-current={isActive || undefined}>
      <PersonaAvatar avatarRef={persona.avatar_ref} size={36} />
      <Popover
        open={picking}
        onOpenChange={setPicking}
        label={`Avatar of ${persona.name}`}
        className="persona-picker-sheet"
        trigger={
          <IconButton
            label="Change avatar"
            title="Change avatar"
            aria-description={persona.name}
            icon={Pencil}
          />
        }
      >
        <AvatarPicker
          size={28}
          selected={persona.avatar_ref ?? DEFAULT_AVATAR}
          onSelect={(designId) => {
            // Closes the picker before reporting the choice, so it does not stay open while the
            // parent saves.
            setPicking(false);
            on.onAvatarChange(designId);
          }}
        />
      </Popover>
      <div className="persona-card__words">
        <p className="row">
          <strong>{persona.name}</strong>
          {!persona.is_system && <Badge>Custom</Badge>}
          {isActive && <Badge tone="good">Active</Badge>}
        </p>
        {persona.description && <p className="note">{persona.description}</p>}
      </div>
      {!isActive && (
        <Button small onClick={on.onUse}>
          Use this persona
        </Button>
      )}
      {canEdit && (
        <div className="row">
          {!confirmingDelete && (
            <Button small variant="quiet" onClick={on.onEdit}>
              Edit
            </Button>
          )}
          <InlineConfirm
            variant="quiet"
            disabled={deleting}
            question={["Really delete?", uses].filter(Boolean).join(" ")}
            confirmLabel="Delete"
            open={confirmingDelete}
            onOpenChange={(open) => (open ? on.onRequestDelete() : on.onCancelDelete())}
            onConfirm={on.onConfirmDelete}
          />
        </div>
      )}
    </Card>
  );
}
