import { createCloudRelay } from "@vantorel/cloud-relay";

// A cloud relay in a process of its own. Prints its address when it answers.
console.log((await createCloudRelay({ port: 0 })).url);
