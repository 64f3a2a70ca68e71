import { Phone, type PhoneMemory } from "@vantorel/phone";

/** A phone that loads the attachment "film" over and over, until it is killed. */
const [cloudRelayUrl, memory] = JSON.parse(process.argv[2]!) as [string, PhoneMemory];
const phone = await Phone.start({ name: "Loader", cloudRelayUrl, memory });
while (phone.status !== "online") await new Promise((resolve) => setTimeout(resolve, 10));
for (;;) {
  await phone.loadAttachment("film");
  console.log("loaded");
}
