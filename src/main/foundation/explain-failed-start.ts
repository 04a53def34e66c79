import { appFacts } from '#platform/process/app-facts.ts'
import { InstanceError } from '#platform/process/single-instance.ts'
import { openMessageBus } from '#platform/system/message-bus.ts'
import { messageOf } from '#shared/outside-values.ts'
import { StartFailure } from './start-failure.ts'
import { initMainI18n, t } from './translations.ts'

/**
 * Tells the user why the application cannot start, also in a dialog, because a program that was started from a menu has
 * no terminal. Uses the system's language unless the user's is known. The error's message is the key of a message, or a
 * whole sentence.
 */
export const explainFailedStart = async (error: unknown, savedLocale?: string | null): Promise<void> => {
  initMainI18n(savedLocale)
  const sentence =
    error instanceof InstanceError
      ? t(`main.launcher.${error.reason}`, { folder: appFacts.userDataFolder })
      : t(messageOf(error), error instanceof StartFailure ? error.values : {})
  console.error(sentence)
  if (error instanceof Error && error.cause) console.error(messageOf(error.cause))
  const bus = openMessageBus('session')
  const notifications = {
    destination: 'org.freedesktop.Notifications',
    path: '/org/freedesktop/Notifications',
    interface: 'org.freedesktop.Notifications',
  }
  const body = ['Vedovud', 0, '', t('main.launcher.cannotStart'), sentence, [], {}, -1]
  await bus
    .call({ ...notifications, member: 'Notify', signature: 'susssasa{sv}i', body })
    .catch(() => console.error('The desktop shows no notifications.'))
  bus.close()
}
