// Signs releases and checks the signatures, before an installed application runs a new version. The channel is part of
// the signed data, so that no release can pass for that of another system.

import { sign, verify } from 'node:crypto'

export type Release = Readonly<{
  channel: string
  version: string
  /** The size of the archive, in bytes. */
  size: number
  /** The digest of the archive, in base64. */
  sha512: string
}>

const signedBytesOf = ({ channel, version, size, sha512 }: Release): Buffer =>
  Buffer.from([channel, version, size, sha512].join('\n'))

/** Signs a release with an Ed25519 key in PEM form. */
export const signRelease = (release: Release, privateKey: string): string =>
  sign(null, signedBytesOf(release), privateKey).toString('base64')

export const isSignedRelease = (release: Release, signature: string, publicKey: string): boolean =>
  verify(null, signedBytesOf(release), publicKey, Buffer.from(signature, 'base64'))
