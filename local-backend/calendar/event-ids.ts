import { createHash } from 'node:crypto'

/** Derives an event's id from the account and the meeting, so that a message can name its event. */
export const eventIdOf = (accountId: string, uid: string): string =>
  createHash('sha256').update(`${accountId}\n${uid}`).digest('hex').slice(0, 26)
