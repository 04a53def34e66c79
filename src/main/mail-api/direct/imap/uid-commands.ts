// Commands on messages of the open folder, by their UIDs.

import type { ImapFlow } from 'imapflow'
import { NativeMailError } from '../native-mail-error.ts'
import { carryOut } from './refused-command.ts'
import { splitUidSets } from './uid-sets.ts'

export type FlagChange = Readonly<{ flag: string; command: 'messageFlagsAdd' | 'messageFlagsRemove' }>

export const storeFlag = async (
  client: ImapFlow,
  uids: readonly number[],
  { flag, command }: FlagChange,
): Promise<void> => {
  for (const set of splitUidSets(uids))
    await carryOut(client, 'IMAP flag update failed', () =>
      client[command](set, [flag], { uid: true, silent: true }),
    )
}

/** Without UIDPLUS the client would expunge every message that is marked as deleted, whoever marked it. */
export const deleteForGood = async (client: ImapFlow, uids: readonly number[]): Promise<void> => {
  if (!offers(client, 'UIDPLUS'))
    throw new NativeMailError('unsupported', 'Safe UID deletion requires UIDPLUS')
  for (const set of splitUidSets(uids))
    await carryOut(client, 'IMAP deletion failed', () => client.messageDelete(set, { uid: true }))
}

/** IMAP4rev2 includes both, so its servers need not name them. */
export const offers = ({ capabilities, enabled }: ImapFlow, extension: 'UIDPLUS' | 'MOVE'): boolean =>
  capabilities.has(extension) ||
  enabled.has('IMAP4REV2') ||
  (capabilities.has('IMAP4rev2') && !capabilities.has('IMAP4rev1'))
