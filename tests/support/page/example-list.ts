// Shows the message list with the real e-mail store, connected as on the mail screen. An array of messages replaces the
// main process.

import { getActivePinia } from 'pinia'
import { expect } from 'vitest'
import { h, shallowRef } from 'vue'
import type { BulkSelectionSummary, MailListApi } from '#renderer/mail/list/list-types.ts'
import MailList from '#renderer/mail/list/mail-list.vue'
import { useEmailStore } from '#renderer/mail/store/email/email-store.ts'
import type { Account } from '#shared/types/account.ts'
import type { EmailRow, ListWindowResult, WindowCursor } from '#shared/types/email.ts'
import type { ListWindowRequest, ViewportRange } from '#shared/types/mail-lists.ts'
import { EXAMPLE_ACCOUNT_ID, exampleThread } from './example-emails.ts'
import { openPageBridge } from './page-bridge.ts'
import { recordCalls } from './recorded-calls.ts'
import { showComponent } from './show-component.ts'

type Ids = readonly string[]

/**
 * Has the account id of the example messages, so that they belong to the active account.
 */
const ACCOUNT = { id: EXAMPLE_ACCOUNT_ID, email: 'ada@mail.test' } as Account

const answer = <Data>(data: Data) => ({ success: true, data }) as const

/**
 * The callback of a frame runs before that frame is painted. Two are therefore the least that
 * guarantee one painted frame in between.
 */
export const frames = async (count = 2): Promise<void> => {
  for (let frame = 0; frame < count; frame++) await new Promise(requestAnimationFrame)
}

/**
 * Shows the list in a pane of 360 by 600 pixels. `folder` begins with the newest message, and the test may change it.
 */
