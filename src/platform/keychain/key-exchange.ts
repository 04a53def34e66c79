// Agrees on a key with the keychain's service, and encrypts the secrets that both send each other. Otherwise any
// program that may watch the message bus could read them.

import {
  createCipheriv,
  createDecipheriv,
  createPublicKey,
  diffieHellman,
  generateKeyPairSync,
  hkdfSync,
  randomBytes,
} from 'node:crypto'

export type SecretCipher = Readonly<{
  /** Returns the parameters, with which the other side decrypts, and the encrypted secret. */
  encrypt(secret: string): readonly [parameters: Uint8Array, value: Uint8Array]
  decrypt(parameters: Uint8Array, value: Uint8Array): string
}>

const CIPHER = 'aes-128-cbc'
const KEY_BYTES = 16
const NONCE_BYTES = 16
const GENERATOR = Buffer.from([2])
const DER = { integer: 0x02, bits: 0x03, sequence: 0x30 }

/** Starts the exchange. `getDiffieHellman` would do the same, but tests the group's prime for 30 ms at each call. */
export const startKeyExchange = () => {
  const publicKeyEncoding = { type: 'spki', format: 'der' } as const
  const { privateKey, publicKey } = generateKeyPairSync('dh', { group: 'modp2', publicKeyEncoding })
  // The part of a public key that says which group it belongs to.
  const group = publicKey.subarray(4, 156)
  /** Raises the number to the power of our private key. */
  const raise = (number: Uint8Array): Buffer =>
    diffieHellman({
      privateKey,
      publicKey: createPublicKey({ key: writePublicKey(group, number), ...publicKeyEncoding }),
    })
  return {
    publicKey: raise(GENERATOR),
    finish: (theirPublicKey: Uint8Array): SecretCipher =>
      createSecretCipher(Buffer.from(hkdfSync('sha256', raise(theirPublicKey), '', '', KEY_BYTES))),
  }
}

const createSecretCipher = (key: Buffer): SecretCipher => ({
  encrypt(secret) {
    const nonce = randomBytes(NONCE_BYTES)
    const cipher = createCipheriv(CIPHER, key, nonce)
    return [nonce, Buffer.concat([cipher.update(secret, 'utf8'), cipher.final()])]
  },
  decrypt(nonce, value) {
    const decipher = createDecipheriv(CIPHER, key, nonce)
    return decipher.update(value, undefined, 'utf8') + decipher.final('utf8')
  },
})

const writePublicKey = (group: Uint8Array, number: Uint8Array): Buffer => {
  const digits = number.subarray(number.findIndex(byte => byte !== 0))
  // A first bit that is set would make it negative.
  const sign = Buffer.alloc((digits[0] ?? 0) >> 7)
  const integer = writeElement(DER.integer, sign, digits)
  return writeElement(DER.sequence, group, writeElement(DER.bits, Buffer.alloc(1), integer))
}

const writeElement = (type: number, ...parts: readonly Uint8Array[]): Buffer => {
  const body = Buffer.concat(parts)
  const { length } = body
  const header =
    length < 0x80 ? [length] : length < 0x100 ? [0x81, length] : [0x82, length >> 8, length & 0xff]
  return Buffer.concat([Buffer.from([type, ...header]), body])
}
