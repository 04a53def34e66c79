import { sha256 } from '@noble/hashes/sha2.js'

/** SHA-256 of the text in UTF-8. Synchronous, and alike in every process. */
export const digestOf = (text: string): Uint8Array => sha256(new TextEncoder().encode(text))
