/*
 * Checks the rules for what the application lets in and out: page addresses, senders of requests,
 * links opened outside, and the clipboard's content. The functions are called directly with plain
 * values, without a window or a real clipboard. A refusal is an ordinary answer, null, false or an
 * empty list, and none of these inputs may make a function throw. Accepted and refused values
 * often differ in a single detail, which shows where a limit lies.
 */
import { join, sep } from "node:path";
import { pathToFileURL } from "node:url";
import { describe, expect, test } from "vitest";
import {
  isSafeClipboardFileSize,
  isSafeClipboardText,
  normalizeClipboardCaptureRect,
  parseClipboardFilePaths,
} from "../src/security/clipboardContent.js";
import {
  isAllowedExternalUrl,
  isTrustedIpcSender,
  isTrustedRendererUrl,
  PACKAGED_RENDERER_ENTRY_URL,
  resolvePackagedRendererPath,
  resolveTrustedDevServerUrl,
  TRUSTED_EXTERNAL_HTTPS_HOSTS,
  TRUSTED_FEEDBACK_ADDRESS,
} from "../src/security/pageTrust.js";
import {
  isSafeClipboardImageDimensions,
  isSafeClipboardPngBytes,
  isSafeClipboardPngDataUrl,
} from "../src/security/png.js";

/**
 * Built with the platform's own separator, so that the expected paths are right on each system.
 */
const root = join(sep, "application", "dist");
const entry = join(root, "index.html");
const page = "vantorel-app://app";

// An accepted address comes back normalised, with a slash at its end. A packaged application gets
// null even for an address that development accepts.
test.each<[unknown, boolean, string | null]>([
  ["http://localhost:5173", false, "http://localhost:5173/"],
  ["http://127.0.0.1:5173/", false, "http://127.0.0.1:5173/"],
  ["http://localhost:5173", true, null],
  ["http://localhost:5174", false, null],
  ["https://localhost:5173", false, null],
  ["http://localhost:5173/other", false, null],
  ["http://localhost:5173/?a", false, null],
  ["http://me@localhost:5173/", false, null],
  ["http://example.com:5173/", false, null],
  ["  ", false, null],
  [undefined, false, null],
])("development server %j, packaged %j", (value, packaged, expected) => {
  expect(resolveTrustedDevServerUrl(value, packaged)).toBe(expected);
});

describe("the page scheme", () => {
  // The query chooses a view, not a file: with view=pinboard it is still index.html. Escapes are
  // decoded before the path is built, so %20 becomes a space.
  test.each([
    [`${page}/`, entry],
    [`${page}/index.html`, entry],
    [`${page}/index.html?view=pinboard`, entry],
    [`${page}/assets/main%20page.js`, join(root, "assets", "main page.js")],
  ])("serves %s", (address, path) => expect(resolvePackagedRendererPath(address, root)).toBe(path));

  // A URL parser folds /a/../main.js into /main.js, so that refusal depends on the address as it
  // was written. An escaped slash or backslash would become a separator once decoded, and %zz
  // can't be decoded at all; that too must end in null, not in an error.
  test.each([
    `${page}/index.html?view=board`,
    `${page}/index.html?view=pinboard&view=pinboard`,
    `${page}/index.html?view=pinboard&a=1`,
    `${page}/main.js?v=1`,
    `${page}/a/../main.js`,
    `${page}/a\\..\\main.js`,
    `${page}/%2e%2e/secret`,
    `${page}/a%2Fb`,
    `${page}/a%5cb`,
    `${page}/a\\b`,
    `${page}/a%00b`,
    `${page}/a%zz`,
    `${page}:1/main.js`,
    `${page}/main.js#a`,
    "vantorel-app://me@app/main.js",
    "vantorel-app://other/main.js",
    "file:///main.js",
    "",
    null,
  ])("refuses %s", (address) => expect(resolvePackagedRendererPath(address, root)).toBeNull());
});

