/** What the session lends to everything that moves attachments. */
export interface MediaAccess {
  clientId: string;
  /** Without it new attachments stay on this desktop. */
  assetToken: string | null;
}
