// What every file of the list gets: its inputs, its state, and the rows, groups and lines that follow from them.

import { computed, type EmitFn, shallowReactive, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import { useDateFormat } from '#renderer/core/i18n/date-locale.ts'
import { appPreferences } from '#renderer/core/preferences/preferences.ts'
import { selfIdentityAddresses } from '#shared/mail/identities.ts'
import { useEmailStore } from '../store/email/email-store.ts'
import { groupByDate, useToday } from './date-groups.ts'
import { listRowsAreStandalone } from './grouping-rules.ts'
import { resolveMailListEmptyState } from './line-rules.ts'
import { entryShowsOpenEmail, flattenEntries } from './list-entries.ts'
import type { DateGroup, ListEntry, MailListEvents, MailListProps } from './list-types.ts'
import { buildScheduledRow, buildThreadRows, type Conversations } from './thread-rows.ts'

export type ListModel = ReturnType<typeof useListModel>

/** Belongs to one view and ends with it. Sets are replaced, never changed in place. */
type ListState = {
  openThreads: ReadonlySet<string>
  selectedIds: ReadonlySet<string>
  bulkMode: boolean
}

const createListState = (): ListState => ({ openThreads: new Set(), selectedIds: new Set(), bulkMode: false })

export const useListModel = (props: MailListProps, emit: EmitFn<MailListEvents>) => {
  const store = useEmailStore()
  const { t, locale } = useI18n()
  const today = useToday()
  const state = shallowReactive(createListState())

  const viewKey = computed(() =>
    JSON.stringify([
      store.activeAccountId,
      props.folderKey,
      props.folderId,
      store.activeFilter,
      store.filterFlagged,
      store.activeCategory,
      store.listSearchTerm,
    ]),
  )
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

  const sections = computed(() =>
    dateGroups.value.map(group => ({
      ...group,
      entries: flattenEntries(group.threads, conversations.value),
    })),
  )

  const emptyState = computed(() =>
    resolveMailListEmptyState({
      emailCount: props.emails.length,
      loading: props.loading,
      loadingMore: props.loadingMore,
      fillPending: store.listFillPending,
      firstSyncPending: store.listAwaitingFirstSync,
      error: store.listError !== null,
      filterActive: store.activeFilter !== 'all' || store.filterFlagged || store.listSearchTerm.trim() !== '',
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
    emptyState,
    visibleEntries: computed(() => sections.value.flatMap(section => section.entries)),
    entryIsActive: (entry: ListEntry): boolean =>
      state.selectedIds.size < 2 && entryShowsOpenEmail(entry, conversations.value, props),
  }
}