test("only the entry page of our own origin is a trusted page", () => {
  const packaged = { packagedEntryPath: entry };
  for (const query of ["", "?view=pinboard"]) {
    expect(isTrustedRendererUrl(PACKAGED_RENDERER_ENTRY_URL + query, packaged)).toBe(true);
    expect(isTrustedRendererUrl(`${page}/${query}`, packaged)).toBe(true);
  }
  for (const address of [
    `${page}/main.js`,
    `${page}/#a`,
    `${page}/?view=a`,
    "http://localhost:5173/",
    "x",
    1,
  ])
    expect(isTrustedRendererUrl(address, packaged)).toBe(false);

  const development = { packagedEntryPath: entry, devServerUrl: "http://localhost:5173/" };
  expect(isTrustedRendererUrl("http://localhost:5173/?view=pinboard", development)).toBe(true);
  for (const address of [PACKAGED_RENDERER_ENTRY_URL, "http://127.0.0.1:5173/", "http://localhost:5173/a"])
    expect(isTrustedRendererUrl(address, development)).toBe(false);
});

test("requests are served to the main frames of known windows on trusted pages alone", () => {
  const [known, foreign] = [{ name: "live note" }, { name: "website" }];
  const isTrusted = (event: { window: object; address: string } | null) =>
    isTrustedIpcSender(event, { allowedWebContents: [known], packagedEntryPath: entry });
  // Window and address must both fit. The next two lines each break one of them and keep the
  // other.
  expect(isTrusted({ window: known, address: PACKAGED_RENDERER_ENTRY_URL })).toBe(true);
  expect(isTrusted({ window: foreign, address: PACKAGED_RENDERER_ENTRY_URL })).toBe(false);
  expect(isTrusted({ window: known, address: "https://example.com/" })).toBe(false);
  expect(isTrusted(null)).toBe(false);
});

test("only our website and our support address may be opened outside", () => {
  const [host] = TRUSTED_EXTERNAL_HTTPS_HOSTS;
  // Port 443 is the default for https, so naming it changes nothing. The mail address is compared
  // without regard to case.
  const allowed = [
    `https://${host}/help?a#b`,
    `https://${host}:443/`,
    `mailto:${TRUSTED_FEEDBACK_ADDRESS.toUpperCase()}?subject=Hello`,
  ];
  // The fourth address begins with our host but belongs to another domain. The comma in the last
  // mailto would add a second recipient.
  const refused = [
    `http://${host}/`,
    `https://${host}:8443/`,
    `https://me@${host}/`,
    `https://${host}.example.com/`,
    `mailto:${TRUSTED_FEEDBACK_ADDRESS}#a`,
    `mailto:${TRUSTED_FEEDBACK_ADDRESS},other@example.com`,
    "javascript:alert(1)",
    "file:///etc/passwd",
    "",
  ];
  // Comparing the filtered list with an empty one makes a failure name the addresses that were
  // judged wrongly.
  expect(allowed.filter((address) => !isAllowedExternalUrl(address))).toEqual([]);
  expect(refused.filter(isAllowedExternalUrl)).toEqual([]);
});

