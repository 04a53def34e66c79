// What the maker of a release signs, and an installed application checks before it runs one. The channel is part of it, so
// that no signed release can pass for that of another system.

import { sign, verify } from 'node:crypto'

export type Release = Readonly<{
  channel: string
  version: string
  /** Of the archive, in bytes. */
  size: number
  /** Of the archive, in base64. */
  sha512: string
}>

const signedBytesOf = ({ channel, version, size, sha512 }: Release): Buffer =>
  Buffer.from([channel, version, size, sha512].join('\n'))

/** With an Ed25519 key in PEM form. */
export const signRelease = (release: Release, privateKey: string): string =>
  sign(null, signedBytesOf(release), privateKey).toString('base64')

export const isSignedRelease = (release: Release, signature: string, publicKey: string): boolean =>
  verify(null, signedBytesOf(release), publicKey, Buffer.from(signature, 'base64'))
