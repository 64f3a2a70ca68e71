/** What every message of a client but "ping" carries. */
export interface ClientEnvelope<Type extends string> {
  type: Type;
  /** Six digits: the room's code, or in a phone's hello a pairing invite code. */
  code: string;
  clientId: string;
}
