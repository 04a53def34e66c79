import { createDecipheriv, createDiffieHellman, getDiffieHellman, hkdfSync } from 'node:crypto'
import { expect, test } from 'vitest'
import { startKeyExchange } from './key-exchange.ts'

// The public key is two to that power, so it is shorter than usual, or its first bit is set.
test.for([900, 1000, 1007, 1023])(
  'the other side reads what was encrypted for it (private key %i)',
  privateKey => {
    const them = createDiffieHellman(getDiffieHellman('modp2').getPrime(), 2)
    them.setPrivateKey(Buffer.from([privateKey >> 8, privateKey & 0xff]))
    const { publicKey, finish } = startKeyExchange()
    // Some services pad the number with zeros.
    const cipher = finish(Buffer.concat([Buffer.alloc(1), them.generateKeys()]))
    const [nonce, value] = cipher.encrypt('sëcret')

    const theirKey = Buffer.from(hkdfSync('sha256', them.computeSecret(publicKey), '', '', 16))
    const decipher = createDecipheriv('aes-128-cbc', theirKey, nonce)
    expect(decipher.update(value, undefined, 'utf8') + decipher.final('utf8')).toBe('sëcret')
    expect(cipher.decrypt(nonce, value)).toBe('sëcret')
  },
)
