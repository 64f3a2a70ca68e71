/** What a build fixes about the product. The update server's manifests and the website must use the same values. */

export const APPLICATION_ID = "example.vantorel.desktop";
export const WEBSITE_HOSTS: readonly string[] = ["vantorel.example", "www.vantorel.example"];
export const SUPPORT_ADDRESS = "support@vantorel.example"; // lower case
/** "sandbox" keeps a build away from the cloud relay of the released product. */
export const DEPLOYMENT_ENVIRONMENT: "production" | "sandbox" = "production";
