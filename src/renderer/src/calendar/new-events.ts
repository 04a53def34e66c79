import { watch } from 'vue'
import { useI18n } from 'vue-i18n'
import { showToast } from '#renderer/core/toasts.ts'
import type { ActionCardHost } from './editor/host/card-host.ts'
import { useCreateTarget } from './grid/drag/create-target.ts'

/** Opens the card for a new event each time the nonce rises. */
export const useNewEvents = (createNonce: () => number, card: () => ActionCardHost | null): void => {
  const { t } = useI18n()
  const target = useCreateTarget()
  watch(createNonce, () => {
    // The keyboard reaches the buttons for a new event even below an open card.
    if (card()?.isOpen) return
    const logKey = 'calendar.others.noCalendarAccount'
    if (target.isMissing.value) showToast({ tone: 'info', text: t(logKey), logKey })
    else card()?.openSeed(target.seedForNow())
  })
}
