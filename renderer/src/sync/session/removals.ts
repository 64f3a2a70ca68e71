/*
 * Takes paired devices out of the group by asking the relay, either one at a time from a queue or
 * all of them before this device goes on alone. The queue is devices.removals, and pairing.removal
 * marks the single removal under way; clearing keeps its state in pairing.clearing, which holds
 * the queue back meanwhile. Requests go out through sendRemoval, and then the relay's refusal, its
 * device:removed message or a timer moves things on. receiveRemoval takes a member out of the
 * group when that message arrives, not when the request is sent.
 */
import type { RelayError, RelayMessage } from "@vantorel/protocol";
import { keepOnlyLocalMember, removePairingGroupMember } from "../../storage/pairingGroupStore.js";
import { endRemovals, noteRemoved, revokeDevices } from "../devices/deviceRecords.js";
import { type SessionContext, send } from "./context.js";
import { changeDevices, storeGroup } from "./devices.js";
import { leaveGroup } from "./moving.js";
import { showMessage } from "./troubles.js";

/** The relay asks other computers first, which may take their whole time to answer. */
const REMOVAL_TIMEOUT_MS = 35_000;

const UNCONFIRMED =
  "Removal is unconfirmed and may finish after reconnection. Keep both apps open. Check the device list before retrying.";
/**
 * receiveRemovalRefusal compares this word for word with the relay's message, so changing the text
 * here alone would end the match.
 */
const NOT_MEMBER = "That device is not paired with this group.";
const OFFLINE = "Reconnect before removing paired devices. No devices changed.";
const NOT_STARTED = "Couldn’t start removal. This device’s pairing was kept. Reconnect and try again.";
const TIMED_OUT =
  "Removal timed out. This device’s pairing was kept. Check Connected Devices before retrying.";

/** Removes one device after the other. What waits survives a restart. */
export function removeDevice(context: SessionContext, deviceId: string): void {
  const { window, devices } = context;
  // A device that already waits isn't added again, so a repeated request neither lengthens the
  // queue nor restarts a timer.
  if (window.isBoard || deviceId === "" || devices.removals.includes(deviceId)) return;
  context.show({ deviceRemovalError: null });
  changeDevices(context, { ...devices, removals: [...devices.removals, deviceId] });
  removeNext(context);
}

/**
 * Starts on the head of the queue unless a removal or a clearing is under way or the documents
 * aren't ready. The id stays queued while its answer is awaited, and also when it can't be sent,
 * so a later call picks it up again.
 */
export function removeNext(context: SessionContext): void {
  const { pairing, devices, documents, environment } = context;
  const [deviceId] = devices.removals;
  if (!deviceId || pairing.clearing || pairing.removal || !documents.isReady) return;
  if (!sendRemoval(context, deviceId)) return;
  const stopTimer = environment.clock.after(REMOVAL_TIMEOUT_MS, () => endRemoval(context, UNCONFIRMED));
  pairing.removal = { deviceId, stopTimer };
}

const sendRemoval = (context: SessionContext, deviceId: string): boolean =>
  send(context, { type: "device:remove", targetClientId: deviceId, targetDeviceId: deviceId });

/** The connection is gone: the next one asks again. */
export function forgetRemoval({ pairing }: SessionContext): void {
  pairing.removal?.stopTimer();
  pairing.removal = null;
}

/** The removal under way came to nothing, or nobody knows. */
function endRemoval(context: SessionContext, deviceRemovalError: string | null): void {
  // Read before forgetRemoval sets it to null. The id must go through endRemovals before
  // removeNext looks at the queue, or the same head could be asked for again.
  const { removal } = context.pairing;
  forgetRemoval(context);
  if (removal) changeDevices(context, endRemovals(context.devices, [removal.deviceId]));
  context.show({ deviceRemovalError });
  removeNext(context);
}

/** Whether the relay's refusal was about a removal. */
export function receiveRemovalRefusal(context: SessionContext, { code, message }: RelayError): boolean {
  // A device that the group no longer has needs no removal, so this case ends without an error.
  // The other code shows the relay's own sentence. False leaves the refusal to the caller.
  const isGone = code === "invalid_message" && message === NOT_MEMBER && context.pairing.removal !== null;
  if (!isGone && code !== "removal_verification_required") return false;
  endRemoval(context, isGone ? null : message);
  return true;
}

