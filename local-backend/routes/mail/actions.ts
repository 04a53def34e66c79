// Routes that change one message, one conversation or one folder.

import { z } from 'zod'
import { isTrashWellKnownName } from '#shared/mail/folders.ts'
import { refusal } from '../../answers.ts'
import { inMailbox, OfMailbox, OfMessage, withMessage } from '../../mail/asked-mailbox.ts'
import { isInFolder } from '../../mail/mailbox.ts'
import {
  archive,
  deleteOrTrash,
  type MessageChange,
  moveByUser,
  moveTo,
  setRead,
  setStarred,
  timedChange,
} from '../../mail/message-changes.ts'
import { userRoute } from '../../router.ts'

/**
 * Without source_folder_id, an action covers the whole conversation. With it, the messages that
 * lie in other folders stay untouched.
 */
const OfThread = OfMailbox.extend({ thread_id: z.string(), source_folder_id: z.string().optional() })
/**
 * The action decides the shape: folder_id is required for move_to_folder, so threadChangeOf can
 * read it there without a check of its own.
 */
const ThreadAction = z.discriminatedUnion('action', [
  OfThread.extend({ action: z.enum(['archive', 'trash']) }),
  OfThread.extend({ action: z.literal('move_to_folder'), folder_id: z.string() }),
])

const PROVIDER_REPORTS = { gmail: 'spam', outlook: 'phishing', imap: 'none' } as const

/**
 * Works in two steps: changeOf turns the checked body into a MessageChange, which is then applied
 * to the message that withMessage has found. For mark-read with is_read false, that is
 * setRead(false)(message, mailbox). The answer carries the id of whatever the change returns,
 * because a move can give a message a new id, and leaves it undefined when the change returns
 * nothing.
 */
const messageRoute = <Asked extends z.infer<typeof OfMessage>>(
  path: string,
  shape: z.ZodType<Asked>,
  changeOf: (asked: Asked) => MessageChange,
) =>
  userRoute(`POST /api/vu-zodar/emails/${path}`, (request, store) => {
    const asked = request.readBody(shape)
    return withMessage(store, asked, (message, mailbox) =>
      timedChange(() => ({ email_id: changeOf(asked)(message, mailbox)?.id })),
    )
  })

const threadChangeOf = (asked: z.infer<typeof ThreadAction>): MessageChange => {
  // This move keeps Gmail's labels, because the undo of a removed conversation uses it too.
  if (asked.action === 'move_to_folder') return moveTo(asked.folder_id)
  return asked.action === 'archive' ? archive : moveTo('trash')
}

export default [
  messageRoute('mark-read', OfMessage.extend({ is_read: z.boolean() }), asked => setRead(asked.is_read)),
  messageRoute('toggle-star', OfMessage.extend({ is_starred: z.boolean() }), asked =>
    setStarred(asked.is_starred),
  ),
  messageRoute('archive', OfMessage, () => archive),
  messageRoute('move-to-junk', OfMessage, () => moveTo('spam')),
  messageRoute('move-to-inbox', OfMessage, () => moveTo('inbox')),
  messageRoute('move-to-folder', OfMessage.extend({ folder_id: z.string() }), asked =>
    moveByUser(asked.folder_id),
  ),

  // Deletes for good only what the user saw in the trash. Otherwise a repeated request would delete a message
  // that the first one has moved there.
  messageRoute('delete', OfMessage.extend({ folder_well_known_name: z.string().optional() }), asked =>
    isTrashWellKnownName(asked.folder_well_known_name) ? deleteOrTrash : moveTo('trash'),
  ),

  userRoute('POST /api/vu-zodar/emails/report-phishing', (request, store) =>
    withMessage(store, request.readBody(OfMessage), (message, mailbox) =>
      timedChange(() => {
        const destination = mailbox.provider === 'outlook' ? 'trash' : 'junk'
        // The result is kept for the id below. An IMAP message is missing under its old id after a
        // move, so the client has to learn the new one.
        const moved = moveTo(destination)(message, mailbox)
        return {
          provider_report: PROVIDER_REPORTS[mailbox.provider],
          destination,
          email_id: mailbox.provider === 'imap' ? moved?.id : undefined,
        }
      }),
    ),
  ),

  userRoute('POST /api/vu-zodar/mailbox/thread/action', (request, store) => {
    const asked = request.readBody(ThreadAction)
    return inMailbox(store, asked, mailbox => {
      const thread = mailbox.thread(asked.thread_id)
      // This check comes before the one for the folder, so a request in which both ids are unknown
      // is answered with thread_not_found.
      if (thread.length === 0) return refusal(404, 'thread_not_found', 'Conversation not found')
      // Three results are told apart here: null means that no folder was named, undefined that the
      // named one does not exist, and anything else is the folder. Merging null and undefined
      // would either refuse requests without a folder or apply a mistyped id to the whole
      // conversation.
      const source = asked.source_folder_id ? mailbox.findFolder(asked.source_folder_id) : null
      if (source === undefined)
        return refusal(400, 'invalid_folder_id', 'No folder of this mailbox has that id')
      return timedChange(() => {
        // The members are chosen before the first change, so a move cannot alter which messages
        // are still to come. With five messages of which three are in the source folder, three are
        // changed and count is 3.
        const members = thread.filter(message => !source || isInFolder(message, source))
        for (const message of members) threadChangeOf(asked)(message, mailbox)
        return { count: members.length }
      })
    })
  }),

  userRoute('POST /api/vu-zodar/mailbox/folder/mark-all-read', (request, store) => {
    const asked = request.readBody(OfMailbox.extend({ folder_id: z.string() }))
    return inMailbox(store, asked, mailbox => {
      const folder = mailbox.findFolder(asked.folder_id)
      if (!folder) return refusal(400, 'invalid_folder_id', 'No folder of this mailbox has that id')
      return timedChange(() => {
        // Messages that are read already are left out, so count tells how many were changed, and a
        // second request answers 0.
        const unread = mailbox.messages.filter(message => message.unread && isInFolder(message, folder))
        for (const message of unread) setRead(true)(message, mailbox)
        return { count: unread.length }
      })
    })
  }),
]
