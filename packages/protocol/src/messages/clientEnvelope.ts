/** What every message of a client but "ping" carries. */
export interface ClientEnvelope<Type extends string> {
  type: Type;
  /** Six digits: the room's code, or in a phone's hello a pairing invite code. */
  code: string;
  clientId: string;
}

/** The message as its author writes it; its connection adds room and client. */
export type WithoutEnvelope<Message> =
  Message extends ClientEnvelope<string> ? Omit<Message, "code" | "clientId"> : never;
