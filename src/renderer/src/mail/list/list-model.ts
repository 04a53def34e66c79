// The model that all files of the list share: its inputs and state, with the rows, groups and lines made from them.

import { computed, type EmitFn, shallowReactive, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import { useToday } from '#renderer/composables/today.ts'
import { useDateFormat } from '#renderer/core/i18n/date-locale.ts'
import { keepUnchanged } from '#renderer/core/keep-unchanged.ts'
import { appPreferences } from '#renderer/core/preferences/preferences.ts'
import { selfIdentityAddresses } from '#shared/mail/identities.ts'
import type { ActionSource } from '../store/email/change-types.ts'
import { useEmailStore } from '../store/email/email-store.ts'
import { groupByDate } from './date-groups.ts'
import { listRowsAreStandalone } from './grouping-rules.ts'
import { resolveMailListEmptyState } from './line-rules.ts'
import { entryShowsOpenEmail, flattenEntries, resolveEntryIds } from './list-entries.ts'
import type { CheckState, DateGroup, ListEntry, MailListEvents, MailListProps } from './list-types.ts'
import { buildScheduledRow, buildThreadRows, type Conversations, cachedMembers } from './thread-rows.ts'

export type ListModel = ReturnType<typeof useListModel>

type SelectionState = {
  /** Outside bulk mode, at most the message of the last plain click. */
  selectedIds: ReadonlySet<string>
  bulkMode: boolean
  selectionFromSelectAll: boolean
  /** The key of the line at which a Shift range starts. */
  lastClickedId: string | null
  /** The messages of the last Shift range. The next range replaces them. */
  shiftRangeIds: ReadonlySet<string>
  /** The fixed and the moving end of the keyboard's range. */
  bulkAnchorId: string | null
  bulkCursorId: string | null
}

/** The state of one view. Another view starts with a new one. Sets are replaced, never changed in place. */
type ListState = SelectionState & {
  openThreads: ReadonlySet<string>
  /** A deletion that waits for a confirmation. Messages in other folders were selected but are not deleted. */
  pendingBulkDelete: Readonly<{
    ids: readonly string[]
    removableCount: number
    source: ActionSource | undefined
  }> | null
}

type ListSection = DateGroup & Readonly<{ entries: readonly ListEntry[] }>

export const createSelectionState = (): SelectionState => ({
  selectedIds: new Set(),
  bulkMode: false,
  selectionFromSelectAll: false,
  lastClickedId: null,
  shiftRangeIds: new Set(),
  bulkAnchorId: null,
  bulkCursorId: null,
})

const createListState = (): ListState => ({
  ...createSelectionState(),
  openThreads: new Set(),
  pendingBulkDelete: null,
})

export const useListModel = (props: MailListProps, emit: EmitFn<MailListEvents>) => {
  const store = useEmailStore()
  const { t, locale } = useI18n()
  const today = useToday()
  const state = shallowReactive(createListState())

  const viewKey = computed(() => store.listKey)
  watch(viewKey, () => Object.assign(state, createListState()))

  const conversations = computed(
    (): Conversations => ({
      isStandalone: listRowsAreStandalone({
        conversationViewEnabled: appPreferences.conversationViewEnabled,
        isScheduled: props.isScheduled,
      }),
      metadata: props.threadsMetadata,
      cache: store.threadMessagesCache,
      openThreads: state.openThreads,
    }),
  )

  const threadRows = computed(() =>
    buildThreadRows(props.emails, conversations.value, {
      folderKey: props.folderKey,
      isScheduled: props.isScheduled,
      snoozedUntil: props.isSnoozedView ? (props.snoozedUntilByThread ?? new Map()) : null,
      selfAddresses: selfIdentityAddresses(store.activeAccount),
      noRecipientLabel: t('mail.list.noRecipient'),
    }),
  )

  const dateGroups = computed((): readonly DateGroup[] =>
    props.isScheduled
      ? [{ key: 'today', label: '', threads: props.emails.map(buildScheduledRow) }]
      : groupByDate(threadRows.value, today.value, {
          upcoming: t('mail.list.groups.upcoming'),
          today: t('mail.list.groups.today'),
          yesterday: t('mail.list.groups.yesterday'),
          earlier: t('mail.list.groups.earlier'),
        }),
  )

  const sections = computed((before?: readonly ListSection[]) =>
    keepUnchanged(
      before,
      dateGroups.value.map(group => ({
        ...group,
        entries: flattenEntries(group.threads, conversations.value),
      })),
    ),
  )

  /** The messages by id: the loaded ones, those of cached conversations, and selected ones outside the window. */
  const listedEmails = computed(() => {
    const members = threadRows.value.flatMap(row => cachedMembers(row, conversations.value))
    // Outside bulk mode only the open message is selected.
    const outside = state.bulkMode ? store.selectedRowsOutside : []
    return new Map([...outside, ...members, ...props.emails].map(email => [email.id, email]))
  })

  /**
   * Whether a filter narrows the list. The filters of a folder do not apply to scheduled mail, and only the one for
   * files applies to snoozed mail.
   */
  const isFiltered = (): boolean => {
    if (props.isScheduled) return false
    if (props.isSnoozedView) return store.activeFilter.endsWith('attachments')
    return store.activeFilter !== 'all' || store.filterFlagged || store.listSearchTerm.trim() !== ''
  }

  const emptyState = computed(() =>
    resolveMailListEmptyState({
      emailCount: props.emails.length,
      loading: props.loading,
      loadingMore: props.loadingMore,
      fillPending: store.listFillPending,
      firstSyncPending: store.listAwaitingFirstSync,
      error: store.listError !== null && store.listChangeError === null,
      filterActive: isFiltered(),
      categoryActive: store.activeCategory !== 'all',
    }),
  )

  return {
    props,
    emit,
    store,
    state,
    today,
    dateLocale: useDateFormat(locale).dateLocale,
    viewKey,
    conversations,
    threadRows,
    sections,
    listedEmails,
    emptyState,
    visibleEntries: computed(() => sections.value.flatMap(section => section.entries)),
    avatarCheckState: (entry: ListEntry): CheckState =>
      state.bulkMode
        ? readCheckState(resolveEntryIds(entry, conversations.value), state.selectedIds)
        : 'empty',
    entryIsActive: (entry: ListEntry): boolean =>
      state.selectedIds.size < 2 && entryShowsOpenEmail(entry, conversations.value, props),
  }
}

const readCheckState = (ids: readonly string[], selectedIds: ReadonlySet<string>): CheckState => {
  const selected = ids.filter(id => selectedIds.has(id))
  if (selected.length === 0) return 'empty'
  return selected.length === ids.length ? 'checked' : 'partial'
}
