// Opens the snooze menu of a row and sends the chosen time. `row-buttons.vue` draws the menu.

import { shallowRef, watch } from 'vue'
import { textOf } from '#shared/outside-values.ts'
import type { SnoozePick } from '../../snooze/snooze-times.ts'
import { useAccountsStore } from '../../store/accounts.ts'
import { readStoredChoice, storeChoice } from '../../store/email/accounts/stored-choices.ts'
import { findRowContaining, flatEntryKey } from '../list-entries.ts'
import type { ListModel } from '../list-model.ts'
import type { ListEntry } from '../list-types.ts'
import type { ListWindow } from '../list-window.ts'
import { canChangeRow } from '../row-context.ts'
import { threadMemberUnion } from '../thread-rows.ts'

export type RowSnooze = ReturnType<typeof useRowSnooze>

export const useRowSnooze = (list: ListModel, listWindow: ListWindow) => {
  const { props, emit, visibleEntries, threadRows, conversations } = list
  const roster = useAccountsStore()
  const snoozeOpenKey = shallowRef<string | null>(null)
  const lastUsedSnoozePreset = shallowRef('')
  watch(
    () => roster.userId,
    userId => {
      lastUsedSnoozePreset.value = textOf(readStoredChoice('snoozePreset', userId))
    },
    { immediate: true },
  )

  const findRowEntry = (key: string | undefined) =>
    visibleEntries.value.find(entry => !entry.isThreadMember && entry.row.key === key)

  /** Whether the line can be snoozed. In the list of snoozed mail its time can be changed. */
  const canSnooze = (entry: ListEntry): boolean =>
    (props.isSnoozedView || !props.snoozeHidden) && canChangeRow(list, entry)

  const openSnoozeForEntry = (entry: ListEntry | undefined): void => {
    const rowEntry = findRowEntry(entry?.row.key)
    if (!rowEntry || !canSnooze(rowEntry)) return
    const key = flatEntryKey(rowEntry)
    const line = listWindow.layout.value.lines.find(row => row.key === key)
    if (line) listWindow.scrollRowIntoView(line)
    snoozeOpenKey.value = key
  }

  const closeSnooze = (): void => {
    snoozeOpenKey.value = null
  }

  return {
    snoozeOpenKey,
    lastUsedSnoozePreset,
    canSnooze,
    openSnoozeForEntry,
    closeSnooze,

    /**
     * Opens the menu for the open message, and for the first row when no message is open. Does nothing when the list
     * does not show the open message.
     */
    openSnoozeForSelection(): void {
      const openId = props.selectedEmailId
      const row = openId ? findRowContaining(threadRows.value, conversations.value, openId) : undefined
      openSnoozeForEntry(openId ? findRowEntry(row?.key) : visibleEntries.value[0])
    },

    onSnoozePick({ presetId, atIso }: SnoozePick): void {
      const entry = visibleEntries.value.find(each => flatEntryKey(each) === snoozeOpenKey.value)
      closeSnooze()
      if (!entry) return
      if (presetId !== 'typed') {
        lastUsedSnoozePreset.value = presetId
        storeChoice('snoozePreset', roster.userId, presetId)
      }
      const { email, row } = entry
      emit('snooze-thread', {
        threadId: email.threadId || entry.id,
        snoozedUntil: atIso,
        presetId,
        accountId: email.accountId || row.representative.accountId,
        memberIds: threadMemberUnion(row, conversations.value).map(({ id }) => id),
      })
    },
  }
}
