import {
  deepEqualSameKeys,
  hasSameItems,
  haveCommonLetters,
  type LiveDocument,
  type NuvrelNote,
  type RelayMessage,
} from "@vantorel/protocol";
import { findNewLetters, findPresentLetters } from "../merging/textHistory.js";
import type { GroupSyncBridge, GroupSyncView } from "../model/group.js";
import type { RelayRoom } from "../model/room.js";
import type { RelayState } from "../relayState.js";
import { dismissDevice, tellRemoval } from "../removal/removeDevice.js";
import { broadcast, getPeers } from "../rooms/broadcast.js";
import { changeRoom } from "../rooms/changeRoom.js";
import { describeDocument } from "../rooms/describeRoom.js";
import { readmit, revoke } from "../rooms/members.js";
import { findShownHistory } from "../rooms/messageSpace.js";
import { findNewIds } from "./followNoteIds.js";
import { retractGroupInvite } from "./ownWindows.js";

/** Makes the room show what the group agrees on, and tells its clients what that changed. */
export function mirrorGroupView(
  relay: RelayState,
  room: RelayRoom,
  localDeviceId: string,
  view: GroupSyncView,
  findNoteId?: GroupSyncBridge["findNoteId"],
): void {
  const updatedBy = "group:mesh";
  const { group, history, letters = new Map() } = view;
  const hasNewGroup = !deepEqualSameKeys(room.group, group);
  // The room counts by itself. The group may be further ahead than what a room skips after a power cut (`skipLostVersions.ts`).
  const document = { ...view.document, version: room.document.version };
  const hasNewDeletions = !hasSameIds(room.deletedPinIds, view.deletedPinIds);
  const hasNewDocument = hasNewDeletions || !isSameDocument(room.document, document);
  const newLetters = findNewLetters(room.textHistory, letters);
  const liveLetters = findPresentLetters(room.textHistory, room.document.live);
  const hasLiveLetters = ({ id }: NuvrelNote) => {
    const present = letters.get(id) ?? room.textHistory.letters.get(id);
    return present !== undefined && haveCommonLetters(present, liveLetters);
  };
  const hasNewHistory = !deepEqualSameKeys(room.autoDeletedNotes, history);
  const peersBefore = getPeers(room);
  const memberIds = new Set(group.members.map(({ deviceId }) => deviceId));
  const removedIds = room.group.members.map(({ deviceId }) => deviceId).filter((id) => !memberIds.has(id));

  room.group = group;
  showMemberNames(room);
  for (const deviceId of removedIds) {
    const removal = { targetDeviceId: deviceId, targetClientId: deviceId, removedBy: updatedBy };
    if (deviceId !== localDeviceId) dismissDevice(relay, room, removal);
    else {
      // Its own windows stay connected, and their next message tells them.
      revoke(room, deviceId);
      tellRemoval(room, removal);
    }
  }
  const isAnyoneBack = readmit(room, memberIds);
  if (hasNewGroup || hasNewDocument || hasNewHistory || isAnyoneBack || newLetters.size > 0)
    changeRoom(
      relay,
      room,
      {
        ...(hasNewDocument && { document }),
        // The group has a new list with each letter, and all of a new one is encoded again for the disk.
        ...(!hasSameItems(room.autoDeletedNotes, history) && { autoDeletedNotes: history }),
        ...(hasNewDeletions && { deletedPinIds: new Set(view.deletedPinIds) }),
      },
      {
        renames: findNoteId && findNewIds(room.document, document, findNoteId, history, hasLiveLetters),
        shared: newLetters,
      },
    );

  if (removedIds.length > 0) retractGroupInvite(room, localDeviceId);
  const messages: RelayMessage[] = [];
  if (hasNewGroup) messages.push({ type: "group:updated", group, updatedBy });
  if (hasNewDocument) messages.push(describeDocument(relay, room, updatedBy));
  if (hasNewHistory) messages.push({ type: "history:updated", autoDeletedNotes: findShownHistory(room) });
  const peers = getPeers(room);
  if (!deepEqualSameKeys(peers, peersBefore)) messages.push({ type: "peers:updated", peers });
  broadcast(room, ...messages);
}

/** Pins of the room, each with the group's own that was found to say the same: of thousands, a letter changes one. */
const samePins = new WeakMap<NuvrelNote, NuvrelNote>();

function isSamePin(ours: NuvrelNote, theirs: NuvrelNote): boolean {
  if (ours === theirs || samePins.get(ours) === theirs) return true;
  const isSame = deepEqualSameKeys(ours, theirs);
  if (isSame) samePins.set(ours, theirs);
  return isSame;
}

const isSameDocument = ({ pins: ours, ...room }: LiveDocument, { pins: theirs, ...group }: LiveDocument) =>
  deepEqualSameKeys(room, group) &&
  ours.length === theirs.length &&
  ours.every((pin, index) => isSamePin(pin, theirs[index]!));

/** No id is in the list twice. */
const hasSameIds = (known: ReadonlySet<string>, ids: readonly string[]) =>
  known.size === ids.length && ids.every((id) => known.has(id));

function showMemberNames({ clients, group }: RelayRoom): void {
  for (const { clientRole, deviceId, peer } of clients.values()) {
    const member = group.members.find((candidate) => candidate.deviceId === deviceId);
    if (member && clientRole === "primary") peer.deviceName = member.deviceName;
  }
}