describe("the clipboard's content", () => {
  test("copied files come once each, in order, and never more than 256", () => {
    const [one, two] = [join(sep, "a", "one.txt"), join(sep, "a", "two ü ")];
    // Paths in UTF-16, with a null between them and two at the end.
    const names = (...paths: string[]) => Buffer.from(`${paths.join("\0")}\0\0`, "utf16le");
    // The list names two before one, yet one comes first in the result: the paths of the name
    // buffer lead, and the repeated one is dropped. The space at the end of two is escaped in its
    // address, so trimming the line doesn't take it.
    const uriList = [
      `# list`,
      ` ${pathToFileURL(two).href} `,
      "https://example.com/",
      "text",
      pathToFileURL(one),
    ];
    expect(parseClipboardFilePaths({ fileNameBuffer: names(one), uriList: uriList.join("\r\n") })).toEqual([
      one,
      two,
    ]);
    // Without its first byte the buffer has an odd length and can't be whole UTF-16. It gives no
    // paths rather than garbled ones.
    expect(parseClipboardFilePaths({ fileNameBuffer: names(one).subarray(1), uriList: "" })).toEqual([]);
    const many = Array.from({ length: 300 }, (_, index) => join(sep, String(index)));
    expect(parseClipboardFilePaths({ fileNameBuffer: names(...many) })).toEqual(many.slice(0, 256));
  });

  test("sizes keep to their limits", () => {
    const MiB = 2 ** 20;
    expect(isSafeClipboardFileSize(200 * MiB)).toBe(true);
    // The further arguments are the bytes and the number of files already taken. 100 + 200 MiB is
    // too much, while 56 + 200 = 256 MiB passes as the 256th file. After 256 files even an empty
    // one is refused.
    expect(isSafeClipboardFileSize(100 * MiB, 200 * MiB, 1)).toBe(false);
    expect(isSafeClipboardFileSize(56 * MiB, 200 * MiB, 255)).toBe(true);
    expect(isSafeClipboardFileSize(0, 0, 256)).toBe(false);
    expect(isSafeClipboardText("a".repeat(1_000_000))).toBe(true);
    expect(isSafeClipboardText("a".repeat(1_000_001))).toBe(false);
    // Both the area and each side are limited. 16,384 × 4096 is 2^26 pixels and passes, one more
    // row doesn't, and a side of 16,385 fails even at a height of 1.
    expect(isSafeClipboardImageDimensions({ width: 16_384, height: 4096 })).toBe(true);
    expect(isSafeClipboardImageDimensions({ width: 16_384, height: 4097 })).toBe(false);
    expect(isSafeClipboardImageDimensions({ width: 16_385, height: 1 })).toBe(false);
  });

  test("pictures are judged by length and header", () => {
    const png = (width: number, height = 10) => {
      // 64 hex digits make 32 bytes, with the width at byte 16 and the height at byte 20. No
      // picture follows, so what passes below passes by its header.
      const bytes = Buffer.from("89504e470d0a1a0a0000000d49484452".padEnd(64, "0"), "hex");
      bytes.writeUInt32BE(width, 16);
      bytes.writeUInt32BE(height, 20);
      return bytes;
    };
    const url = (bytes: Uint8Array) => `data:image/png;base64,${Buffer.from(bytes).toString("base64")}`;
    expect(isSafeClipboardPngBytes(png(20))).toBe(true);
    expect(isSafeClipboardPngBytes(png(20), 31)).toBe(false);
    expect(isSafeClipboardPngBytes(png(20_000))).toBe(false);
    expect(isSafeClipboardPngBytes(png(20).subarray(1))).toBe(false);
    expect(isSafeClipboardPngDataUrl(url(png(20)))).toBe(true);
    expect(isSafeClipboardPngDataUrl(url(png(20)), 31)).toBe(false);
    // Takes off the last group of four characters. The endings put in its place are an incomplete
    // group, padding in the middle, and a character that base64 doesn't have.
    const encoded = url(png(20)).slice(0, -4);
    for (const wrong of [
      url(png(20_000)),
      url(png(0)),
      `${encoded}A`,
      `${encoded}A=AA`,
      `${encoded}AA*A`,
      "data:",
    ])
      expect(isSafeClipboardPngDataUrl(wrong)).toBe(false);
    // 64 MiB must still pass. As base64 that is a string of about 89 million characters, which the
    // check has to cope with.
    const large = Buffer.alloc(64 * 2 ** 20);
    png(20).copy(large);
    expect(isSafeClipboardPngDataUrl(url(large))).toBe(true);
  });

  test("a captured rectangle is cut to whole pixels of the content area", () => {
    const area = { width: 400, height: 300 };
    const capture = (x: unknown, y: unknown, width: unknown, height: unknown) =>
      normalizeClipboardCaptureRect({ x, y, width, height }, area);
    // The edges are rounded outwards, not the sizes: 1.5 to 11.5 becomes 1 to 12, hence width 11,
    // and 2 to 12.2 becomes 2 to 13, hence height 11.
    expect(capture(1.5, 2, 10, 10.2)).toEqual({ x: 1, y: 2, width: 11, height: 11 });
    // Cut at the area's edges: -5 to 5 leaves 0 to 5, and 290 to 340 leaves 290 to 300.
    expect(capture(-5, 290, 10, 50)).toEqual({ x: 0, y: 290, width: 5, height: 10 });
    for (const wrong of [
      capture(400, 0, 5, 5),
      capture(0, 0, -1, 5),
      capture("0", 0, 5, 5),
      capture(NaN, 0, 5, 5),
    ])
      expect(wrong).toBeNull();
    expect(normalizeClipboardCaptureRect(null, area)).toBeNull();
  });
});
