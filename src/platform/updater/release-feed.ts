// Reads the small file that names the newest version, as `dev/package/release.ts` writes it.

import { UpdaterError } from './updater-errors.ts'
import type { UpdateFile } from './updater-types.ts'

export type OfferedRelease = Readonly<{
  version: string
  /** Empty for a release that is not signed. */
  signature: string
  file: UpdateFile
}>

const LONGEST_FEED = 100_000

export const readReleaseFeed = async (text: string, feedUrl: string): Promise<OfferedRelease> => {
  const { version, signature, files } = (await parse(text)) ?? {}
  if (typeof version !== 'string' || version === '')
    throw new UpdaterError('The update feed names no version')
  const { url, size, sha512 } = recordOf(Array.isArray(files) ? files[0] : undefined) ?? {}
  const address = typeof url === 'string' ? URL.parse(url, feedUrl) : undefined
  if (!address || !/^[1-9]\d{0,11}$/.test(String(size)) || typeof sha512 !== 'string')
    throw new UpdaterError('The update feed names no file')
  return {
    version,
    signature: typeof signature === 'string' ? signature : '',
    file: { url: address.href, size: Number(size), sha512 },
  }
}

const parse = async (text: string) => {
  // The library is loaded with the first check.
  const { FAILSAFE_SCHEMA, load } = await import('js-yaml')
  try {
    // Every value stays a text: "1.10" is no number.
    return text.length > LONGEST_FEED ? undefined : recordOf(load(text, { schema: FAILSAFE_SCHEMA }))
  } catch (error) {
    throw new UpdaterError('The update feed cannot be read', { cause: error })
  }
}

const recordOf = (value: unknown): Readonly<Record<string, unknown>> | undefined =>
  typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : undefined
