// Keeps the mail that is being dragged in this window. Folders need it during the drag, and the browser reveals the
// drag's own data only at the drop.

import { defineStore } from 'pinia'
import { computed } from 'vue'
import { whenDragEnds } from '#renderer/components/drag-end.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'

export type MailDragPayload = Readonly<{
  accountId: string
  sourceFolderId: string | null
  emailIds: readonly string[]
  /** Null unless a whole conversation is dragged by its row. */
  thread: Readonly<{ threadId: string; sourceFolderId: string }> | null
}>

const MAIL_DRAG_MIME = 'application/x-vedovud-mail'

export const useMailDrag = defineStore('mailDrag', () => {
  const state = useUserScope().state<{ payload: MailDragPayload | null }>(() => ({ payload: null }))

  const endMailDrag = (): void => {
    state.payload = null
  }

  return {
    mailDrag: computed(() => state.payload),
    endMailDrag,

    beginMailDrag(payload: MailDragPayload, data: DataTransfer | null): void {
      state.payload = payload
      whenDragEnds(endMailDrag)
      if (!data) return
      data.effectAllowed = 'move'
      data.setData(MAIL_DRAG_MIME, payload.emailIds.join(','))
    },
  }
})

/** The name of the dragged mail's scope in usage events. */
export const scopeOfDrag = ({ thread, emailIds }: MailDragPayload): 'thread' | 'bulk' | 'single' => {
  if (thread) return 'thread'
  return emailIds.length > 1 ? 'bulk' : 'single'
}
