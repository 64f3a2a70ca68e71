/*
 * Simulates in one process the mesh that links the computers of a group. Each computer gets a mesh
 * from createMesh, enters the shared map of running computers on start, and from then on is linked
 * to the open computers that are members of its group and know it as a member too. A link is two
 * connection objects with one common open state, and messages cross it as JSON text through the
 * carry function. A pairing needs a host call before the join, is committed by the host first and
 * then by the guest, and stays on record so that a restarted computer can go on with it.
 */
import { deepCopy } from "@vantorel/protocol";
import {
  type GroupControlMember,
  type GroupSyncState,
  groupSyncMember,
  prepareGroupSyncMerge,
} from "@vantorel/protocol/group";
import {
  emptyGroupMeshJournal,
  type GroupMesh,
  type GroupMeshJournal,
  type GroupMeshOptions,
} from "@vantorel/protocol/mesh";
import type { GroupPeerConnection } from "@vantorel/protocol/v2";

/**
 * One run of a device's mesh. A restart makes a new object under the same device id, and comparing
 * the objects is how the code tells a killed run from the present one.
 */
interface Computer {
  readonly options: GroupMeshOptions;
  isOpen: boolean;
  /**
   * Keyed by the run and not by the device id, so a link to a killed run isn't taken for one to
   * its successor.
   */
  readonly links: Map<Computer, GroupPeerConnection>;
}

/** A pairing on which both ends have agreed. It comes about once the host has carried it out. */
interface Pairing {
  /**
   * Both ends are kept as members, not as computers, because either may be a new run by the time
   * the pairing goes on.
   */
  readonly host: GroupControlMember;
  readonly guest: GroupControlMember;
  /**
   * Both ends commit this same proposal. The receipt ids of its merges show later whether the host
   * got through with it.
   */
  readonly proposal: GroupSyncState;
  /** What either group had seen before. */
  readonly hostClock: GroupSyncState["document"]["clock"];
  /** The host, while it carries it out. */
  committing?: Computer;
  /**
   * Settles the promise that join waits for. Further calls change nothing, as a promise settles
   * once.
   */
  finished(error?: Error): void;
}

/** What a guest hears whose host was killed before anything came of the pairing. */
export const PAIRING_EXPIRED = "Connection expired. Scan the code again.";

/** Lets a message arrive, behind all others that went the same way. */
type Carry = (way: object, arrive: () => void) => void;

/** Links the computers of a test in memory. Who hosts with a code is joined by that code; groups merge at once. */
export class Network {
  /**
   * The present run of each device. A closed mesh stays in here with isOpen false; cut takes it
   * out.
   */
  readonly #computers = new Map<string, Computer>();
  /**
   * By pairing code. A later host with the same code takes the place of the earlier one.
   */
  readonly #hosts = new Map<string, Computer>();
  /**
   * Entries outlive the run of either end, and start goes through them again.
   */
  readonly #pairings = new Set<Pairing>();
  /** By device id, why that computer's group takes no changes. */
  readonly refusals = new Map<string, Error>();
  /**
   * Gets an object for each direction of each link. Whatever is passed in may delay messages, but
   * has to keep those with the same object in order.
   */
  readonly #carry: Carry;

  /**
   * Microtasks run in the order in which they were queued, so the default keeps every direction in
   * order without looking at it.
   */
  constructor(carry: Carry = (_way, arrive) => queueMicrotask(arrive)) {
    this.#carry = carry;
  }

