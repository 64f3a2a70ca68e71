/** What a build fixes about the product, and what the pages know of it. */

/** "sandbox" keeps a build away from the cloud relay of the released product. */
export const DEPLOYMENT_ENVIRONMENT: "production" | "sandbox" = "production";

/** The product's website. The desktop opens no other pages than those of its hosts. */
export const WEBSITE_ADDRESS = "https://vantorel.example/";
export const LEGAL_ADDRESSES = {
  support: `${WEBSITE_ADDRESS}support`,
  privacy: `${WEBSITE_ADDRESS}privacy`,
  terms: `${WEBSITE_ADDRESS}terms`,
} as const;
