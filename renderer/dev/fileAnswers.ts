/** The files that the made-up user has added and shares. */
import type { Result } from "#core/bridge/contract.ts";
import type { Answers } from "./fakeBridge.ts";

/**
 * Plays a small file index and the shares built on it. Both are lists inside fileAnswers, which
 * its functions read and change, so adding, sharing and removing have lasting effects until the
 * answers are built again. The two lists meet in the path: a share can be asked about only while
 * its path is in the index. Reads of a share go through one lookup that works this out afresh, and
 * the list of shares is cut down from the same details.
 */
const HOME = "/home/mara/projects";

export function fileAnswers(): Answers {
  let entries: Result<"files.listIndexed">["entries"] = [
    {
      path: `${HOME}/harbour-library/survey`,
      sourceType: "folder",
      indexedAt: "2026-12-16T09:12:00.000Z",
      fileCount: 42,
      symbolCount: 1180,
      leftOutCount: 6,
      tooManyCount: 0,
    },
    {
      path: `${HOME}/harbour-library/damp-report-2019.pdf`,
      sourceType: "file",
      indexedAt: "2026-12-11T14:03:00.000Z",
      fileCount: 1,
      symbolCount: 64,
      leftOutCount: 0,
      tooManyCount: 0,
    },
  ];
  // The askable values written here are overwritten on every read by share. The first share's path
  // is in the index from the start, the second one's is not.
  let shares: Result<"files.getShare">[] = [
    {
      shareId: "s1",
      name: "survey",
      memberCount: 2,
      planeBadge: "private-synced",
      syncState: "incomplete",
      folderSync: false,
      kind: "folder",
      askable: true,
      path: `${HOME}/harbour-library/survey`,
      sizeBytes: 48_300_000,
      members: [
        { memberId: "m1", handle: "@jonas", permission: "contribute" },
        { memberId: "m2", handle: "@ines", permission: "read", expiresAt: "2027-03-01T17:00:00.000Z" },
      ],
      tree: [
        { path: "drawings", type: "folder" },
        { path: "drawings/bays-5-6.pdf", type: "file", sizeBytes: 1_840_000 },
        { path: "joists.csv", type: "file", sizeBytes: 1536 },
      ],
      treeTruncated: false,
      leftOut: { count: 2, names: ["id_card-surveyor.jpg", "opening-talk.key"] },
      activity: [
        { at: "2026-12-18T09:31:00.000Z", text: "@jonas changed joists.csv" },
        { at: "2026-12-16T09:12:00.000Z", text: "Shared with @ines" },
      ],
    },
    {
      shareId: "s2",
      name: "summer-school",
      memberCount: 1,
      planeBadge: "private-synced",
      syncState: "offline",
      folderSync: true,
      kind: "folder",
      askable: false,
      path: `${HOME}/summer-school`,
      sizeBytes: 0,
      members: [],
      missing: { count: 214, device: "laptop" },
      tree: [],
      treeTruncated: false,
      activity: [],
    },
  ];
  // The copy is shallow: its members array is the stored one, and the functions that edit members
  // depend on that.
  const share = (id: string) => {
    const found = shares.find(({ shareId }) => shareId === id);
    // The fake bridge turns the throw into a failed call with this message, so callers need no
    // check of their own.
    if (!found) throw new Error("That share no longer exists.");
    // Asks the index at the time of the call. Once the summer-school folder is added with
    // files.addToIndex, s2 becomes askable without any change to shares.
    return { ...found, askable: entries.some(({ path }) => path === found.path) };
  };
  // No dialog opens; the kind alone decides the path. The folder given is the one that s2 shares,
  // so choosing it and adding it to the index makes that share askable.
  const pick = (sourceType: "file" | "folder") => ({
    canceled: false,
    sourceType,
    path: sourceType === "file" ? `${HOME}/quotation.pdf` : `${HOME}/summer-school`,
  });

  return {
    "files.choosePath": ({ sourceType }) => pick(sourceType),
    "files.listIndexed": () => ({ entries }),
    "files.addToIndex": ({ path }) => {
      // The ending decides, as there is no real file to look at: quotation.pdf becomes a file, and
      // a path with any other ending a folder.
      const sourceType = path.endsWith(".pdf") ? "file" : "folder";
      const indexedAt = new Date().toISOString();
      entries = [
        ...entries,
        { path, sourceType, indexedAt, fileCount: 1, symbolCount: 12, leftOutCount: 0, tooManyCount: 0 },
      ];
      return { indexed: true, fileCount: 1, leftOutCount: 0, tooManyCount: 0 };
    },
    "files.removeFromIndex": ({ path }) => {
      // An unknown path leaves the list as it was. A share with the removed path stops being
      // askable at its next read.
      entries = entries.filter((one) => one.path !== path);
      return { indexed: false };
    },
    "retrieval.getIndexStatus": () => ({ chunkCount: 3412, lastIndexedAt: "2026-12-18T10:40:00.000Z" }),
    "retrieval.ask": () => ({
      answer:
        "Joists 75 × 250 mm at 400 mm centres, spanning 4.9 m.\n\nThree joists in bay 6 have no measured span.",
      sourceCount: 2,
      sources: [
        { id: "joists.csv#3", title: "joists.csv" },
        { id: "survey.md#12", title: "survey.md" },
      ],
    }),
    "files.listShares": () => ({ shares: shares.map(({ shareId }) => summary(share(shareId))) }),
    "files.getShare": ({ shareId }) => share(shareId),
    "files.getShareStatus": ({ shareId }) => ({ shareId, syncState: share(shareId).syncState }),
    "files.createShare": ({ path, withHandle, readOnly }) => {
      const shareId = `s${Date.now()}`;
      const name = path.split("/").at(-1) ?? path;
      const permission = readOnly ? "read" : "contribute";
      // The const assertion keeps permission as one of its two literal values instead of a plain
      // string. It also makes the array read-only, which is why the next line spreads it into a
      // new one.
      const members = [{ memberId: "m1", handle: withHandle, permission } as const];
      // The new share takes whatever is not named here from s2, including its sync state and its
      // member count of 1, which fits the single member. s2 has to be in the list, because share
      // throws for an unknown id.
      shares = [...shares, { ...share("s2"), shareId, name, path, folderSync: false, members: [...members] }];
      return { shareId };
    },
    "files.updateShareMember": ({ shareId, memberId, readOnly, clearExpiry }) => {
      const member = share(shareId).members.find((one) => one.memberId === memberId);
      // An omitted readOnly leaves the permission alone, while false sets it to contribute; a
      // plain truth test would confuse the two. The change lasts because member is the stored
      // object.
      if (member && readOnly !== undefined) member.permission = readOnly ? "read" : "contribute";
      if (member && clearExpiry) delete member.expiresAt;
      return { updated: true };
    },
    "files.removeShareMember": ({ shareId, memberId }) => {
      const { members } = share(shareId);
      // The array is emptied and refilled in place, since a new array would reach only the copy
      // that share returned. The filter has finished before splice removes anything, because
      // arguments are evaluated first.
      members.splice(0, members.length, ...members.filter((one) => one.memberId !== memberId));
      return { removed: true };
    },
    "files.removeShare": ({ shareId }) => {
      shares = shares.filter((one) => one.shareId !== shareId);
      return { removed: true };
    },
    "files.answerMissing": ({ shareId }) => {
      // Every share is split from its missing field, and the field is put back unless this share
      // was answered or had none. Answering for s2 thus drops its note of 214 missing files and
      // leaves the key absent, not undefined.
      shares = shares.map(({ missing, ...one }) =>
        one.shareId === shareId || !missing ? one : { ...one, missing },
      );
      return { answered: true };
    },
    "files.listTransfers": () => ({
      transfers: [
        {
          transferId: "t1",
          shareId: "s1",
          name: "bays-5-6.pdf",
          direction: "upload",
          bytesTransferred: 1_100_000,
          bytesTotal: 1_840_000,
          route: "direct",
          peerLabel: "@jonas",
        },
      ],
    }),
  };
}

function summary(details: Result<"files.getShare">) {
  // Names what to leave out and passes on the rest, so a field added to the details also reaches
  // the list unless it is named here.
  const { path: _, sizeBytes, members, tree, treeTruncated, leftOut, activity, ...shown } = details;
  return shown;
}
