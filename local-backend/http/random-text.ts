import { randomBytes } from 'node:crypto'

/** Nobody can guess it, and it fits into an address. */
export const randomText = (): string => randomBytes(24).toString('base64url')
