// Ids hold any character. In addresses of our own schemes, and in conversation ids, they stand as base64url.

/** UTF-8 in the URL-safe alphabet, without padding. */
export const encodeBase64Url = (text: string): string =>
  new TextEncoder().encode(text).toBase64({ alphabet: 'base64url', omitPadding: true })

/** Null for what is no base64url, or no UTF-8 once decoded. */
export const decodeBase64Url = (encoded: string): string | null => {
  try {
    const bytes = Uint8Array.fromBase64(encoded, { alphabet: 'base64url' })
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes)
  } catch {
    return null
  }
}
