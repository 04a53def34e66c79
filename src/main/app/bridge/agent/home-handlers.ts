// Changes the status of suggested to-dos, and marks their mail as read. A failure there does not affect the to-do.

import type { NativeAgentHomeService } from '#main/agent/home/home-service.ts'
import { fanOutMarkRead, type ReadFanOutItem } from '#main/ai/read-fan-out.ts'
import { VURaziError } from '#main/foundation/http/errors.ts'
import { taggedLog } from '#main/foundation/tagged-log.ts'
import type { MailService } from '#main/mail/mailbox/mail-service.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { TodoMailFailure, TodoStatusChange } from '#shared/types/agent-todo.ts'
import { requireList, requireText } from '../mail/mail-calls.ts'
import { answerAgent } from './answer-agent.ts'

export type AgentHomeServices = Readonly<{
  nativeAgentHomeService: Pick<NativeAgentHomeService, 'getTodoById' | 'updateTodo'>
  mailService: MailService
}>

/** The message that a to-do was made from. */
type Anchor = ReadFanOutItem & Readonly<{ todoId: string }>

const log = taggedLog('[AgentHome]')

export const agentHomeHandlers = ({ nativeAgentHomeService: home, mailService }: AgentHomeServices) => {
  // The fan-out works on this shared mailbox state, while waiting for the opening goes through the
  // service itself.
  const mailbox = mailService.context

  /** Finds the to-do's message before the change, after which the to-do may be gone. */
  const findAnchor = async ({
    todoId,
    status,
    isLate = false,
  }: TodoStatusChange): Promise<Anchor | undefined> => {
    // A dismissed to-do says nothing about its mail, so it is not even looked up.
    if (status !== 'completed') return undefined
    const { accountEmail, messageId, emailId, threadId } = (await home.getTodoById(todoId))?.meta ?? {}
    // An empty messageId also gives way to emailId, which ?? would not allow.
    const anchorId = messageId || emailId
    // Without an address or a message there is nothing to mark, and the to-do is still updated.
    if (!accountEmail || !anchorId) return undefined
    return { todoId, accountEmail, messageId: anchorId, ...(threadId && { threadId }), isLate }
  }

  const markAnchorsRead = async (anchors: readonly Anchor[]): Promise<readonly TodoMailFailure[]> => {
    // With no mail to change, the call does not wait for the mailbox to open.
    if (anchors.length === 0) return []
    // If several to-dos share a message, the first one reports its failure.
    const todoIds = new Map(anchors.toReversed().map(anchor => [keyOf(anchor), anchor.todoId]))
    await mailService.waitForOpening()
    const { failed } = await fanOutMarkRead(
      mailbox,
      anchors.map(({ todoId: _, ...anchor }) => anchor),
    )
    // The fan-out knows no to-dos, so each failure is led back by address and message. For "first"
    // and "second" on one message, the reversed list writes "first" last, and that entry stays in
    // the map.
    return failed.map(({ accountEmail, messageId, code, reason }) => {
      const todoId = todoIds.get(keyOf({ accountEmail, messageId })) ?? ''
      log.info('completion_stands_despite_mail_failure', { todoId, code, reason })
      return { todoId, accountEmail, messageId, code, reason }
    })
  }

  return answerAgent({
    async homeTodoUpdate(_window, change) {
      const update = readChange(change)
      const anchor = await findAnchor(update)
      // An error here ends the call before any mail is touched.
      await home.updateTodo(update.todoId, update.status, update.mailChangedAtMs)
      if (!anchor) return { failed: [] }
      log.info('todo completed', { todoId: anchor.todoId, threadId: anchor.threadId })
      return { failed: await markAnchorsRead([anchor]) }
    },

    async homeTodosUpdate(_window, changes) {
      // The whole list is checked before the first update, so an unfit item cannot leave a batch
      // half done.
      const updates = requireList(changes?.items).map(readChange)
      log.info('todos update', { count: updates.length })
      const failed: Readonly<{ todoId: string; reason: string }>[] = []
      const anchors: Anchor[] = []
      /** Set when one to-do got no answer in time, because each of the others would wait just as long. */
      let silence: string | undefined
      // One at a time, because a timeout must be known before the next to-do is tried.
      for (const update of updates) {
        const { todoId, status } = update
        if (silence !== undefined) {
          failed.push({ todoId, reason: silence })
          continue
        }
        const anchor = await findAnchor(update)
        try {
          await home.updateTodo(todoId, status)
          // Only an accepted change reaches this point, so the mail of a refused to-do stays
          // unread.
          if (anchor) anchors.push(anchor)
        } catch (error) {
          const reason = messageOf(error)
          // A refusal such as a 404 concerns one to-do, and the loop goes on. After a timeout, the
          // rest fail with the same reason and without a request.
          if (error instanceof VURaziError && error.errorCode === 'ConnectionTimeout') silence = reason
          log.warn('todo_update_failed', { todoId, err: reason })
          failed.push({ todoId, reason })
        }
      }
      // One call for the whole batch lets to-dos share a message. It also runs after a timeout,
      // for the to-dos that were completed before it.
      const mailFailed = await markAnchorsRead(anchors)
      if (failed.length + mailFailed.length > 0)
        log.warn('partial', {
          todosFailed: failed.length,
          mailFailed: mailFailed.length,
          count: updates.length,
        })
      return { failed, mailFailed }
    },
  })
}

const readChange = (change: TodoStatusChange): TodoStatusChange => {
  requireText(change.todoId)
  requireText(change.status)
  return change
}

const keyOf = ({ accountEmail, messageId }: ReadFanOutItem): string =>
  `${accountEmail.toLowerCase()}:${messageId}`
