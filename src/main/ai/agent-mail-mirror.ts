// Shows changes by the mail agent at once. The agent changes the mailbox on the server, and its tool calls pass through
// here, so each change is made on this device before the next sync brings it. The sync has the last word.

import { taggedLog } from '#main/foundation/tagged-log.ts'
import type { DefaultMailControlPlane } from '#main/mail/mail-control-plane.ts'
import { isRecord, textOf } from '#shared/outside-values.ts'
import { filledText, firstOf, recordOf, type WireRecord, wireList } from '#shared/read-fields.ts'
import type { AIConversationEvent, AINavigation } from '#shared/types/ai-conversation.ts'

type Control = Pick<
  DefaultMailControlPlane,
  'archiveLocal' | 'describeEmail' | 'markReadLocal' | 'refreshDraftsFolders' | 'removeLocal' | 'setMarkLocal'
>

type Options = Readonly<{
  control: Control
  sendToRenderers: (namespace: 'ai', name: 'onNavigate', payload: AINavigation) => void
}>

type ToolCall = Readonly<{ name: string; id: string | undefined; argumentsText: string }>
type Email = Readonly<{ id: string; accountId: string; folderIds: readonly string[] }>

type EmailChange = (control: Control, email: Email, args: WireRecord) => Promise<unknown>
type Mutation = EmailChange | 'showDrafts' | 'removeSentDraft'

const SEEN_MAXIMUM = 256
const SEEN_KEPT = 128

const log = taggedLog('[AISync]')

const sourceFolderOf = ({ folderIds }: Email): string | undefined =>
  folderIds.find(id => id.toUpperCase() === 'INBOX') ??
  folderIds.find(id => id.toLowerCase().includes('inbox')) ??
  folderIds[0]

const markRead: EmailChange = (control, { id, accountId }, args) =>
  control.markReadLocal(id, accountId, args.is_read !== false)

const markUnread: EmailChange = (control, { id, accountId }) => control.markReadLocal(id, accountId, false)

/** Used for a move too: the next sync puts the message into its new folder. */
const removeFromFolder: EmailChange = async (control, email) => {
  const folderId = sourceFolderOf(email)
  if (folderId !== undefined) await control.archiveLocal(email.id, email.accountId, folderId)
}

const remove: EmailChange = (control, email) =>
  control.removeLocal(email.id, email.accountId, sourceFolderOf(email))

const star =
  (isStarred: boolean): EmailChange =>
  (control, { id, accountId }) =>
    control.setMarkLocal(id, accountId, isStarred)

const MUTATIONS: ReadonlyMap<string, Mutation> = new Map<string, Mutation>([
  ['gmail_mark_as_read', markRead],
  ['outlook_mark_as_read', markRead],
  ['gmail_mark_as_unread', markUnread],
  ['outlook_mark_as_unread', markUnread],
  ['gmail_archive_email', removeFromFolder],
  ['outlook_archive_email', removeFromFolder],
  ['gmail_move_email', removeFromFolder],
  ['outlook_move_email', removeFromFolder],
  ['gmail_delete_email', remove],
  ['outlook_delete_email', remove],
  ['gmail_set_flag', star(true)],
  ['outlook_set_flag', star(true)],
  ['set_flag', star(true)],
  ['gmail_remove_flag', star(false)],
  ['outlook_remove_flag', star(false)],
  ['remove_flag', star(false)],
  ['email_draft', 'showDrafts'],
  ['gmail_draft', 'showDrafts'],
  ['outlook_reply_draft', 'showDrafts'],
  ['send_email', 'removeSentDraft'],
  ['gmail_send_email', 'removeSentDraft'],
  ['outlook_send_email', 'removeSentDraft'],
])

export class AISyncService {
  readonly #control: Control
  readonly #sendToRenderers: Options['sendToRenderers']
  /** The calls that were handled, the oldest first: the stream may contain one several times. */
  readonly #seen = new Set<string>()

  constructor({ control, sendToRenderers }: Options) {
    this.#control = control
    this.#sendToRenderers = sendToRenderers
  }

  /** Never throws, and does not wait for the changes. */
  readonly onAIEvent = (event: AIConversationEvent): void => {
    if (event.type !== 'event') this.#trimSeen()
    else
      for (const call of _extractToolCalls(event.payload))
        this.#dispatchToolCall(call).catch(error =>
          log.error('dispatch threw', { tool: call.name, err: error }),
        )
  }

  /** Must not wait before the key is stored, or a repeated call would be carried out twice. */
  async #dispatchToolCall({ name, id, argumentsText }: ToolCall): Promise<void> {
    const mutation = MUTATIONS.get(name)
    const key = id ?? `anon:${name}:${argumentsText}`
    if (!mutation || this.#seen.has(key)) return
    // The arguments are incomplete while the call is still being written.
    const args = _parseArgs(argumentsText)
    if (!args) return
    this.#seen.add(key)
    const emailIds = _extractEmailIds(args)
    const [first] = emailIds
    log.info(`apply tool:${name} ids:${emailIds.length}${first ? ` first:${first}` : ''}`)
    await this.#applyMutation(mutation, args, emailIds)
  }

  async #applyMutation(mutation: Mutation, args: WireRecord, emailIds: readonly string[]): Promise<void> {
    if (mutation === 'showDrafts') {
      await this.#control.refreshDraftsFolders()
      this.#sendToRenderers('ai', 'onNavigate', { kind: 'open-drafts-folder' })
      return
    }
    if (mutation === 'removeSentDraft') {
      const draft = await this.#resolveContext(_extractDraftId(args))
      if (draft) await this.#control.removeLocal(draft.id, draft.accountId, draft.folderIds[0])
      return
    }
    for (const emailId of emailIds) {
      const email = await this.#resolveContext(emailId)
      if (email) await mutation(this.#control, email, args)
    }
  }

  /** Undefined for mail that is not on this device. The next sync brings it in its new state. */
  async #resolveContext(emailId: string | undefined): Promise<Email | undefined> {
    const known = emailId && (await this.#control.describeEmail(emailId))
    return known ? { id: emailId, ...known } : undefined
  }

  #trimSeen(): void {
    if (this.#seen.size <= SEEN_MAXIMUM) return
    for (const key of [...this.#seen].slice(0, -SEEN_KEPT)) this.#seen.delete(key)
  }
}

const _extractToolCalls = (payload: WireRecord): readonly ToolCall[] =>
  [...wireList(payload.tool_calls), ...wireList(recordOf(payload.message).tool_calls)]
    .filter(isRecord)
    .map(call => {
      const called = recordOf(call.function)
      return {
        name: textOf(called.name),
        id: filledText(call.id),
        argumentsText: textOf(called.arguments),
      }
    })

const _parseArgs = (argumentsText: string): WireRecord | undefined => {
  try {
    const args: unknown = JSON.parse(argumentsText)
    return typeof args === 'object' && args !== null ? recordOf(args) : undefined
  } catch {
    return undefined
  }
}

const _extractEmailIds = (args: WireRecord): readonly string[] =>
  [args.message_ids, args.email_ids, args.message_id, args.email_id]
    .flat()
    .flatMap(id => filledText(id) ?? [])

/** A sent reply also names the message that it answers, which must not be removed. */
const _extractDraftId = (args: WireRecord): string | undefined =>
  filledText(firstOf(args, 'draft_id', 'draftId'))