export const showExampleList = async (folder: EmailRow[]) => {
  const reconciles: ViewportRange[] = []
  /** The state of the server. `threadsReady` also delays the cache. */
  const server = { isDown: false, threadsReady: Promise.resolve(), threadsAnswered: Promise.resolve() }
  // `folder` is read anew for each request, so messages that a test adds or removes appear with
  // the next window.
  const read = (request: Partial<ListWindowRequest>) =>
    server.isDown ? Promise.reject(new Error('down')) : answer(readWindow(folder, request))
  const membersOf = (threadId: string) => answer(folder.filter(email => email.threadId === threadId))
  const usage = recordCalls<[name: string, properties: object]>()
  const { push } = openPageBridge({
    tracking: { event: usage.answer },
    mail: {
      listWindowRead: read,
      listThreadMessages: async ({ threadId }) => {
        // The two promises allow a test to delay both the cache and the server with
        // `threadsReady`, or the server alone with `threadsAnswered`. `isDown` is checked
        // afterwards, so a server that fails during the wait rejects the request.
        await Promise.all([server.threadsReady, server.threadsAnswered])
        if (server.isDown) throw new Error('down')
        return membersOf(threadId)
      },
      // Stands for the local cache, which still answers when the server is down.
      getLocalThreadMembers: ({ threadId }) => server.threadsReady.then(() => membersOf(threadId)),
      reconcileViewport: range => {
        // Keeps the range for the test and reports that nothing had to be changed.
        reconciles.push(range)
        return answer({ serverCount: 0, patched: 0, deleted: 0, errors: 0 })
      },
    },
  })

  /** The events of the list, such as "load-more scroll" or "select m1". */
  const events: string[] = []
  const list = shallowRef<MailListApi>()
  const summary = shallowRef<BulkSelectionSummary>()
  const isHidden = shallowRef(false)
  showComponent({
    setup() {
      const store = useEmailStore()
      // Records the event before the store acts on it. The suffix thus tells whether the list
      // asked for a load or a jump while an earlier one was still running, as in "load-more scroll
      // while busy".
      const report = (event: string, then: () => unknown = () => {}) => {
        events.push(store.windowLaneBusy && /^(load|jump)/.test(event) ? `${event} while busy` : event)
        then()
      }
      // Sorted, so the text does not depend on the order of selection: `m2` and `m1` give
      // "bulk-delete m1 m2".
      const reportIds = (event: string, ids: Ids) => report([event, ...ids.toSorted()].join(' '))
      return () =>
        h(
          'section',
          { class: 'pane', style: 'inline-size: 360px; block-size: 600px', hidden: isHidden.value },
          [
            h(MailList, {
              ref: list,
              viewLabel: 'Inbox',
              emails: store.emails,
              threadsMetadata: store.threadsMetadata,
              folderKey: store.activeFolderKey,
              folderId: store.activeFolderId,
              isScheduled: store.isScheduledView,
              isSnoozedView: store.isSnoozedView,
              selectedEmailId: store.selectedEmailId,
              selectedThreadId: store.selectedThreadId,
              failedDraftIds: store.failedDraftIds,
              loading: store.listLoading,
              loadingMore: store.listLoadingMore,
              hasMore: store.listHasMore,
              // Selecting, loading and jumping also act on the store, as the list needs their
              // results. The other handlers just record what was asked for.
              onSelect: (email: EmailRow, keepsUnread?: boolean) =>
                report(`select ${email.id}${keepsUnread ? ' unread' : ''}`, () => store.markSelected(email)),
              onOpenWindow: (email: EmailRow) => report(`open-window ${email.id}`),
              onOpenFolder: (accountId: string, folderId: string) =>
                report(`open-folder ${accountId} ${folderId}`),
              onExpandThread: ({ threadId }: { threadId: string }) => report(`expand-thread ${threadId}`),
              onThreadCollapsed: (email: EmailRow) => report(`thread-collapsed ${email.id}`),
              onLoadMore: (trigger: string) =>
                report(`load-more ${trigger}`, () => store.loadMoreEmails(trigger)),
              onLoadUp: () => report('load-up', store.loadWindowUp),
              onJumpTo: (index: number) => report(`jump-to ${index}`, () => store.jumpToWindowIndex(index)),
              onRetry: () => report('retry'),
              // Kept apart from `events`, and just the latest summary is held.
              onSelectionChanged: (reported: BulkSelectionSummary) => {
                summary.value = reported
              },
              onThreadArchive: ({ threadId }: { threadId: string }) => report(`thread-archive ${threadId}`),
              onBulkMove: ({ ids, targetFolderId }: { ids: Ids; targetFolderId: string }) =>
                reportIds(`bulk-move ${targetFolderId}`, ids),
              onSnoozeThread: ({ threadId, presetId }: { threadId: string; presetId: string }) =>
                report(`snooze-thread ${threadId} ${presetId}`),
              onBulkArchive: (ids: Ids) => reportIds('bulk-archive', ids),
              onBulkDelete: (ids: Ids) => reportIds('bulk-delete', ids),
              onBulkMarkRead: ({ ids }: { ids: Ids }) => reportIds('bulk-mark-read', ids),
              onBulkMark: ({ ids, marked }: { ids: Ids; marked: boolean }) =>
                reportIds(marked ? 'bulk-mark' : 'bulk-unmark', ids),
            }),
          ],
        )
    },
  })

  // Called outside a component, so it needs the store that is active once the list has been shown.
  const store = useEmailStore(getActivePinia())
  // Names the folder before `jumpToWindowTop` loads its first window.
  store.$patch({
    accounts: [ACCOUNT],
    activeAccountId: ACCOUNT.id,
    activeFolderKey: null,
    activeFolderId: 'INBOX',
  })
  // The list must be drawn before its grid can be looked up.
  await frames()
  const region = document.querySelector('[role="treegrid"]') as HTMLElement
  const lines = () => [...region.querySelectorAll<HTMLElement>('.mail-row')]
  // The first wait gives a scroll or a change the time to start a load, since otherwise the poll
  // could find the store idle too early. The last one lets the loaded lines be drawn.
  const settle = async () => {
    await frames()
    await expect.poll(() => store.windowLaneBusy || store.listLoadingMore, { interval: 5 }).toBe(false)
    await frames()
  }
  await store.jumpToWindowTop()
  await settle()

  return {
    push,
    store,
    events,
    /** The usage events. */
    usage: usage.calls,
    summary,
    reconciles,
    server,
    isHidden,
    region,
    lines,
    settle,
    api: list.value as MailListApi,
    line: (key: string) => region.querySelector(`[data-line-key="${key}"]`) as HTMLElement,
    /** Returns the key of each visible line, with its distance from the top of the list. */
    places() {
      // Positions are measured from the top edge of the list. A line that begins less than 48
      // pixels above that edge still counts as visible: -47 is kept, -48 is not.
      const view = region.getBoundingClientRect()
      return lines()
        .map(line => ({ key: line.dataset.lineKey, top: line.getBoundingClientRect().top - view.top }))
        .filter(({ top }) => top > -48 && top < view.height)
    },
    async scrollTo(top: number): Promise<void> {
      // Waits for the loads that the scrolling causes, so the lines can be read as soon as this
      // settles.
      region.scrollTop = top
      await settle()
    },
  }
}

