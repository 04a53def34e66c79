// The mail agent without a model. The first known verb of the user's prompt chooses a tool, which really
// changes the mailbox. It is used on the newest message of the inbox, or on the one whose subject the prompt
// puts in quotes.

import { randomUUID } from 'node:crypto'
import type { Mailbox } from '../mail/mailbox.ts'
import { mailboxes } from '../mail/mailboxes.ts'
import {
  archive,
  type MessageChange,
  moveByUser,
  moveTo,
  setRead,
  setStarred,
} from '../mail/message-changes.ts'
import { deliverSent } from '../mail/sending/delivery.ts'
import { draftIdOf, isDraft, saveDraft } from '../mail/sending/drafts.ts'
import { contentOf, storeAsSent } from '../mail/sending/outgoing.ts'
import type { SampleMessage } from '../sample/records.ts'
import type { UserStore } from '../store/user-store.ts'
import { scriptedText } from './scripted-text.ts'

type Target = Readonly<{ store: UserStore; mailbox: Mailbox; message: SampleMessage }>

type Tool = Readonly<{
  verb: RegExp
  /**
   * The tool's name. Most tools exist once for each provider, and the provider's name is put before theirs.
   */
  name: string
  isShared?: boolean
  /** Whether the tool works on a draft. */
  ofDraft?: boolean
  describe?: (target: Target) => object
  run: (target: Target) => unknown
}>

const change =
  (apply: MessageChange): Tool['run'] =>
  ({ mailbox, message }) =>
    apply(message, mailbox)

const writeAnswer: Tool['run'] = ({ mailbox, message: previous }) =>
  saveDraft(mailbox, {
    ...contentOf({ body: scriptedText('Thank you, that suits me well.'), content_type: 'text/plain' }),
    previous,
    from: mailbox.owner,
    to: [previous.from],
    cc: [],
    subject: `Re: ${previous.subject}`,
    attachments: [],
  })

const sendDraft: Tool['run'] = ({ store, mailbox, message }) => {
  const {
    id: _,
    draft: __,
    bcc = [],
    written = contentOf({ body: '', content_type: 'text/plain' }).written,
    ...rest
  } = message
  mailbox.remove(message.id)
  deliverSent(store, storeAsSent(mailbox, { ...rest, bcc, written, date: Date.now() }))
}

const QUOTED_SUBJECT = /"[^"]+"/g

const TOOLS: readonly Tool[] = [
  { verb: /\bunread\b/i, name: 'mark_as_unread', run: change(setRead(false)) },
  { verb: /\bread\b/i, name: 'mark_as_read', run: change(setRead(true)) },
  { verb: /\barchive\b/i, name: 'archive_email', run: change(archive) },
  { verb: /\bmove\b/i, name: 'move_email', run: change(moveByUser('spam')) },
  { verb: /\bdelete\b/i, name: 'delete_email', run: change(moveTo('trash')) },
  { verb: /\bunstar\b/i, name: 'remove_flag', run: change(setStarred(false)) },
  { verb: /\bstar\b/i, name: 'set_flag', run: change(setStarred(true)) },
  {
    verb: /\bsend\b/i,
    name: 'send_email',
    isShared: true,
    ofDraft: true,
    describe: ({ mailbox, message }) => ({ draft_id: draftIdOf(message, mailbox) }),
    run: sendDraft,
  },
  { verb: /\b(answer|draft|reply)\b/i, name: 'email_draft', isShared: true, run: writeAnswer },
]

/** Yields what the agent says and does, one payload after the other. */
export function* playMailAgent(store: UserStore, prompt: string, earlierMessages: number) {
  const words = prompt.replaceAll(QUOTED_SUBJECT, '')
  const [tool] = TOOLS.filter(({ verb }) => verb.test(words)).sort(
    (one, other) => words.search(one.verb) - words.search(other.verb),
  )
  const target = tool && findTarget(store, prompt, tool.ofDraft === true)
  if (!tool || !target) {
    yield say(`You have asked "${prompt}", after ${earlierMessages} earlier messages.`)
    return
  }
  const { mailbox, message } = target
  const name = tool.isShared ? tool.name : `${mailbox.provider}_${tool.name}`
  const parameters = JSON.stringify(tool.describe?.(target) ?? { message_ids: [message.id] })
  const id = `call_${randomUUID()}`
  const call = (argumentsText: string) => ({
    message: {
      role: 'assistant',
      tool_calls: [{ id, type: 'function', function: { name, arguments: argumentsText } }],
    },
  })
  // Real models send a call piece by piece.
  yield call(parameters.slice(0, parameters.length / 2))
  tool.run(target)
  yield call(parameters)
  yield say(`Done: ${name} for "${message.subject}".`)
}

const say = (text: string) => ({ message: { role: 'assistant', content: scriptedText(text) } })

const findTarget = (store: UserStore, prompt: string, ofDraft: boolean): Target | undefined => {
  const subject = prompt.match(QUOTED_SUBJECT)?.[0].slice(1, -1) ?? ''
  const targets = store
    .of(mailboxes)
    .all.filter(({ provider }) => provider !== 'imap')
    .flatMap(mailbox =>
      mailbox.messages
        .filter(message =>
          ofDraft ? isDraft(message, mailbox) : message.folderIds.includes(mailbox.folderId('inbox')),
        )
        .filter(message => message.subject.includes(subject))
        .map(message => ({ store, mailbox, message })),
    )
  return targets.sort((one, other) => other.message.date - one.message.date)[0]
}
