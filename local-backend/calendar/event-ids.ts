import { createHash } from 'node:crypto'

/** The same for everybody who knows the meeting and the account, so that a message can name its event. */
export const eventIdOf = (accountId: string, uid: string): string =>
  createHash('sha256').update(`${accountId}\n${uid}`).digest('hex').slice(0, 26)
