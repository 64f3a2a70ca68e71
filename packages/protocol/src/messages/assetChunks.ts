/** Bytes in one chunk of an attachment's transfer. */
export const SECURE_ASSET_CHUNK_BYTES = 32_768;
/** A full chunk takes 43,692 characters in base64. */
export const MAX_SECURE_ASSET_CHUNK_BASE64_LENGTH = 44_000;
/** Chunks that may be on their way before the receiver acknowledges one. */
export const MAX_ASSET_WINDOW_CHUNKS = 8;
