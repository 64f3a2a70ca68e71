/** Watches one mailbox at the cloud relay. */
export interface GroupMailboxWatch {
  close(): void;
}
