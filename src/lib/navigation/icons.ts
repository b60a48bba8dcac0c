/** Each destination's icon; without one it is drawn as a chat. */
import {
  Bot,
  FolderOpen,
  History,
  LibraryBig,
  MessageSquare,
  MessagesSquare,
  Newspaper,
  Presentation,
  Repeat,
  Share2,
  Store,
  UserRound,
  UsersRound,
} from "lucide-react";
import type { LucideIcon } from "#ui/index.ts";

/**
 * The keys equal the `to` values of the sidebar's entries, letter for letter. An entry that moves
 * to a new path needs its key changed here too.
 */
export const NAV_ICONS: Readonly<Record<string, LucideIcon>> = {
  "/app/chat": MessageSquare,
  "/app/chats": History,
  "/app/projects": FolderOpen,
  "/app/library": LibraryBig,
  "/app/agents": Bot,
  "/app/routines": Repeat,
  "/app/connections": UserRound,
  "/app/feed": Newspaper,
  "/app/rooms": MessagesSquare,
  "/app/groups": UsersRound,
  "/app/shared": Share2,
  "/app/whiteboards": Presentation,
  "/app/marketplace": Store,
};

/**
 * The whole string is looked up, so a deeper path such as "/app/rooms/s1" or one with a query
 * finds no key and falls back.
 */
export const navIcon = (path: string): LucideIcon => NAV_ICONS[path] ?? MessageSquare;
