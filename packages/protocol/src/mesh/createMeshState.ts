/*
 * Checks the options, then puts together the one state object that the mesh functions share:
 * journal, write queue, mailbox client, and a part each for pairing, links, deliveries and
 * notices. Both checks come before anything is built, so a refused configuration leaves no
 * half-made state behind.
 */
import { ManualPairingApproval } from "../v2/invitation/manualApproval.js";
import { isGroupLanEndpoint } from "../v2/transport/addresses.js";
import { deepCopy } from "../values/deepCopy.js";
import { SerialQueue } from "../values/serialQueue.js";
import { createDeliveriesState } from "./deliveries/deliveriesState.js";
import { isGroupMeshJournal } from "./journal/isGroupMeshJournal.js";
import { emptyGroupMeshJournal } from "./journal/lists.js";
import { createLinksState } from "./links/linksState.js";
import { createMailboxClient } from "./mailbox/mailboxRequests.js";
import type { MeshState } from "./mesh.js";
import { createNoticesState } from "./notices/noticesState.js";
import type { GroupMeshOptions } from "./options.js";
import { createPairingState } from "./pairing/pairingState.js";
import { MAX_LAN_URLS } from "./protocol.js";

/** A mesh that knows what was stored and does nothing yet. Throws for options that no mesh can work with. */
export function createMeshState(options: GroupMeshOptions): MeshState {
  const { lanUrls = [], journal = emptyGroupMeshJournal(), manualApproval, onManualPairingRequest } = options;
  // A missing list counts as empty and passes. One entry that isn't a group LAN endpoint refuses
  // the whole list.
  if (lanUrls.length > MAX_LAN_URLS || !lanUrls.every(isGroupLanEndpoint))
    throw new Error("Invalid group LAN endpoints.");
  const ownJournal = deepCopy(journal);
  // The check is on the copy, since that is the object the mesh goes on to use.
  if (!isGroupMeshJournal(ownJournal)) throw new Error("The secure group journal is invalid.");
  // A manualApproval from the options replaces the one made here, and then nothing here calls
  // onManualPairingRequest.
  return {
    options,
    journal: ownJournal,
    writes: new SerialQueue(),
    mailboxClient: createMailboxClient(options.fetch, options.now),
    isClosed: false,
    pairing: createPairingState(
      manualApproval ?? new ManualPairingApproval((request) => onManualPairingRequest?.(request)),
    ),
    links: createLinksState(),
    deliveries: createDeliveriesState(),
    notices: createNoticesState(),
  };
}
