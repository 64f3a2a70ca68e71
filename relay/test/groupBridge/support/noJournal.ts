/** The part of a group's options for a desktop without phones, which never needs to know its links from before. */
export const noJournal = {
  loadPeerFingerprints: async () => [],
  loadJournal: async () => null,
  saveJournal: async () => {},
  archiveJournal: async () => {},
};
