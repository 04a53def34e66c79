import { useEventBus } from '@vueuse/core'
import type { CalendarDraft } from '#renderer/core/ports/calendar-agent-port.ts'
import type { CardState } from './card-state.ts'

type Confirmed = Pick<
  CardState,
  'phase' | 'edited' | 'response' | 'account' | 'targetCalendarId' | 'confirmedEventId' | 'confirmedLink'
>

/**
 * Synchronises two cards with the same proposal, in the side pane and in the dialog, so that it cannot be carried out
 * twice. Call the returned function with the file after confirming; the other card then shows the result too.
 */
export const useTwinCards = (state: CardState, ownFile: CalendarDraft) => {
  const confirmations =
    useEventBus<Readonly<{ file: CalendarDraft; confirmed: Confirmed }>>('calendarProposal')
  confirmations.on(({ file: { projectId, path, content }, confirmed }) => {
    const isOwn = path === ownFile.path && projectId === ownFile.projectId && content === ownFile.content
    if (isOwn && state.phase !== 'done') Object.assign(state, confirmed, { errorText: '' })
  })

  return (file: CalendarDraft): void => {
    if (!file.projectId || !file.path) return
    const { phase, edited, response, account, targetCalendarId, confirmedEventId, confirmedLink } = state
    const confirmed = {
      phase,
      edited,
      response,
      account,
      targetCalendarId,
      confirmedEventId,
      confirmedLink,
    }
    confirmations.emit({ file, confirmed })
  }
}
