// Opens the provider's page where the user grants the calendar permission that an account lacks. The result arrives
// later as a push.

import { useI18n } from 'vue-i18n'
import { useEventNotices } from './event/event-notices.ts'
import { useCalendar } from './store/use-calendar.ts'

type Request = Parameters<ReturnType<typeof useCalendar>['connect']>[0]

export const useConnectAccount = () => {
  const { t } = useI18n()
  const calendar = useCalendar()
  const notices = useEventNotices()

  /** Opens the provider's page, and shows a notice if that fails. */
  return async (email: string | null | undefined, request: Request): Promise<void> => {
    const tellFailure = notices.prepareFailure()
    const answer = await calendar.connect(request)
    if (answer.success) return
    const logKey = 'calendar.accountHealth.reconnectFailed'
    tellFailure(logKey, t(logKey, { email }))
  }
}
