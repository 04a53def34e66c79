import type { CredentialKeychain } from '#main/mail-api/direct/runtime/credential-store.ts'

const MARK = 'encrypted:'

/** A fake keychain. The tests of the system's keychain start a real one. */
export const testKeychain: CredentialKeychain = {
  ready: Promise.resolve(),
  isAvailable: () => true,
  encrypt: text => Buffer.from(MARK + Buffer.from(text).toString('base64')),
  decrypt: bytes => {
    const text = Buffer.from(bytes).toString()
    if (!text.startsWith(MARK)) throw new Error('These bytes were not encrypted here')
    return Buffer.from(text.slice(MARK.length), 'base64').toString()
  },
}
