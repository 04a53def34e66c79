// Runs all actions that take mail out of the list: afterwards the next message opens, and an undo is offered.

import { watch } from 'vue'
import { listOf } from '#shared/outside-values.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { BulkRemovalReceipt } from '../../store/email/change-types.ts'
import type { createComposerSlot } from '../drafts/composer-slot.ts'
import type { createSearchHints } from '../hints/search-hints.ts'
import type { createListPosition } from '../list-position.ts'
import type { createOpenEmail } from '../open-email.ts'
import { runRemovalOnce } from '../queue/removal-once.ts'
import { offerRemovalUndo, type RemovalUndo } from '../queue/removal-undo.ts'
import type { createUndoSend } from '../sending/undo-send.ts'
import type { createViewFlags } from '../view-flags.ts'
import type { SelectOptions, WorkspaceContext } from '../workspace-context.ts'
import { type PrimaryAction, resolveActionTarget } from './action-target.ts'

type Context = WorkspaceContext<
  | typeof createOpenEmail
  | typeof createUndoSend
  | typeof createListPosition
  | typeof createSearchHints
  | typeof createViewFlags
  | typeof createComposerSlot
>

/**
 * How old a message that was read ahead may be. A second after the read the server is checked for changes, and only
 * an open message gets them.
 */
const READ_AHEAD_MAX_AGE_MS = 1000

