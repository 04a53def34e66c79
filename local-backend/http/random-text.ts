import { randomBytes } from 'node:crypto'

/** A secret that nobody can guess and that can stand in a URL. */
export const randomText = (): string => randomBytes(24).toString('base64url')
