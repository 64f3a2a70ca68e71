/** What a build fixes about the product's website. The desktop opens no other pages than those of its hosts. */

export const WEBSITE_ADDRESS = "https://vantorel.example/";
export const LEGAL_ADDRESSES = {
  support: `${WEBSITE_ADDRESS}support`,
  privacy: `${WEBSITE_ADDRESS}privacy`,
  terms: `${WEBSITE_ADDRESS}terms`,
} as const;