export const createRemovalRunner = ({ store, state, list, fenceList, actions }: Context) => {
  /**
   * Messages that are being removed. They are still shown until the list and the conversations have been read again,
   * and none of them may open next.
   */
  const leavingIds = new Set<string>()
  const listShownIds = (): ReadonlySet<string> =>
    new Set([store.emails, ...store.threadMessagesCache.values()].flat().map(({ id }) => id))
  watch([() => store.emails, () => store.threadMessagesCache], () => {
    if (leavingIds.size === 0) return
    // A conversation that is not open can be cached with messages that have left, and may return from snoozing.
    const openThread = listOf(store.threadMessagesCache.get(store.selectedThreadId ?? ''))
    unmarkLeaving(leavingIds.difference(new Set([...store.emails, ...openThread].map(({ id }) => id))))
  })
  const markLeaving = (ids: readonly string[]): void => {
    for (const id of ids) leavingIds.add(id)
  }
  const unmarkLeaving = (ids: Iterable<string>): void => {
    for (const id of ids) leavingIds.delete(id)
  }

  /**
   * Messages of the open conversation that lie in other folders: the user's own replies in Sent, and a draft. They do
   * not open next, as a user who files one message after the other does not mean them.
   */
  const listMembersElsewhere = (): ReadonlySet<string> => {
    const memberIds = listOf(store.threadMessagesCache.get(store.selectedThreadId ?? '')).map(({ id }) => id)
    return new Set(memberIds).difference(new Set(store.selectRemovableIds(memberIds)))
  }

  /**
   * The rows around the open conversation when the first of its messages left. Its remaining messages move down among
   * older mail, but a user who files one message after the other goes on where the conversation stood.
   */
  let leftPlace: Readonly<{ threadId: string; rowIds: readonly string[]; isSameList: () => boolean }> | null =
    null
  watch(
    () => store.selectedThreadId,
    threadId => {
      if (threadId && threadId !== leftPlace?.threadId) leftPlace = null
    },
  )

  /** The messages that may open next, the nearest first. */
  const listSuccessors = (skipped: ReadonlySet<string>): readonly EmailRow[] => {
    const threadId = store.selectedThreadId
    const members = actions
      .threadMemberNeighbors(skipped)
      .filter(({ isStarred }) => isStarred || !store.filterFlagged)
    const rows = actions.listRowNeighbors(skipped)
    if (leftPlace?.threadId !== threadId || !leftPlace?.isSameList()) leftPlace = null
    if (threadId && members.length > 0)
      leftPlace ??= { threadId, rowIds: rows.map(({ id }) => id), isSameList: fenceList() }
    const staying = new Map(store.emails.filter(({ id }) => !skipped.has(id)).map(row => [row.id, row]))
    const rowsAroundIt = (leftPlace?.rowIds ?? []).flatMap(id => staying.get(id) ?? [])
    return [...members, ...rowsAroundIt, ...rows]
  }

  /** The next message of the same conversation, whose row moves when the removed ones leave the list. */
  let moving: Readonly<{ emailId: string; withoutIds: ReadonlySet<string> }> | null = null
  watch(
    () => store.emails,
    emails => {
      if (!moving || emails.some(({ id }) => moving?.withoutIds.has(id))) return
      if (moving.emailId === store.selectedEmailId) list.value?.scrollSelectedIntoView()
      moving = null
    },
    { flush: 'post' },
  )

  /** Call it before a removal. The returned function opens the next message, if the open one was removed. */
  const prepareSuccessor = (removedIds: readonly string[]): (() => void) => {
    const openId = store.selectedEmailId
    const composerId = state.composer?.id
    const isSameList = fenceList()
    const noteRemoved = (): void => {
      actions.cancelArchiveAfterSend(removedIds)
      if (isSameList()) markLeaving(removedIds)
    }
    if (!openId || !removedIds.includes(openId)) return noteRemoved
    actions.keepCoveredUnread()
    const skipped = leavingIds.union(new Set(removedIds)).union(listMembersElsewhere())
    const threadId = store.selectedThreadId
    const successors = listSuccessors(skipped)
    const [successor] = successors
    // Read it now, so that it can show as soon as the removal is done.
    const reading = successor ? store.readAhead(successor) : undefined
    let readAhead: SelectOptions['readAhead'] = reading
    reading?.then(
      answer => {
        readAhead = answer
      },
      () => {},
    )
    const askedAt = performance.now()
    return () => {
      noteRemoved()
      // A new composer leaves no message selected.
      const isWriting = state.composer !== null && state.composer.id !== composerId
      if (isWriting || !isSameList() || (store.selectedEmailId ?? openId) !== openId) return
      // Choose again: a snooze is slow, and the user may have moved the next message meanwhile.
      const stayingIds = listShownIds().difference(leavingIds)
      const next = successors.find(({ id }) => stayingIds.has(id))
      const isFresh = next === successor && performance.now() - askedAt < READ_AHEAD_MAX_AGE_MS
      if (next) {
        if (next.threadId === threadId) moving = { emailId: next.id, withoutIds: new Set(removedIds) }
        return void actions.selectEmail(next, {
          source: 'watcher',
          readAhead: isFresh ? readAhead : undefined,
        })
      }
      store.clearSelection()
      list.value?.clearSelection()
    }
  }

  /** The ids of all known messages of the conversation: the given and the cached ones. */
  const threadRemovalIds = (threadId: string, memberIds: readonly string[]): readonly string[] => [
    ...new Set([...memberIds, ...listOf(store.threadMessagesCache.get(threadId)).map(({ id }) => id)]),
  ]

  return {
    prepareSuccessor,
    /** Call it for messages that could not be removed, or were restored: any of them may open next again. */
    markStaying: unmarkLeaving,
    threadRemovalIds,
    /** Like `threadRemovalIds`, for a change that leaves drafts alone: the reply that is being written stays open. */
    threadIdsWithoutOpenDraft: (threadId: string, memberIds: readonly string[]): readonly string[] =>
      threadRemovalIds(threadId, memberIds).filter(id => id !== state.session?.emailId),

    resolveTarget: (action: PrimaryAction) =>
      resolveActionTarget(action, {
        checkedCount: state.bulkSelection.count,
        thread: actions.selectedThreadCtx.value,
        email: store.selection,
      }),

    /**
     * Runs a removal. False after a failure, which the store has reported, and for the second half of a double click.
     */
    async runRemoval(
      removedIds: readonly string[],
      run: () => Promise<BulkRemovalReceipt | boolean>,
      undo?: RemovalUndo,
    ): Promise<boolean> {
      // A save after the deletion would bring the open draft back.
      if (removedIds.includes(state.session?.emailId ?? '')) actions.stashComposer()
      // Both calls must come before the first wait: the rows leave the list while the call runs.
      const openSuccessor = prepareSuccessor(removedIds)
      markLeaving(removedIds)
      const undoItems = undo?.scope === 'message' ? store.buildRemovalUndoItems(removedIds) : []

      // The store clears the selection before it answers. The next message takes its place in the same render, so that no
      // empty pane is drawn in between.
      const stopWaiting = watch(() => store.selectedEmailId === null, openSuccessor)
      const result = await runRemovalOnce(removedIds, run, undo?.kind).finally(stopWaiting)
      if (!result) {
        unmarkLeaving(removedIds)
        return false
      }
      actions.refreshSearchHints()
      const failedIds = new Set(result === true ? [] : result.failedIds)
      if (undo && result !== true) {
        const restoreItems = undoItems.filter(({ emailId }) => !failedIds.has(emailId))
        const count = undo.scope === 'thread' ? Math.max(1, removedIds.length) : restoreItems.length
        const undoRemoval: typeof store.undoRemoval = request => {
          unmarkLeaving(removedIds)
          return store.undoRemoval(request)
        }
        offerRemovalUndo({ undo, receipt: result, count, restoreItems, undoRemoval })
      }
      if (!failedIds.has(store.selectedEmailId ?? '')) openSuccessor()
      unmarkLeaving(failedIds)
      return true
    },
  }
}
