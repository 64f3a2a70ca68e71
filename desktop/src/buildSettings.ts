/** What a build fixes about the product. The update server's manifests and the website must use the same values. */

export const APPLICATION_ID = "example.vantorel.desktop";
export const WEBSITE_HOSTS: readonly string[] = ["vantorel.example", "www.vantorel.example"];
export const SUPPORT_ADDRESS = "support@vantorel.example"; // lower case
export { DEPLOYMENT_ENVIRONMENT } from "@vantorel/renderer/buildSettings";
