type Stop = () => void;

/** Somebody waits for it. */
export interface Waiting {
  resolve(): void;
  reject(error: Error): void;
  stopTimer: Stop;
}

/** The six digits and the link that this desktop shows. */
export interface InvitationState {
  /** The digits that were looked at last; null without a connection. */
  preparedCode: string | null;
  stopOffering: Stop;
  /** How many digits in a row were refused. */
  refusals: number;
  stopRedraw: Stop | null;
  /** Client ids of the phones that were connected last. */
  phones: ReadonlySet<string>;
}

/** What goes on between this desktop and devices that come or go. There is one of it, changed in place. */
export interface PairingState {
  /** How this desktop is called in its group. */
  deviceName: string;
  invitation: InvitationState;
  /** The way into another group that was begun here. */
  join: { readonly requestId: string; stopTimer: Stop } | null;
  /** The removal that the relay hasn't answered. */
  removal: { readonly deviceId: string; readonly stopTimer: Stop } | null;
  /** All other devices are being removed. */
  clearAll: Promise<void> | null;
  clearing: (Waiting & { remaining: readonly string[] }) | null;
  /** This desktop belongs to its group no longer. */
  isRemoved: boolean;
  /** The move to a room of its own that follows; true once it is done. */
  relocation: Promise<boolean> | null;
  /** An earlier move is being tidied up after. */
  isTidying: boolean;
  preparation: Promise<void> | null;
  /** Questions to the relay about that preparation, by their ids. */
  readonly preparationRequests: Map<string, Waiting>;
  /** For the connection that follows such a preparation. */
  reconnection: Waiting | null;
}

export const createPairingState = (deviceName: string): PairingState => ({
  deviceName,
  invitation: { preparedCode: null, stopOffering() {}, refusals: 0, stopRedraw: null, phones: new Set() },
  join: null,
  removal: null,
  clearAll: null,
  clearing: null,
  isRemoved: false,
  relocation: null,
  isTidying: false,
  preparation: null,
  preparationRequests: new Map(),
  reconnection: null,
});