  /**
   * An arrow function in a field, so that it can be handed on as a bare function and still reach
   * this network.
   */
  createMesh = (options: GroupMeshOptions): GroupMesh => {
    const computer: Computer = { options, isOpen: false, links: new Map() };
    const { localDeviceId, node, onPaired, persist } = options;
    // Looked up at each commit, so a test can set or lift a refusal while the mesh runs.
    node.setControlCommitHandler(async () => {
      const refusal = this.refusals.get(localDeviceId);
      if (refusal) throw refusal;
    });
    let journal: GroupMeshJournal = options.journal ?? emptyGroupMeshJournal();
    // The new journal counts only after persist has succeeded. If that fails, privateState goes on
    // showing the old one.
    const save = async (next: GroupMeshJournal) => {
      await persist(next);
      journal = next;
    };
    const reconcile = () => this.#linkMembers();
    return {
      get privateState() {
        // A copy, so that a caller who changes what it got doesn't change the journal.
        return deepCopy(journal);
      },
      transportSummary: { lan: 0, cloud: 0 },
      // Registers the computer before linking, because linking looks only at registered, open
      // computers. Pairings come last. One that ends at once deletes itself from the set during
      // this loop, which a JavaScript set allows.
      start: async () => {
        computer.isOpen = true;
        this.#computers.set(localDeviceId, computer);
        reconcile();
        for (const pairing of this.#pairings) this.#resume(pairing);
      },
      close: async () => {
        computer.isOpen = false;
        for (const link of computer.links.values()) link.close();
      },
      host: async (pairingCode = "111111") => {
        this.#hosts.set(pairingCode, computer);
        return { pairingCode, pairingUrl: `vantorel://${pairingCode}` } as never;
      },
      // The code must have been given to host before. The promise resolves when the guest has
      // committed too, and neither end's commit is repeated here: what a kill interrupts is left
      // to the next start.
      join: async ({ pairingCode = "" }) => {
        const host = this.#hosts.get(pairingCode)!;
        const [guestMember, hostMember] = [computer, host].map(({ options }) =>
          groupSyncMember(options.node.shared, options.localDeviceId),
        ) as [GroupControlMember, GroupControlMember];
        // Both clocks are read before either end commits. Each commit gets the clock that the
        // other end had at this point, and the host's own commit may move its document on before
        // the guest's turn.
        const { clock: hostClock } = host.options.node.shared.document;
        const { clock } = node.shared.document;
        const members = { localMember: guestMember, remoteMember: hostMember };
        const proposal = prepareGroupSyncMerge(node.safe, host.options.node.safe, members, Date.now());
        await new Promise<void>((resolve, reject) => {
          const finished = (error?: Error) => (error ? reject(error) : resolve());
          const pairing: Pairing = {
            host: hostMember,
            guest: guestMember,
            proposal,
            hostClock,
            committing: host,
            finished,
          };
          // On record before the host begins, so that a start in the meantime finds it. Until goOn
          // clears the committing field, resuming does nothing for this run of the host.
          this.#pairings.add(pairing);
          const goOn = () => {
            pairing.committing = undefined;
            this.#resume(pairing);
          };
          // An error counts only while the same run of the host is there. If it was killed, the
          // error is dropped, and the receipts that its next run knows decide the outcome.
          host.options.node
            .commitPairing(proposal, guestMember, clock)
            .then(goOn, (error) => (this.#isRunning(host) ? reject(error) : goOn()));
        });
        // Linking needs membership on both sides, so it's tried again now that both have
        // committed.
        reconcile();
        onPaired?.();
      },
      joinPairedSocket: async () => {},
      cancelJoin() {},
      decideManualPairing: () => false,
      acceptPairingLanSocket: () => false,
      acceptLanSocket: () => options.lanUrls !== undefined,
      isDeviceReady: async () => true,
      networkChanged() {},
      // Replaces the deliveries and keeps the rest of the journal.
      introduce: (deliveries) => save({ ...journal, deliveries: [...deliveries] }),
      reconcileNodeChange: reconcile,
      reconcile,
      // Gives outgoing messages at most a second to leave, and refuses at once when the computer
      // is offline.
      async prepareForDataReset() {
        if (!computer.isOpen) throw new Error("Nobody can hear of it.");
        await node.waitForOutbound(AbortSignal.timeout(1000));
      },
    };
  };

  /**
   * Compares the objects, so it's false for a killed run even when its device has started again.
   */
  #isRunning = (computer: Computer): boolean =>
    this.#computers.get(computer.options.localDeviceId) === computer;

  /** Goes on with a pairing when both ends are there, whatever happened to them meanwhile. */
  #resume(pairing: Pairing): void {
    // Finds the present runs by device id, which may be others than those that began the pairing.
    const [host, guest] = [pairing.host, pairing.guest].map(({ deviceId }) => this.#computers.get(deviceId));
    // Leaves the pairing on record if an end is missing; the next start tries again. A restarted
    // host isn't held up by the committing field, since that names its former run.
    if (!host || !guest || pairing.committing === host) return;
    const end = (error?: Error) => {
      this.#pairings.delete(pairing);
      pairing.finished(error);
    };
    const { committedMergeIds } = host.options.node.shared.control;
    // One missing receipt is enough to fail: with two merges of which the host has committed one,
    // the guest hears that the pairing has expired.
    const isCarriedOut = pairing.proposal.merges.every(({ receiptId }) =>
      committedMergeIds.includes(receiptId),
    );
    if (!isCarriedOut) end(new Error(PAIRING_EXPIRED));
    else
      guest.options.node
        .commitPairing(pairing.proposal, pairing.host, pairing.hostClock)
        // One that was killed meanwhile does it again.
        .then(
          () => this.#isRunning(guest) && end(),
          (error) => this.#isRunning(guest) && end(error),
        );
  }

  /** A computer that was killed says nothing more. */
  cut(deviceId: string): void {
    const computer = this.#computers.get(deviceId);
    // Taken out and marked as closed before its links go, so that a reconcile called by a close
    // handler can't link it again.
    this.#computers.delete(deviceId);
    if (!computer) return;
    computer.isOpen = false;
    for (const link of computer.links.values()) link.close();
  }

  /** Its mesh runs, and has a network. */
  isOnline(deviceId: string): boolean {
    // An unknown device yields undefined here and so counts as offline.
    return this.#computers.get(deviceId)?.isOpen === true;
  }

  /** A computer without a network keeps its group, and meets the others when the network is back. */
  setOnline(deviceId: string, isOnline: boolean): void {
    const computer = this.#computers.get(deviceId);
    if (!computer) return;
    // Set before the links change, because linking picks computers by this flag and close handlers
    // may ask for it.
    computer.isOpen = isOnline;
    if (isOnline) this.#linkMembers();
    else for (const link of [...computer.links.values()]) link.close();
  }

  /** A computer that sleeps keeps its links, and answers on none. */
  setSilent(deviceId: string, isSilent: boolean): void {
    // Tells the others, not the sleeper: each computer linked to it hears of the silence on its
    // own end of the link.
    for (const { links, options } of this.#computers.values())
      for (const [other, connection] of links)
        if (other.options.localDeviceId === deviceId) options.onSilence?.(connection, isSilent);
  }

  /** What a mesh does every few seconds. */
  refresh(): void {
    for (const { isOpen, options } of this.#computers.values()) if (isOpen) options.node.refresh();
  }

  #linkMembers(): void {
    const computers = [...this.#computers.values()].filter(({ isOpen }) => isOpen);
    // Goes over each pair in both orders, but link enters both ends at once, so the second order
    // finds the link there. Three members get three links, and calling this again adds none.
    for (const one of computers)
      for (const other of computers)
        if (one !== other && !one.links.has(other) && isMember(one, other) && isMember(other, one))
          link(one, other, this.#carry);
  }
}

function isMember({ options }: Computer, { options: { localDeviceId } }: Computer): boolean {
  // A lookup that throws means no member, so one unknown computer doesn't stop the linking of the
  // others.
  try {
    return groupSyncMember(options.node.shared, localDeviceId) !== undefined;
  } catch {
    return false;
  }
}

function link(one: Computer, other: Computer, carry: Carry): void {
  // Shared by both ends: closing either closes the link for both.
  let isOpen = true;
  const ends = [one, other].map((computer) => ({
    computer,
    onMessage: new Set<(value: unknown) => void>(),
    onClose: new Set<() => void>(),
  }));
  const subscribe = <Handler>(handlers: Set<Handler>, handler: Handler) => {
    handlers.add(handler);
    return () => void handlers.delete(handler);
  };
  const close = () => {
    // Makes a second close do nothing, also one that comes from a close handler while the first is
    // still going on.
    if (!isOpen) return;
    isOpen = false;
    // Goes over a copy, as a handler may unsubscribe while it runs.
    for (const { onClose } of ends) for (const handler of [...onClose]) handler();
  };
  ends.forEach(({ computer, onMessage, onClose }, index) => {
    // The opposite end: index 0 gets 1, and 1 gets 0.
    const far = ends[1 - index]!;
    const { localDeviceId: remoteDeviceId, node } = far.computer.options;
    const connection: GroupPeerConnection = {
      profile: { roomCode: "123456" } as GroupPeerConnection["profile"],
      transport: "lan",
      remoteDeviceId,
      remoteFingerprintBase64: groupSyncMember(node.shared, remoteDeviceId).fingerprintBase64,
      get isOpen() {
        return isOpen;
      },
      async send(value) {
        if (!isOpen) throw new Error("secure_socket_not_open");
        // Turned into text at once, so later changes to the value don't travel. Each handler
        // parses its own copy.
        const text = JSON.stringify(value);
        // The receiving end's object stands for the direction. The link is checked again on
        // arrival, so what is under way when it closes is lost.
        carry(far, () => {
          if (isOpen) for (const handler of [...far.onMessage]) handler(JSON.parse(text));
        });
      },
      flush: async () => {},
      onMessage: (handler) => subscribe(onMessage, handler),
      onClose: (handler) => subscribe(onClose, handler),
      close,
    };
    computer.links.set(far.computer, connection);
    // Subscribed before the node is attached, so on a close the link leaves the map before the
    // node's own handler runs.
    onClose.add(() => {
      computer.links.delete(far.computer);
      computer.options.onConnection?.(connection, false);
    });
  });
  // A second loop, because both ends must be in place before a node is attached, which may send at
  // once. Maps keep the order of insertion, so the last link is the one just made.
  for (const { computer } of ends) {
    const connection = [...computer.links.values()].at(-1)!;
    connection.onClose(computer.options.node.attach(connection));
    computer.options.onConnection?.(connection, true);
  }
}
