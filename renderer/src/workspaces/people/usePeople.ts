/** The account's teams, spaces and whiteboards. After every change everything is read again. */

import { useCallback, useContext, useEffect, useRef, useState } from "react";
import { errorText, useLatest } from "#ui/index.ts";
import { AccountChanges } from "../../app/shellState.ts";
import { collaborationBridge, type Result, teamsBridge } from "../../lib/bridge/index.ts";
import { askFor } from "../../lib/questions.ts";

export type Team = Result<"teams.list">["teams"][number];
export type Space = Result<"collaboration.listSpaces">["spaces"][number];
export type Whiteboard = Result<"collaboration.listWhiteboards">["whiteboards"][number];

const POLL_MS = 15_000;

/** Runs a change under a name that tells which one is under way; answers whether it worked. */
export type Act = (key: string, work: () => Promise<unknown>) => Promise<boolean>;

export function usePeople() {
  /** What was read last. Undefined until then: a list that could not be read is no empty one. */
  const [teams, setTeams] = useState<readonly Team[]>();
  const [team, setTeam] = useState<Team>();
  /** The team that was pressed or made last, anew each time: the room below is then the same team's. */
  const [picked, setPicked] = useState<{ readonly id: string }>();
  const [spaces, setSpaces] = useState<readonly Space[]>();
  const [whiteboards, setWhiteboards] = useState<readonly Whiteboard[]>();
  /** Both lists were read: what they lack is gone, or was another account's. */
  const [complete, setComplete] = useState(false);
  const [loading, setLoading] = useState(true);
  const [error, setError] = useState("");
  const [busy, setBusy] = useState("");
  const beginLists = useLatest();
  const beginTeam = useLatest();
  /** The team that the user looks at or has just asked for. */
  const wanted = useRef<string | undefined>(undefined);
  /** Why the lists could not be read. Once they can, that is no longer true; what an action said still is. */
  const unread = useRef("");
  /** Likewise of the team. */
  const unreadTeam = useRef("");

  const select = useCallback(
    async (id: string) => {
      wanted.current = id;
      const isWanted = beginTeam();
      try {
        const answer = await teamsBridge.get(id);
        if (!isWanted()) return;
        setTeam(answer.team);
        setError((shown) => (shown === unreadTeam.current ? "" : shown));
      } catch (failure) {
        if (!isWanted()) return;
        unreadTeam.current = errorText(failure);
        setError(unreadTeam.current);
      }
    },
    [beginTeam],
  );

  const read = useCallback(async () => {
    const isNewest = beginLists();
    const [teamList, spaceList, boardList] = await Promise.allSettled([
      teamsBridge.list(),
      collaborationBridge.listSpaces(),
      collaborationBridge.listWhiteboards(),
    ]);
    if (!isNewest()) return;
    setLoading(false);
    if (teamList.status === "rejected") {
      unread.current = errorText(teamList.reason);
      setError(unread.current);
      return;
    }
    setError((shown) => (shown === unread.current ? "" : shown));
    if (spaceList.status === "fulfilled") setSpaces(spaceList.value.spaces);
    if (boardList.status === "fulfilled") setWhiteboards(boardList.value.whiteboards);
    setComplete(spaceList.status === "fulfilled" && boardList.status === "fulfilled");
    setTeams(teamList.value.teams);
    const { teams: listed } = teamList.value;
    const shown = listed.find(({ id }) => id === wanted.current) ?? listed[0];
    if (shown) await select(shown.id);
    else setTeam(undefined);
  }, [beginLists, select]);

  const load = useCallback(() => {
    setError("");
    return read();
  }, [read]);
  const accountChanges = useContext(AccountChanges);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another account has other people
  useEffect(() => {
    void load();
    // Others make spaces and whiteboards too.
    const poll = window.setInterval(read, POLL_MS);
    return () => window.clearInterval(poll);
  }, [load, read, accountChanges]);

  const act: Act = async (key, work) => {
    setBusy(key);
    setError("");
    try {
      await work();
      await load();
      return true;
    } catch (failure) {
      setError(errorText(failure));
      return false;
    } finally {
      setBusy("");
    }
  };

  const pick = (id: string) => {
    setPicked({ id });
    void select(id);
  };
  const createTeam = async () => {
    const name = await askFor("Team name");
    // Whoever is invited next is meant for the new team.
    if (name) void act("create", async () => pick((await teamsBridge.create(name)).team.id));
  };

  return {
    ...{ teams, team, picked, spaces, whiteboards, complete },
    ...{ loading, error, busy, pick, load, act, createTeam },
  };
}