/** A device has left the group for good, whoever wanted it. */
export function receiveRemoval(
  context: SessionContext,
  { targetDeviceId, targetClientId }: Extract<RelayMessage, { type: "device:removed" }>,
): void {
  const { window, view, pairing, devices } = context;
  const isOwn = targetDeviceId === window.deviceId || targetClientId === window.clientId;
  const ids = [targetDeviceId];
  // News about another device leaves the removal under way and its timer alone.
  if (pairing.removal?.deviceId === targetDeviceId) forgetRemoval(context);
  const remaining = noteRemoved(devices, ids);
  // Stored before goOnClearing runs below, because that compares the waiting ids with the members
  // in context.view.group.
  if (!isOwn) storeGroup(context, removePairingGroupMember(view.group, targetDeviceId));
  changeDevices(context, isOwn ? remaining : revokeDevices(remaining, ids));
  context.show({
    deviceRemovalError: null,
    deviceRemovalRevision: context.view.deviceRemovalRevision + 1,
  });
  if (isOwn) leaveGroup(context);
  else {
    goOnClearing(context);
    removeNext(context);
  }
}

/** Removes all other devices, then leaves this one alone and without a connection. Fails with a sentence for the user. */
export async function clearPairedDevices(context: SessionContext): Promise<void> {
  const { window, pairing } = context;
  if (window.isBoard) return;
  // Calls made while clearing runs share one promise; once it has settled, the next call starts
  // afresh.
  pairing.clearAll ??= clearAll(context).finally(() => {
    pairing.clearAll = null;
  });
  return pairing.clearAll;
}

async function clearAll(context: SessionContext): Promise<void> {
  const { window, pairing, view } = context;
  const { removedDeviceIds } = keepOnlyLocalMember(view.group, window.deviceId);
  if (removedDeviceIds.length > 0) await removeAll(context, removedDeviceIds);

  // Read from the context again, since the group changes while removeAll is awaited and the view
  // taken above may be out of date.
  storeGroup(context, keepOnlyLocalMember(context.view.group, window.deviceId).group);
  changeDevices(context, {
    ...revokeDevices(noteRemoved(context.devices, removedDeviceIds), removedDeviceIds),
    known: [],
  });
  pairing.invitation.phones = new Set();
  context.connection?.drop(true, 1000, "Local only");
}

function removeAll(context: SessionContext, deviceIds: readonly string[]): Promise<void> {
  const { pairing, devices, documents, environment } = context;
  const fail = (sentence: string) => {
    showMessage(context, sentence);
    context.show({ pairingError: sentence });
    return Promise.reject(new Error(sentence));
  };
  if (!documents.isReady) return fail(OFFLINE);
  if (!sendRemoval(context, deviceIds[0]!)) return fail(NOT_STARTED);

  forgetRemoval(context);
  context.show({ pairingError: null });
  // One timer covers the whole clearing. goOnClearing doesn't restart it, so three devices share
  // the 35 seconds.
  const stopTimer = environment.clock.after(REMOVAL_TIMEOUT_MS, () => {
    const { clearing } = pairing;
    pairing.clearing = null;
    changeDevices(context, endRemovals(context.devices, deviceIds));
    showMessage(context, TIMED_OUT);
    context.show({ pairingError: TIMED_OUT });
    clearing?.reject(new Error(TIMED_OUT));
  });
  const done = new Promise<void>((resolve, reject) => {
    pairing.clearing = { resolve, reject, stopTimer, remaining: deviceIds };
  });
  // The set keeps ids from being queued twice: with b waiting and a and b to clear, the queue
  // becomes b, a.
  changeDevices(context, { ...devices, removals: [...new Set([...devices.removals, ...deviceIds])] });
  return done;
}

/** The group has changed while all others are being removed. */
export function goOnClearing(context: SessionContext): void {
  const { clearing } = context.pairing;
  if (!clearing) return;
  const { members } = context.view.group;
  const remaining = clearing.remaining.filter((id) => members.some(({ deviceId }) => deviceId === id));
  // Without this, a group change that concerns none of the waiting devices would send the same
  // request once more.
  if (remaining.length === clearing.remaining.length) return;
  clearing.remaining = remaining;
  // With a, b and c waiting, the departure of a leaves b and c, and b is asked for next. When none
  // is left, clearAll goes on.
  if (remaining[0]) sendRemoval(context, remaining[0]);
  else {
    clearing.stopTimer();
    context.pairing.clearing = null;
    clearing.resolve();
  }
}