/**
 * Answers a window request from an array that is sorted from newest to oldest. The cursors become
 * indexes, `first` inclusive and `bottom` exclusive, and the limit cuts the slice between them.
 * Without cursors, a folder of 100 messages and a limit of 50 give the messages 0 to 49, with more
 * below.
 */
const readWindow = (folder: readonly EmailRow[], request: Partial<ListWindowRequest>): ListWindowResult => {
  const { op, upper, lower, anchor, targetIndex = 0, limit = 50, selectedIds = [] } = request
  /** Counts the messages above a position, which stays valid when its message is gone. */
  const countAbove = ({ id, ts }: WindowCursor): number => {
    const date = new Date(ts).toISOString()
    // Finds the message itself or, if it is gone, the first older one. With messages at 12:00 and
    // 10:00, a cursor to a removed message of 11:00 gives 1. ISO dates in UTC sort as text in
    // order of time.
    const index = folder.findIndex(email => email.id === id || email.date < date)
    return index < 0 ? folder.length : index
  }
  const top = upper ?? anchor
  const above = lower ? countAbove(lower) : folder.length
  // The message at the lower cursor belongs to the window, except when loading upwards, where the
  // caller has it already. If it is gone, the index points to an older message, which must stay
  // out.
  const bottom = lower && op !== 'up' && folder[above]?.id === lower.id ? above + 1 : above
  // Upwards, the window ends at the cursor and reaches back by the limit: a cursor at 70 gives 20
  // to 69, and one at 30 gives 0 to 29. Otherwise it begins at the upper cursor, at the anchor, or
  // at the index asked for.
  const first = op === 'up' ? Math.max(0, bottom - limit) : top ? countAbove(top) : targetIndex
  const emails = folder.slice(first, Math.min(bottom, first + limit))
  // Messages without a conversation are grouped under the empty id.
  const threads = [...Map.groupBy(emails, email => email.threadId ?? '')]
  // `truncated` means that messages are left above when loading upwards, and otherwise that the
  // limit ended the window before `bottom`. An upward request says nothing about what lies below,
  // hence the null. Selected ids are returned if their messages are still in the folder, wherever
  // the window is.
  return {
    emails,
    threads: Object.fromEntries(threads.map(([id, members]) => [id, exampleThread(id, members.length)])),
    truncated: op === 'up' ? first > 0 : first + limit < bottom,
    hasMoreBelow: op === 'up' ? null : first + emails.length < folder.length,
    selectedIds: selectedIds.filter(id => folder.some(email => email.id === id)),
    geometry: { total: folder.length, aboveTop: first },
  }
}
