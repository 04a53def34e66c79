// Finds a message that another program may have moved. It then has another id, and only its Message-ID finds
// it again.

import { isPlaceholderMessageId, normalizeMessageId } from '#shared/mail/message-ids.ts'
import { messageRef } from '../message-ref.ts'
import type { NativeImap } from '../native-imap.ts'
import { findByMessageId } from './find-by-message-id.ts'
import { isSelectable } from './folder-roles.ts'
import { examineFolder } from './open-folder.ts'
import { ignoreClosedFolder } from './renumbered-mail.ts'
import type { ImapContext } from './session-context.ts'

export const searchFolders = ({
  credentials,
  folders,
  _invalidateFolders,
  _run,
}: ImapContext): Pick<NativeImap, 'findInFolders'> => {
  /** By Message-ID, since the caller mostly asks for the other files of the same message next. */
  const lastFolders = new Map<string, string>()

  return {
    async *findInFolders(rfcMessageId) {
      const id = normalizeMessageId(rfcMessageId)
      if (!id || isPlaceholderMessageId(id)) return
      // The other program may have created the folder just now.
      _invalidateFolders()
      const paths = (await folders()).filter(isSelectable).map(({ path }) => path)
      const likely = lastFolders.get(id)
      for (const path of paths.toSorted((a, b) => Number(b === likely) - Number(a === likely))) {
        const refs = await _run('find_message', path, 'foreground', async client => {
          const { validity } = await examineFolder(client, path)
          const uids = await findByMessageId(client, credentials, `<${id}>`)
          return uids.map(uid => messageRef(credentials.account_id, path, validity, uid))
        }).catch(ignoreClosedFolder)
        if (refs.length > 0) lastFolders.set(id, path)
        yield* refs
      }
    },
  }
}
