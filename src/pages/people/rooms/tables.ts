/** The names and icons of space types, room modes and entry kinds. */
import {
  Bot,
  Briefcase,
  Building2,
  CircleCheck,
  ClipboardList,
  FileText,
  History,
  Lock,
  type LucideIcon,
  MessageCircle,
  Microscope,
  Pin,
  Play,
  Star,
  Zap,
} from "lucide-react";
import type { RoomActivityEvent, RoomMode } from "#common/api/people/rooms.ts";
import type { SpaceType } from "./api.ts";

/**
 * Lookup tables that give the vocabulary of spaces, rooms and entries its labels and icons, with
 * two small tests on room modes and activity events. Keys come from the shared types where the set
 * is closed, and are plain strings for entry kinds.
 */
interface Look {
  readonly label: string;
  readonly icon: LucideIcon;
}

/**
 * As a Record over the type, it fails to compile when a space type has no look.
 */
export const SPACE_TYPE_LOOKS: Record<SpaceType, Look> = {
  team: { label: "Team", icon: Briefcase },
  organization: { label: "Organization", icon: Building2 },
  interest: { label: "Interest Group", icon: Star },
};

/**
 * The description is the note under each mode in the dialog that makes a room.
 */
export const ROOM_MODE_LOOKS: Record<RoomMode, Look & { description: string }> = {
  chat: { label: "Chat", icon: MessageCircle, description: "Open conversation" },
  brainstorm: { label: "Brainstorm", icon: Zap, description: "Ideation and synthesis" },
  research: { label: "Research", icon: Microscope, description: "Deep investigation" },
  planning: { label: "Planning", icon: ClipboardList, description: "Goals and tasks" },
  reflection: { label: "Reflection", icon: History, description: "Review and summarize" },
};

export const hasCanvas = (mode: RoomMode): boolean => mode === "planning" || mode === "brainstorm";

/** What changes the space's list of rooms, or what the user may do there, and no entry. */
export const isOfSpace = ({ kind }: RoomActivityEvent): boolean =>
  kind === "new room" || kind === "role changed" || kind.startsWith("mode changed");

/**
 * A Map, because not every kind has a label: looking up "message" gives undefined, which the
 * caller has to handle.
 */
export const ROOM_ENTRY_LABELS = new Map<string, Look>([
  ["synthesis", { label: "Synthesis", icon: Bot }],
  ["aside", { label: "Private aside", icon: Lock }],
  ["memory", { label: "Memory", icon: Pin }],
  ["summary", { label: "Summary", icon: FileText }],
  ["decision", { label: "Decision", icon: CircleCheck }],
  ["action", { label: "Action", icon: Play }],
]);
